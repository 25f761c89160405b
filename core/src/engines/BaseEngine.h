#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>

#include "apiext/src/SignSession.h"
#include "apiext/src/SignatureDescriptor.h"
#include "core/src/engines/ISignatureEngine.h"

class CSignatureModeDescriptor;
namespace Quillmark::Configuration {
class CConfiguration;
}
namespace cordelapi::core {
class CCertRaw;
class CSignatureProvider;
}

// What all engines have in common: the signing session, its limits and counters, the settings for each kind
// of document, and the signing of one document.
class CBaseEngine : public ISignatureEngine {
public:
    CBaseEngine();
    ~CBaseEngine() override;

    int Initialize(QuillmarkCore* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Pause() override;
    int Resume() override;
    int Stop() override;
    int Cleanup() override;

    int Sign(CTaskDescriptor* task, cordelapi::core::CSignatureDescriptor* settings,
             SignResultDescriptor* result) override;
    int Sign(CTaskDescriptor* task, SignResultDescriptor* result) override;
    int Sign(const wxString& path, SignResultDescriptor* result) override;  // not supported
    bool AcceptsConsoleDocuments() override { return false; }

    int GetState() override { return m_state; }
    int GetTotalProcessed() override { return m_processed; }
    int GetTotalSuccess() override { return m_succeeded; }
    int GetTotalFailed() override { return m_failed; }
    wxDateTime GetSessionStart() override;

protected:
    // The last word of a derived engine on the settings of one document.
    virtual void AdjustSignatureSettings(cordelapi::core::CSignatureDescriptor*) {}
    virtual void AfterSignature() {}

    QuillmarkCore* GetCore() const { return m_core; }

private:
    std::atomic<int> m_state = EngineNew;
    std::atomic<int> m_processed = 0, m_succeeded = 0, m_failed = 0;
    QuillmarkCore* m_core = nullptr;
    cordelapi::core::CSignatureProvider* m_provider = nullptr;  // the core's
    // As they were when the engine was initialised and started, whatever the core uses by now.
    std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    std::shared_ptr<const cordelapi::core::CCertRaw> m_certificate;

    // Held while a document is signed, so that nobody closes the session under it. Recursive, because a
    // failing document stops the core, and with it this engine, from inside Sign.
    std::recursive_mutex m_signing;
    std::unique_ptr<cordelapi::core::CSignSession> m_session;
};
