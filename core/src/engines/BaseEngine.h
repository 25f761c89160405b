#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "core/src/engines/ISignatureEngine.h"
#include "core/src/signing/DocumentSigner.h"
#include "core/src/signing/EngineProgress.h"

class CRemoteSignBatch;
class CRemoteSignTaskDescriptor;
class IRemoteSignConnector;
class RemoteSigner;

// What all engines have in common: their life, their counters, and one document at a time in the signing
// session. How it is signed is the matter of DocumentSigner or RemoteSigner.
//
// A derived engine calls Initialize and Start first and begins its own work when they succeed; it ends its
// own work before it calls Stop. Its worker signs while GetState() is EngineRunning.
class CBaseEngine : public ISignatureEngine, public ISignatureHooks {
public:
    CBaseEngine();
    ~CBaseEngine() override;

    int Initialize(IEngineHost* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Pause() override;
    int Resume() override;
    // Waits for the document that is being signed.
    int Stop() override;
    int Cleanup() override;

    // Writes the signed document, or the signature file beside it, to its destination. The source stays where
    // it is, unless the configuration says that such documents are only moved. A document that wasn't tried
    // because the engine does not run, or its session has reached its limit, is LeftInPlace.
    int Sign(CTaskDescriptor* task, cordelapi::core::CSignatureDescriptor* settings,
             SignResultDescriptor* result) override;
    int Sign(CTaskDescriptor* task, SignResultDescriptor* result) override;
    int Sign(const wxString& path, SignResultDescriptor* result) override;  // not supported
    bool AcceptsConsoleDocuments() override { return false; }

    // One step of a signature at a remote signing service. While the dialogue goes on, the answer is
    // EngineSuccess, and the document AwaitsSigner: it belongs neither filed nor signed anew. The result says
    // what comes next. Between two steps the server may be restarted.
    int SignRemote(CTaskDescriptor* task, CRemoteSignTaskDescriptor* remoteTask,
                   SignResultDescriptor* result);
    // For engines that keep nothing between the steps: each call does the next one.
    int SignRemote(CTaskDescriptor* task, SignResultDescriptor* result);
    // SignRemote for a batch in one request. Each item says how it fared.
    int SignRemoteBatch(CRemoteSignBatch* batch, SignResultDescriptor* result);
    // Null unless the server signs remotely.
    IRemoteSignConnector* GetRemoteSignConnector() const;
    bool NeedsTANTransmission() const;

    int GetState() override { return m_progress.state; }
    int GetTotalProcessed() override { return m_progress.processed; }
    int GetTotalSuccess() override { return m_progress.succeeded; }
    int GetTotalFailed() override { return m_progress.failed; }
    wxDateTime GetSessionStart() override;

    // What the core was told to be; false without one.
    bool IsTimestampInstance() const;
    bool IsRemoteSigning() const;
    bool IsRemoteSignSynchronRequest() const;
    bool IsRemoteConsoleActive() const;

protected:
    IEngineHost* GetCore() const { return m_core; }
    // The configuration as it was when the engine was initialised; null before.
    Quillmark::Configuration::CConfiguration* GetConfig() const { return m_config.get(); }
    SignatureSettings& GetSignatureSettings() const { return m_documents->GetSettings(); }
    // To PDFs, which are written once more for it and need room for both copies.
    bool AddsProof() const;

    // For a folder that is missing at the start. A network share may come later, so the host tries again; a
    // folder without a name never comes.
    void AwaitFolder(const platform::Path& folder) const;
    // For engines that sign with this server's own key only: what Start answers, with an event, where a
    // remote service is to sign.
    int RefuseRemoteSigning() const;

    // For a worker in the middle of a batch: waits while the engine is paused. False: it was stopped.
    bool WaitWhilePaused() const { return m_progress.WaitWhilePaused(); }

    // Sign in two steps, for documents that go out together or not at all: each is signed and waits beside
    // its place, where Place brings it. One that is not placed leaves no trace. When Sign would leave a
    // document unsigned, nothing is staged. LeftInPlace means "not tried": when the engine runs again, do so.
    virtual int SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument& staged);
    int Place(StagedDocument& staged, SignResultDescriptor* result);
    // For files that go out with signed documents, and count as none.
    int PlaceCompanion(const StagedDocument& staged) { return m_documents->MoveIntoPlace(staged).answer; }
    // For engines that sign documents where they lie: the PDF that was made of an image gets its place there
    // when its signature is a file beside it, and goes otherwise. False when it can't get there, as the
    // result then says.
    bool EndConversion(const CTaskDescriptor& task, SignResultDescriptor& result);

private:
    // Runs while the session is open and nobody can close it.
    int InSession(SignResultDescriptor& result, const std::function<SigningOutcome()>& work);
    bool HasRoomForFiles();

    EngineProgress m_progress;
    IEngineHost* m_core = nullptr;
    // As it was when the engine was initialised, whatever the core uses by now.
    std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    std::atomic<int64_t> m_sessionStart = 0;  // milliseconds since 1970; 0 without a session

    // Held while a document is signed, so that nobody closes the session under it. What follows belongs to
    // its holder.
    std::mutex m_signing;
    // To ask takes longer than a tenth of signing a document.
    std::chrono::steady_clock::time_point m_nextLookForRoom{};
    std::unique_ptr<SigningSession> m_session;
    std::unique_ptr<DocumentSigner> m_documents;
    std::unique_ptr<RemoteSigner> m_remote;
};
