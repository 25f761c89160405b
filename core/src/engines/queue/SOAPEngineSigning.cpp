// One task of the queue on its way: claimed, signed beside its place, placed together with others, reported.
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/engines/queue/SOAPEngineWorker.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CSOAPEngine");

// How long a signed document may wait for others, that are made safe and reported together with it.
constexpr std::chrono::seconds longestUnfinished{1};
constexpr std::chrono::seconds pauseBetweenLooks{10};
constexpr int secondsUntilAbandoned = 600;  // more than any signature takes

wxString TextOf(const Path& path) {
    return text::fromPath(path.native());
}

// An empty text unless the spool folder has this file.
wxString Companion(const Path& spool, const wxString& name) {
    const auto file = platform::pathDirectlyIn(spool, text::path(name));
    return file && platform::fileFacts(*file) ? TextOf(*file) : wxString();
}

}

std::vector<QueueTask> CSOAPEngine::NextTasks(int limit) {
    std::vector<QueueTask> tasks = m_database->SelectTasks(QueueTask::Ready, limit);
    const auto now = Clock::now();
    if (now < m_nextLookForAbandoned) return tasks;
    m_nextLookForAbandoned = now + pauseBetweenLooks;
    const auto before = std::exchange(m_unclaimed, {});
    for (const int status : {QueueTask::Claimed, QueueTask::InWork})
        for (QueueTask& task : m_database->SelectTasks(status)) {
            // Whether its owner still lives is seen when we try to claim it.
            bool abandoned = TaskClaim::Exists(m_spool, task.id);
            if (!abandoned) {
                // The claim was lost, perhaps with the machine.
                const auto known = before.find(task.id);
                const auto since = m_unclaimed[task.id] = known == before.end() ? now : known->second;
                abandoned = now >= since + secondsUntilAbandoned * CSOAPEngineWorker::second;
            }
            if (abandoned) tasks.push_back(std::move(task));
        }
    return tasks;
}

bool CSOAPEngine::SignDocument(const QueueTask& task) {
    if (std::ranges::any_of(m_finished, [&](const Finished& other) { return other.task.id == task.id; }))
        return false;  // it only waits for the database
    Finished document;
    document.task = task;
    document.claim = TaskClaim(m_spool, task.id);
    if (!document.claim) return false;
    try {
        if (m_settings->IsMultiEngineModus() && !m_database->UpdateDocumentStatusSave(task)) {
            logger.debug("another server has taken task ", task.id);
            document.claim.End();
            return false;
        }
    } catch (const std::exception& error) {
        // Perhaps the row is ours now; then it is found as an abandoned one.
        logger.error("task ", task.id, " could not be claimed: ", database::ErrorText(error));
        return false;
    }
    Sign(document);
    m_finished.push_back(std::move(document));
    if (Clock::now() >= m_written + longestUnfinished) FinishDocuments();
    return true;
}

void CSOAPEngine::Sign(Finished& document) {
    const QueueTask& row = document.task;
    if (document.claim.HasSignedDocument()) {
        logger.info("the document of task ", row.id, " was signed before its server ended");
        document.status = QueueTask::Processed;
        return;
    }
    std::optional<CTaskDescriptor> task = BuildTask(row);
    if (!task) {
        document.message = CMsg::Text(13212);
        GetCore()->LogEvent(event::Error, event::Signature, row.localFilename, document.message);
        return;
    }
    const wxString& source = task->document.getSourcefile();
    // Two tasks for one document: the second signs what the first has made of it.
    if (std::ranges::any_of(m_finished, [&](const Finished& other) { return other.staged.source == source; }))
        FinishDocuments();
    GetCore()->LogEvent(event::Success, event::Signature, source,
                        CMsg::Format(10244, row.filename, int(row.id)));
    SignResultDescriptor result;
    try {
        m_database->UpdateDocumentStatus(row.id, QueueTask::InWork);
    } catch (const std::exception& error) {
        logger.error("task ", row.id, " is not shown as in work: ", database::ErrorText(error));
    }
    try {
        const int answer = SignStaged(&*task, &result, document.staged);
        document.status = answer == EngineSuccess        ? QueueTask::Processed
                          : result.result == LeftInPlace ? QueueTask::Ready
                                                         : QueueTask::Failed;
        document.errorCode = result.errorCode;
        document.message = result.message;
        if (document.status == QueueTask::Failed && result.errorCode == 0)
            document.message = CMsg::Text(10289);
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error("task ", row.id, ": ", error.what());
        document.message = CMsg::Text(10289);
        GetCore()->LogEvent(event::Error, event::Signature, source, document.message);
    }
    if (document.staged && !document.claim.Announce(document.staged.copy, text::path(document.staged.target)))
        logger.warn("task ", row.id, " would be signed again after a crash: ", std::strerror(errno));
    if (task->converted) ::unlink(task->document.getSourcePath().c_str());
}

// Nothing when the document doesn't lie in the spool folder.
std::optional<CTaskDescriptor> CSOAPEngine::BuildTask(const QueueTask& row) const {
    const auto file = platform::pathDirectlyIn(m_spool, text::path(row.localFilename));
    if (!file) return {};
    CTaskDescriptor task;
    const wxString spool = TextOf(m_spool);
    task.document.setSourcedir(spool);
    task.document.setDestdir(spool);
    task.document.setBackupdir(spool);
    task.document.setErrordir(spool);
    task.setDocumentFile(TextOf(*file));
    task.reason = row.reason;
    task.location = row.location;
    task.digestAlgorithm = row.digestAlgorithm;
    task.displayName = row.filename;
    task.token = row.token;
    if (task.document.getFiletype() == FilePdf)
        task.signaturePositionFile = Companion(m_spool, row.positionFile);
    task.parameterFile = Companion(m_spool, row.settingsFile);
    return task;
}

void CSOAPEngine::FinishDocuments() {
    m_written = Clock::now();
    if (m_finished.empty()) return;
    const auto fail = [](Finished& document) {
        document.status = QueueTask::Failed;
        document.message = CMsg::Text(10365);
    };
    // It replaces its source, so it must be whole on the disk before.
    const bool whole = platform::SyncTogether::syncNow();
    std::vector<Finished*> placed;
    for (Finished& document : m_finished) {
        if (!document.staged) continue;
        SignResultDescriptor result;
        if (whole && Place(document.staged, &result) == EngineSuccess)
            placed.push_back(&document);
        else
            fail(document);
        document.staged.Drop();
    }
    if (!platform::SyncTogether::syncNow())
        std::ranges::for_each(placed, [&](Finished* document) { fail(*document); });
    std::erase_if(m_finished, [this](Finished& document) {
        if (!WriteResult(document)) return false;
        document.claim.End();
        return true;
    });
}

bool CSOAPEngine::WriteResult(const Finished& document) {
    try {
        m_database->UpdateDocumentStatus(document.task.id, document.status, document.errorCode,
                                         document.message);
        return true;
    } catch (const std::exception& error) {
        logger.error("the result of task ", document.task.id,
                     " waits for the database: ", database::ErrorText(error));
        return false;
    }
}

// The service that hands the hash values over pads them itself.
void CSOAPEngine::AdjustSignatureSettings(cordelapi::core::CSignatureDescriptor* settings) {
    if (settings->isDigestSignature()) settings->setRASSignatuePadding(0);
}
