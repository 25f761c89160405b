// Looks at a signature that was just made, before its document leaves the house.
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/signing/DocumentSigner.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"

using namespace cordelapi::core;

namespace {

bool Exists(const wxString& file) {
    return platform::fileFacts(cordelapi::text::path(file)).has_value();
}

// Signer, serial number and issuer, as the messages name them.
struct Names {
    wxString signer, serial, issuer;
    // Without a certificate the three names stay empty, so the messages can be formatted all the
    // same.
    explicit Names(const CCertRaw* certificate) {
        if (!certificate) return;
        signer = certificate->getDisplayname();
        serial = certificate->getSerialNum();
        issuer = certificate->getIssuerCN();
    }
};

}

// False means that the copy must not be placed. True also covers copies that couldn't be examined,
// so the order of the early returns matters: a missing file fails before the busy and the digest
// case can let it pass.
bool DocumentSigner::CheckSignedResult(const CTaskDescriptor& task, const CSignatureDescriptor& settings,
                                       const wxString& content, const StagedDocument& copy,
                                       const platform::TargetFile& opened, bool checksTime) {
    const CSignatureProvider& provider = *m_core.GetSignatureProvider();
    const wxString file = cordelapi::text::fromBytes(opened.path().native()),
                   name = cordelapi::text::fromBytes(copy.copy.native());  // for people
    const wxString& source = task.document.getSourcefile();
    const auto log = [&](event::Severity severity, event::Module module, const wxString& about,
                         unsigned key) { m_core.LogEvent(severity, module, about, CMsg::Text(key)); };
    const bool embedded = settings.isEmbeddedSignature();
    if (!Exists(content) || !Exists(file)) {
        log(event::Error, event::Verification, embedded ? source : name, msg::SignedCopyMissing);
        return false;
    }
    // A copy that another program holds counts as sound and goes on to its place, with a note in
    // the log. Returning false here would make Check count the document as failed.
    if (platform::isBusy(cordelapi::text::path(file))) {
        log(event::Info, event::Signature, name, msg::SignedCopyLocked);
        return true;
    }
    if (settings.isDigestSignature()) {
        log(event::Success, event::Verification, source, msg::CheckSkipped);
        return true;
    }
    log(event::Success, event::Verification, source, msg::CheckingSignature);
    using Objects = CVerificationDescriptor;
    Objects wanted;
    wanted.setCheckOnlyLastSignature(m_config->GetSignatureMode()->IsCheckOnlyLastSignature());
    // A wish for the time check holds for PDF signatures and for detached ones without a time
    // stamp of their own. For TIFF, and for a time stamp that lies apart, it is dropped and
    // integrity alone is checked.
    checksTime =
        checksTime && !settings.isTiffEmbeddedSignature() && (embedded || !settings.isTimestampedSignature());
    wanted.setVerificationObject(checksTime ? Objects::INTEGRITY | Objects::TIME : Objects::INTEGRITY);
    if (embedded)
        return CheckDocument(source, *provider.CheckEmbeddedSignatures(CInputDescriptor(file), wanted));
    if (settings.isTiffEmbeddedSignature())
        return CheckDocument(source, *provider.CheckTiffSignatures(CInputDescriptor(file), wanted));

    // A signature beside its document needs both files, the signed content and the signature,
    // whereas the embedded kinds above are checked from one file.
    const auto answer = provider.CheckDetachedSignature(CInputDescriptor(content, file), wanted);
    const bool isValid = answer->getResult() == CHECK_VALID;
    const Names names(answer->getCertificate());
    m_core.LogEvent(isValid ? event::Success : event::Error, event::Verification, name,
                    isValid ? CMsg::Format(msg::CheckSucceeded, names.signer, names.serial, names.issuer)
                            : CMsg::Format(msg::CheckFailed, answer->getDescription()));
    return isValid;
}

// Logs a line for each signature found, but the verdict is the provider's for the document as a
// whole, not one added up from these lines.
bool DocumentSigner::CheckDocument(const wxString& source, const CVerificationResult& answer) {
    const auto log = [&](event::Severity severity, const wxString& message) {
        m_core.LogEvent(severity, event::Verification, source, message);
    };
    // An answer without any results is logged as a failure even when the provider gives no reason;
    // the error code in brackets is then what the message has to tell.
    if (const wxString reason = answer.getErrorDescription(); !reason.empty() || answer.getResults().empty())
        log(event::Error,
            CMsg::Format(msg::CheckFailed, wxString::Format("%s [%d]", reason, answer.getErrorCode())));
    for (const auto& item : answer.getResults()) {
        // The provider counts from zero, people from one: index 0 is reported as signature 1.
        const int number = item->getSignaturIndex() + 1;
        const Names names(item->getCertificate());
        if (item->getResult() == CHECK_INVALID)
            log(event::Error, CMsg::Format(msg::SignatureCheckFailed, number, item->getDescription()));
        else
            log(event::Success,
                CMsg::Format(msg::SignatureCheckSucceeded, number, names.signer, names.serial, names.issuer));
    }
    return answer.isValid();
}
