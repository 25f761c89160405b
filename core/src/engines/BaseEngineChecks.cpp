// Looks at a signature that was just made, before its document leaves the house.
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/TaskDescriptor.h"

using namespace cordelapi::core;

namespace {

bool Exists(const wxString& file) {
    return platform::fileFacts(cordelapi::text::path(file)).has_value();
}

// All three kinds of check use these settings. They differ only in the provider's method and the
// files they hand over.
CVerificationDescriptor Integrity(bool onlyLast) {
    CVerificationDescriptor settings;
    settings.setVerificationObject(CVerificationDescriptor::INTEGRITY);
    settings.setCheckOnlyLastSignature(onlyLast);
    return settings;
}

// Signer, serial number and issuer, as the messages name them.
struct Names {
    // Without a certificate the three texts stay empty, so a message can still be formatted.
    wxString signer, serial, issuer;
    explicit Names(const CCertRaw* certificate) {
        if (!certificate) return;
        signer = certificate->getSignerCN();
        serial = certificate->getSerialNum();
        issuer = certificate->getIssuerCN();
    }
};

}

// `content` is what was signed and `file` is what carries the signature. Only the check of a
// separate signature file needs both; the embedded and TIFF checks read `file` alone and use the
// source path just to name the document in events.
bool CBaseEngine::CheckSignedResult(const CTaskDescriptor& task, const CSignatureDescriptor& settings,
                                    const wxString& content, const wxString& file) {
    const wxString& source = task.document.getSourcefile();
    const auto log = [&](event::Severity severity, event::Module module, const wxString& about,
                         unsigned key) { m_core->LogEvent(severity, module, about, CMsg::Text(key)); };
    const bool embedded = settings.isEmbeddedSignature();
    // Both files must exist before anything else is asked about them. The event names the source
    // for an embedded signature and the signature file otherwise.
    if (!Exists(content) || !Exists(file)) {
        log(event::Error, event::Verification, embedded ? source : file, 10214);
        return false;
    }
    if (platform::isBusy(cordelapi::text::path(file))) {
        log(event::Info, event::Signature, file, 10383);
        return true;
    }
    if (settings.isDigestSignature()) {
        log(event::Success, event::Verification, source, 10405);
        return true;
    }
    log(event::Success, event::Verification, source, 10221);
    // The order matters: embedded settings win over TIFF ones, and whatever is neither is taken as
    // a signature file beside its content.
    if (embedded) return CheckEmbeddedSignatures(source, file);
    if (settings.isTiffEmbeddedSignature()) return CheckTiffSignatures(source, file);
    return CheckSignatureFile(content, file);
}

// True only when the provider answers with result 0. No answer and a non-zero result are logged
// differently, the latter with the provider's description. Events are filed under the signature
// file, not under the document.
bool CBaseEngine::CheckSignatureFile(const wxString& source, const wxString& file) {
    const auto answer = m_provider->CheckDetachedSignature(
        CInputDescriptor(source, file), Integrity(m_config->GetSignatureMode()->IsCheckOnlyLastSignature()));
    const auto log = [&](event::Severity severity, const wxString& message) {
        m_core->LogEvent(severity, event::Verification, file, message);
    };
    if (!answer) {
        log(event::Error, CMsg::Text(10299));
    } else if (answer->getResult() != 0) {
        log(event::Error, CMsg::Format(10300, answer->getDescription()));
    } else {
        // The certificate is read only after a good result, since only that message names the
        // signer.
        const Names names(answer->getCertificate());
        log(event::Success, CMsg::Format(10301, names.signer, names.serial, names.issuer));
        return true;
    }
    return false;
}

// Writes one event for each signature, but the return value comes from the provider's verdict on
// the whole file, not from what the loop logged.
bool CBaseEngine::CheckEmbeddedSignatures(const wxString& source, const wxString& file) {
    const auto answer = m_provider->CheckEmbeddedSignatures(
        CInputDescriptor(file), Integrity(m_config->GetSignatureMode()->IsCheckOnlyLastSignature()));
    const auto log = [&](event::Severity severity, const wxString& message) {
        m_core->LogEvent(severity, event::Verification, source, message);
    };
    if (!answer) {
        log(event::Error, CMsg::Text(10299));
        return false;
    }
    // With no results the loop below has nothing to report, so the provider's general error and
    // its code are logged instead.
    if (answer->getResults().empty())
        log(event::Error, CMsg::Format(10300, wxString::Format("%s [%d]", answer->getErrorDescription(),
                                                               answer->getErrorCode())));
    for (const auto& item : answer->getResults()) {
        // The provider's index is raised by one for the messages. If items with index 0, 1 and 2
        // come back and the middle one is INVALID, the log shows successes for 1 and 3 and an
        // error for 2.
        const int number = item->getSignaturIndex() + 1;
        const Names names(item->getCertificate());
        if (item->getResult() == CVerificationResultItem::INVALID)
            log(event::Error, CMsg::Format(10406, number, item->getDescription()));
        else
            log(event::Success, CMsg::Format(10407, number, names.signer, names.serial, names.issuer));
    }
    return answer->isValid();
}

// Unlike the embedded check, this one judges the file as a whole first: no answer and an invalid
// one give the same single error, without details of each signature.
bool CBaseEngine::CheckTiffSignatures(const wxString& source, const wxString& file) {
    const auto answer = m_provider->CheckTiffSignatures(
        CInputDescriptor(file), Integrity(m_config->GetSignatureMode()->IsCheckOnlyLastSignature()));
    const auto log = [&](event::Severity severity, const wxString& message) {
        m_core->LogEvent(severity, event::Verification, source, message);
    };
    if (!answer || !answer->isValid()) {
        log(event::Error, CMsg::Text(10299));
        return false;
    }
    // Reached only when the whole answer is valid, so each item is logged as a success. The
    // messages carry no signature number.
    for (const auto& item : answer->getResults()) {
        const Names names(item->getCertificate());
        log(event::Success, CMsg::Format(10301, names.signer, names.serial, names.issuer));
    }
    return true;
}
