// The engine and its worker: from the index folder to one batch.
#include "core/src/engines/batch/BatchEngine.h"

#include <sys/file.h>

#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/batch/BatchRecord.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"
#include "platform/Note.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

// Lower limit for the configured pause: with 0 seconds the worker would scan without a rest.
constexpr std::chrono::milliseconds shortestPause{100};

}

bool HasExtension(const Path& file, const char* extension) {
    return text::fromBytes(file.extension().native()).IsSameAs(extension, false);
}

class CBatchEngine::Worker : public platform::Worker {
public:
    Worker(CBatchEngine& engine, std::chrono::milliseconds pause) : m_engine(engine), m_pause(pause) {}
    // The thread must end here, while m_engine and m_pause still exist, because run uses both.
    ~Worker() override { stop(); }

private:
    void run() override {
        // Scan asks waitWhilePaused before each index file, so a pause takes hold between two
        // batches and not only between two scans.
        repeat(m_pause, [this] { m_engine.Scan([this] { return waitWhilePaused(); }); });
    }
    CBatchEngine& m_engine;
    const std::chrono::milliseconds m_pause;
};

int CBatchEngine::Initialize(IEngineHost* core) {
    const int result = CBaseEngine::Initialize(core);
    m_kind = Configure(*GetConfig());
    m_ownRecord = Path(text::path(core->GetAppContext()->GetSettingsHome())) / "unfinished-batch";
    m_task.document.setSourcedir(text::fromPath(m_kind.input.native()));
    m_task.document.setDestdir(text::fromPath(m_kind.output.native()));
    m_task.document.setErrordir(text::fromPath(m_kind.error.native()));
    m_task.document.setBackupdir(text::fromPath(m_kind.backup.native()));
    // RepeatsItself is asked only when all folders are there. One that is missing has had its own
    // complaint from FindFolders, and BadFolders follows in both cases.
    const bool areThere = FindFolders(m_kind.folders);
    m_isInPlace = platform::isSameFile(m_kind.input, m_kind.output);
    if (areThere && !RepeatsItself()) return result;
    Complain(msg::BadFolders);
    return EngineMisconfigured;
}

void CBatchEngine::TakeFolders(Settings& settings, const CKofaxEngineDescriptor& from) {
    // Turns a configured folder into a path and, if it is needed, enters it in the list that
    // Initialize and each scan check. A backup folder that is switched off may therefore be
    // missing.
    const auto take = [&](const wxString& folder, unsigned complaint, bool isNeeded = true) {
        const Path path = filing::FolderOf(folder);
        if (isNeeded) settings.folders.emplace_back(path, complaint);
        return path;
    };
    settings.indexInput = take(from.GetIdxSrcDir(), msg::BatchNoIndexInputFolder);
    // The path isn't kept: this folder only has to pass the check.
    take(from.GetIdxSpoolDir(), msg::BatchNoIndexSpoolFolder);
    settings.indexError = take(from.GetIdxErrDir(), msg::BatchNoIndexErrorFolder);
    settings.indexOutput = take(from.GetIdxOutDir(), msg::BatchNoIndexOutputFolder);
    take(from.GetIdxBkupDir(), msg::BatchNoIndexBackupFolder, from.IsBackupIndex());
    settings.input = platform::normalPath(take(from.GetDocSrcDir(), msg::BatchNoInputFolder));
    settings.error = take(from.GetDocErrDir(), msg::BatchNoErrorFolder);
    settings.output = take(from.GetDocOutDir(), msg::BatchNoOutputFolder);
    settings.backup = take(from.GetDocBkupDir(), msg::BatchNoBackupFolder, from.IsBackupEnabled());
}

// Index files that end where they arrive would be read again and again.
bool CBatchEngine::RepeatsItself() {
    const std::pair<Path, unsigned> ends[] = {{m_kind.indexOutput, msg::OutputIsInput},
                                              {m_kind.indexError, msg::ErrorIsInput}};
    bool repeats = false;
    for (const auto& [folder, complaint] : ends) {
        if (!platform::isSameFile(folder, m_kind.indexInput)) continue;
        Complain(complaint);
        repeats = true;
    }
    return repeats;
}

int CBatchEngine::Start(bool silent, const wxString& pin) {
    // The worker of an earlier start must be gone first, since it uses the maps that are cleared
    // next.
    EndWork();
    m_incomplete.clear();
    m_postponed.clear();
    if (IsRemoteSigning()) return RefuseRemoteSigning();
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;
    BeginWork(
        std::make_unique<Worker>(*this, std::max<std::chrono::milliseconds>(m_kind.pause, shortestPause)));
    return result;
}

int CBatchEngine::Stop() {
    // One that is held by a pause would never end.
    if (m_kind.finishesBatchOnStop && GetState() == EngineRunning) StopWork();
    return FolderEngine::Stop();
}

// Servers that share these folders work on them in turn, one scan each. Anybody can lock a folder, so they
// lock a file that only they can open. It stays: making it anew takes some steps.
bool CBatchEngine::TakeTurn() {
    const Path file = TurnFile();
    // O_NOFOLLOW refuses a symbolic link under this name, and O_NONBLOCK keeps a pipe from holding
    // up the open.
    m_turn = platform::Descriptor(file.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK);
    // The file must be the one known from the last turn. On the first scan m_lock is empty, so
    // openOwnFile is called in any case.
    if (m_turn < 0 || platform::fileFacts(m_turn) != m_lock) {
        m_turn = platform::openOwnFile(file).opened;
        // Kept at once, because the calls below can change errno.
        const int problem = errno;
        m_lock = m_turn < 0 ? std::nullopt : platform::fileFacts(m_turn);
        // The batches wait only if the file exists and can't be opened, or if this process can
        // open no more files. Otherwise the scan goes on without a lock.
        if (m_turn < 0 && (platform::fileFacts(file) || !platform::canOpenFiles())) {
            if (IsNews(file))
                logger.error(file.native(),
                             " can't be locked, so all batches wait: ", std::strerror(problem));
            return false;
        }
    }
    // Where there are no such locks, or nothing can be written, everybody gets it.
    return m_turn < 0 || ::flock(m_turn, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

void CBatchEngine::Scan(const std::function<bool()>& goesOn) {
    const bool missing = !HasFolders(m_kind.folders, false);
    // Tells the operator once, when folders begin to be missing, and again only after a scan that
    // found them all.
    if (missing && !m_foldersMissing) HasFolders(m_kind.folders, true);
    m_foldersMissing = missing;
    if (missing) return;
    // Batches that were interrupted are filed to their end before new ones are begun, and both
    // happen only in our turn.
    if (TakeTurn() && FinishInterrupted()) ProcessIndexes(goesOn);
    // Closing the file gives up the lock, so that another server can have the next scan.
    m_turn = platform::Descriptor();
}

void CBatchEngine::ProcessIndexes(const std::function<bool()>& goesOn) {
    // Made anew for each scan, so that no names from the last one are used.
    m_names.emplace(m_kind.input);
    Prepare();
    const auto isGone = [](const auto& entry) { return !platform::fileFacts(entry.first); };
    // Index files that have gone would otherwise stay in these maps for as long as the engine
    // runs.
    std::erase_if(m_incomplete, isGone);
    std::erase_if(m_postponed, isGone);
    std::erase_if(m_told, isGone);
    for (const Path& file : FilesIn(m_kind.indexInput, m_kind.indexExtension)) {
        // What could not be filed to its end in other folders goes first.
        if (!goesOn() || GetState() == EngineStopped || platform::readNote(m_ownRecord)) return;
        try {
            ProcessIndex(file);
        } catch (const std::exception& error) {  // such as a file larger than the memory
            logger.error(file.native(), " stays: ", error.what());
        }
    }
}

std::vector<Path> CBatchEngine::FilesIn(const Path& folder, const char* extension) {
    return platform::listFolder(
        folder, platform::Listing::files, 0,
        [&](const std::filesystem::directory_entry& entry) { return HasExtension(entry.path(), extension); });
}

void CBatchEngine::ProcessIndex(const Path& file) {
    const platform::SourceFile index(m_kind.indexInput, file);
    if (!index || !index.isRemovable() || IsBusy(index)) return;
    if (m_unfinished.contains(file) || IsPostponed(file)) return;
    Batch batch;
    batch.index = file;
    batch.usedIndex = UsedFile(index);
    // An index file that could not be read stays for a later scan.
    if (!batch.usedIndex.facts) return;
    const Index read = Read(index, batch);
    std::set<Path> named;
    // A document that is named twice is signed once. An index with a.pdf, b.pdf and a.pdf again
    // and a size of 3 leaves two documents and a size of 2.
    batch.size -= int(std::erase_if(
        batch.documents, [&](const BatchDocument& document) { return !named.insert(document.file).second; }));
    const bool isInvalid = read == Index::Invalid;
    // An index that is invalid or says Nothing counts as not whole, so it gets the same patience
    // as one whose documents are missing.
    if (!IsDue(batch, read == Index::Whole)) return;
    const bool sharesDisk = m_kind.makesBackups && filing::AreOnOneDisk(m_kind.backup, m_kind.output);
    // Room for the signed copies, and for the backups if they go to the same disk: a batch of 10
    // MB then needs 20 MB, and more where AddsProof adds to the factor.
    if (const bool isFull = !filing::HasRoom(m_kind.output, SizeOf(batch) * (1u + sharesDisk + AddsProof()));
        isFull || read == Index::Nothing) {
        if (IsNews(file))
            Log(event::Warning, batch, CMsg::Text(isFull ? msg::DiskFull : msg::IndexIncomplete));
        return;
    }
    m_incomplete.erase(file);

    // An invalid index skips ProcessBatch, so none of its documents is signed.
    if (!isInvalid && ProcessBatch(batch) != Rejected) return;
    if (!batch.problem.empty()) Log(event::Fatal, batch, batch.problem);
    if (isInvalid || m_kind.module == event::XmlCapture)
        Log(event::Error, batch, CMsg::Text(msg::BadIndexFile));
    // Only an invalid index is filed from here. If that fails, the record written below holds the
    // index alone, without documents.
    if (!isInvalid || FileIndex(batch)) return;
    batch.documents.clear();
    batch.owner.reset();  // which counts for documents
    // So that it isn't read and reported again.
    batch_record::Write(batch_record::NewIn(m_kind.indexInput), batch);
}

bool CBatchEngine::IsNews(const Path& file) {
    const auto facts = platform::fileFacts(file).value_or(platform::FileFacts{});
    // Notes the present facts while it compares them with the earlier ones, so a second call for
    // an unchanged file answers false.
    return !std::exchange(m_told[file], facts).isSameContent(facts);
}

std::optional<uint32_t> CBatchEngine::AuthorOf(const platform::SourceFile& index) const {
    const platform::FileFacts& facts = index.opened();
    const uint32_t self = ::geteuid();
    // A file of user 1000 with mode 0644 counts as written by 1000, if the server runs as somebody
    // else; with 0664 its group could have written it, and the answer is nothing.
    const bool isOthers = facts.owner != 0 && facts.owner != self && (facts.mode & (S_IWGRP | S_IWOTH)) == 0;
    // Some network shares show one owner for all files, whoever writes them: also for ours.
    if (!isOthers || !m_lock || m_lock->owner != self) return std::nullopt;
    return facts.owner;
}

uint64_t CBatchEngine::SizeOf(const Batch& batch) {
    uint64_t size = 0;
    for (const BatchDocument& document : batch.documents)
        if (const auto facts = platform::fileFacts(document.file)) size += facts->size;
    return size;
}

// A batch is left alone while its documents arrive, or its index makes no sense: some clients close a file
// between two parts. When nothing has come for a while, what is missing has failed.
bool CBatchEngine::IsDue(const Batch& batch, bool isWhole) {
    bool isQuiet = true;  // where nobody tells who writes, it becomes so sooner or later
    // The sum of the change times stands for the state of the whole batch: a document that arrives
    // or is written to makes it another number.
    uint64_t seen = uint64_t(batch.usedIndex.facts->changedNanoseconds);
    for (const BatchDocument& document : batch.documents) {
        const platform::SourceFile source = Open(document.file);
        if (source) seen += uint64_t(source.opened().changedNanoseconds);
        if (source && !IsBusy(source)) continue;
        // A busy document whose writer can't be known holds the batch back without a limit of
        // time. One that is missing, or busy with a known writer, only makes it incomplete, and
        // patience decides.
        if (source && source.writer() == platform::Writer::unknown)
            isQuiet = false;
        else
            isWhole = false;
    }
    if (!isQuiet || isWhole) return isQuiet;
    const auto now = std::chrono::steady_clock::now();
    Arrival& last = m_incomplete[batch.index];
    // The first look finds 0 here and so starts the clock. If the sum then stays the same, the
    // batch is due after m_patience, 10 seconds by default; each change starts the time again.
    if (std::exchange(last.seen, seen) != seen) last.time = now;
    return now - last.time >= m_patience;
}

platform::SourceFile CBatchEngine::Open(const Path& file) const {
    // For a document below the input folder that folder is the base, however deep it lies; for one
    // elsewhere it is the folder that holds it.
    return {platform::isBelow(m_kind.input, file) ? m_kind.input : file.parent_path(), file};
}

CTaskDescriptor CBatchEngine::TaskFor(const Path& file) const {
    // A copy, so that m_task keeps just the folders that Initialize has set and no document leaves
    // traces for the next.
    CTaskDescriptor task = m_task;
    task.document.processFile(file);
    return task;
}

void CBatchEngine::Log(event::Severity severity, const Batch& batch, const wxString& message) {
    Log(severity, m_kind.module, batch.index.filename(), message);
}

void CBatchEngine::Log(event::Severity severity, event::Module module, const Path& file,
                       const wxString& message) {
    GetCore()->LogEvent(severity, module, text::fromPath(file.native()), message);
}
