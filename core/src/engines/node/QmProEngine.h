#pragma once

#include <map>

#include "core/src/database/Database.h"
#include "core/src/engines/DatabaseEngine.h"
#include "core/src/vocabulary/Event.h"
#include "platform/Worker.h"

class CQMProNodeDescriptor;
class CQmProEngineWorker;

// One of several nodes that share a database: signs the files that its tasks name, each in its place.
class CQmProEngine : public DatabaseEngine {
public:
    CQmProEngine();
    ~CQmProEngine() override;

    int Initialize(IEngineHost* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Pause() override;
    int Resume() override;
    int Stop() override;
    wxString GetEngineName() override;

    // For the worker: all that wait now.
    void SignTasks();

private:
    void ReportTogether(const std::function<void()>& reports) override { m_database->Together(reports); }

    enum NodeStatus { Ended = 1, Running = 2, Stopped = 3, Paused = 4 };
    struct Task {
        long long id, queue;
        platform::Path file;
    };

    bool RetrieveSiteId();
    bool RetrieveNodeId();
    bool Retrieve(const char* statement, int id, wxString (*announce)(const database::Row&));
    void InitQueueList();
    wxString GetQueueName(long long queue) const;
    std::vector<Task> SelectTasks();
    void SignDocument(Task task);
    bool IsStillWaiting(long long task);
    void UpdateEngineStatus(NodeStatus status);
    void Log(event::Severity severity, event::Module module, const wxString& message);

    const CQMProNodeDescriptor* m_settings = nullptr;  // part of the base's configuration
    std::unique_ptr<database::Connection> m_database;
    std::map<long long, wxString> m_queues;
    std::unique_ptr<CQmProEngineWorker> m_worker;
    bool m_isAway = false;  // the database, as the operator was told
};

class CQmProEngineWorker : public platform::Worker {
public:
    explicit CQmProEngineWorker(CQmProEngine& engine) : m_engine(engine) {}
    ~CQmProEngineWorker() override { stop(); }

private:
    void run() override {
        repeat(std::chrono::seconds(2), [this] { m_engine.SignTasks(); });
        m_engine.FinishDocuments();
    }

    CQmProEngine& m_engine;
};
