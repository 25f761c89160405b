#pragma once

#include <memory>

#include "core/src/vocabulary/IEventLog.h"

class ApplicationContext;
struct CRemoteSignCertInfo;
struct ReviewRequest;
namespace Quillmark::Configuration {
class CConfiguration;
class CPacePINCache;
}
namespace cordelapi::core {
class CCertRaw;
class CSignatureProvider;
}

// The core as engines, remote signing and log targets see it. What may be replaced at any time is handed out
// shared: whoever works with it keeps it alive.
class IEngineHost : public IEventLog {
public:
    virtual std::shared_ptr<const Quillmark::Configuration::CConfiguration> GetConfig() const = 0;
    virtual ApplicationContext* GetAppContext() const = 0;
    virtual wxString GetVersion() const = 0;

    // Ends the session, and with it the engine that calls. It may do so from inside Sign.
    virtual int Stop() = 0;
    // Signing ended, or didn't begin, because something is away that comes back by itself, such as a
    // database: the host tries again.
    virtual void SetWaiting(bool waiting) = 0;

    // --- What signs
    virtual cordelapi::core::CSignatureProvider* GetSignatureProvider() const = 0;
    virtual std::shared_ptr<const cordelapi::core::CCertRaw> GetCertificate() const = 0;
    // The same certificate, where its card or file is now. Null when another one is there, or none.
    virtual std::unique_ptr<cordelapi::core::CCertRaw> FindAgain(
        const cordelapi::core::CCertRaw& certificate) const = 0;
    // No certificate is needed: this server only time-stamps.
    virtual bool IsTimestampInstance() const = 0;
    // The limit of the signing session: its mode (CSignatureSessionConstraint) and what that mode counts.
    virtual int GetSessionConstraintMode() const = 0;
    virtual long GetSessionConstraintLimit() const = 0;

    virtual bool IsUseRemoteSign() const = 0;
    virtual std::shared_ptr<const CRemoteSignCertInfo> GetRemoteSignCertInfo() const = 0;
    virtual bool IsRemoteSignSynchronRequest() const = 0;
    virtual bool IsRemoteSignBatchSigningSupported() const = 0;

    // --- The operator, if there is one
    // False without one: what nobody has seen is not confirmed.
    virtual bool ReviewDocument(const ReviewRequest& request) = 0;
    // Whether to give something up, by the numbers of title and question. Yes without an operator.
    virtual bool AskOperator(unsigned title, unsigned question) = 0;
    // PIN or card access number; empty when nobody enters one.
    virtual wxString StartPINInput() = 0;
    virtual wxString StartPacePINInput(int pinLength) = 0;
    virtual void StartPINInputOnReader() = 0;
    virtual void EndPINInputOnReader() = 0;
    virtual void StartPINInputOnCSP() = 0;
    virtual void EndPINInputOnCSP() = 0;
    // The access numbers that are known by now. Leaves the key source alone: their card may be in use.
    virtual void SetPacePINCache(const Quillmark::Configuration::CPacePINCache& cache, bool store) = 0;

protected:
    ~IEngineHost() = default;
};
