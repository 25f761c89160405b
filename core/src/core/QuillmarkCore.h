#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "core/src/core/EngineControl.h"
#include "core/src/core/IBaseView.h"
#include "core/src/logging/EventFanout.h"
#include "core/src/vocabulary/IEngineHost.h"

class ApplicationContext;
struct CRemoteSignCertInfo;
struct CRemoteSignLogin;
class IRemoteConnector;
class SignResultDescriptor;
namespace Quillmark::Configuration {
class CConfiguration;
class CPacePINCache;
class ReaderEntry;
}
namespace cordelapi::core {
class CAlgorithmSuitability;
class CCertRaw;
class CSignatureProvider;
class XMLErrorCodeResolver;
}

// The signing server itself: configuration, key, input engine, remote console and log targets. A host builds
// one, calls StartApp and deletes it at the end. The lifecycle operations may be called by the host, by
// connections of the remote console and (Stop) by the engine's worker.
class QuillmarkCore final : public IEngineHost {
public:
    using enum EngineControl::Status;
    // What the lifecycle operations answer.
    enum { Success = 0, Failure = 3 };

    explicit QuillmarkCore(ApplicationContext* context);
    ~QuillmarkCore();
    QuillmarkCore(const QuillmarkCore&) = delete;
    QuillmarkCore& operator=(const QuillmarkCore&) = delete;

    // Reads the configuration, opens logs, console and key source, and starts signing where auto-start is on.
    // What fails on the way is an event; the status says whether the core signs.
    void StartApp(bool reloadConfig);

    // What others may replace at any time is handed out shared: whoever works with it keeps it alive.

    // --- Configuration
    // Reads the file when there is no configuration yet or `reload` says so. One that can't be read leaves
    // the present configuration in force.
    void LoadConfig(bool reload);
    // To change a setting: copy the configuration, change the copy and hand it in.
    bool UpdateConfig(std::shared_ptr<const Quillmark::Configuration::CConfiguration> config, bool store);
    void SetPacePINCache(const Quillmark::Configuration::CPacePINCache& cache, bool store) override;
    bool SaveConfig();
    std::shared_ptr<const Quillmark::Configuration::CConfiguration> GetConfig() const override {
        return m_config;
    }
    ApplicationContext* GetAppContext() const override { return m_context; }

    // --- Signing
    int Start() { return Start(false); }
    int Start(bool silent);
    int Start(bool silent, const wxString& pin);
    int Stop() override;
    // An operator's stop: the core doesn't start by itself until somebody has started it again.
    int StopForGood();
    int Abort() { return Stop(); }
    int Pause();
    int Resume();
    unsigned GetTurn() const { return m_control.GetTurn(); }  // another one after each start and stop
    int GetStatus() const { return m_control.GetStatus(); }
    void SetCoreStatus(int status) { m_control.SetStatus(EngineControl::Status(status)); }
    void SetWaiting(bool waiting) override { m_control.SetWaiting(waiting); }
    bool IsWaiting() const { return m_control.IsWaiting(); }
    void TryAgain();

    wxString GetEngineName() const;
    int GetTotalProcessed() const;
    int GetSuccesfulProcessed() const;
    int GetErroneousProcessed() const;
    wxDateTime GetSessionStart() const;  // invalid without a session

    // The limit of the signing session: its mode (CSignatureSessionConstraint) and what that mode counts.
    void SetSessionConstraint(int mode, long limit);
    int GetSessionConstraintMode() const override { return m_constraintMode; }
    long GetSessionConstraintLimit() const override { return m_constraintLimit; }

    // --- Certificate and key source
    void SelectCertificate(std::shared_ptr<const cordelapi::core::CCertRaw> cert);  // null: none
    std::shared_ptr<const cordelapi::core::CCertRaw> GetCertificate() const override { return m_certificate; }
    std::vector<std::unique_ptr<cordelapi::core::CCertRaw>> GetCertificates() const;
    std::unique_ptr<cordelapi::core::CCertRaw> SearchAutoStartCert(int strategy);
    std::unique_ptr<cordelapi::core::CCertRaw> FindAgain(
        const cordelapi::core::CCertRaw& certificate) const override;
    int GetCSPMode() const { return m_cspMode; }
    // The configured one, with the number it has now: others that come and go change it. -1: not connected.
    Quillmark::Configuration::ReaderEntry FindCardReader() const;
    // It stays for the core's life once StartApp has returned.
    cordelapi::core::CSignatureProvider* GetSignatureProvider() const override { return m_provider.get(); }
    void SetSignatureProvider(std::unique_ptr<cordelapi::core::CSignatureProvider> provider);

    // A core that only time-stamps needs no certificate. True until auto-start or the host says otherwise.
    void SetTimestampInstance(bool timestampOnly) { m_timestampInstance = timestampOnly; }
    bool IsTimestampInstance() const override { return m_timestampInstance; }

    // --- Remote signing
    void SetUseRemoteSign(bool use) { m_useRemoteSign = use; }
    bool IsUseRemoteSign() const override { return m_useRemoteSign; }
    void SetRemoteSignSynchronRequest(bool synchron) { m_remoteSignSynchron = synchron; }
    bool IsRemoteSignSynchronRequest() const override { return m_remoteSignSynchron; }
    void SetRemoteSignBatchSigningSupported(bool supported) { m_remoteSignBatch = supported; }
    bool IsRemoteSignBatchSigningSupported() const override { return m_remoteSignBatch; }
    void SetRemoteSignCertInfo(std::shared_ptr<const CRemoteSignCertInfo> info);
    std::shared_ptr<const CRemoteSignCertInfo> GetRemoteSignCertInfo() const override {
        return m_remoteSignCert;
    }
    void SetRemoteSignLogin(std::shared_ptr<const CRemoteSignLogin> login) { m_remoteSignLogin = login; }
    std::shared_ptr<const CRemoteSignLogin> GetRemoteSignLogin() const { return m_remoteSignLogin; }

    // --- Remote console
    // Whether the console may hand documents to the engine.
    bool IsRemoteSigningSupported() const;
    // An operator can log in and start signing.
    bool IsRemoteConsoleRunning() const;
    int RemoteUserSignDocument(const wxString& user, const wxString& document, SignResultDescriptor* result);
    void RemoteConnEstablished(const wxString& peer);
    void RemoteConnFinished();
    void RemoteUserLogonSucceeded(const wxString& user);
    void RemoteUserLogonFailed(const wxString& user);
    void RemoteUserLogoff(const wxString& user);

    // --- Events
    using IEventLog::LogEvent;
    void LogEvent(event::Severity severity, event::Module module, const wxString& file,
                  const wxString& message) override;
    // Not owned. Once unregistered, a target gets no more events and may be deleted.
    void RegisterEventLogger(ILogTarget* target) { m_eventLoggers.Register(target); }
    void UnregisterEventLogger(ILogTarget* target) { m_eventLoggers.Unregister(target); }
    // The event list of a program with windows: it gets every event first.
    void SetViewLog(std::unique_ptr<ILogTarget> log);
    ILogTarget* GetViewLog() const { return m_viewLog.get(); }

    // --- The operator, if there is one
    // Before StartApp: other threads use it from then on.
    void SetView(std::unique_ptr<IBaseView> view);
    IBaseView* GetView() const { return m_view.get(); }
    void SetTitle(const wxString& title);
    bool ReviewDocument(const ReviewRequest& request) override;
    bool AskOperator(unsigned title, unsigned question) override;
    wxString StartPINInput() override;
    wxString StartPacePINInput(int pinLength) override;
    void StartPINInputOnReader() override;
    void EndPINInputOnReader() override;
    void StartPINInputOnCSP() override;
    void EndPINInputOnCSP() override;

    // --- The process around the core
    void setCallerIsService(bool service);
    bool getCallerIsService() const { return m_callerIsService; }
    void sentCallerIsService() { setCallerIsService(m_callerIsService); }  // to the provider, once more
    void setProfileSelectionCanceled(bool canceled) { m_profileSelectionCanceled = canceled; }
    bool getProfileSelectionCanceled() const { return m_profileSelectionCanceled; }
    void setProfilename(const wxString& name) { m_profileName = name; }
    const wxString& getProfilename() const { return m_profileName; }
    wxString GetVersion() const override;
    wxString GetInstanceName() const;

private:
    int StartEngine(EngineControl::Starter by, bool silent, const wxString& pin);
    unsigned BringUpEngine(EngineControl::Start& start, bool silent, const wxString& pin);
    int StartByItself(bool silent);
    int Stop(EngineControl::Starter next);
    void TryToStart();
    wxString ConfiguredPin() const;
    void CopySessionConstraint();
    void ApplyLanguage();
    void InitLoggers();
    void InitProvider();
    void StartRemoteConsole();

    bool InitCSP();
    bool InitKeySource(int wanted);
    bool InitSmartcardModule();
    bool WaitForCard();
    void WaitIfNotYetValid(const cordelapi::core::CCertRaw& certificate);
    bool InitPKCS12File();
    void DoAutostart();
    void AutostartRemote();
    void AutostartLocal();
    void LogDigestAlgoInfos(bool qualified, bool signatureCert, bool sealCert);
    void writeSignCertInfoFile(const wxDateTime& validTo);

    ApplicationContext* const m_context;  // the host's
    EngineControl m_control;

    std::atomic<std::shared_ptr<const Quillmark::Configuration::CConfiguration>> m_config;

    std::unique_ptr<cordelapi::core::XMLErrorCodeResolver> m_errorCodes;
    std::unique_ptr<cordelapi::core::CAlgorithmSuitability> m_suitability;
    std::unique_ptr<cordelapi::core::CSignatureProvider> m_provider;  // borrows the two above
    std::atomic<std::shared_ptr<const cordelapi::core::CCertRaw>> m_certificate;
    std::atomic<std::shared_ptr<const CRemoteSignCertInfo>> m_remoteSignCert;
    std::atomic<std::shared_ptr<const CRemoteSignLogin>> m_remoteSignLogin;
    std::mutex m_keySource;  // held while the provider is told where the key lies
    std::atomic<int> m_cspMode = 0;
    std::atomic<bool> m_hasKeySource = false;
    std::atomic<bool> m_useRemoteSign = false, m_remoteSignSynchron = false, m_remoteSignBatch = false;
    std::atomic<bool> m_timestampInstance = true;

    std::atomic<int> m_constraintMode = 5;
    std::atomic<long> m_constraintLimit = 0;

    std::unique_ptr<IRemoteConnector> m_remoteConnector;

    std::unique_ptr<ILogTarget> m_viewLog, m_emailLogger, m_configuredLogger;
    LogTargetSlot m_viewSlot, m_emailSlot, m_configuredSlot;
    EventFanout m_eventLoggers;
    std::unique_ptr<IBaseView> m_view;

    bool m_callerIsService = false;
    bool m_profileSelectionCanceled = false;
    wxString m_profileName = "STANDARD";
};
