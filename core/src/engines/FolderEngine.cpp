/*
 * Runs the worker of an engine whose documents arrive in folders, and checks that those folders
 * can be written to. A derived engine hands its worker to BeginWork, which starts it at once;
 * Pause, Resume and Stop then keep it in step with the base class, and EndWork destroys it.
 */
#include "core/src/engines/FolderEngine.h"

#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("Quillmark.FolderEngine");

constexpr std::chrono::seconds untouched{10};  // a file whose writer the system doesn't show

}

FolderEngine::FolderEngine() : m_busy(untouched) {}
FolderEngine::~FolderEngine() = default;

void FolderEngine::BeginWork(std::unique_ptr<platform::Worker> worker) {
    m_worker = std::move(worker);
    m_worker->start();
}

void FolderEngine::StopWork() {
    // There is no worker before the first BeginWork or after EndWork.
    if (m_worker) m_worker->stop();
}

void FolderEngine::EndWork() {
    m_worker.reset();
}

int FolderEngine::Pause() {
    if (m_worker) m_worker->pause();
    return CBaseEngine::Pause();
}

int FolderEngine::Resume() {
    // The reverse order of Pause: the worker goes on only when the base has resumed.
    const int result = CBaseEngine::Resume();
    if (m_worker) m_worker->resume();
    return result;
}

int FolderEngine::Stop() {
    // The base first: it waits for one document only, and the worker then leaves the rest of its batch alone.
    const int result = CBaseEngine::Stop();
    StopWork();
    return result;
}

bool FolderEngine::HasFolders(const Folders& folders, bool tell) {
    bool found = true;
    for (const auto& [folder, complaint] : folders) {
        if (filing::IsWritableFolder(folder)) continue;
        // The loop goes on after a bad folder, so that with tell one call reports them all.
        found = false;
        if (!tell) continue;
        // The message doesn't name it.
        logger.error("no folder that this server's user may write to: \"", folder.native(), "\"");
        Complain(complaint);
    }
    return found;
}

bool FolderEngine::FindFolders(const Folders& folders) {
    bool found = true;
    for (const auto& folder : folders) {
        // Asked one folder at a time, because only those that fail go to AwaitFolder.
        if (HasFolders({folder}, true)) continue;
        AwaitFolder(folder.first);
        found = false;
    }
    return found;
}

void FolderEngine::Complain(unsigned message) {
    GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(message));
}
