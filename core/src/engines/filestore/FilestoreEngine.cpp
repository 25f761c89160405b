#include "core/src/engines/filestore/FilestoreEngine.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <fstream>
#include <set>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/Filing.h"
#include "core/src/engines/Review.h"
#include "core/src/engines/TaskDescriptor.h"
#include "core/src/engines/filestore/MetaFile.h"
#include "core/src/remotesign/SignParams.h"
#include "core/src/util/Sampling.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using filing::FolderOf;
using filing::IsWritableFolder;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

constexpr const char* runningIn = ".running.in";
constexpr const char* runningOut = ".running.out";

// How many signed documents may wait for being made safe, and how long.
constexpr size_t mostUnfiled = 64;
constexpr std::chrono::seconds longestUnfiled{1}, shortestWait{5}, longestWait{600};
constexpr std::chrono::seconds untouched{10};  // a file whose writer the system doesn't show

wxString TextOf(const Path& path) {
    return text::fromPath(path.native());
}

// Since the machine itself went down, files that nobody had synced may be damaged.
bool IsOfThisBoot(const platform::FileFacts& file) {
    timespec up;
    ::clock_gettime(CLOCK_BOOTTIME, &up);
    const time_t now = std::time(nullptr);
    return file.modified > now - up.tv_sec && file.modified <= now;
}

// A signed PDF begins with the whole document and ends like one. Between them no block may be missing.
bool IsSignedCopy(const Path& copy, uint64_t copySize, const Path& source, uint64_t sourceSize) {
    constexpr uint64_t mostAdded = 64 << 20;
    if (sourceSize == 0 || copySize <= sourceSize || copySize - sourceSize > mostAdded ||
        platform::commonStart(copy, source) != sourceSize)
        return false;
    std::string added(size_t(copySize - sourceSize), ' ');
    std::ifstream end(copy, std::ios::binary);
    end.seekg(std::streamoff(sourceSize));
    return end.read(added.data(), std::streamsize(added.size())) && added.ends_with("%%EOF\r\n") &&
           added.find("/ByteRange") != added.npos && added.find(std::string(512, '\0')) == added.npos;
}

// Also what a client sets back when it puts another document in the place of one.
bool IsReplaced(const platform::SourceFile& source, const Path& file) {
    const auto now = platform::fileFacts(file);
    return now && !now->isSameContent(source.opened());
}

// Also when they differ in letter case only: clients on other systems take these for one folder.
bool IsSameFolder(const Path& a, const Path& b) {
    return TextOf(a).IsSameAs(TextOf(b), false) || platform::isSameFile(a, b);
}

}

FilestoreEngine::FilestoreEngine() : m_busy(untouched) {}
FilestoreEngine::~FilestoreEngine() = default;

wxString FilestoreEngine::GetEngineName() {
    return CMsg::Text(10175);
}

int FilestoreEngine::Initialize(QuillmarkCore* core) {
    const int result = CBaseEngine::Initialize(core);
    m_settings = GetConfig()->GetFilestoreProperties();
    if (!m_settings) return EngineUnsupported;
    m_input = FolderOf(m_settings->GetInputdir());
    m_output = FolderOf(m_settings->GetOutputdir());
    m_error = FolderOf(m_settings->GetErrordir());
    m_backup = FolderOf(m_settings->GetBackupdir());
    m_task.document.setSourcedir(TextOf(m_input));
    m_task.document.setDestdir(TextOf(m_output));
    m_task.document.setErrordir(TextOf(m_error));
    m_task.document.setBackupdir(TextOf(m_backup));
    m_task.document.setDetachedSigfileExt(m_settings->GetPKCS7DetachedExt());
    m_task.document.setEnvelopedSigfileExt(m_settings->GetPKCS7EmbeddedExt());
    if (CheckFolders()) return result;
    core->LogEvent(event::Error, event::Configuration, CMsg::Text(10094));
    return EngineMisconfigured;
}

bool FilestoreEngine::CheckFolders() {
    const bool backup = m_settings->IsBackupDocuments();
    const struct {
        bool sound;
        unsigned complaint;
    } checks[] = {
        {IsWritableFolder(m_input), 10173},
        {IsWritableFolder(m_output), 10174},
        {IsWritableFolder(m_error), 10172},
        {!backup || IsWritableFolder(m_backup), 10168},
        {!IsSameFolder(m_output, m_input), 10408},
        {!IsSameFolder(m_error, m_input), 10409},
        {!backup || !IsSameFolder(m_backup, m_input), 10410},
        {!IsSameFolder(m_output, m_error), 10411},
        {!backup || !IsSameFolder(m_output, m_backup), 10412},
    };
    // The messages don't name the folder.
    std::set<Path> folders{m_input, m_output, m_error};
    if (backup) folders.insert(m_backup);
    for (const Path& folder : folders) {
        if (IsWritableFolder(folder)) continue;
        logger.error("no folder that this server's user may write to: \"", folder.native(), "\"");
        if (!folder.empty()) GetCore()->SetWaiting(true);  // a network share may come later
    }
    bool sound = true;
    for (const auto& check : checks) {
        if (check.sound) continue;
        GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(check.complaint));
        sound = false;
    }
    return sound;
}

int FilestoreEngine::Start(bool silent, const wxString& pin) {
    m_worker.reset();
    m_waiting.clear();
    m_refused.clear();
    FinishInterrupted();
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;

    FilestoreWorker::Settings settings;
    settings.input = m_input;
    settings.recursive = m_settings->IsRecursiveSearch();
    settings.except = UnscannedFolders();
    if (m_settings->IsUseMetafile()) settings.metaExtension = m_settings->GetMetaFileExt();
    settings.batchSize = m_settings->GetBatchsize();
    settings.pause = std::chrono::seconds(m_settings->GetPriority());
    m_worker = std::make_unique<FilestoreWorker>(*this, FolderLocks(*GetCore(), m_input, m_output),
                                                 std::move(settings));
    m_worker->start();
    return result;
}

// Where they lie below the input folder, their documents would be signed again and again.
std::vector<Path> FilestoreEngine::UnscannedFolders() const {
    std::vector<Path> folders{m_output, m_error};
    if (m_settings->IsBackupDocuments()) folders.push_back(m_backup);
    return folders;
}

int FilestoreEngine::Pause() {
    if (m_worker) m_worker->pause();
    return CBaseEngine::Pause();
}

int FilestoreEngine::Resume() {
    const int result = CBaseEngine::Resume();
    if (m_worker) m_worker->resume();
    return result;
}

int FilestoreEngine::Stop() {
    // The base first: it waits for one document only, and the worker then leaves the rest of its batch alone.
    const int result = CBaseEngine::Stop();
    if (m_worker) m_worker->stop();
    return result;
}

int FilestoreEngine::Cleanup() {
    DeleteRunning();
    return CBaseEngine::Cleanup();
}

// The markers tell other programs that documents are being processed.
void FilestoreEngine::CreateRunning() {
    if (m_running.exchange(true)) return;
    platform::createExclusive(m_input / runningIn);
    platform::createExclusive(m_output / runningOut);
}

void FilestoreEngine::DeleteRunning() {
    m_running = false;
    ::unlink((m_input / runningIn).c_str());
    ::unlink((m_output / runningOut).c_str());
}

// A server that was killed leaves its markers behind, and perhaps sources of PDFs whose signed copies had
// just reached the output folder. They are filed now instead of being signed again. What somebody is writing,
// or has written since, is a new version.
void FilestoreEngine::FinishInterrupted() {
    const auto begun = platform::fileFacts(m_input / runningIn);
    if (!begun || !IsOfThisBoot(*begun)) return;
    for (const Path& folder : FoldersToScan(m_input, m_settings->IsRecursiveSearch(), UnscannedFolders())) {
        const platform::FolderLock lock(folder);
        if (!lock.isOurs()) continue;
        struct Finished {
            Path file;
            platform::SourceFile source;
        };
        std::vector<Finished> finished;
        platform::SyncTogether together;
        for (const Path& file : platform::listFolder(folder, platform::Listing::files)) {
            const Path target = m_output / file.lexically_relative(m_input);
            const auto written = platform::fileFacts(target);
            if (!written || written->modifiedNanoseconds < begun->modifiedNanoseconds) continue;
            platform::SourceFile source(m_input, file);
            const platform::FileFacts facts = source.opened();
            if (source && source.writer() == platform::Writer::none &&
                facts.changedNanoseconds < written->modifiedNanoseconds &&
                IsSignedCopy(target, written->size, source.content(), facts.size) &&
                platform::SyncTogether::takesOver(target.parent_path()))
                finished.push_back({file, std::move(source)});
        }
        if (m_settings->IsUseMetafile())
            for (const Finished& document : finished) DeliverMetaFile(NewTask(document.file), document.file);
        if (!together.sync()) continue;
        for (const Finished& document : finished) {
            if (document.source.facts() != document.source.opened() || !document.source.remove()) continue;
            if (m_settings->IsUseMetafile()) OpenMetaFile(document.file).remove();
            if (IsRemoteSigning()) CSignParams::deleteParamFileExists(TextOf(document.file));
        }
    }
}

bool FilestoreEngine::HasFolders() {
    const unsigned missing = !IsWritableFolder(m_input) ? 10173 : !IsWritableFolder(m_output) ? 10174 : 0;
    if (missing && missing != m_missingFolder)
        GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(missing));
    m_missingFolder = missing;
    std::erase_if(m_waiting, [](const auto& entry) { return !platform::fileFacts(entry.first); });
    std::erase_if(m_refused, [](const Path& entry) {
        std::error_code error;
        return !std::filesystem::exists(std::filesystem::symlink_status(entry, error));
    });
    return !missing;
}

bool FilestoreEngine::IsWaiting(const Path& file) {
    const auto found = m_waiting.find(file);
    if (found == m_waiting.end()) return false;
    if (found->second.busy) return m_busy.isBusy(platform::SourceFile(m_input, file));
    return std::chrono::steady_clock::now() < found->second.until &&
           found->second.facts == platform::fileFacts(file);
}

void FilestoreEngine::Refuse(const Path& entry) {
    if (m_refused.insert(entry).second)
        GetCore()->LogEvent(event::Warning, event::Signature, TextOf(entry), CMsg::Text(13211));
}

void FilestoreEngine::LetWait(const Path& file, bool busy) {
    Waiting& waiting = m_waiting[file];
    waiting.facts = platform::fileFacts(file);
    waiting.busy = busy;
    waiting.pause = std::clamp(2 * waiting.pause, shortestWait, longestWait);
    waiting.until = std::chrono::steady_clock::now() + waiting.pause;
}

FilestoreBatch FilestoreEngine::StartBatch(int documents) {
    FilestoreBatch batch;
    batch.name = wxDateTime::Now().Format("batch-qm-%d%m%Y%H%M%S");
    batch.size = documents;
    GetCore()->LogEvent(event::Success, event::Signature, CMsg::Format(10340, batch.name, documents));
    return batch;
}

void FilestoreEngine::EndBatch(FilestoreBatch& batch) {
    FileDocuments(batch);
    if (m_running) DeleteRunning();
    const auto log = [this](const wxString& text) {
        GetCore()->LogEvent(event::Success, event::Signature, text);
    };
    log(CMsg::Format(10128, batch.name, batch.embedded + batch.detached, batch.failed));
    log(CMsg::Format(10130, batch.embedded, batch.detached, batch.skipped));
    log(CMsg::Format(10129, batch.confirmed));
}

bool FilestoreEngine::Review(const wxString& document, const FilestoreBatch& batch) {
    ReviewRequest request;
    request.document = document;
    request.batch = batch.name;
    request.batchSize = batch.size;
    request.index = batch.processed;
    return IsConfirmed(*GetCore(), request, m_settings->IsOpenDocuments() ? m_settings : nullptr);
}

CTaskDescriptor FilestoreEngine::NewTask(const Path& file) const {
    CTaskDescriptor task = m_task;
    task.document.processFile(file);
    return task;
}

void FilestoreEngine::SignDocument(const Path& file, FilestoreBatch& batch) {
    if (GetState() != EngineRunning) {
        ++batch.skipped;
        return;
    }
    CTaskDescriptor task = NewTask(file);
    const wxString document = task.document.getSourcefile();
    const platform::SourceFile& source = task.document.getSource();
    const bool allowed = source && source.isRemovable();
    if (!allowed || m_busy.isBusy(source)) {
        if (!allowed) logger.warn(file.native(), " can't be taken: ", std::strerror(errno));
        GetCore()->LogEvent(event::Info, event::Signature, document, CMsg::Text(10166));
        LetWait(file, allowed);
        ++batch.skipped;
        return;
    }
    const bool reviewed = m_settings->IsReviewEnabled() && IsSampled(m_settings->GetProbability());
    if (reviewed && !Review(document, batch)) {
        GetCore()->Stop();
        ++batch.skipped;
        return;
    }
    if (reviewed && IsReplaced(source, file)) {
        ++batch.skipped;  // nobody has seen this one
        return;
    }
    if (!batch.hasFolder)
        batch.hasFolder =
            filing::CreatePath(*GetCore(), task.document.getDestdir(), task.document.getPathoffset());
    if (!batch.hasFolder) {
        GetCore()->LogEvent(event::Error, event::Signature, document, CMsg::Text(10361));
        LetWait(file, false);
        return;
    }
    CreateRunning();
    batch.unfiled.push_back(SignTask(std::move(task)));
    batch.unfiled.back().reviewed = reviewed;
    if (batch.unfiled.size() >= mostUnfiled ||
        std::chrono::steady_clock::now() - batch.filed >= longestUnfiled)
        FileDocuments(batch);
}

FilestoreBatch::Document FilestoreEngine::SignTask(CTaskDescriptor task) {
    const Path arrived = task.document.getSourcePath();
    const wxString name = task.document.getSourcefile();
    const auto hasRoom = [this, size = task.document.getSource().opened().size] {
        return filing::HasRoom(m_output, size);
    };
    const bool hadRoom = hasRoom();
    SignResultDescriptor result;
    try {
        if (m_settings->IsUseMetafile()) ApplyMetaFile(task);
        if (m_settings->IsBackupDocuments()) filing::Backup(*GetCore(), task.document);
        const int answer = IsRemoteSigning() ? SignRemote(&task, &result) : Sign(&task, &result);
        if (answer == EngineSuccess) {
            if (result.signedFile.empty()) {
                LetWait(arrived, false);  // for the signer, who confirms elsewhere
            } else if (!filing::Deliver(*GetCore(), task.document, result.signedFile, task.processingMode)) {
                result.signedFile.clear();
                result.result = Failed;
            } else if (m_settings->IsUseMetafile()) {
                DeliverMetaFile(task, arrived);
            }
        }
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(arrived.native(), ": ", error.what());
        GetCore()->LogEvent(event::Error, event::Signature, name, CMsg::Text(10289));
        result.signedFile.clear();
        result.result = Failed;
    }
    // Then no document is to blame. There may be room again by now.
    if (result.result == Failed && !(hadRoom && hasRoom())) {
        GetCore()->LogEvent(event::Error, event::Signature, name, CMsg::Text(13214));
        LetWait(arrived, false);
        result.result = LeftInPlace;
    }
    return {std::move(task), arrived, result.signedFile, result.result};
}

// A source leaves the input folder only when its signed copy is safe from a power failure. For many documents
// at once that costs hardly more than for one.
void FilestoreEngine::FileDocuments(FilestoreBatch& batch) {
    const bool safe = platform::SyncTogether::syncNow();
    if (!safe)
        logger.error("signed documents may not be safe, so their sources stay: ", std::strerror(errno));
    for (const FilestoreBatch::Document& document : std::exchange(batch.unfiled, {})) {
        int result = LeftInPlace;
        try {
            if (safe || document.signedFile.empty()) result = FileDocument(document);
        } catch (const std::exception& error) {
            logger.error(document.arrived.native(), " stays: ", error.what());
            LetWait(document.arrived, false);
        }
        switch (result) {
            case Signed:
                ++batch.embedded;
                break;
            case SignedWithFile:
                ++batch.detached;
                break;
            case Failed:
                ++batch.failed;
                continue;
            default:
                ++batch.skipped;
        }
        batch.confirmed += document.reviewed;
    }
    batch.filed = std::chrono::steady_clock::now();
}

int FilestoreEngine::FileDocument(const FilestoreBatch::Document& signedDocument) {
    const auto& [task, arrived, signedFile, result, reviewed] = signedDocument;
    const bool isSigned = !signedFile.empty();
    const platform::SourceFile& source =
        task.converted ? task.document.getOrigin() : task.document.getSource();
    if (!isSigned && result == Skipped) {
        if (platform::fileFacts(arrived)) LetWait(arrived, false);
        return Skipped;
    }

    // Written anew while the old one was signed: the new document is not to be lost with its name.
    const bool replaced = IsReplaced(source, arrived) || source.writer() == platform::Writer::some;
    if (replaced) GetCore()->LogEvent(event::Info, event::Signature, TextOf(arrived), CMsg::Text(10166));
    if (replaced || (!isSigned && result == LeftInPlace)) {
        if (task.converted) ::unlink(task.document.getSourcePath().c_str());
        return LeftInPlace;
    }

    bool filed = isSigned || filing::Reject(*GetCore(), task.document);
    // What was converted is filed in place of its image.
    if (filed && !isSigned && task.converted) filed = platform::SyncTogether::syncNow();
    if (filed && (isSigned || task.converted)) filed = source.remove() || errno == ENOENT;
    if (task.converted) ::unlink(task.document.getSourcePath().c_str());
    if (!filed) {
        logger.error(arrived.native(), " stays: ", std::strerror(errno));
        LetWait(arrived, false);
    } else if (m_settings->IsUseMetafile()) {
        if (isSigned)
            OpenMetaFile(arrived).remove();
        else
            RejectMetaFile(task, arrived);
    }
    return isSigned && filed ? result : Failed;
}

platform::SourceFile FilestoreEngine::OpenMetaFile(const Path& document) const {
    const auto open = [&](const wxString& extension) {
        return platform::SourceFile(m_input, document.native() + "." + text::path(extension));
    };
    platform::SourceFile file = open(m_settings->GetMetaFileExt());
    if (!file) file = open(m_settings->GetMetaFileExt().Upper());  // as some clients write all names
    return file;
}

void FilestoreEngine::ApplyMetaFile(CTaskDescriptor& task) {
    const auto log = [this](const wxString& file, unsigned key) {
        GetCore()->LogEvent(event::Success, event::Signature, file, CMsg::Text(key));
    };
    const Path& document = task.document.getSourcePath();
    wxString name = task.document.getSourcefile() + "." + m_settings->GetMetaFileExt();
    platform::SourceFile file = OpenMetaFile(document);
    if (file) {
        log(name, 10379);
    } else {
        file = platform::SourceFile(m_input, document.parent_path() / ".params");
        if (!file) return;
        name = task.document.getDocumentdir() + "/.params";
        log(name, 10373);
    }
    log(name, 10231);
    const bool isCsv = m_settings->GetMetaFileFormat() == CFilestoreProperties::CSV;
    const auto meta = isCsv ? ReadCsvMetaFile(file.content()) : ReadXmlMetaFile(file.content());
    if (meta) {
        task.reason = meta->reason;
        task.location = meta->location;
    } else {
        logger.warn("not a meta file, so reason and location are as configured: ", text::utf8(name));
    }
}

// Copies it to the folder for used ones; it goes together with its document.
void FilestoreEngine::DeliverMetaFile(const CTaskDescriptor& task, const Path& arrived) {
    const platform::SourceFile file = OpenMetaFile(arrived);
    if (!file) return;
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature, TextOf(arrived) + extension, CMsg::Text(10404));
    const wxString& folder = m_settings->GetMetaFileOutdir();
    const Path target =
        (folder.empty() ? m_output : FolderOf(folder)) / text::path(task.document.getFilename() + extension);
    if (filing::Copy(file, target)) return;
    GetCore()->LogEvent(event::Error, event::Postprocessing, TextOf(target), CMsg::Text(10136));
    file.moveTo(m_error / target.filename());
}

void FilestoreEngine::RejectMetaFile(const CTaskDescriptor& task, const Path& arrived) {
    const platform::SourceFile file = OpenMetaFile(arrived);
    if (!file) return;
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature, TextOf(arrived) + extension, CMsg::Text(10379));
    file.moveTo(m_error / text::path(task.document.getFilename() + extension));
}
