#pragma once

#include "platform/Worker.h"

class CSOAPEngine;
class CSOAPNodeDescriptor;

// Looks for tasks in the queue and hands them to the engine. When the database is away it waits, longer each
// time, and in the end gives up.
class CSOAPEngineWorker : public platform::Worker {
public:
    static inline std::chrono::milliseconds second{1000};  // for tests that can't wait

    CSOAPEngineWorker(CSOAPEngine& engine, const CSOAPNodeDescriptor& settings);
    ~CSOAPEngineWorker() override { stop(); }

private:
    void run() override;
    bool Pass();
    void Sleep(int seconds);

    CSOAPEngine& m_engine;
    const int m_pause, m_batchSize;
};
