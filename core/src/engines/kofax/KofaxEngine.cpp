/*
 * Splits index files that hold parts of several batches into one spool file for each complete
 * batch, from which the base engine then takes the documents. Prepare first settles what an
 * earlier run left in the spool folder and then hands the index files one by one to ProcessIndex.
 * There the order matters: spool files are written under hidden names, the index is replaced by
 * what remains of it, and only then are they published under visible names. Read turns a published
 * file into a batch. m_known keeps an unchanged index without work from being read again.
 */
#include "core/src/engines/kofax/KofaxEngine.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using filing::FolderOf;
using platform::Path;
using Entry = KofaxIndexEntry;

namespace {

const platform::Logger logger("Quillmark.CKofaxEngine");

constexpr const char* spooledEnding = ".spooled";
constexpr size_t tooLarge = SIZE_MAX;  // in place of the number of invalid entries

// The batch class comes from outside: it must neither lead to another folder nor hide the file. Time, number
// and the hidden ending follow.
std::string SpoolName(std::string_view name) {
    // Shortened to leave room for what follows, as Linux allows 255 bytes for a file name.
    // "../Invoices" becomes ".._Invoices" and then "_._Invoices".
    std::string batchClass = platform::shortName(std::string(name), 180);
    std::replace_if(
        batchClass.begin(), batchClass.end(), [](char c) { return c == '/' || c == '\\' || c == '\0'; }, '_');
    if (batchClass.starts_with('.')) batchClass.front() = '_';
    return batchClass;
}

// Tells from which index file it comes. An inode alone is soon used again.
std::string HiddenEnding(const platform::FileFacts& index) {
    return "." + std::to_string(index.inode) + "-" + std::to_string(index.created) + spooledEnding;
}

}

wxString CKofaxEngine::GetEngineName() {
    return CMsg::Text(msg::KofaxName);
}

CBatchEngine::Settings CKofaxEngine::Configure(Quillmark::Configuration::CConfiguration& config) {
    m_settings = config.GetKofaxEngineDescriptor();
    const auto& from = *m_settings;
    Settings settings;
    TakeCommon(settings, *m_settings);
    settings.module = event::Kofax;
    settings.indexExtension = ".txt";
    TakeFolders(settings, from);
    // Two folders change roles here: the one TakeFolders has set, where the capture program
    // writes, goes to m_indexes, and the spool folder takes its place as the input of the base. So
    // this has to come after TakeFolders.
    m_indexes = std::exchange(settings.indexInput, FolderOf(from.GetIdxSpoolDir()));
    settings.pause = std::chrono::seconds(from.GetDocPriority());
    settings.sampling.atLeastOne = from.IsCheckEveryBatch();
    settings.sampling.refusalStopsServer = true;
    return settings;
}

int CKofaxEngine::Start(bool silent, const wxString& pin) {
    // Work ends first because Prepare uses m_next. Setting it back lets the first Prepare read the
    // indexes at once.
    EndWork();
    m_next = {};
    return CBatchEngine::Start(silent, pin);
}

void CKofaxEngine::Prepare() {
    const auto now = std::chrono::steady_clock::now();
    if (now < m_next) return;
    // Counted from the start of a round, so the time that the round takes is part of the pause.
    m_next = now + std::chrono::seconds(m_settings->GetIdxPriority());
    platform::SyncTogether together;
    PublishSpooled();
    // Forgets index files that are gone, or the map would grow with each new name.
    std::erase_if(m_known, [](const auto& entry) { return !platform::fileFacts(entry.first); });
    for (const Path& file : FilesIn(m_indexes, GetSettings().indexExtension)) {
        if (GetState() == EngineStopped) return;
        // An index that fails must not keep those after it from being read.
        try {
            ProcessIndex(file);
        } catch (const std::exception& error) {
            logger.error(file.native(), " stays: ", error.what());
        }
    }
}

// The index loses its complete batches only when each has its spool file, and only as it was read: the
// capture program may have appended to it.
void CKofaxEngine::ProcessIndex(const Path& file) {
    const platform::SourceFile source(m_indexes, file);
    if (!source || !source.isRemovable()) return;
    Known& known = m_known[file];
    if (known.facts == source.opened() || IsBusy(source)) return;
    const auto content = platform::readFile(source.content(), KofaxIndex::mostBytes);
    // An index that is too large goes on without content: fits is false from the start, so it is
    // reported and then left alone until it changes. After any other error it is tried again in
    // the next round.
    if (!content && errno != EFBIG) return;
    const KofaxIndex index(content ? platform::textOf(*content) : "");

    const std::string time = text::utf8(wxDateTime::Now().Format("%Y%m%d%H%M%S"));
    // The number starts again at 0 when the second changes, and tells apart the files spooled
    // within one second.
    if (std::exchange(m_spoolTime, time) != time) m_spoolNumber = 0;
    std::vector<Path> spooled;
    const auto drop = [&] {
        for (const Path& hidden : spooled) ::unlink(hidden.c_str());
    };
    std::string complete, rest;
    bool fits = content.has_value(), done = true;
    for (const KofaxBatch& batch : index.batches) {
        if (GetState() == EngineStopped) return drop();
        std::string& text = batch.isComplete() ? complete : rest;
        // The complete batches are gathered in one text for the backup. The start marks where this
        // batch begins, so that its spool file gets only its own lines.
        const size_t start = text.size();
        fits = batch.AppendTo(text);
        if (fits && batch.isComplete())
            done = Spool(batch, std::string_view(text).substr(start), source, spooled);
        if (!fits || !done) break;
    }
    const size_t invalid = fits ? index.invalid : tooLarge;
    // The operator hears of it only when the number changes: 2 invalid entries are reported once,
    // and again when they become 3. A return to 0 is silent.
    if (std::exchange(known.invalid, invalid) != invalid && invalid != 0) {
        if (!fits) logger.error(file.native(), " is too large and stays: divide it");
        GetCore()->LogEvent(fits ? event::Warning : event::Error, event::Kofax,
                            text::fromPath(file.filename().native()), CMsg::Text(msg::BadIndexFile));
    }
    // There is nothing to spool, so the facts are kept and the file is skipped until it changes. A
    // failed Spool doesn't get here, and its index is read again.
    if (!fits || (done && complete.empty())) {
        known.facts = source.opened();
        return drop();
    }
    // Comes last because it may end in an unfinished line, which what the capture program appends
    // has to follow directly.
    rest += index.rest;
    // Has to come before ReplaceIndex: once the index has lost its batches, the spool files are
    // the only place that holds them.
    done = done && platform::SyncTogether::settle();
    if (!done && IsNews(file))
        GetCore()->LogEvent(event::Error, event::Kofax, text::fromPath(file.filename().native()),
                            CMsg::Text(msg::IndexNotSpooled));
    if (!done || !ReplaceIndex(source, file, rest)) {
        logger.error(file.native(), " is read again: ", std::strerror(errno));
        // Where its share went away in the middle, the index is still hidden. What is spooled brings it back.
        const bool isHidden =
            platform::fileFacts(platform::hiddenName(file, source.opened().inode)) || errno != ENOENT;
        if (!isHidden) drop();
        return;
    }
    for (const Path& hidden : spooled) Publish(hidden);
    if (m_settings->IsBackupIndex()) BackupIndex(file.filename(), complete);
    for (const KofaxBatch& batch : index.batches)
        if (batch.isComplete())
            GetCore()->LogEvent(
                event::Success, event::Kofax, text::fromPath(file.filename().native()),
                CMsg::Format(msg::BatchFound, text::fromBytes(batch[Entry::BatchName]),
                             text::fromBytes(batch[Entry::BatchClass]), int(batch.entries.size())));
}

bool CKofaxEngine::Spool(const KofaxBatch& batch, std::string_view text, const platform::SourceFile& index,
                         std::vector<Path>& spooled) {
    const std::string start = SpoolName(batch[Entry::BatchClass]) + m_spoolTime + "_";
    const Path& folder = GetSettings().indexInput;
    Path file;
    while (file.empty()) {
        const std::string name = start + std::to_string(m_spoolNumber++) + ".txt";
        const Path hidden = folder / ("." + name + HiddenEnding(index.opened()));
        // The name must be free in both forms, or a later Publish would meet a file that is
        // already there. A taken number is skipped.
        if (!platform::fileFacts(folder / name) && !platform::fileFacts(hidden)) file = hidden;
    }
    if (!platform::writeFile(file, platform::bytesOf(text), platform::folderMode)) return false;
    spooled.push_back(file);
    return true;
}

// What was spooled is hidden until it is out of its index: where a server is killed between the two, it must
// neither get lost nor be signed twice.
void CKofaxEngine::Publish(const Path& hidden) {
    // The name has to contain ".txt". ".A_0.txt.7-9.spooled" becomes "A_0.txt": the dot in front
    // and everything behind the extension go. Searching from the end keeps a batch class that
    // itself contains ".txt" whole.
    const std::string name = hidden.filename();
    platform::moveNoReplace(hidden, GetSettings().indexInput / name.substr(1, name.rfind(".txt") + 3));
}

// Of a server that was killed.
void CKofaxEngine::PublishSpooled() {
    const std::vector<Path> files = platform::hiddenFiles(GetSettings().indexInput, spooledEnding);
    if (files.empty()) return;
    // An index that was hidden just then would count as taken out. Others have been read to their end: older
    // versions have left them.
    const bool areBack = platform::putBackHidden(m_indexes, [&](const platform::FileFacts& index) {
        return std::ranges::any_of(
            files, [&](const Path& file) { return file.native().ends_with(HiddenEnding(index)); });
    });
    // As long as an index may still be hidden, its absence proves nothing, so no spool file is
    // published or deleted.
    if (!areBack) return;
    std::set<std::string> unread;  // the endings of what will be spooled anew
    for (const Path& index : FilesIn(m_indexes, GetSettings().indexExtension))
        if (const auto facts = platform::fileFacts(index)) unread.insert(HiddenEnding(*facts));
    for (const Path& file : files) {
        if (GetState() == EngineStopped) return;
        const std::string name = file.filename();
        const size_t ending = name.rfind(".txt");
        if (ending == name.npos) continue;
        // If the index with this inode and creation time is still there, it was not replaced and
        // will be spooled again, so this copy goes. Otherwise the batch is already out of its
        // index and this file is published. For "A_0.txt.7-9.spooled" the ending compared is
        // ".7-9.spooled".
        if (unread.contains(name.substr(ending + 4)))
            ::unlink(file.c_str());
        else
            Publish(file);
    }
}

bool CKofaxEngine::ReplaceIndex(const platform::SourceFile& index, const Path& file,
                                const std::string& rest) {
    const Path copy = StagingPath(m_indexes);
    const platform::AwaitedFile awaited(copy, index.rights());
    // When nothing remains, no copy is written and the index itself is removed below.
    const bool written = rest.empty() || platform::writeFile(copy, platform::bytesOf(rest));
    const auto now = platform::fileFacts(file);
    // If the index has changed or is being written, no call has failed that would say why. The
    // caller logs errno, and so gets a reason in that case too.
    errno = written ? ESTALE : errno;
    const bool done = written && now && now->isSameContent(index.opened()) &&
                      index.writer() != platform::Writer::some &&
                      (rest.empty() ? index.remove() : awaited.move(copy, file));
    if (!done && !rest.empty()) ::unlink(copy.c_str());
    return done;
}

void CKofaxEngine::BackupIndex(const Path& name, const std::string& text) {
    // Rounds that handle an index of the same name add to one backup file. O_NONBLOCK makes the
    // open fail on a pipe that nobody reads, where it would otherwise wait.
    const Path file = FolderOf(m_settings->GetIdxBkupDir()) / name;
    // The name comes from outside, and somebody may have put a link there.
    const platform::Descriptor backup(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK,
                                      0666);
    // A failure is only logged, since the index has already been replaced. A short write counts as
    // one.
    if (backup < 0 || ::write(backup, text.data(), text.size()) != ssize_t(text.size()))
        logger.error("no backup of the index in ", file.native());
}

CBatchEngine::Index CKofaxEngine::Read(const platform::SourceFile& index, Batch& batch) {
    const auto content = platform::readFile(index.content(), KofaxIndex::mostBytes);
    // A file that is too large won't get better by waiting, so it is invalid; other read errors
    // give no verdict on it.
    if (!content) return errno == EFBIG ? Index::Invalid : Index::Nothing;
    bool isValid = true;
    // The first entry that can't be parsed, or whose document Names does not find, ends the
    // reading and makes the whole batch invalid, even when documents before it were good.
    ForEachKofaxEntry(platform::textOf(*content), [&](std::string_view line) {
        const auto entry = Entry::ParseLine(line);
        // Who writes index files must not reach what lies elsewhere.
        const auto file = entry ? Names().Find(entry->values[Entry::DocumentPath]) : std::nullopt;
        if (!file) {
            if (entry)
                batch.problem = CMsg::Format(msg::IndexNamesOtherFolder,
                                             text::fromBytes(entry->values[Entry::DocumentPath]));
            return isValid = false;
        }
        // Name, operator and size are taken from the first entry only; AppendTo has written the
        // first entry's values into the others as well.
        if (batch.documents.empty()) {
            batch.name = text::fromBytes(entry->values[Entry::BatchName]);
            batch.operatorName = text::fromBytes(entry->values[Entry::OperatorName]);
            batch.size = entry->batchSize();
        }
        batch.documents.emplace_back(*file);
        return true;
    });
    if (!isValid) return Index::Invalid;
    return batch.documents.empty() ? Index::Nothing : Index::Whole;
}
