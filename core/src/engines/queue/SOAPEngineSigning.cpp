// Which tasks are signed, and how.
#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/queue/SOAPEngine.h"
#include "core/src/engines/queue/SOAPEngineWorker.h"
#include "core/src/remotesign/RemoteSignDocument.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CSOAPEngine");

constexpr int secondsBetweenLooks = 10;
constexpr std::chrono::hours pauseBetweenTidying{1};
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
    std::vector<QueueTask> tasks = NextRemoteSteps(limit);
    std::ranges::move(ReadyTasks(limit), std::back_inserter(tasks));
    if (Clock::now() >= m_nextLookForAbandoned)
        std::ranges::move(AbandonedTasks(), std::back_inserter(tasks));
    if (Clock::now() >= m_nextTidying) Tidy();
    DropWaiting(tasks);
    return tasks;
}

// The newest may all have to wait, and each document or folder that waits may have many rows.
std::vector<QueueTask> CSOAPEngine::ReadyTasks(int limit) {
    for (int rows = limit + int(CountWaiting());; rows *= 2) {
        std::vector<QueueTask> tasks = m_database->SelectTasks(QueueTask::Ready, rows);
        const bool areAll = tasks.size() < size_t(rows);
        DropWaiting(tasks);
        if (!areAll && tasks.size() < size_t(limit) && !IsWaiting(m_spool / "any")) continue;
        if (tasks.size() > size_t(limit)) tasks.resize(size_t(limit));
        return tasks;
    }
}

// If it lies in the spool folder.
Path CSOAPEngine::FileOf(const QueueTask& row) const {
    const std::string name = text::path(row.localFilename);
    return m_spool / (name.empty() ? "." + std::to_string(row.id) : name);  // heads of batches have none
}

void CSOAPEngine::DropWaiting(std::vector<QueueTask>& tasks) {
    const bool noneWaits = CountWaiting() == 0;
    std::erase_if(tasks, [&](const QueueTask& task) {
        return IsUnreported(task.id) || (!noneWaits && IsWaiting(FileOf(task), task.remote.IsFirst()));
    });
}

// Drops what servers that were killed have left beside documents whose rows need it no more: front ends
// delete rows whenever they like.
void CSOAPEngine::Tidy() {
    for (const long long task : TaskClaim::In(m_spool)) {
        TaskClaim claim(m_spool, task);
        if (!claim) continue;
        if (m_database->IsUnfinished(task))
            claim.GiveBack();
        else
            claim.End();
    }
    if (IsRemoteSigning()) RemoteSignDocument::DiscardWithdrawn(m_spool);
    m_nextTidying = Clock::now() + pauseBetweenTidying;
}

std::vector<QueueTask> CSOAPEngine::AbandonedTasks() {
    std::vector<QueueTask> tasks;
    const auto now = Clock::now();
    m_nextLookForAbandoned = now + secondsBetweenLooks * CSOAPEngineWorker::second;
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

// Its owner may have gone on, and only then have been killed.
bool CSOAPEngine::ReadAgain(QueueTask& abandoned) {
    for (QueueTask& task : m_database->SelectTasks(abandoned.status)) {
        if (task.id != abandoned.id) continue;
        abandoned = std::move(task);
        return true;
    }
    return false;
}

bool CSOAPEngine::Take(QueueTask& row, TaskClaim& claim) {
    if (!claim) return false;
    const auto start = Clock::now();
    try {
        if ((row.IsTaken() && !ReadAgain(row)) ||
            (m_settings->IsMultiEngineModus() && !m_database->UpdateDocumentStatusSave(row))) {
            logger.debug("another server has taken task ", row.id);
            claim.GiveBack();
            return false;
        }
    } catch (const std::exception& error) {
        // Perhaps the row is ours now; then it is found as an abandoned one.
        logger.error("task ", row.id, " could not be claimed: ", database::ErrorText(error));
        if (!database::IsAway(error)) LetWait(FileOf(row), shareOfOthers * (Clock::now() - start));
        return false;
    }
    m_database->ShowInWork(row);
    return true;
}

bool CSOAPEngine::SignDocument(QueueTask row) {
    // Each would wait for the service's time-out again.
    if (!row.remote.IsFirst() && Clock::now() < m_serviceBack) return false;
    if (IsWaiting(FileOf(row), row.remote.IsFirst())) return false;  // since one before it has failed
    logger.debug("task ", row.id, " [", text::utf8(row.localFilename),
                 "]: ", text::utf8(CRemoteSignTaskDescriptor::StepText(row.remote.step)));
    Document document{row.id, FileOf(row), TaskClaim(m_spool, row.id)};
    if (!Take(row, document.claim)) return false;
    document.report = [this, id = row.id, before = row.statusBefore](const SignResultDescriptor& result) {
        const int status = result.result == LeftInPlace ? before
                           : result.IsSigned()          ? int(QueueTask::Processed)
                                                        : int(QueueTask::Failed);
        m_database->UpdateDocumentStatus(id, status, result.errorCode, result.message);
    };
    std::optional<CTaskDescriptor> task;
    if (row.isBatch && IsRemoteSigning()) {
        SignBatch(row, document);
    } else if (!FindDocument(row, task)) {
        document.result.result = LeftInPlace;
    } else if (task) {
        GetCore()->LogEvent(event::Success, event::Signature, task->document.getSourcefile(),
                            CMsg::Format(msg::TaskQueued, row.filename, int(row.id)));
        if (IsRemoteSigning())
            SignRemotely(row, *task, document);
        else
            SignInPlace(*task, document);
    } else {
        document.result.result = Failed;
        document.result.message = CMsg::Text(msg::OutsideSpoolFolder);
        GetCore()->LogEvent(event::Error, event::Signature, row.localFilename, document.result.message);
    }
    Add(std::move(document));
    return true;
}

// False while the spool folder is away: without it nobody knows what lies there.
bool CSOAPEngine::FindDocument(const QueueTask& row, std::optional<CTaskDescriptor>& task) {
    task = BuildTask(row);
    if (task && task->document.getSource()) return true;
    const Path any = m_spool / "any";
    if (IsWaiting(any) || WaitsForFolder(any, {})) return false;
    task = BuildTask(row);  // the folder may have come back since the first look
    return true;
}

// Nothing when the document doesn't lie in the spool folder.
std::optional<CTaskDescriptor> CSOAPEngine::BuildTask(const QueueTask& row) const {
    const auto file = platform::pathDirectlyIn(m_spool, text::path(row.localFilename));
    if (!file) return {};
    platform::putBackIfMissing(*file);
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
