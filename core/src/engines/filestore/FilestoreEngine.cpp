#include "core/src/engines/filestore/FilestoreEngine.h"

#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreWorker.h"
#include "core/src/engines/filestore/FolderScan.h"
#include "core/src/filing/Filing.h"
#include "core/src/remotesign/RemoteSignDocument.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using filing::FolderOf;
using filing::IsWritableFolder;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

constexpr std::chrono::seconds shortestWait{5}, longestWait{600};

wxString TextOf(const Path& path) {
    return text::fromPath(path.native());
}

// Also when they differ in letter case only: clients on other systems take these for one folder.
bool IsSameFolder(const Path& a, const Path& b) {
    return TextOf(a).IsSameAs(TextOf(b), false) || platform::isSameFile(a, b);
}

}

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
    Complain(msg::BadFolders);
    return EngineMisconfigured;
}

bool FilestoreEngine::CheckFolders() {
    const bool backup = m_settings->IsBackupDocuments();
    Folders folders = {
        {m_input, msg::NoInputFolder}, {m_output, msg::NoOutputFolder}, {m_error, msg::NoErrorFolder}};
    if (backup) folders.emplace_back(m_backup, msg::NoBackupFolder);
    bool sound = FindFolders(folders);
    const struct {
        bool mixed;
        unsigned complaint;
    } checks[] = {
        {IsSameFolder(m_output, m_input), msg::OutputIsInput},
        {IsSameFolder(m_error, m_input), msg::ErrorIsInput},
        {backup && IsSameFolder(m_backup, m_input), msg::BackupIsInput},
        {IsSameFolder(m_output, m_error), msg::OutputIsError},
        {backup && IsSameFolder(m_output, m_backup), msg::OutputIsBackup},
    };
    for (const auto& check : checks) {
        if (!check.mixed) continue;
        Complain(check.complaint);
        sound = false;
    }
    return sound;
}

int FilestoreEngine::Start(bool silent, const wxString& pin) {
    EndWork();
    m_waiting.clear();
    m_refused.clear();
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;

    if (m_settings->IsUseMetafile()) DropAbandoned(MetaFolder(), abandoned);
    FilestoreWorker::Settings settings;
    settings.input = m_input;
    settings.recursive = m_settings->IsRecursiveSearch();
    settings.except = UnscannedFolders();
    if (m_settings->IsUseMetafile()) settings.metaExtension = m_settings->GetMetaFileExt();
    settings.batchSize = m_settings->GetBatchsize();
    settings.pause = std::chrono::seconds(m_settings->GetPriority());
    BeginWork(std::make_unique<FilestoreWorker>(*this, BlockedFolders(*GetCore(), m_input, m_output),
                                                std::move(settings)));
    return result;
}

// Where they lie below the input folder, their documents would be signed again and again.
std::vector<Path> FilestoreEngine::UnscannedFolders() const {
    std::vector<Path> folders{m_output, m_error};
    if (m_settings->IsBackupDocuments()) folders.push_back(m_backup);
    return folders;
}

int FilestoreEngine::Cleanup() {
    DeleteRunning();
    return CBaseEngine::Cleanup();
}

bool FilestoreEngine::CanWork() {
    const unsigned problem = IsWritableFolder(m_input) ? OutputProblem(0) : msg::NoInputFolder;
    if (problem && problem != m_toldProblem) Complain(problem);
    m_toldProblem = problem;
    ForgetGone();
    return !problem;
}

// Seldom, since there may be many that stay.
void FilestoreEngine::ForgetGone() {
    const auto now = Clock::now();
    if (now < m_tidied + std::chrono::minutes(1)) return;
    m_tidied = now;
    std::erase_if(m_waiting, [](const auto& entry) { return !platform::fileFacts(entry.first); });
    std::erase_if(m_refused, [](const Path& entry) {
        std::error_code error;
        return !std::filesystem::exists(std::filesystem::symlink_status(entry, error));
    });
    if (!IsRemoteSigning()) return;
    for (const Path& folder : FoldersToScan(m_input, m_settings->IsRecursiveSearch(), UnscannedFolders()))
        RemoteSignDocument::DiscardWithdrawn(folder);
}

unsigned FilestoreEngine::OutputProblem(uint64_t size) const {
    return !IsWritableFolder(m_output)        ? msg::NoOutputFolder
           : !filing::HasRoom(m_output, size) ? msg::DiskFull
                                              : 0;
}

FilestoreEngine::Turn FilestoreEngine::TurnOf(const Path& file) {
    const auto found = m_waiting.find(file.native());
    if (found != m_waiting.end() && IsWaiting(file, found->second)) return Waiting;
    if (found != m_waiting.end() && !found->second.busy) return Last;
    return Stays(TypeOf(text::fromBytes(file.filename().native()))) ? Last : First;
}

bool FilestoreEngine::Stays(int filetype) const {
    const int mode = GetSignatureSettings().ModeOf(filetype);
    return mode == CSignatureModeDescriptor::IGNORED || mode == CSignatureModeDescriptor::COPY ||
           (filetype == FileDigest && IsRemoteSigning());  // these are for keys of our own
}

// A time in the future comes from a clock that was wrong, and would keep the document for ever.
bool FilestoreEngine::HasJustChanged(const platform::FileFacts& file) const {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto still = now - std::chrono::nanoseconds(file.changedNanoseconds);
    return still >= still.zero() && still < m_rest;
}

bool FilestoreEngine::IsArriving(const Path& file) {
    const platform::SourceFile source(m_input, file);
    if (!source || !IsBusy(source) || source.writer() == platform::Writer::some) return false;
    LetWait(file, true);
    return true;
}

bool FilestoreEngine::IsWaiting(const Path& file, Stay& stay) {
    if (stay.busy) return IsKnownBusy(file) || IsBusy(platform::SourceFile(m_input, file));
    const auto now = Clock::now();
    if (now < stay.nextLook) return true;
    if (now >= stay.until || stay.facts != platform::fileFacts(file)) return false;
    stay.nextLook = now + shortestWait;
    return true;
}

void FilestoreEngine::Refuse(const Path& entry) {
    if (m_refused.insert(entry).second)
        GetCore()->LogEvent(event::Warning, event::Signature, TextOf(entry), CMsg::Text(msg::NoRegularFile));
}

void FilestoreEngine::LetWait(const Path& file, bool busy) {
    Stay& stay = m_waiting[file.native()];
    stay.facts = platform::fileFacts(file);
    stay.busy = busy;
    stay.pause = std::clamp(2 * stay.pause, shortestWait, longestWait);
    stay.until = Clock::now() + stay.pause;
    stay.nextLook = Clock::now() + shortestWait;
}
