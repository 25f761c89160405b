#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/SignatureStatus.h"
#include "core/src/engines/ISignatureEngine.h"
#include "core/src/engines/StagedDocument.h"
#include "platform/Files.h"

class CRemoteSignBatch;
class CRemoteSignBatchItem;
class CRemoteSignProcessor;
class CRemoteSignTaskDescriptor;
class IRemoteSignConnector;
struct RemoteSignDocument;
class SigningSession;
class TaskDocumentDescriptor;
namespace Quillmark::Configuration {
class CConfiguration;
}
namespace cordelapi::core {
class CSignatureProvider;
class CVerificationResult;
}

// What Sign answers, and what its result descriptor says.
struct SigningOutcome {
    int answer = EngineSuccess;
    int result = 0;
    bool stopsCore = false;
};

// What all engines have in common: the signing session, its limits and counters, the settings for each kind
// of document, and the signing of one document.
//
// A derived engine calls Initialize and Start first and begins its own work when they succeed; it ends its
// own work before it calls Stop. Its worker signs while GetState() is EngineRunning.
class CBaseEngine : public ISignatureEngine {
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
    // EngineSuccess, the result says what comes next, and its signedFile stays empty: the document belongs
    // neither filed nor signed anew. Between two steps the server may be restarted.
    int SignRemote(CTaskDescriptor* task, CRemoteSignTaskDescriptor* remoteTask,
                   SignResultDescriptor* result);
    // For engines that keep nothing between the steps: each call does the next one. While the signer has not
    // confirmed yet, the document is LeftInPlace.
    int SignRemote(CTaskDescriptor* task, SignResultDescriptor* result);
    // SignRemote for a batch in one request. Each item says how it fared.
    int SignRemoteBatch(CRemoteSignBatch* batch, SignResultDescriptor* result);
    // Null unless the server signs remotely.
    IRemoteSignConnector* GetRemoteSignConnector() const;
    bool NeedsTANTransmission() const;

    int GetState() override { return m_state; }
    int GetTotalProcessed() override { return m_processed; }
    int GetTotalSuccess() override { return m_succeeded; }
    int GetTotalFailed() override { return m_failed; }
    wxDateTime GetSessionStart() override;

    // What the core was told to be; false without one.
    bool IsTimestampInstance() const;
    bool IsRemoteSigning() const;
    bool IsRemoteSignSynchronRequest() const;
    bool IsRemoteConsoleActive() const;

protected:
    // The last word of a derived engine on the settings of one document.
    virtual void AdjustSignatureSettings(cordelapi::core::CSignatureDescriptor*) {}
    // After each document that went to the provider. Both run while the session is locked.
    virtual void AfterSignature() {}

    IEngineHost* GetCore() const { return m_core; }
    // The configuration as it was when the engine was initialised; null before.
    Quillmark::Configuration::CConfiguration* GetConfig() const { return m_config.get(); }

    // For a worker in the middle of a batch: waits while the engine is paused. False: it was stopped.
    bool WaitWhilePaused() const;

    // Sign in two steps, for documents that go out together or not at all: each is signed and waits beside
    // its place, where Place brings it. One that is not placed leaves no trace. When Sign would leave a
    // document unsigned, nothing is staged. LeftInPlace means "not tried": when the engine runs again, do so.
    int SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument& staged);
    int Place(StagedDocument& staged, SignResultDescriptor* result);

    // What waits for a remote signature isn't abandoned, however long its signer takes.
    static void KeepRemoteDialogue(const CTaskDescriptor& task);
    // Drops what a remote signature has left beside its document, when it needs no further step.
    static void EndRemoteDialogue(const CTaskDescriptor& task);

    // What signing consists of, for those who do it in steps of their own.
    const cordelapi::core::CSignatureDescriptor& SettingsFor(const CTaskDescriptor& task) const {
        return m_settings[KindOf(task)];
    }
    // For engines whose front ends expect another signature of hash values than configured.
    cordelapi::core::CSignatureDescriptor& DigestSettings() { return m_settings[Digest]; }
    // What the task and its parameter file set for this document. True when the file chooses the hash
    // algorithm.
    bool ApplyTask(const CTaskDescriptor& task, cordelapi::core::CSignatureDescriptor& settings);
    // Whether the signed copy is what it should be, by the kind of its signature. `content` leads to what was
    // signed, `opened` to the copy. What the check finds is logged.
    bool CheckSignedResult(const CTaskDescriptor& task, const cordelapi::core::CSignatureDescriptor& settings,
                           const wxString& content, const StagedDocument& copy,
                           const platform::TargetFile& opened);
    // Replaces the target in one step, so it is never missing. One that is signed in its own place keeps its
    // owner, group and mode.
    SigningOutcome MoveIntoPlace(const StagedDocument& staged);
    // What the configuration does with such files, of CSignatureModeDescriptor.
    int ModeOf(int filetype) const;
    // Empty when there is none that only we can read.
    const platform::Path& TemporaryFolder();

private:
    // The settings prepared for each kind of document.
    enum Kind { Pdf, Other, Image, Image5, Xml, Digest, Fixed, Kinds };

    void PrepareDescriptors();
    Kind KindOf(const CTaskDescriptor& task) const;

    void SetState(int state);
    // Runs while the session is open and nobody can close it.
    int InSession(SignResultDescriptor& result, const std::function<SigningOutcome()>& work);
    int SignAndPlace(CTaskDescriptor& task, const cordelapi::core::CSignatureDescriptor* settings,
                     SignResultDescriptor& result, StagedDocument* staged);
    SigningOutcome SignDocument(CTaskDescriptor& task, const cordelapi::core::CSignatureDescriptor& prepared,
                                SignResultDescriptor& result, StagedDocument& staged);
    std::function<void()> SuccessReport(const wxString& source,
                                        const cordelapi::core::CSignatureDescriptor& settings,
                                        std::chrono::steady_clock::duration elapsed) const;
    SigningOutcome PlaceDocument(StagedDocument& staged, SignResultDescriptor& result);
    void TidyDaily(const TaskDocumentDescriptor& document);
    std::optional<SigningOutcome> TryAgain(const wxString& source, const platform::Path& copy,
                                           cordelapi::core::CSignatureDescriptor& settings, bool hashFromTask,
                                           cordelapi::core::CSignatureStatus& status);
    bool ConvertImage(CTaskDescriptor& task);
    SigningOutcome PassUnsigned(const TaskDocumentDescriptor& document, int mode);
    void LogDocumentHash(const wxString& source, const wxString& content,
                         const cordelapi::core::CSignatureDescriptor& settings);
    void ApplyPositions(const CTaskDescriptor& task, cordelapi::core::CSignatureDescriptor& settings);
    bool ApplyParameterFile(const CTaskDescriptor& task, cordelapi::core::CSignatureDescriptor& settings);
    bool WaitWhileRunning(int seconds) const;
    bool HasRoomForFiles() const;

    RemoteSignDocument PrepareRemoteDocument(const CTaskDescriptor& task, bool isFirst);
    SigningOutcome RemoteFailure(const wxString& source, SignResultDescriptor& result);
    SigningOutcome PlaceRemoteDocument(CTaskDescriptor& task, RemoteSignDocument& document,
                                       SignResultDescriptor& result, int elapsed);
    SigningOutcome PlaceBatchItem(CRemoteSignBatchItem& item, RemoteSignDocument& document, bool isAnswered,
                                  int elapsed);

    bool CheckDocument(const wxString& source, const cordelapi::core::CVerificationResult& answer);

    std::atomic<int> m_state = EngineNew;
    std::atomic<int> m_processed = 0, m_succeeded = 0, m_failed = 0;
    IEngineHost* m_core = nullptr;
    cordelapi::core::CSignatureProvider* m_provider = nullptr;  // the core's
    // As it was when the engine was initialised, whatever the core uses by now.
    std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    std::array<cordelapi::core::CSignatureDescriptor, Kinds> m_settings;

    // Held while a document is signed, so that nobody closes the session under it. What follows belongs to
    // its holder.
    std::mutex m_signing;
    std::unique_ptr<SigningSession> m_session;
    std::unique_ptr<CRemoteSignProcessor> m_remoteProcessor;  // where a remote service signs
    std::atomic<int64_t> m_sessionStart = 0;                  // milliseconds since 1970; 0 without a session
    platform::Path m_temporaryFolder;
    std::chrono::steady_clock::time_point m_temporaryFolderSeen{}, m_nextCleaning{};
    std::map<platform::Path, std::chrono::steady_clock::time_point>
        m_nextTidying;  // of folders of signed documents
};
