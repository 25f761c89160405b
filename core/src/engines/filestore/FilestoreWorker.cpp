/*
 * Looks through the input folders round after round and has the engine sign what it finds, one
 * batch for each folder. Scan gets the folders from FoldersToScan and the documents of each from
 * NextFiles. Signing starts only once the batch has its note, and after what an interrupted batch
 * left has been finished. Leave closes the folder even when there was nothing to sign.
 */
#include "core/src/engines/filestore/FilestoreWorker.h"

#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/filestore/FolderScan.h"
#include "core/src/remotesign/SignParams.h"

FilestoreWorker::FilestoreWorker(FilestoreEngine& engine, BlockedFolders blocked, Settings settings)
    : m_engine(engine), m_blocked(std::move(blocked)), m_settings(std::move(settings)) {}

void FilestoreWorker::run() {
    repeat(m_settings.pause, [this] { Scan(); });
}

std::vector<platform::Path> FilestoreWorker::NextFiles(const platform::Path& folder) {
    const size_t most = size_t(m_settings.batchSize);
    std::vector<platform::Path> last;
    const auto isFirst = [&](const std::filesystem::directory_entry& entry) {
        std::error_code gone;
        const bool isLink = entry.is_symlink(gone);
        // The link is asked about first because is_directory and is_regular_file follow links. So
        // a link to a folder is refused like a link to a file, while a real folder is just passed
        // over.
        if (!isLink && entry.is_directory(gone)) return false;
        if (isLink || !entry.is_regular_file(gone)) {
            m_engine.Refuse(entry.path());
            return false;
        }
        const FilestoreEngine::Turn turn = m_engine.TurnOf(entry.path());
        if (turn == m_engine.Waiting || (turn == m_engine.Last && last.size() == most)) return false;
        if (!m_settings.metaExtension.empty() && cordelapi::text::fromBytes(entry.path().extension().native())
                                                     .Mid(1)
                                                     .IsSameAs(m_settings.metaExtension, false))
            return false;
        if (CSignParams::isParamFile(entry.path())) return false;
        // In a steady stream, those that have just come would fill the batch.
        const auto facts = platform::fileFacts(entry.path());
        if (!facts || m_engine.HasJustChanged(*facts)) return false;
        if (turn == m_engine.Last) last.push_back(entry.path());
        return turn == m_engine.First;
    };
    std::vector<platform::Path> files = platform::listFolder(folder, platform::Listing::all, most, isFirst);
    // Files whose turn is first have priority and the others fill the room that is left: with a
    // batch size of 10 and 7 such files, 3 others stay. They are cut in the order of the listing
    // and only then sorted.
    last.resize(std::min(last.size(), most - files.size()));
    std::sort(last.begin(), last.end());
    files.insert(files.end(), last.begin(), last.end());
    // There is no batch without one that can be signed.
    const auto isArriving = [this](const platform::Path& file) { return m_engine.IsArriving(file); };
    // Drops files only up to the first one that is not arriving; those that arrive behind it stay.
    // If all are arriving, the list becomes empty.
    files.erase(files.begin(), std::ranges::find_if_not(files, isArriving));
    return files;
}

void FilestoreWorker::Scan() {
    if (!m_engine.CanWork()) return;
    for (const platform::Path& folder :
         FoldersToScan(m_settings.input, m_settings.recursive, m_settings.except)) {
        std::vector<platform::Path> files = NextFiles(folder);
        // Most are empty, and the years bring many.
        if (!m_blocked.WasBlocked(folder) && !m_engine.IsUnfinished(folder) && files.empty()) continue;
        if (m_blocked.IsBlocked(folder)) continue;
        platform::SyncTogether together;
        FilestoreBatch batch(m_settings.input, folder);
        if (!batch.note) continue;  // another server is working on these documents
        if (!batch.note.isNew()) {
            m_engine.FinishInterrupted(batch);
            // The first list dates from before the interrupted batch was finished and may name
            // files that are gone.
            files = NextFiles(folder);
        }
        if (!files.empty()) {
            m_engine.StartBatch(batch, int(files.size()));
            for (const platform::Path& file : files) {
                m_engine.SignDocument(file, batch);
                ++batch.processed;
            }
            m_engine.EndBatch(batch);
        }
        m_engine.Leave(batch);
    }
}
