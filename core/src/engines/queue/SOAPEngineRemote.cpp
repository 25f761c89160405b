// Tasks whose documents a remote service signs: each row goes through as many steps as its signer needs.
#include <algorithm>

#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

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
            return {QueueTask::TanNeeded, msg::NextSendTan};
        case WrongTan:
            return {QueueTask::NewTanNeeded, msg::NextRequestTan};
        case RemoteWaiting:
            return {QueueTask::SignatureAwaited, msg::NextRequestData};
        default:
            return {QueueTask::Processed, msg::TaskEnded};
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
    const uint64_t size = task.document.getSource().opened().size;
    if (document.claim.HasSigned(task.document.getSourcePath())) {
        document.result.result = Signed;
        RemoteSigner::EndDialogue(task);
    } else if (row.remote.IsFirst() && WaitsForFolder(document.file, {size, size})) {
        document.result.result = LeftInPlace;
    } else {
        task.beforePlaced = [&claim = document.claim, &file = document.file](const platform::Path& copy) {
            claim.Announce(copy, file, file);
        };
        SignRemote(&task, &row.remote, &document.result);
        // Nobody has been asked for a signature when the copy can't be prepared. And what stays after he was
        // asked gets a pause, or each pass would buy another signature.
        const bool isUnasked = document.result.result == Failed && row.remote.hashValue.empty();
        if (row.remote.IsFirst() && (isUnasked || document.result.result == LeftInPlace)) Judge(document);
        EndStep(task.document.getSourcefile(), document.result);
    }
    document.report = [this, row = std::move(row)](const SignResultDescriptor& result) {
        m_database->Together([&] { ReportStep(row, result); });
    };
}

void CSOAPEngine::EndStep(const wxString& file, SignResultDescriptor& result) {
    if (result.IsSigned() || result.result == AwaitsSigner) {
        GetCore()->LogEvent(event::Info, event::Signature, file,
                            CMsg::Text(NextOf(result.remoteState).event));
    } else if (result.result == Failed && result.remoteState == RemoteWaiting) {
        // The service was not reached; what its signer has confirmed isn't lost by that.
        m_serviceBack = Clock::now() + pauseWithoutService;
        result.result = LeftInPlace;
    }
}

int CSOAPEngine::ReportStep(const QueueTask& row, const SignResultDescriptor& result) {
    if (result.result == LeftInPlace && row.remote.IsFirst() && row.statusBefore != QueueTask::Ready) {
        // Signed anew: after a kill nobody may ask for the old signature.
        m_database->UpdateDocuStatusSetProcess(row.id, QueueTask::Ready, row.remote, {});
        m_database->UpdateDocuClearTAN(row.id);
        return QueueTask::Ready;
    }
    if (result.result == LeftInPlace) {
        // The service may have got the TAN without an answer reaching us, so it is asked first.
        const int status =
            row.statusBefore == QueueTask::TanReceived ? int(QueueTask::SignatureAwaited) : row.statusBefore;
        m_database->UpdateDocumentStatus(row.id, status);
        return status;
    }
    const int status = result.IsSigned() || result.result == AwaitsSigner ? NextOf(result.remoteState).status
                                                                          : int(QueueTask::Failed);
    if (status == QueueTask::Processed || status == QueueTask::Failed)
        m_database->UpdateDocumentStatus(row.id, status, result.errorCode, result.message);
    else
        m_database->UpdateDocuStatusSetProcess(row.id, status, row.remote, result);
    if (status != QueueTask::TanNeeded) m_database->UpdateDocuClearTAN(row.id);
    return status;
}
