#pragma once

#include <optional>

#include "core/src/config/SOAPNodeDescriptor.h"
#include "core/src/database/Database.h"
#include "core/src/remotesign/RemoteSignBatch.h"

// A row of the table `tasks`: a document that a front end has put into the spool folder of its engine.
struct QueueTask {
    enum Status {
        Ready = 2,
        Claimed = 3,  // by one of several servers
        InWork = 4,
        Processed = 6,
        Failed = 7,
        // While a remote signature goes on. What the front end answers is in the right column.
        TanNeeded = 13,
        TanReceived = 14,
        SignatureAwaited = 15,
        NewTanNeeded = 16,
        NewTanWanted = 17,
        // Documents that are signed with the head of their batch.
        BatchReady = 20,
        BatchWaiting = 21,
        BatchProcessed = 22,
        BatchFailed = 23,
    };

    long long id = -1;
    int status = -1;
    int statusBefore = -1;  // it was taken by a server; else the same
    wxString token;
    wxString localFilename;  // in the spool folder
    wxString filename;       // for people
    wxString reason, location, digestAlgorithm;
    wxString positionFile, settingsFile;  // in the spool folder, too
    bool isBatch = false;
    wxString batchToken;
    CRemoteSignTaskDescriptor remote;

    bool IsTaken() const { return status == Claimed || status == InWork; }
};

// The tables that a front end and its signing servers share: `dbinfo` with the version of their schema,
// `engines` and `tasks`. All functions throw when the database is away or refuses.
class QueueDatabase {
public:
    enum EngineStatus { Stopped = 1, Running = 2, Paused = 3 };
    static constexpr int oldestVersion = 9;

    // One row of `engines`. Without a name or folder there is nothing to work for.
    struct Engine {
        std::optional<wxString> name, spoolFolder;
        wxString certificateFile;
    };
    // What the row says about the server that works for it.
    struct Server {
        wxString version;
        bool signsRemotely = false, signsBatches = false;
        wxString signature;  // service and kind of signature
    };

    // `remote`: tasks come with what a remote signing service needs.
    QueueDatabase(const CSOAPNodeDescriptor& settings, bool remote);

    void Open() { m_connection.Open(); }
    void EndWithin(std::chrono::seconds time) { m_connection.EndWithin(time); }
    int ReadVersion();
    int GetVersion() const { return m_version; }

    std::optional<int> FindEngine(const wxString& name);
    void CreateEngine(const Quillmark::Configuration::CSOAPSelfCreateEngineSettings& settings);
    // The one that everything below is about.
    Engine UseEngine(int id);
    void UpdateEngineStatus(EngineStatus status, const Server& server);
    void UpdateEngineLastRunTime(EngineStatus status);

    // The newest first, at most `limit` (0: all).
    std::vector<QueueTask> SelectTasks(int status, int limit = 0);
    // The oldest first.
    std::vector<QueueTask> SelectBatchItems(int status);

    // Whether somebody will still ask what became of a task.
    bool IsUnfinished(long long task);

    // Of several servers that try, one succeeds.
    bool UpdateDocumentStatusSave(QueueTask& task);
    void ShowInWork(const QueueTask& task);  // signing needn't wait for that
    void UpdateDocumentStatus(long long task, int status, int result = 0, const wxString& message = "");
    // What the next step of a remote signature needs.
    void UpdateDocuStatusSetProcess(long long task, int status, const CRemoteSignTaskDescriptor& step,
                                    const SignResultDescriptor& result);
    void UpdateDocuClearTAN(long long task);
    // All of these that `updates` makes, or none.
    void Together(const std::function<void()>& updates) { m_connection.Together(updates); }

private:
    std::vector<QueueTask> Select(const std::string& order, int status);

    database::Connection m_connection;
    const bool m_remote;
    int m_version = 0;
    long long m_engine = -1;
};
