// The engine and its worker: from the index folder to one batch.
#include "core/src/engines/batch/BatchEngine.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/ApplicationContext.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.CBatchEngine");

constexpr std::chrono::seconds untouched{10};  // a file whose writer the system doesn't show
constexpr std::chrono::milliseconds shortestPause{100};

bool HasExtension(const Path& file, const char* extension) {
    return text::fromBytes(file.extension().native()).IsSameAs(extension, false);
}

}

class CBatchEngine::Worker : public platform::Worker {
public:
    Worker(CBatchEngine& engine, std::chrono::milliseconds pause) : m_engine(engine), m_pause(pause) {}
    ~Worker() override { stop(); }

private:
    void run() override {
        repeat(m_pause, [this] { m_engine.Scan([this] { return waitWhilePaused(); }); });
    }
    CBatchEngine& m_engine;
    const std::chrono::milliseconds m_pause;
};

CBatchEngine::CBatchEngine() : m_busy(untouched) {}
CBatchEngine::~CBatchEngine() = default;

void CBatchEngine::EndWork() {
    m_worker.reset();
}

int CBatchEngine::Initialize(QuillmarkCore* core) {
    const int result = CBaseEngine::Initialize(core);
    m_kind = Configure(*GetConfig());
    m_record = text::path(core->GetAppContext()->GetSettingsHome() + "/unfinished-batch");
    m_task.document.setSourcedir(text::fromPath(m_kind.input.native()));
    m_task.document.setDestdir(text::fromPath(m_kind.output.native()));
    m_task.document.setErrordir(text::fromPath(m_kind.error.native()));
    m_task.document.setBackupdir(text::fromPath(m_kind.backup.native()));
    m_isInPlace = platform::isSameFile(m_kind.input, m_kind.output);
    if (HasFolders(true)) return result;
    core->LogEvent(event::Error, event::Configuration, CMsg::Text(10094));
    return EngineMisconfigured;
}

bool CBatchEngine::HasFolders(bool tell) {
    bool found = true;
    for (const auto& [folder, complaint] : m_kind.folders) {
        if (filing::IsWritableFolder(folder)) continue;
        found = false;
        if (!tell) continue;
        logger.error("no folder that this server's user may write to: \"", folder.native(), "\"");
        GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(complaint));
    }
    return found;
}

int CBatchEngine::Start(bool silent, const wxString& pin) {
    m_worker.reset();
    m_incompleteSince.clear();
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;
    m_worker =
        std::make_unique<Worker>(*this, std::max<std::chrono::milliseconds>(m_kind.pause, shortestPause));
    m_worker->start();
    return result;
}

int CBatchEngine::Pause() {
    if (m_worker) m_worker->pause();
    return CBaseEngine::Pause();
}

int CBatchEngine::Resume() {
    const int result = CBaseEngine::Resume();
    if (m_worker) m_worker->resume();
    return result;
}

int CBatchEngine::Stop() {
    // One that is held by a pause would never end.
    if (m_worker && m_kind.finishesBatchOnStop && GetState() == EngineRunning) m_worker->stop();
    const int result = CBaseEngine::Stop();
    if (m_worker) m_worker->stop();
    return result;
}

void CBatchEngine::Scan(const std::function<bool()>& goesOn) {
    const bool missing = !HasFolders(false);
    if (missing && !m_foldersMissing) HasFolders(true);
    m_foldersMissing = missing;
    if (missing) return;
    const platform::FolderLock lock(m_kind.indexInput);
    if (!lock.isOurs()) return;  // another server works on these batches

    FinishInterrupted();
    Prepare();
    std::erase_if(m_incompleteSince, [](const auto& entry) { return !platform::fileFacts(entry.first); });
    const auto isIndex = [this](const std::filesystem::directory_entry& entry) {
        return HasExtension(entry.path(), m_kind.indexExtension);
    };
    for (const Path& file : platform::listFolder(m_kind.indexInput, platform::Listing::files, 0, isIndex)) {
        if (!goesOn() || GetState() == EngineStopped) return;
        try {
            ProcessIndex(file);
        } catch (const std::exception& error) {  // such as a file larger than the memory
            logger.error(file.native(), " stays: ", error.what());
        }
    }
}

void CBatchEngine::ProcessIndex(const Path& file) {
    const platform::SourceFile index(m_kind.indexInput, file);
    if (!index || !index.isRemovable() || m_busy.isBusy(index)) return;
    Batch batch;
    batch.index = file;
    batch.indexFacts = index.opened();
    const Index read = Read(index, batch);
    if (read == Index::Nothing || (read == Index::Whole && !IsWhole(batch))) return;
    m_incompleteSince.erase(file);

    const bool isInvalid = read == Index::Invalid;
    if (!isInvalid && ProcessBatch(batch) != Rejected) return;
    if (isInvalid || m_kind.module == event::XmlCapture) Log(event::Error, batch, CMsg::Text(10413));
    if (isInvalid) FileIndex(batch);
}

// A batch whose documents are still on their way is left alone for a while; then what is missing has failed.
bool CBatchEngine::IsWhole(const Batch& batch) {
    bool isWhole = true;
    for (const BatchDocument& document : batch.documents) {
        const platform::SourceFile source = Open(document.file);
        if (source && !m_busy.isBusy(source)) continue;
        // Where nobody tells who writes, it is quiet sooner or later.
        if (source && source.writer() == platform::Writer::unknown) return false;
        isWhole = false;
    }
    const auto now = std::chrono::steady_clock::now();
    return isWhole || now - m_incompleteSince.try_emplace(batch.index, now).first->second >= m_patience;
}

platform::SourceFile CBatchEngine::Open(const Path& file) const {
    return {platform::isBelow(m_kind.input, file) ? m_kind.input : file.parent_path(), file};
}

CTaskDescriptor CBatchEngine::TaskFor(const Path& file) const {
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
