#include "core/src/engines/filestore/FilestoreEngine.h"

#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/core/Msg.h"
#include "core/src/engines/Filing.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using filing::FolderOf;
using filing::IsWritableFolder;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

constexpr std::chrono::seconds shortestWait{5}, longestWait{600};
constexpr std::chrono::seconds untouched{10};  // a file whose writer the system doesn't show

wxString TextOf(const Path& path) {
    return text::fromPath(path.native());
}

// Also when they differ in letter case only: clients on other systems take these for one folder.
bool IsSameFolder(const Path& a, const Path& b) {
    return TextOf(a).IsSameAs(TextOf(b), false) || platform::isSameFile(a, b);
}

}

FilestoreEngine::FilestoreEngine() : m_busy(untouched) {}
FilestoreEngine::~FilestoreEngine() = default;

wxString FilestoreEngine::GetEngineName() {
    return CMsg::Text(msg::FilestoreName);
}

int FilestoreEngine::Initialize(IEngineHost* core) {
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
    core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::BadFolders));
    return EngineMisconfigured;
}

bool FilestoreEngine::CheckFolders() {
    const bool backup = m_settings->IsBackupDocuments();
    const struct {
        bool sound;
        unsigned complaint;
    } checks[] = {
        {IsWritableFolder(m_input), msg::NoInputFolder},
        {IsWritableFolder(m_output), msg::NoOutputFolder},
        {IsWritableFolder(m_error), msg::NoErrorFolder},
        {!backup || IsWritableFolder(m_backup), msg::NoBackupFolder},
        {!IsSameFolder(m_output, m_input), msg::OutputIsInput},
        {!IsSameFolder(m_error, m_input), msg::ErrorIsInput},
        {!backup || !IsSameFolder(m_backup, m_input), msg::BackupIsInput},
        {!IsSameFolder(m_output, m_error), msg::OutputIsError},
        {!backup || !IsSameFolder(m_output, m_backup), msg::OutputIsBackup},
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

bool FilestoreEngine::CanWork() {
    const unsigned problem = IsWritableFolder(m_input) ? OutputProblem(0) : msg::NoInputFolder;
    if (problem && problem != m_toldProblem)
        GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(problem));
    m_toldProblem = problem;
    std::erase_if(m_waiting, [](const auto& entry) { return !platform::fileFacts(entry.first); });
    std::erase_if(m_refused, [](const Path& entry) {
        std::error_code error;
        return !std::filesystem::exists(std::filesystem::symlink_status(entry, error));
    });
    return !problem;
}

unsigned FilestoreEngine::OutputProblem(uint64_t size) const {
    return !IsWritableFolder(m_output)        ? msg::NoOutputFolder
           : !filing::HasRoom(m_output, size) ? msg::DiskFull
                                              : 0;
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
        GetCore()->LogEvent(event::Warning, event::Signature, TextOf(entry), CMsg::Text(msg::NoRegularFile));
}

void FilestoreEngine::LetWait(const Path& file, bool busy) {
    Waiting& waiting = m_waiting[file];
    waiting.facts = platform::fileFacts(file);
    waiting.busy = busy;
    waiting.pause = std::clamp(2 * waiting.pause, shortestWait, longestWait);
    waiting.until = std::chrono::steady_clock::now() + waiting.pause;
}
