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
    int failures = 0;
    while (waitWhilePaused()) {
        bool more = false;
        try {
            more = Pass();
            failures = 0;
        } catch (const std::exception& error) {
            const std::string reason = database::ErrorText(error);
            logger.error("pass ", ++failures, " failed: ", reason);
            if (failures == mostFailures) {
                m_engine.Abort(cordelapi::text::fromBytes(reason));
                return;
            }
            Sleep(failures * secondsForFailure);
        }
        if (!more) Sleep(m_pause);
    }
}

void CSOAPEngineWorker::Sleep(int seconds) {
    for (int i = 0; i < seconds && sleepFor(second); ++i) m_engine.UpdateEngineLastRunTimeIfDue();
}

bool CSOAPEngineWorker::Pass() {
    m_engine.UpdateEngineLastRunTimeIfDue();
    // Signed documents are made safe together: one sync for many.
    platform::SyncTogether together;
    m_engine.FinishDocuments();
    if (m_engine.GetState() != EngineRunning) return false;
    const auto tasks = m_engine.NextTasks(m_batchSize);
    int taken = 0;
    for (const QueueTask& task : tasks) {
        if (m_engine.GetState() != EngineRunning) break;
        taken += m_engine.SignDocument(task);
        m_engine.UpdateEngineLastRunTimeIfDue();
    }
    m_engine.FinishDocuments();
    return taken > 0 && int(tasks.size()) >= m_batchSize;
}
