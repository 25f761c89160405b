#pragma once

#include <map>

#include "core/src/engines/DatabaseEngine.h"
#include "core/src/engines/queue/QueueDatabase.h"

class CSOAPEngineWorker;

// Signs documents that a front end, such as a web service or a mail gateway, hands in by a database: one row
// for each document in the engine's spool folder, where it is signed in its place.
class CSOAPEngine : public DatabaseEngine {
public:
    CSOAPEngine();
    ~CSOAPEngine() override;

    int Initialize(IEngineHost* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Pause() override;
    int Resume() override;
    int Stop() override;
    wxString GetEngineName() override;

    // For the worker.
    // Tasks to be signed now, and among them those of servers that were killed.
    std::vector<QueueTask> NextTasks(int limit);
    // False: it was left to another server, or to a later pass.
    bool SignDocument(QueueTask row);
    void UpdateEngineLastRunTimeIfDue();
    // The queue can't be worked on any more.
    int Abort(const wxString& reason);

private:
    void ReportTogether(const std::function<void()>& reports) override { m_database->Together(reports); }
    bool OpenDatabase();
    bool CheckDatabaseVersion();
    bool RetrieveEngine();
    int FindOrCreateEngine(Quillmark::Configuration::CSOAPSelfCreateEngineSettings& settings);
    void UpdateEngineStatus(QueueDatabase::EngineStatus status);
    QueueDatabase::Server DescribeServer() const;
    // Several servers may work for one row. The last one clears what it says of them.
    void Join();
    void Leave();
    bool SaveSignCertToFile();
    bool DeleteSignCertFile();

    std::vector<QueueTask> ReadyTasks(int limit);
    std::vector<QueueTask> AbandonedTasks();
    // False: another server has it.
    bool Take(QueueTask& row, TaskClaim& claim);
    bool ReadAgain(QueueTask& abandoned);  // false: it's no longer in that state
    void Tidy();
    platform::Path FileOf(const QueueTask& task) const;
    std::optional<CTaskDescriptor> BuildTask(const QueueTask& task) const;
    bool FindDocument(const QueueTask& row, std::optional<CTaskDescriptor>& task);
    void DropWaiting(std::vector<QueueTask>& tasks);  // whose turn it isn't

    // Where a remote service signs.
    // Beyond the first: the signer has answered, or may have.
    std::vector<QueueTask> NextRemoteSteps(int limit);
    std::vector<QueueTask> AwaitedSignatures(int limit);
    void SignRemotely(QueueTask row, CTaskDescriptor& task, Document& document);
    void EndStep(const wxString& file, SignResultDescriptor& result);
    // Answers the new status.
    int ReportStep(const QueueTask& row, const SignResultDescriptor& result);

    // Batches: the row of the head goes through the steps, for documents with rows of their own.
    struct BatchItem {
        long long id;
        TaskClaim claim;
        CTaskDescriptor task;
        bool isSigned = false;
        int errorCode = 0;
        wxString message{};
    };
    void SignBatch(const QueueTask& head, Document& document);
    bool FindItems(const QueueTask& head, std::vector<BatchItem>& items);
    void SignItems(const QueueTask& head, std::vector<BatchItem>& items, SignResultDescriptor& result);
    void ReportBatch(const QueueTask& head, std::vector<BatchItem>& items,
                     const SignResultDescriptor& result);

    CSOAPNodeDescriptor* m_settings = nullptr;  // part of the base's configuration
    std::unique_ptr<QueueDatabase> m_database;
    platform::Path m_spool;
    wxString m_certificateFile;
    std::optional<platform::TargetFile> m_savedCertificate;  // in the folder that had this name then
    platform::Descriptor m_presence;  // a file there, with a lock that all running servers share
    std::unique_ptr<CSOAPEngineWorker> m_worker;

    // The worker's.
    Clock::time_point m_lastRun{}, m_nextLookForAbandoned{}, m_nextTidying{};
    Clock::time_point m_serviceBack{};  // until then waiting signatures are left alone
    bool m_asksForSignatures = false;
    long long m_lastAskedFor = 0;
    std::map<long long, Clock::time_point> m_unclaimed;  // in work by nobody that we know of, since when
};
