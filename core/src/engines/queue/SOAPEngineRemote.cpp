// Tasks whose documents a remote service signs: each row goes through as many steps as its signer needs.
#include <algorithm>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Text.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/remotesign/IRemoteSignConnector.h"

using Step = CRemoteSignTaskDescriptor;

namespace {

// How long nothing that waits is asked for when the service can't be reached.
constexpr std::chrono::seconds pauseWithoutService{30};

struct Next {
    int status;
    unsigned event;
};
Next NextOf(int remoteState) {
    switch (remoteState) {
        case TanAwaited:
            return {QueueTask::TanNeeded, 10483};
        case WrongTan:
            return {QueueTask::NewTanNeeded, 10484};
        case RemoteWaiting:
            return {QueueTask::SignatureAwaited, 10485};
        default:
            return {QueueTask::Processed, 10486};
    }
}

QueueTask::Status BatchItemStatus(int headStatus) {
    switch (headStatus) {
        case QueueTask::Processed:
            return QueueTask::BatchProcessed;
        case QueueTask::Failed:
            return QueueTask::BatchFailed;
        default:
            return QueueTask::BatchWaiting;
    }
}

}

std::vector<QueueTask> CSOAPEngine::NextRemoteSteps(int limit) {
    std::vector<QueueTask> tasks;
    if (!IsRemoteSigning() || IsRemoteSignSynchronRequest() || Clock::now() < m_serviceBack) return tasks;
    const auto add = [&](std::vector<QueueTask> found) {
        std::ranges::move(found, std::back_inserter(tasks));
    };
    const bool hasTan = NeedsTANTransmission();
    if (hasTan) add(m_database->SelectTasks(QueueTask::NewTanWanted, limit));
    // Signers take their time, so these are looked at in every second pass.
    if (!hasTan || std::exchange(m_asksForSignatures, !m_asksForSignatures)) add(AwaitedSignatures(limit));
    if (hasTan) add(m_database->SelectTasks(QueueTask::TanReceived, limit));
    return tasks;
}

// In turn, since the newest may stay for long.
std::vector<QueueTask> CSOAPEngine::AwaitedSignatures(int limit) {
    std::vector<QueueTask> waiting = m_database->SelectTasks(QueueTask::SignatureAwaited);
    std::ranges::rotate(waiting, std::ranges::find_if(waiting, [this](const QueueTask& task) {
                            return task.id < m_lastAskedFor;
                        }));
    if (waiting.size() > size_t(limit)) waiting.resize(size_t(limit));
    if (!waiting.empty()) m_lastAskedFor = waiting.back().id;
    return waiting;
}

void CSOAPEngine::SignRemotely(QueueTask row, CTaskDescriptor& task, Document& document) {
    if (document.claim.HasSigned(task.document.getSourcePath())) {
        document.result.result = Signed;
        EndRemoteDialogue(task);
    } else {
        task.beforePlaced = [&claim = document.claim](const platform::Path& copy) { claim.Announce(copy); };
        SignRemote(&task, &row.remote, &document.result);
        EndStep(task.document.getSourcefile(), document.result);
    }
    document.report = [this, row = std::move(row)](const SignResultDescriptor& result) {
        m_database->Together([&] { ReportStep(row, result); });
    };
}

void CSOAPEngine::SignBatch(const QueueTask& head, Document& document) {
    // Shared, since a claim can't be copied with the report.
    const auto items = std::make_shared<std::vector<BatchItem>>(ItemsOf(head));
    GetCore()->LogEvent(event::Success, event::Signature, head.localFilename,
                        CMsg::Format(10414, head.filename, int(head.id)));
    SignItems(head, *items, document.result);
    EndStep(head.localFilename, document.result);
    document.report = [this, head, items](const SignResultDescriptor& result) {
        ReportBatch(head, *items, result);
    };
}

std::vector<CSOAPEngine::BatchItem> CSOAPEngine::ItemsOf(const QueueTask& head) {
    const bool isFirst = head.remote.step == Step::PROCESS_SIGN;
    std::vector<BatchItem> items;
    for (const QueueTask& row :
         m_database->SelectBatchItems(isFirst ? QueueTask::BatchReady : QueueTask::BatchWaiting)) {
        if (row.batchToken != head.batchToken) continue;  // another signer's
        if (auto task = BuildTask(row)) {
            BatchItem& item = items.emplace_back(row.id, TaskClaim(m_spool, row.id), std::move(*task));
            item.isSigned = item.claim.HasSigned(item.task.document.getSourcePath());
        } else {
            m_database->UpdateDocumentStatus(row.id, QueueTask::BatchFailed, IRemoteSignConnector::Failed,
                                             CMsg::Text(13212));
        }
    }
    return items;
}

// A server may have been killed when some were signed already.
void CSOAPEngine::SignItems(const QueueTask& head, std::vector<BatchItem>& items,
                            SignResultDescriptor& result) {
    CRemoteSignBatch batch;
    batch.inputFilename = head.localFilename;
    batch.outputFilename = head.filename;
    batch.task = BuildTask(head).value_or(CTaskDescriptor());
    batch.task.token = head.token;
    batch.remoteTask = head.remote;

    // After the first step the service answers for all of its documents, in their order.
    const bool isFirst = head.remote.step == Step::PROCESS_SIGN;
    const bool allSigned = std::ranges::all_of(items, &BatchItem::isSigned);
    std::vector<BatchItem*> asked;
    for (BatchItem& item : items) {
        if (allSigned || (isFirst && item.isSigned)) {
            EndRemoteDialogue(item.task);
            continue;
        }
        asked.push_back(&item);
        item.task.beforePlaced = [&item](const platform::Path& copy) { item.claim.Announce(copy); };
        batch.items.emplace_back().task = item.task;
    }
    if (allSigned && !items.empty()) {
        result.result = Signed;
        return;
    }
    SignRemoteBatch(&batch, &result);
    for (size_t i = 0; i < asked.size(); ++i) {
        if (asked[i]->isSigned) continue;
        const CRemoteSignBatchItem& outcome = batch.items[i];
        asked[i]->isSigned = !outcome.signedFile.empty();
        asked[i]->errorCode = outcome.errorCode;
        asked[i]->message = outcome.errorDescr;
    }
}

void CSOAPEngine::ReportBatch(const QueueTask& head, std::vector<BatchItem>& items,
                              const SignResultDescriptor& result) {
    const bool isDone = result.result != LeftInPlace;
    m_database->Together([&] {
        const int headStatus = ReportStep(head, result);
        if (!isDone) return;
        for (const BatchItem& item : items)
            m_database->UpdateDocumentStatus(item.id,
                                             item.isSigned    ? QueueTask::BatchProcessed
                                             : item.errorCode ? QueueTask::BatchFailed
                                                              : BatchItemStatus(headStatus),
                                             item.errorCode, item.message);
    });
    for (BatchItem& item : items) isDone ? item.claim.End() : item.claim.GiveBack();
}

void CSOAPEngine::EndStep(const wxString& file, SignResultDescriptor& result) {
    if (IsSigned(result)) {
        GetCore()->LogEvent(event::Info, event::Signature, file,
                            CMsg::Text(NextOf(result.remoteState).event));
    } else if (result.result == Failed && result.remoteState == RemoteWaiting) {
        // The service was not reached; what its signer has confirmed isn't lost by that.
        m_serviceBack = Clock::now() + pauseWithoutService;
        result.result = LeftInPlace;
    }
}

int CSOAPEngine::ReportStep(const QueueTask& row, const SignResultDescriptor& result) {
    if (result.result == LeftInPlace) {
        m_database->UpdateDocumentStatus(row.id, row.statusBefore);
        return row.statusBefore;
    }
    const int status = IsSigned(result) ? NextOf(result.remoteState).status : int(QueueTask::Failed);
    if (status == QueueTask::Processed || status == QueueTask::Failed)
        m_database->UpdateDocumentStatus(row.id, status, result.errorCode, result.message);
    else
        m_database->UpdateDocuStatusSetProcess(row.id, status, row.remote, result);
    if (status != QueueTask::TanNeeded) m_database->UpdateDocuClearTAN(row.id);
    return status;
}
