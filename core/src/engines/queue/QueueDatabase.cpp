/*
 * Translates between the rows of the shared tables and the types of the signing server.
 * ReadVersion has to come first, because the statements leave out columns that the schema doesn't
 * have yet, and UseEngine next, because it sets the engine that later statements are about. Tasks
 * are then read by status, claimed with a conditional update, shown as in work and finally given a
 * result. For a remote signature, the state of the process is written to the row and read from
 * there again, so that the next step can start from the row alone.
 */
#include "core/src/engines/queue/QueueDatabase.h"

#include <utility>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/EventWords.h"

using database::Integer;
using database::Text;
using database::Value;
using Quillmark::Configuration::CSOAPSelfCreateEngineSettings;

namespace {

constexpr size_t longestMessage = 1024;

std::string Bytes(const wxString& text) {
    return cordelapi::text::utf8(text);
}

std::string Now() {
    return event::LocalTime("%Y-%m-%d %H:%M:%S");
}

// As front ends expect them, who show them on their pages.
wxString WithoutQuotes(wxString message) {
    message.Replace("'", "");
    message.Replace("\"", "");
    // Trim takes blanks off the right end only. The limit counts characters, so the UTF-8 text
    // that is stored may have more than 1024 bytes.
    return message.Trim().Left(longestMessage);
}

CRemoteSignTaskDescriptor RemotePartOf(const database::Row& row) {
    CRemoteSignTaskDescriptor remote;
    remote.login = Text(row, "remotesignlogin");
    remote.email = Text(row, "remotesignemail");
    // Rows without a login of their own use the mail address as login.
    if (remote.login.empty()) remote.login = remote.email;
    remote.passwordData = Text(row, "remotesignpwdata");
    remote.passwordSalt = Text(row, "remotesignpwsalt");
    remote.tan = Text(row, "remotesigntan");
    remote.tanSalt = Text(row, "remotesigntansalt");
    remote.processId = Text(row, "remotesignprocessid");
    remote.processMode = int(Integer(row, "remotesignprocessmode", -1));
    remote.userSessionSalt = Text(row, "remotesignusersessionsalt");
    remote.userSessionContent = Text(row, "remotesignusersessioncontent");
    return remote;
}

// When its server has ended, a remote signature goes on where that one began. A TAN may have been sent
// already, and counts once.
int StatusBefore(const QueueTask& task) {
    // A row with status 4 gives 15 if it has a process id and 2 if it has none. A row that no
    // server has taken, say with 14, keeps its status.
    return !task.IsTaken()                  ? task.status
           : !task.remote.processId.empty() ? QueueTask::SignatureAwaited
                                            : QueueTask::Ready;
}

// Gets the status from before the task was taken, so Claimed and InWork don't turn up here. Ready
// and the batch states begin a new signature.
int StepAfter(int status) {
    switch (status) {
        case QueueTask::TanReceived:
            return CRemoteSignTaskDescriptor::TAN_RECIEVED;
        case QueueTask::SignatureAwaited:
            return CRemoteSignTaskDescriptor::WAITING_SIGN;
        case QueueTask::NewTanWanted:
            return CRemoteSignTaskDescriptor::REQUEST_TAN;
        default:
            return CRemoteSignTaskDescriptor::PROCESS_SIGN;
    }
}

}

QueueDatabase::QueueDatabase(const CSOAPNodeDescriptor& settings, bool remote)
    : m_connection(settings.GetDSN(), settings.GetUser(), settings.GetPassword(), true), m_remote(remote) {}

int QueueDatabase::ReadVersion() {
    m_connection.Query("SELECT dbversion FROM dbinfo", {},
                       [this](const database::Row& row) { m_version = int(Integer(row, "dbversion")); });
    // Without a row in `dbinfo` the former value stays, at first 0, which is below each version
    // that is asked for here.
    return m_version;
}

std::optional<int> QueueDatabase::FindEngine(const wxString& name) {
    std::optional<int> found;
    m_connection.Query("SELECT id FROM engines WHERE lower(name) = lower(:name)", {Bytes(name)},
                       [&](const database::Row& row) {
                           // Names that differ only in case are the same engine here. If several
                           // rows match, the first one delivered counts, and the statement sets no
                           // order.
                           if (!found) found = int(Integer(row, "id"));
                       });
    return found;
}

void QueueDatabase::CreateEngine(const CSOAPSelfCreateEngineSettings& settings) {
    // With -1 the database draws the id from its sequence. That is an SQL expression and can't be
    // passed as a value, so the id is put into the text; being an int, it needs no quoting.
    const int id = settings.getEngineIdEnv();
    m_connection.Execute(
        "INSERT INTO engines (id, name, spooldir, faileddir, signcertfile, statusid, objectstoragetype, "
        "s3endpoint, s3accesskey, s3secretkey, s3bucket) VALUES(" +
            (id == -1 ? std::string("NEXTVAL('sq_engines')") : std::to_string(id)) +
            ", :name, :spool, :failed, :cert, :status, :storage, :endpoint, :access, :secret, :bucket)",
        {Bytes(settings.getEngineNameEnv()), Bytes(settings.getSpoolFolderEnv()),
         Bytes(settings.getErrorFolderEnv()), Bytes(settings.getSignCertFileEnv()), Stopped,
         settings.getStorageTypeEnv(), Bytes(settings.getS3EndpointEnv()),
         Bytes(settings.getS3AccesskeyEnv()), Bytes(settings.getS3SeckertkeyEnv()),
         Bytes(settings.getS3BucketEnv())});
}

QueueDatabase::Engine QueueDatabase::UseEngine(int id) {
    // Set even if there is no such row. The caller notices that by the missing name and folder.
    m_engine = id;
    Engine engine;
    m_connection.Query("SELECT name, spooldir, signcertfile FROM engines WHERE id = :id", {m_engine},
                       [&](const database::Row& row) {
                           const auto text = [&](const char* column) {
                               // Keeps a null column apart from an empty text: only null gives
                               // nothing.
                               return row.at(column) ? std::optional(Text(row, column)) : std::nullopt;
                           };
                           engine = {text("name"), text("spooldir"), Text(row, "signcertfile")};
                       });
    return engine;
}

void QueueDatabase::UpdateEngineStatus(EngineStatus status, const Server& server) {
    // Columns and values grow side by side, and the values stand in the order of their
    // placeholders. A new column needs both, or none if it is set to a literal such as null.
    std::string columns = "statusid = :status";
    std::vector<Value> values{status};
    const auto set = [&](int since, const char* column, const Value& value) {
        // Leaves out a column that is newer than the schema, as the database would refuse the
        // whole statement. With version 14, a running engine gets its start time and version, but
        // nothing on batches or remote signing.
        if (m_version < since) return;
        columns += std::string(", ") + column + " = :" + column;
        values.push_back(value);
    };
    if (status == Stopped) {
        columns += ", starttime = null";
        if (m_version >= 15) columns += ", batchsigningsupported = 0";
        if (m_version >= 16) columns += ", isremotesignengine = 0, remotesignconnector = null";
    } else {
        // A pause keeps the start time. The version is cut to 50 characters before schema 14, and
        // to 100 from then on.
        if (status == Running) set(0, "starttime", Now());
        set(11, "version", Bytes(server.version.Left(m_version < 14 ? 50 : 100)));
    }
    if (status == Running) {
        set(15, "batchsigningsupported", server.signsBatches);
        set(16, "isremotesignengine", server.signsRemotely);
        set(16, "remotesignconnector", Bytes(server.signature));
    }
    values.emplace_back(m_engine);
    m_connection.Execute("UPDATE engines SET " + columns + " WHERE id = :id", values);
}

void QueueDatabase::UpdateEngineLastRunTime(EngineStatus status) {
    // Older schemas lack the column, and then the status isn't written here either.
    if (m_version < 12) return;
    m_connection.Execute("UPDATE engines SET lastruntime = :now, statusid = :status WHERE id = :id",
                         {Now(), status, m_engine});
}

std::vector<QueueTask> QueueDatabase::SelectTasks(int status, int limit) {
    // Completes the "ORDER BY id" of Select: a limit of 5 gives "ORDER BY id DESC FETCH FIRST 5
    // ROW ONLY".
    return Select(" DESC" + (limit > 0 ? " FETCH FIRST " + std::to_string(limit) + " ROW ONLY" : ""), status);
}

std::vector<QueueTask> QueueDatabase::SelectBatchItems(int status) {
    return Select("", status);
}

std::vector<QueueTask> QueueDatabase::Select(const std::string& order, int status) {
    // The conditions under which columns are added here must match those in the function below
    // that reads them.
    std::string statement =
        "SELECT id, token, localfilename, filename, reason, location, statusid, signposfilename, "
        "digestalgorithm";
    if (m_remote)
        statement +=
            ", remotesignlogin, remotesignpwdata, remotesignpwsalt, remotesignaction, remotesigntan, "
            "remotesigntansalt, remotesignprocessid, remotesignprocessmode, remotesignusersessionsalt, "
            "remotesignusersessioncontent, remotesignemail";
    if (m_version >= 13) statement += ", settingsfile";
    if (m_version >= 15) statement += ", batchtoken, batchsigning";
    statement += " FROM tasks WHERE engineid = :engine AND statusid = :status ORDER BY id" + order;

    std::vector<QueueTask> tasks;
    m_connection.Query(statement, {m_engine, status}, [&](const database::Row& row) {
        QueueTask& task = tasks.emplace_back();
        task.id = Integer(row, "id", -1);
        task.status = int(Integer(row, "statusid", -1));
        task.token = Text(row, "token");
        task.localFilename = Text(row, "localfilename");
        task.filename = Text(row, "filename");
        task.reason = Text(row, "reason");
        task.location = Text(row, "location");
        task.positionFile = Text(row, "signposfilename");
        task.digestAlgorithm = Text(row, "digestalgorithm");
        if (m_version >= 13) task.settingsFile = Text(row, "settingsfile");
        if (m_version >= 15) {
            task.isBatch = Integer(row, "batchsigning") != 0;
            task.batchToken = Text(row, "batchtoken");
        }
        if (m_remote) task.remote = RemotePartOf(row);
        // Needs the status and the process id, so it follows both. The step comes last, because
        // the assignment of the remote part would overwrite it.
        task.statusBefore = StatusBefore(task);
        task.remote.step = StepAfter(task.statusBefore);
    });
    return tasks;
}

bool QueueDatabase::IsUnfinished(long long task) {
    // A row that has been deleted counts as finished: nobody waits for it.
    bool unfinished = false;
    m_connection.Query("SELECT statusid FROM tasks WHERE id = :id", {task}, [&](const database::Row& row) {
        const long long status = Integer(row, "statusid");
        unfinished = status != QueueTask::Processed && status != QueueTask::Failed &&
                     status != QueueTask::BatchProcessed && status != QueueTask::BatchFailed;
    });
    return unfinished;
}

bool QueueDatabase::UpdateDocumentStatusSave(QueueTask& task) {
    // The task counts as claimed in memory even if another server was faster, so after false the
    // caller must not go on with it. What was read remains in statusBefore.
    const int read = std::exchange(task.status, QueueTask::Claimed);
    // The database compares and sets in one step. If two servers have both read status 2, the
    // first update changes one row, and the second finds 3 there and changes none.
    return m_connection.Execute(
               "UPDATE tasks SET statusid = :claimed, processed = :now WHERE id = :id AND statusid = :read",
               {QueueTask::Claimed, Now(), task.id, read}) == 1;
}

// Whatever holds it up, it never comes after a result.
void QueueDatabase::ShowInWork(const QueueTask& task) {
    // The condition on the status makes a late update harmless: once a result is in the row, it
    // matches nothing. The task itself keeps its status, as only the row changes.
    m_connection.Send(
        "UPDATE tasks SET statusid = :status, remotemsg = '', processresult = 0, processed = :now "
        "WHERE id = :id AND statusid = :read",
        {QueueTask::InWork, Now(), task.id, task.status});
}

void QueueDatabase::UpdateDocumentStatus(long long task, int status, int result, const wxString& message) {
    // Sets the status whatever it was before, and replaces message and result of an earlier
    // attempt, by default with an empty text and 0.
    m_connection.Execute(
        "UPDATE tasks SET statusid = :status, remotemsg = :message, processresult = :result, "
        "processed = :now WHERE id = :id",
        {status, Bytes(WithoutQuotes(message)), result, Now(), task});
}

void QueueDatabase::UpdateDocuStatusSetProcess(long long task, int status,
                                               const CRemoteSignTaskDescriptor& step,
                                               const SignResultDescriptor& result) {
    std::string columns = "statusid = :status, remotesignprocessid = :process, remotesignprocessmode = :mode";
    // Process id and mode are written at each step, even if empty, and so replace those of the
    // step before.
    std::vector<Value> values{status, Bytes(result.processId), result.processMode};
    const auto set = [&](const char* column, const wxString& value) {
        columns += std::string(", ") + column + " = :" + column;
        values.emplace_back(Bytes(value));
    };
    // The hash belongs to the process that the address leads to. A step that brings no new address
    // leaves all three columns as they are.
    if (!result.processUrl.empty()) {
        set("remotesignprocessurl", result.processUrl);
        set("remotesignhashalgo", step.hashAlgorithm);
        set("remotesignhashhexstr", step.hashValue);
    }
    // The session may be renewed without a new address. If neither has come, the stored session
    // stays for the next step.
    if (!result.processUrl.empty() || !result.userSessionContent.empty()) {
        set("remotesignusersessionsalt", result.userSessionSalt);
        set("remotesignusersessioncontent", result.userSessionContent);
    }
    values.emplace_back(task);
    m_connection.Execute("UPDATE tasks SET " + columns + " WHERE id = :id", values);
}

void QueueDatabase::UpdateDocuClearTAN(long long task) {
    // Code and salt go together, so that the next read of the row finds no TAN.
    m_connection.Execute("UPDATE tasks SET remotesigntan = null, remotesigntansalt = null WHERE id = :id",
                         {task});
}
