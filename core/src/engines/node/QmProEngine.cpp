/*
 * Polls a shared table for the waiting tasks of this node, signs the files they name in place, and
 * writes the outcome back to their rows. Initialize opens the database, looks up site and node,
 * and creates the worker; Start needs that worker, whose thread calls SignTasks every two seconds.
 * Each round reads the tasks, and SignDocument checks the path, claims the file, reads the status
 * once more and signs. Documents then go to the base class with a function that reports their
 * result, and FinishDocuments runs at both ends of a round. The engine's own status is kept in its
 * row of `engines`.
 */
#include "core/src/engines/node/QmProEngine.h"

#include <algorithm>
#include <cerrno>

#include "core/src/config/Configuration.h"
#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Log.h"

using database::Integer;
using database::Text;

namespace {

const platform::Logger logger("Quillmark.QmProEngine");

// Values of `tasks.statusid`. SelectTasks asks for Waiting alone, so a task is no longer picked
// once one of the other two is written.
enum TaskStatus { Waiting = 1, TaskSigned = 3, TaskFailed = 4 };

// Whether a path that somebody has named leads to a place for a signed document. A folder that is missing
// where others lie doesn't come back by itself; one of a network share does, whose mount point is empty.
enum class Way { Open, Away, None };
// Relative paths, paths without a file name and those with a ".." component are refused before the
// disk is touched. For the others, the attempt to open the target folder decides, and errno tells
// why it failed.
Way WayTo(const platform::Path& file) {
    if (!file.is_absolute() || !file.has_filename() || std::ranges::count(file, "..") > 0) return Way::None;
    if (platform::TargetFile(file.parent_path(), file))
        return filing::IsWritableFolder(file.parent_path()) ? Way::Open : Way::None;
    // Waiting doesn't cure these, so the task may fail at once. No call may come between the
    // attempt above and these tests, as it could change errno.
    for (const int problem : {ELOOP, ENOTDIR, EACCES, EPERM, ENAMETOOLONG})
        if (errno == problem) return Way::None;
    // Other problems, such as an I/O error, are taken as passing: a task that is given up wrongly
    // would not be tried again.
    if (errno != ENOENT) return Way::Away;
    platform::Path folder = file.parent_path();
    std::error_code unknown;
    // Climbs to the nearest folder that exists. For /mnt/share/in/a.pdf with only /mnt/share
    // there, the result is Away if that folder is empty, and None if it holds anything else.
    for (; !platform::fileFacts(folder); folder = folder.parent_path())
        if (std::filesystem::is_symlink(folder, unknown)) return Way::Away;  // to a volume that is away
    return std::filesystem::is_empty(folder, unknown) ? Way::Away : Way::None;
}

}

CQmProEngine::CQmProEngine() = default;

CQmProEngine::~CQmProEngine() {
    // The worker goes first, since its thread uses this engine and the database connection.
    m_worker.reset();
    if (!m_database) return;
    m_database->EndWithin(farewell);
    UpdateEngineStatus(Ended);
}

wxString CQmProEngine::GetEngineName() {
    return CMsg::Text(msg::NodeName);
}

void CQmProEngine::Log(event::Severity severity, event::Module module, const wxString& message) {
    GetCore()->LogEvent(severity, module, message);
}

int CQmProEngine::Initialize(IEngineHost* core) {
    const int result = CBaseEngine::Initialize(core);
    m_settings = GetConfig()->GetQMProDescriptor();
    auto connection = std::make_unique<database::Connection>(m_settings->GetDSN(), m_settings->GetUser(),
                                                             m_settings->GetPassword(), true);
    try {
        connection->Open();
    } catch (const std::exception& error) {
        logger.error("got ", StartFailure(error));
        Log(event::Error, event::Configuration, CMsg::Text(msg::DatabaseNotConnected));
        return EngineMisconfigured;
    }
    // Kept only once it is open. Stop and the destructor take an empty pointer to mean that there
    // is no status to write.
    m_database = std::move(connection);
    Log(event::Success, event::BaseApplication, CMsg::Text(msg::NodeDatabaseConnected));
    if (!RetrieveSiteId() || !RetrieveNodeId()) {
        Log(event::Error, event::Configuration, CMsg::Text(msg::NodeAccessIncomplete));
        return result;  // it can't be started
    }
    InitQueueList();
    // Created last: Start takes the worker as the sign that site and node were found.
    m_worker = std::make_unique<CQmProEngineWorker>(*this);
    Log(event::Success, event::Configuration, CMsg::Text(msg::NodeInitialized));
    UpdateEngineStatus(Stopped);
    return EngineSuccess;
}

bool CQmProEngine::RetrieveSiteId() {
    return Retrieve("SELECT name FROM sites WHERE id = :id", m_settings->GetSiteId(),
                    [](const database::Row& row) { return CMsg::Format(msg::SiteFound, Text(row, "name")); });
}

bool CQmProEngine::RetrieveNodeId() {
    return Retrieve("SELECT name, comment FROM engines WHERE id = :id", m_settings->GetNodeId(),
                    [](const database::Row& row) {
                        return CMsg::Format(msg::NodeRegistered, Text(row, "name"), Text(row, "comment"));
                    });
}

// Whether there is such a row, and it has a name.
bool CQmProEngine::Retrieve(const char* statement, int id, wxString (*announce)(const database::Row&)) {
    // Stays empty when there is no row, when the name is null or when the query throws, so it
    // serves as the result too.
    wxString announcement;
    try {
        m_database->Query(statement, {id}, [&](const database::Row& row) {
            if (row.at("name")) announcement = announce(row);
        });
    } catch (const std::exception& error) {
        logger.error("got ", StartFailure(error));
        Log(event::Error, event::BaseApplication, CMsg::Text(msg::NodeDatabaseError));
    }
    if (!announcement.empty()) Log(event::Success, event::BaseApplication, announcement);
    return !announcement.empty();
}

// Their names are only told to people.
void CQmProEngine::InitQueueList() {
    try {
        m_database->Query("SELECT id, name, comment FROM queues", {}, [this](const database::Row& row) {
            m_queues.emplace(Integer(row, "id"), Text(row, "name") + "(" + Text(row, "comment") + ")");
        });
        Log(event::Success, event::BaseApplication, CMsg::Text(msg::NodeFoldersFound));
    } catch (const std::exception& error) {
        logger.error("got ", database::ErrorText(error));
        Log(event::Error, event::BaseApplication, CMsg::Text(msg::NodeFoldersMissing));
    }
}

wxString CQmProEngine::GetQueueName(long long queue) const {
    const auto found = m_queues.find(queue);
    // Also the answer for all queues when their list could not be read, which doesn't keep the
    // engine from working.
    return found == m_queues.end() ? wxString("<unknown>") : found->second;
}

int CQmProEngine::Start(bool silent, const wxString& pin) {
    if (IsRemoteSigning()) return RefuseRemoteSigning();
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;
    // The base class has started already, and must be stopped again before the refusal.
    if (!m_worker) {
        CBaseEngine::Stop();
        UpdateEngineStatus(Stopped);
        return EngineUnsupported;
    }
    UpdateEngineStatus(Running);
    m_worker->start();
    return result;
}

// The worker looks at the state of the engine before each task.
int CQmProEngine::Pause() {
    const int result = CBaseEngine::Pause();
    UpdateEngineStatus(Paused);
    return result;
}

int CQmProEngine::Resume() {
    const int result = CBaseEngine::Resume();
    UpdateEngineStatus(Running);
    return result;
}

int CQmProEngine::Stop() {
    // The state changes first, so that a round under way ends before its next task instead of
    // working through the whole list.
    const int result = CBaseEngine::Stop();
    if (m_database) m_database->EndWithin(farewell);
    if (m_worker) m_worker->stop();
    if (m_database) UpdateEngineStatus(Stopped);
    return result;
}

void CQmProEngine::UpdateEngineStatus(NodeStatus status) {
    try {
        m_database->Execute("UPDATE engines SET statusid = :status WHERE id = :id",
                            {status, m_settings->GetNodeId()});
    } catch (const std::exception& error) {
        // Signing doesn't depend on this row, so a failed write is logged and the change of state
        // goes on.
        logger.error("the node's status was not written: ", database::ErrorText(error));
    }
}

void CQmProEngine::SignTasks() {
    platform::SyncTogether together;
    // Comes before the look at the state: results of earlier rounds are still dealt with while the
    // engine is paused.
    FinishDocuments();
    if (GetState() != EngineRunning) return;
    try {
        for (const Task& task : SelectTasks()) {
            if (GetState() != EngineRunning) break;
            SignDocument(task);
        }
        m_isAway = false;
    } catch (const std::exception& error) {
        logger.error("got ", database::ErrorText(error));
        // The exchange yields the former value, so the operator hears of an outage once and not
        // every two seconds. A later round that gets through clears the flag, and the next outage
        // is told again.
        if (!std::exchange(m_isAway, true))
            Log(event::Error, event::BaseApplication, CMsg::Text(msg::NodeDatabaseError));
    }
    FinishDocuments();
}

std::vector<CQmProEngine::Task> CQmProEngine::SelectTasks() {
    std::vector<Task> tasks;
    m_database->Query(
        "SELECT id, queueid, filename FROM tasks WHERE engineid = :engine AND statusid = :status",
        {m_settings->GetNodeId(), Waiting}, [&](const database::Row& row) {
            tasks.push_back(
                {Integer(row, "id"), Integer(row, "queueid"), SettingPath(Text(row, "filename"))});
        });
    // A signed document whose result isn't written yet still has the status Waiting in its row.
    // Without this it would be signed a second time.
    std::erase_if(tasks, [this](const Task& task) { return IsUnreported(task.id); });
    return tasks;
}

// Another server may have signed it since the tasks were read.
bool CQmProEngine::IsStillWaiting(long long task) {
    // Stays false if the row has been deleted meanwhile, so such a task is dropped.
    bool isWaiting = false;
    m_database->Query("SELECT statusid FROM tasks WHERE id = :id", {task},
                      [&](const database::Row& row) { isWaiting = Integer(row, "statusid") == Waiting; });
    return isWaiting;
}

// Returns without a report wherever the task should stay as it is: the row keeps its status, and a
// later round finds it again if it still waits. Only a document that was tried, or whose path
// leads nowhere, reaches Add.
void CQmProEngine::SignDocument(Task row) {
    if (IsWaiting(row.file)) return;
    const Way way = WayTo(row.file);
    // Links to its folder are followed once, here: who changes one between two steps would else bring the
    // document to the place of another.
    std::error_code away;
    const platform::Path folder = std::filesystem::canonical(row.file.parent_path(), away);
    if (way == Way::Open && !away) row.file = folder / row.file.filename();
    if (IsWaiting(row.file)) return;  // under the name that it has from here on
    Document document{row.id, row.file};
    CTaskDescriptor task;
    task.document.processFile(row.file);
    const wxString file = task.document.getSourcefile();
    if (way == Way::Away && WaitsForFolder(row.file, {})) return;
    if (way == Way::None) {
        // Another server may have dealt with the task already; its result must not be overwritten
        // with a failure.
        if (!IsStillWaiting(row.id)) return;
        document.result.result = Failed;
        GetCore()->LogEvent(event::Error, event::Signature, file, CMsg::Text(msg::TaskLeadsNowhere));
    } else {
        // The claim comes before the second look at the status. The other way round, another
        // server could sign and finish between the two, and the document would be signed twice.
        document.claim = TaskClaim(row.file.parent_path(), row.id);
        if (!document.claim) return;
        if (!IsStillWaiting(row.id)) return document.claim.GiveBack();
        platform::putBackIfMissing(filing::PlaceOf("", row.file).path());
        GetCore()->LogEvent(event::Success, event::Signature, file,
                            CMsg::Format(msg::TaskReceived, GetQueueName(row.queue), int(row.id)));
        SignInPlace(task, document);
    }
    // The id is copied, because the report is handed on with the document and outlives this call.
    // A document left in place writes nothing, so its row stays at Waiting.
    document.report = [this, id = row.id](const SignResultDescriptor& result) {
        if (result.result == LeftInPlace) return;
        m_database->Execute("UPDATE tasks SET statusid = :status WHERE id = :id",
                            {result.IsSigned() ? TaskSigned : TaskFailed, id});
    };
    Add(std::move(document));
}
