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

// What the front end, or an earlier step, has put into the row.
int StatusBefore(int step) {
    switch (step) {
        case Step::TAN_RECIEVED:
            return QueueTask::TanReceived;
        case Step::WAITING_SIGN:
            return QueueTask::SignatureAwaited;
        case Step::REQUEST_TAN:
            return QueueTask::NewTanWanted;
        default:
            return QueueTask::Ready;
    }
}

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

int BatchItemStatus(int headStatus) {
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
    const auto take = [&](int step, int rows) {
        std::vector<QueueTask> found = m_database->SelectTasks(StatusBefore(step), rows);
        for (QueueTask& task : found) task.remote.step = step;
        return found;
    };
    const auto add = [&](std::vector<QueueTask> found) {
        std::ranges::move(found, std::back_inserter(tasks));
    };
    const bool hasTan = NeedsTANTransmission();
    if (hasTan) add(take(Step::REQUEST_TAN, limit));
    // Signers take their time, so these are looked at in every second pass, and in turn: the newest may stay
    // for long.
    if (!hasTan || std::exchange(m_asksForSignatures, !m_asksForSignatures)) {
        std::vector<QueueTask> waiting = take(Step::WAITING_SIGN, 0);
        std::ranges::rotate(waiting, std::ranges::find_if(waiting, [this](const QueueTask& task) {
                                return task.id < m_lastAskedFor;
                            }));
        if (waiting.size() > size_t(limit)) waiting.resize(size_t(limit));
        if (!waiting.empty()) m_lastAskedFor = waiting.back().id;
        add(std::move(waiting));
    }
    if (hasTan) add(take(Step::TAN_RECIEVED, limit));
    return tasks;
}

void CSOAPEngine::SignRemotely(const QueueTask& row, CTaskDescriptor& task, Document& document) {
    Step step = row.remote;
    if (document.claim.HasSigned(task.document.getSourcePath())) {
        document.result.result = Signed;
        EndRemoteDialogue(task);
    } else {
        task.beforePlaced = [&claim = document.claim](const platform::Path& copy) { claim.Announce(copy); };
        SignRemote(&task, &step, &document.result);
        EndStep(task.document.getSourcefile(), document.result);
    }
    document.report = [this, id = row.id, step](const SignResultDescriptor& result) {
        m_database->Together([&] { ReportStep(id, step, result); });
    };
}

std::vector<CSOAPEngine::BatchItem> CSOAPEngine::ItemsOf(const QueueTask& head, bool isFirst) {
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

void CSOAPEngine::SignBatch(const QueueTask& row, Document& document) {
    CRemoteSignBatch batch;
    batch.inputFilename = row.localFilename;
    batch.outputFilename = row.filename;
    batch.task = BuildTask(row).value_or(CTaskDescriptor());
    batch.task.token = row.token;
    batch.remoteTask = row.remote;

    const bool isFirst = row.remote.step == Step::PROCESS_SIGN;
    // Shared, since a claim can't be copied with the report.
    const auto items = std::make_shared<std::vector<BatchItem>>(ItemsOf(row, isFirst));
    GetCore()->LogEvent(event::Success, event::Signature, row.localFilename,
                        CMsg::Format(10414, row.filename, int(row.id)));
    // A server may have been killed when some were signed. The service answers for all documents of the first
    // step, in their order, so later steps name them all.
    const bool allSigned = std::ranges::all_of(*items, &BatchItem::isSigned);
    std::vector<BatchItem*> asked;
    for (BatchItem& item : *items) {
        if (allSigned || (isFirst && item.isSigned)) {
            EndRemoteDialogue(item.task);
            continue;
        }
        asked.push_back(&item);
        CTaskDescriptor& task = batch.items.emplace_back().task;
        task = item.task;
        task.beforePlaced = [&item](const platform::Path& copy) { item.claim.Announce(copy); };
    }
    if (asked.empty() && !items->empty())
        document.result.result = Signed;
    else
        SignRemoteBatch(&batch, &document.result);
    for (size_t i = 0; i < asked.size(); ++i) {
        if (asked[i]->isSigned) continue;
        const CRemoteSignBatchItem& outcome = batch.items[i];
        asked[i]->isSigned = !outcome.signedFile.empty();
        asked[i]->errorCode = outcome.errorCode;
        asked[i]->message = outcome.errorDescr;
    }
    EndStep(row.localFilename, document.result);
    document.report = [this, id = row.id, step = row.remote, items](const SignResultDescriptor& result) {
        const bool isDone = result.result != LeftInPlace;
        m_database->Together([&] {
            const int status = ReportStep(id, step, result);
            if (!isDone) return;
            for (const BatchItem& item : *items)
                m_database->UpdateDocumentStatus(item.id,
                                                 item.isSigned    ? int(QueueTask::BatchProcessed)
                                                 : item.errorCode ? int(QueueTask::BatchFailed)
                                                                  : BatchItemStatus(status),
                                                 item.errorCode, item.message);
        });
        for (BatchItem& item : *items) isDone ? item.claim.End() : item.claim.GiveBack();
    };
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

int CSOAPEngine::ReportStep(long long task, const Step& step, const SignResultDescriptor& result) {
    if (result.result == LeftInPlace) {
        m_database->UpdateDocumentStatus(task, StatusBefore(step.step));
        return StatusBefore(step.step);
    }
    const int status = IsSigned(result) ? NextOf(result.remoteState).status : int(QueueTask::Failed);
    if (status == QueueTask::Processed || status == QueueTask::Failed)
        m_database->UpdateDocumentStatus(task, status, result.errorCode, result.message);
    else
        m_database->UpdateDocuStatusSetProcess(task, status, step, result);
    if (status != QueueTask::TanNeeded) m_database->UpdateDocuClearTAN(task);
    return status;
}
