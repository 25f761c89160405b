// Documents that are signed together: the row of the head goes through the steps of a remote signature, and
// each document has a row of its own.
#include <algorithm>

#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

namespace {

// A head at TanNeeded, for instance, gives BatchWaiting, the status by which FindItems selects the
// documents in the head's later steps.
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

void CSOAPEngine::SignBatch(const QueueTask& head, Document& document) {
    // Shared, since a claim can't be copied with the report.
    const auto items = std::make_shared<std::vector<BatchItem>>();
    const bool areThere = FindItems(head, *items);
    GetCore()->LogEvent(event::Success, event::Signature, head.localFilename,
                        CMsg::Format(msg::StackQueued, head.filename, int(head.id)));
    Size size{};
    // Files of 3 MB and 5 MB give {8 MB, 5 MB}: the sum, and the largest one.
    for (const BatchItem& item : *items) {
        const uint64_t own = item.task.document.getSource().opened().size;
        size = {size.all + own, std::max(size.largest, own)};
    }
    if (!areThere || (head.remote.IsFirst() && WaitsForFolder(document.file, size)))
        document.result.result = LeftInPlace;
    else
        SignItems(head, *items, document.result);
    // Nobody has been asked for a signature when the copies can't be prepared.
    if (head.remote.IsFirst() && document.result.result == Failed) Judge(document, size);
    // Comes after Judge, because it can turn Failed into LeftInPlace when the service wasn't
    // reached.
    EndStep(head.localFilename, document.result);
    document.report = [this, head, items](const SignResultDescriptor& result) {
        ReportBatch(head, *items, result);
    };
}

// False while their folder is away.
bool CSOAPEngine::FindItems(const QueueTask& head, std::vector<BatchItem>& items) {
    const int status = head.remote.IsFirst() ? QueueTask::BatchReady : QueueTask::BatchWaiting;
    for (const QueueTask& row : m_database->SelectBatchItems(status)) {
        if (row.batchToken != head.batchToken) continue;  // another signer's
        std::optional<CTaskDescriptor> task;
        // Items found so far stay in the list. The batch then ends as LeftInPlace, and ReportBatch
        // gives their claims back.
        if (!FindDocument(row, task)) return false;
        if (task) {
            BatchItem& item = items.emplace_back(row.id, TaskClaim(m_spool, row.id), std::move(*task));
            // Asked with the path in item.task, as the local task has been moved from.
            item.isSigned = item.claim.HasSigned(item.task.document.getSourcePath());
        } else {
            // Only this row fails, and at once; the others of the batch go on.
            m_database->UpdateDocumentStatus(row.id, QueueTask::BatchFailed, IRemoteSignConnector::Failed,
                                             CMsg::Text(msg::OutsideSpoolFolder));
        }
    }
    return true;
}

// A server may have been killed when some were signed already.
void CSOAPEngine::SignItems(const QueueTask& head, std::vector<BatchItem>& items,
                            SignResultDescriptor& result) {
    CRemoteSignBatch batch;
    batch.inputFilename = head.localFilename;
    batch.outputFilename = head.filename;
    // A head may have no file in the spool folder, and then BuildTask answers nothing. An empty
    // descriptor takes its place, so the token is set separately.
    batch.task = BuildTask(head).value_or(CTaskDescriptor());
    batch.task.token = head.token;
    batch.remoteTask = head.remote;

    // Points into items, as the callbacks below do, so items must not grow before SignRemoteBatch
    // has returned.
    std::vector<BatchItem*> asked;
    for (BatchItem& item : items) {
        if (item.isSigned) {
            RemoteSigner::EndDialogue(item.task);
            continue;
        }
        asked.push_back(&item);
        // Set before the task is copied into the batch, or the copy would lack it.
        item.task.beforePlaced = [&item](const platform::Path& copy) {
            const platform::Path& file = item.task.document.getSourcePath();
            item.claim.Announce(copy, file, file);
        };
        batch.items.emplace_back().task = item.task;
    }
    // When an earlier run has signed every item, the service isn't asked for the signatures again.
    if (asked.empty() && !items.empty()) {
        result.result = Signed;
        return;
    }
    SignRemoteBatch(&batch, &result);
    // Both lists were filled in the same pass, so equal indexes mean the same document: with A
    // signed already, B and C have 0 and 1 in both.
    for (size_t i = 0; i < asked.size(); ++i) {
        const CRemoteSignBatchItem& outcome = batch.items[i];
        asked[i]->isSigned = !outcome.signedFile.empty();
        asked[i]->errorCode = outcome.errorCode;
        asked[i]->message = outcome.errorCode ? outcome.errorDescr : result.message;
    }
}

void CSOAPEngine::ReportBatch(const QueueTask& head, std::vector<BatchItem>& items,
                              const SignResultDescriptor& result) {
    const bool isDone = result.result != LeftInPlace;
    m_database->Together([&] {
        const int headStatus = ReportStep(head, result);
        // The items' rows keep BatchReady or BatchWaiting, by which a later pass finds them.
        if (!isDone) return;
        // A signed item becomes BatchProcessed even when the head has failed. Next its own error
        // counts, and only without either does the head's status decide.
        for (const BatchItem& item : items)
            m_database->UpdateDocumentStatus(item.id,
                                             item.isSigned    ? QueueTask::BatchProcessed
                                             : item.errorCode ? QueueTask::BatchFailed
                                                              : BatchItemStatus(headStatus),
                                             item.errorCode, item.message);
    });
    // Only after the rows are written: if that throws, the claims are neither ended nor given back
    // here.
    for (BatchItem& item : items) isDone ? item.claim.End() : item.claim.GiveBack();
}
