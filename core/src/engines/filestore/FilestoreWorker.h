#pragma once

#include "core/src/engines/filestore/BlockedFolders.h"
#include "platform/Worker.h"

class FilestoreEngine;

// Scans the input folders at a fixed pause and hands what it finds to the engine, one batch for each folder.
class FilestoreWorker : public platform::Worker {
public:
    struct Settings {
        platform::Path input;
        bool recursive = false;
        std::vector<platform::Path> except;  // folders that are never scanned
        wxString metaExtension;              // of files that are no documents; empty for none
        int batchSize = 0;
        std::chrono::seconds pause{1};
    };
    FilestoreWorker(FilestoreEngine& engine, BlockedFolders blocked, Settings settings);
    ~FilestoreWorker() override { stop(); }

    void Scan();

private:
    void run() override;
    std::vector<platform::Path> NextFiles(const platform::Path& folder);

    FilestoreEngine& m_engine;
    BlockedFolders m_blocked;
    const Settings m_settings;
};
