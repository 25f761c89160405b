#include "core/src/engines/filestore/FilestoreWorker.h"

#include "apiext/src/Text.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/remotesign/SignParams.h"

FilestoreWorker::FilestoreWorker(FilestoreEngine& engine, FolderLocks locks, Settings settings)
    : m_engine(engine), m_locks(std::move(locks)), m_settings(std::move(settings)) {}

void FilestoreWorker::run() {
    repeat(m_settings.pause, [this] { Scan(); });
}

std::vector<platform::Path> FilestoreWorker::NextFiles(const platform::Path& folder) {
    const auto isWanted = [&](const std::filesystem::directory_entry& entry) {
        std::error_code gone;
        const bool isLink = entry.is_symlink(gone);
        if (!isLink && entry.is_directory(gone)) return false;
        if (isLink || !entry.is_regular_file(gone)) {
            m_engine.Refuse(entry.path());
            return false;
        }
        const wxString extension = m_settings.metaExtension.empty()
                                       ? wxString()
                                       : cordelapi::text::fromBytes(entry.path().extension().native()).Mid(1);
        if (!extension.empty() && extension.IsSameAs(m_settings.metaExtension, false)) return false;
        return !CSignParams::isParamFile(entry.path()) && !m_engine.IsWaiting(entry.path());
    };
    return platform::listFolder(folder, platform::Listing::all, size_t(m_settings.batchSize), isWanted);
}

void FilestoreWorker::Scan() {
    if (!m_engine.CanWork()) return;
    for (const platform::Path& folder :
         FoldersToScan(m_settings.input, m_settings.recursive, m_settings.except)) {
        // Most are empty, and the years bring many.
        if (!m_locks.WasBlocked(folder) && !m_engine.IsUnfinished(folder) && NextFiles(folder).empty())
            continue;
        if (m_locks.IsBlocked(folder)) continue;
        const platform::FolderLock lock(folder);
        if (!lock.isOurs()) continue;  // another server is working on these documents
        if (m_engine.IsUnfinished(folder) && !m_engine.FinishInterrupted(folder)) continue;
        const auto files = NextFiles(folder);
        if (files.empty()) continue;
        platform::SyncTogether together;
        FilestoreBatch batch = m_engine.StartBatch(folder, int(files.size()));
        for (const platform::Path& file : files) {
            m_engine.SignDocument(file, batch);
            ++batch.processed;
        }
        m_engine.EndBatch(batch);
    }
}
