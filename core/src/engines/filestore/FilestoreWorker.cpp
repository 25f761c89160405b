#include "core/src/engines/filestore/FilestoreWorker.h"

#include "apiext/src/Text.h"
#include "core/src/engines/filestore/FilestoreEngine.h"

FilestoreWorker::FilestoreWorker(FilestoreEngine& engine, FolderLocks locks, Settings settings)
    : m_engine(engine), m_locks(std::move(locks)), m_settings(std::move(settings)) {}

void FilestoreWorker::run() {
    while (waitWhilePaused()) {
        Scan();
        sleepFor(m_settings.pause);
    }
}

std::vector<platform::Path> FilestoreWorker::NextFiles(const platform::Path& folder) {
    const auto isWanted = [&](const platform::Path& file) {
        const wxString extension = cordelapi::text::fromBytes(file.extension().native()).Mid(1);
        if (!m_settings.metaExtension.empty() && extension.IsSameAs(m_settings.metaExtension, false))
            return false;
        return !m_engine.IsWaiting(file);
    };
    return platform::listFolder(folder, platform::Listing::files, size_t(m_settings.batchSize), isWanted);
}

void FilestoreWorker::Scan() {
    if (!m_engine.HasFolders()) return;
    for (const platform::Path& folder :
         FoldersToScan(m_settings.input, m_settings.recursive, m_settings.except)) {
        if (m_locks.IsBlocked(folder)) continue;
        const platform::FolderLock lock(folder);
        if (!lock.isOurs()) continue;  // another server is working on these documents
        const auto files = NextFiles(folder);
        if (files.empty()) continue;
        platform::SyncTogether together;
        FilestoreBatch batch = m_engine.StartBatch(int(files.size()));
        for (const platform::Path& file : files) {
            m_engine.SignDocument(file, batch);
            ++batch.processed;
        }
        m_engine.EndBatch(batch);
    }
}
