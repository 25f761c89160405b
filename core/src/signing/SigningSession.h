#pragma once

#include <chrono>
#include <memory>
#include <optional>

#include "apiext/src/SignSession.h"
#include "apiext/src/SignatureStatus.h"
#include "platform/Files.h"

class IEngineHost;
struct FSmartCardInfos;
namespace Quillmark::Configuration {
class CConfiguration;
}
namespace cordelapi::core {
class CSignatureDescriptor;
class CSignatureProvider;
}

// The key that signs, from the start of an engine until its end: in a certificate store, a file or on a card.
// Time stamps and remote services need none, but their sessions have limits, too.
//
// Belongs to one thread at a time.
class SigningSession {
public:
    SigningSession(IEngineHost& host, std::shared_ptr<Quillmark::Configuration::CConfiguration> config);

    // As an engine is started, and with its answer. Prepares the provider for all that this session signs.
    int Open(bool silent, const wxString& pin);
    bool HasReachedLimit(int documents) const;

    // The provider's status when the key was lost and isn't back.
    static constexpr int connectionLost = -24;
    cordelapi::core::CSignatureStatus Sign(const wxString& input, const platform::Path& output,
                                           const cordelapi::core::CSignatureDescriptor& settings);
    bool HasKey() const { return m_key && !m_isLost; }
    bool WantsPinAgain() const {  // the card, before it signs once more
        return m_signaturesPerPin == 1 && m_key && m_key->getSignatureCount() > 0;
    }
    // For keys that were lost, and cards that want their PIN for each signature. The PIN is known only for an
    // unattended start. False: the key refuses it, or has left it unanswered twice, and few wrong ones block
    // a card.
    enum Reopening { AfterLoss, GivePinAgain };
    bool Reopen(Reopening);

private:
    static constexpr int noCard = -1418;  // of the provider: none that could be read

    bool ConfigureProvider();
    int OpenKey(bool silent, const wxString& pin);
    std::unique_ptr<cordelapi::core::CSignSession> OpenCard(bool silent, const wxString& pin,
                                                            bool isNews = true);
    // Also in the log if it is news. Nothing when the card can't be read.
    std::optional<FSmartCardInfos> DescribeCard(bool isNews);
    void LogNotOpened();
    void SetLimit();

    IEngineHost& m_core;
    const std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    cordelapi::core::CSignatureProvider* const m_provider;  // the core's
    std::shared_ptr<const cordelapi::core::CCertRaw> m_certificate;
    std::unique_ptr<cordelapi::core::CSignSession> m_key;
    bool m_isLost = false;        // the key was open, and couldn't be opened again
    bool m_isPinInDoubt = false;  // given since the card last took it, and there was no answer
    int m_signaturesPerPin = -1;  // the card's limit, where known
    int m_limitMode = 1;          // of CSignatureSessionConstraint
    long m_limit = 0;
    std::chrono::steady_clock::time_point m_limitedSince;  // the system's clock may be set meanwhile
};
