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

constexpr size_t mostBytes = 256 << 20;
constexpr const char* spooledEnding = ".spooled";

std::string ContentOf(const Path& file) {
    const auto content = platform::readFile(file, mostBytes);
    return content ? std::string(content->begin(), content->end()) : "";
}

// The batch class comes from outside: it must neither lead to another folder nor hide the file.
std::string SpoolName(std::string batchClass) {
    batchClass.resize(std::min<size_t>(batchClass.size(), 200));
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
    m_indexes = std::exchange(settings.indexInput, FolderOf(from.GetIdxSpoolDir()));
    settings.pause = std::chrono::seconds(from.GetDocPriority());
    settings.sampling.atLeastOne = from.IsCheckEveryBatch();
    settings.sampling.refusalStopsServer = true;
    return settings;
}

int CKofaxEngine::Start(bool silent, const wxString& pin) {
    EndWork();
    m_next = {};
    return CBatchEngine::Start(silent, pin);
}

void CKofaxEngine::Prepare() {
    const auto now = std::chrono::steady_clock::now();
    if (now < m_next) return;
    m_next = now + std::chrono::seconds(m_settings->GetIdxPriority());
    PublishSpooled();  // of a server that was killed
    for (const Path& file : FilesIn(m_indexes, GetSettings().indexExtension)) {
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
    if (!source || !source.isRemovable() || IsBusy(source)) return;
    const std::string content = ContentOf(source.content());
    const KofaxIndex index(content);
    const size_t invalid = index.invalid.size();
    if (invalid == 0)
        m_invalid.erase(file);
    else if (std::exchange(m_invalid[file], invalid) != invalid)
        GetCore()->LogEvent(event::Warning, event::Kofax, text::fromPath(file.filename().native()),
                            CMsg::Text(msg::BadIndexFile));

    platform::SyncTogether together;
    filing::Outputs spooled;
    const std::string time = text::utf8(wxDateTime::Now().Format("%Y%m%d%H%M%S"));
    std::string complete, rest;
    bool done = true;
    for (const KofaxBatch& batch : index.batches) {
        const std::string entries = batch.text();
        (batch.isComplete() ? complete : rest) += entries;
        if (batch.isComplete()) done = done && Spool(batch, entries, time, source, spooled);
    }
    if (complete.empty()) return;
    for (const std::string_view part : index.invalid) {
        rest.append(part);
        // The last line may still be on its way: what is appended belongs to it.
        if (part.end() != std::string_view(content).end()) rest.push_back('\n');
    }
    done = done && together.sync();
    if (!done && IsNews(file))
        GetCore()->LogEvent(event::Error, event::Kofax, text::fromPath(file.filename().native()),
                            CMsg::Text(msg::IndexNotSpooled));
    if (!done || !ReplaceIndex(source, file, rest)) {
        logger.error(file.native(), " is read again: ", std::strerror(errno));
        return spooled.Remove();
    }
    PublishSpooled();
    if (m_settings->IsBackupIndex()) BackupIndex(file.filename(), complete);
    for (const KofaxBatch& batch : index.batches)
        if (batch.isComplete())
            GetCore()->LogEvent(
                event::Success, event::Kofax, text::fromPath(file.filename().native()),
                CMsg::Format(msg::BatchFound, text::fromBytes(batch[Entry::BatchName]),
                             text::fromBytes(batch[Entry::BatchClass]), int(batch.entries.size())));
}

bool CKofaxEngine::Spool(const KofaxBatch& batch, const std::string& text, const std::string& time,
                         const platform::SourceFile& index, filing::Outputs& spooled) {
    const std::string start = SpoolName(batch[Entry::BatchClass]) + time + "_";
    const Path& folder = GetSettings().indexInput;
    Path file;
    for (int number = 0; file.empty(); ++number) {
        const std::string name = start + std::to_string(number) + ".txt";
        const Path hidden = folder / ("." + name + HiddenEnding(index.opened()));
        if (!platform::fileFacts(folder / name) && !platform::fileFacts(hidden)) file = hidden;
    }
    if (!platform::writeFile(file, platform::bytesOf(text), platform::folderMode)) return false;
    spooled.Add(folder, file);
    return true;
}

// What was spooled is hidden until it is out of its index: where a server is killed between the two, it must
// neither get lost nor be signed twice.
void CKofaxEngine::PublishSpooled() {
    const Path& folder = GetSettings().indexInput;
    const std::vector<Path> files = platform::hiddenFiles(folder, spooledEnding);
    if (files.empty()) return;
    std::vector<std::string> unread;  // the endings of what will be spooled anew
    for (const Path& index : FilesIn(m_indexes, GetSettings().indexExtension))
        if (const auto facts = platform::fileFacts(index)) unread.push_back(HiddenEnding(*facts));
    for (const Path& file : files) {
        const std::string name = file.filename();
        if (std::ranges::any_of(unread, [&](const std::string& ending) { return name.ends_with(ending); }))
            ::unlink(file.c_str());
        else
            platform::moveNoReplace(file, folder / name.substr(1, name.rfind(".txt") + 3));
    }
}

bool CKofaxEngine::ReplaceIndex(const platform::SourceFile& index, const Path& file,
                                const std::string& rest) {
    const Path copy = StagingPath(m_indexes);
    const bool written = rest.empty() || platform::writeFile(copy, platform::bytesOf(rest));
    if (written && !rest.empty() && !platform::takeRights(copy, file))
        logger.warn("not all access rights could be kept: ", file.native());
    const auto now = platform::fileFacts(file);
    errno = written ? ESTALE : errno;
    const bool done = written && now && now->isSameContent(index.opened()) &&
                      index.writer() != platform::Writer::some &&
                      (rest.empty() ? index.remove() : platform::moveFile(copy, file));
    if (!done && !rest.empty()) ::unlink(copy.c_str());
    return done;
}

void CKofaxEngine::BackupIndex(const Path& name, const std::string& text) {
    const Path file = FolderOf(m_settings->GetIdxBkupDir()) / name;
    // The name comes from outside, and somebody may have put a link there.
    const platform::Descriptor backup(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK,
                                      0666);
    if (backup < 0 || ::write(backup, text.data(), text.size()) != ssize_t(text.size()))
        logger.error("no backup of the index in ", file.native());
}

CBatchEngine::Index CKofaxEngine::Read(const platform::SourceFile& index, Batch& batch) {
    const std::string content = ContentOf(index.content());
    NamedFiles& files = Names();
    for (const std::string_view line : KofaxEntriesOf(content)) {
        const auto entry = Entry::ParseLine(line);
        // Who writes index files must not reach what lies elsewhere.
        const auto file = entry ? files.Find(entry->values[Entry::DocumentPath]) : std::nullopt;
        if (!file) return Index::Invalid;
        if (batch.documents.empty()) {
            batch.name = text::fromBytes(entry->values[Entry::BatchName]);
            batch.operatorName = text::fromBytes(entry->values[Entry::OperatorName]);
            batch.size = entry->batchSize();
        }
        batch.documents.emplace_back(*file);
    }
    return batch.documents.empty() ? Index::Nothing : Index::Whole;
}
