#include "core/src/engines/queue/SOAPEngineWorker.h"

#include "apiext/src/Text.h"
#include "core/src/config/SOAPNodeDescriptor.h"
#include "core/src/engines/queue/SOAPEngine.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("Quillmark.CSOAPEngineWorker");
constexpr int mostFailures = 10, secondsForFailure = 10;
}

CSOAPEngineWorker::CSOAPEngineWorker(CSOAPEngine& engine, const CSOAPNodeDescriptor& settings)
    : m_engine(engine), m_pause(settings.GetPriority()), m_batchSize(settings.GetBatchSize()) {}

void CSOAPEngineWorker::run() {
    // One sync for many documents. Remote signatures are placed one by one.
    std::optional<platform::SyncTogether> together;
    if (!m_engine.IsRemoteSigning()) together.emplace();
    int failures = 0;
    while (failures < mostFailures && waitWhilePaused()) {
        bool more = false;
        try {
            more = Pass();
            failures = 0;
        } catch (const std::exception& error) {
            const std::string reason = database::ErrorText(error);
            logger.error("pass ", ++failures, " failed: ", reason);
            if (failures < mostFailures)
                Sleep(failures * secondsForFailure);
            else
                m_engine.Abort(cordelapi::text::fromBytes(reason));
        }
        if (!more) Sleep(m_pause);
    }
    m_engine.FinishDocuments();
}

void CSOAPEngineWorker::Sleep(int seconds) {
    for (int i = 0; i < seconds && sleepFor(second); ++i) m_engine.UpdateEngineLastRunTimeIfDue();
}

// True when more tasks are waiting.
bool CSOAPEngineWorker::Pass() {
    m_engine.UpdateEngineLastRunTimeIfDue();
    const auto isRunning = [this] { return m_engine.GetState() == EngineRunning; };
    const auto tasks = isRunning() ? m_engine.NextTasks(m_batchSize) : std::vector<QueueTask>();
    int ready = 0, taken = 0;  // those that wait for a signer come again anyway
    for (const QueueTask& task : tasks) {
        if (!isRunning()) break;
        const bool isNew = task.remote.IsFirst();
        ready += isNew;
        taken += m_engine.SignDocument(task) && isNew;
        m_engine.UpdateEngineLastRunTimeIfDue();
    }
    const bool more = isRunning() && taken > 0 && ready >= m_batchSize;
    if (!more) m_engine.FinishDocuments();
    return more;
}
