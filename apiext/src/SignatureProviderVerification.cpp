// Checks of signatures and certificates.
#include <algorithm>
#include <chrono>
#include <map>
#include <thread>

#include "apiext/src/Messages.h"
#include "apiext/src/ProgressMonitor.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using Error = CVerificationError;
using Settings = CVerificationDescriptor;
using I18N::CMsg;

const platform::Logger logger("CordelAPIExt.CSignatureProvider");

// One certificate with one time at which it has to hold. The same certificate can occur twice,
// with different times.
struct Signer {
    // Not const, because the revocation check writes to the certificate.
    std::shared_ptr<CCertRaw> certificate;
    wxDateTime time;
};

// Everybody who signed must be trusted. Reports show the first one.
std::vector<Signer> signersOf(const CSignatureInfoItem& signature, const wxDateTime& time,
                              const Settings& settings) {
    // Needs a signature with a signer certificate, since its bytes are compared below;
    // checkSignature returns early if there is none.
    const auto& first = signature.getSignerCert();
    // Without a PKCS#7 message the named certificate and the given time are all there is to check.
    if (!signature.getPkcs7Info()) return {{first, time}};
    std::vector<Signer> signers;
    for (const auto& found : signature.getPkcs7Info()->getSigners(time)) {
        // The signer that the signature already names keeps its own object, so what a check
        // records there can be seen through the signature later. Other signers get objects that
        // live only as long as this list.
        const auto certificate =
            std::ranges::equal(found.certificate, first->der())
                ? first
                : std::make_shared<CCertRaw>(found.certificate, CCertRaw::CERT, settings.isSSLActive(),
                                             settings.getSslCaPath());
        signers.push_back({certificate, fromSeconds(platform::toSeconds(found.last))});
        // A signer with two different times must pass at both. With first 10:00 and last 10:05
        // there are two entries, 10:05 and then 10:00; with equal times there is one.
        if (found.first != found.last)
            signers.push_back({certificate, fromSeconds(platform::toSeconds(found.first))});
    }
    return signers;
}

// Time stamps are for their authorities: any other signer could make them for the past.
bool mayHaveSigned(const CSignatureInfoItem& signature, const CCertRaw& signer) {
    const CPkcs7info* message = signature.getPkcs7Info();
    const auto facts = platform::certFacts(signer.der());
    // A certificate whose facts can't be read may sign nothing. Otherwise the kind of message
    // picks the permission that counts: one for time stamps doesn't help with an ordinary
    // signature, nor the other way round.
    return facts && (message && message->isTimeStamp() ? facts->timeStamper : facts->signer);
}

}

// Gives a result the provider's tables and the settings. checkDocument calls this before it adds
// items; the other checks do it once their code is known.
void CSignatureProvider::attachTo(CVerificationResultBase& result, const Settings& settings) const {
    result.AttachErrorCodeResolver(m_errorCodes);
    result.AttachAlgorithmSuitability(m_suitability);
    result.AttachTrustedCertList(m_trustedCerts);
    result.setSettings(settings);
    result.setClient(m_clientName);
    result.setHost(m_hostName);
    result.setUserID(m_userID);
}

// Runs the checks that the settings ask for and joins their failures as bits of one code, 0
// meaning that none failed. No failure ends the run, so the caller sees all of them together.
// Progress is counted from step upwards, and only if there is a monitor.
int CSignatureProvider::checkSignature(const CSignatureInfoItem& signature, const Settings& settings,
                                       IProgressMonitor* monitor, int step) const {
    const auto& signer = signature.getSignerCert();
    // Without a certificate none of the checks below has anything to work on, so this answer
    // doesn't depend on which ones were asked for.
    if (!signer) return int(Error::INTEGRITY_WRONG);
    // What names no time may have been signed a moment ago, by a certificate that was revoked long before.
    const wxDateTime named = signature.getDate();
    // A date of 0 stands for "none", as does an invalid one.
    const wxDateTime time = named.IsValid() && named.GetValue() != 0 ? named : wxDateTime::Now();
    const std::vector<Signer> signers = signersOf(signature, time, settings);
    uint32_t code = 0;
    // A check that wasn't asked for is skipped without using up a step. The others show their text
    // before they start and advance the step when they are done.
    const auto look = [&](int object, int message, const auto& check) {
        if (!settings.hasVerificationObject(object)) return;
        if (monitor) monitor->setStepText(step, CMsg::getMsgText(message));
        // OR keeps earlier failures: a signature with wrong content and a wrong name returns both
        // bits. The sum is unsigned and becomes an int only at the end.
        code |= uint32_t(check());
        if (monitor) monitor->setStep(++step);
    };
    look(Settings::INTEGRITY, CMsg::CHECKING_INTEGRITY,
         [&] { return signature.CheckIntegrity() ? 0 : int(Error::INTEGRITY_WRONG); });
    look(Settings::SIGNER_NAME, CMsg::CHECKING_NAME,
         [&] { return signature.CheckPerson() ? 0 : int(Error::NAME_WRONG); });
    // Asks the same question of each signer, yet counts as one step. If one of two signers is
    // revoked, its bit stays whatever the other's answer is.
    const auto lookAtSigners = [&](int object, int message, const auto& check) {
        look(object, message, [&] {
            uint32_t found = 0;
            for (const Signer& each : signers) found |= uint32_t(check(*each.certificate, each.time));
            return found;
        });
    };
    lookAtSigners(Settings::CHAIN, CMsg::CHECKING_CHAIN, [&](const CCertRaw& each, const wxDateTime& when) {
        // The right to sign is tested as part of the chain, so settings without CHAIN leave it out
        // too.
        return each.CheckChain(settings.getVerificationModel(), when, m_trustedCerts) |
               (mayHaveSigned(signature, each) ? 0 : int(Error::CERT_CHECK_FAILED));
    });
    lookAtSigners(Settings::TIME, CMsg::CHECKING_TIME, [](const CCertRaw& each, const wxDateTime& when) {
        return each.isValidSigningTime(when) ? 0 : int(Error::SIGNED_NOT_IN_TIME);
    });
    lookAtSigners(
        Settings::REVOCATION, CMsg::CHECKING_REVOCATION,
        [&](CCertRaw& each, const wxDateTime& when) { return checkCertRevocation(each, settings, when); });
    return int(code);
}

// Asks about one certificate and turns the answer into a code that depends on whether the
// revocation came before or after signingTime.
int CSignatureProvider::checkCertRevocation(CCertRaw& certificate, const Settings& settings,
                                            const wxDateTime& signingTime,
                                            const wxTimeSpan& answerAge) const {
    // Decided before the lock and any request: such a certificate has no other issuer who could
    // revoke it.
    if (certificate.isSelfsigned()) return int(Error::SELF_SIGNED);
    const std::lock_guard lock(
        m_revocationsInUse);  // not the lock of signing: a responder may keep us waiting
    // The shared list is only lent. It is taken back below while the lock is still held, so the
    // certificate doesn't use it unguarded later.
    certificate.setRevocationList(m_revocations);
    // A positive answerAge moves this time back: 12:00 with ten minutes becomes 11:50. The
    // comparison with the revocation date below still uses the unshifted 12:00.
    certificate.setSignatureTime(signingTime - answerAge);
    // Starts at 0, which still means "no date known" after the call.
    wxDateTime revoked(time_t(0));
    const int result =
        certificate.CheckRevocation({.method = settings.getVerificationMethod(),
                                     .url = settings.getRevocationCheckURL(certificate.getIssuerCN()),
                                     .user = settings.getAuthUser(),
                                     .password = settings.getAuthPassword(),
                                     .domain = settings.getAuthDomain(),
                                     .timeout = settings.getTimeOut(),
                                     .noOpenSSL = IsUseProxy(),
                                     .fallbackMethod = settings.getOcspFallBackVerificationMethod(),
                                     .proxy = revocationProxy()},
                                    &revoked);
    certificate.setRevocationList(nullptr);
    const bool isKnown = revoked.IsValid() && revoked.GetValue() != 0;
    const bool isRevoked =
        uint32_t(result) == Error::REVOKED || uint32_t(result) == Error::REVOKED_AFTER_SIGN;
    // Other errors are returned as they are, and so is 0 without a date. A result of 0 that comes
    // with a revocation date goes on and counts as revoked.
    if (!isRevoked && (result != 0 || !isKnown)) return result;
    // Signed on 1 June and revoked on 3 June gives REVOKED_AFTER_SIGN, revoked on 20 May gives
    // REVOKED. The same moment counts as after; a missing date counts as before.
    return int(isKnown && revoked >= signingTime ? Error::REVOKED_AFTER_SIGN : Error::REVOKED);
}

// Common path of the embedded and TIFF checks: read the signatures, pick the wanted ones, judge
// each signer once and add one item for each signature. Exceptions from reading or checking end up
// in the result instead of reaching the caller.
std::unique_ptr<CVerificationResult> CSignatureProvider::checkDocument(const CInputDescriptor& input,
                                                                       const Settings& settings, bool isTiff,
                                                                       IProgressMonitor* monitor,
                                                                       std::optional<int> index) const {
    auto result = std::make_unique<CVerificationResult>(input, isTiff);
    attachTo(*result, settings);
    // Only records the error. The run goes on, so signatures that could be read still get their
    // items.
    const auto fail = [&](int code) {
        result->setErrorCode(code);
        result->setErrorDescription(status(code).getErrorDescription());
        logger.error("file ", text::path(input.getFilename()), " caused Error ", code);
    };
    try {
        const CSignatureInfo found = isTiff ? CSignatureInfo::ofTiff(input.getFilename(), settings)
                                            : CSignatureInfo::ofPdf(input.getFilename(), settings, monitor);
        // Counts all signatures found, even if only one was asked for; the progress steps and the
        // "x of y" text rely on it.
        const int count = found.getSignaturesNum();
        std::vector<std::shared_ptr<const CSignatureInfoItem>> signatures;
        for (int i = 0; i < count; ++i)
            if (!index || found.getSignature(i)->getSignaturenNum() == *index)
                signatures.push_back(found.getSignature(i));
        // Who asks for one signature doesn't care whether the others can be read.
        if (found.getError() != 0 && (!index || signatures.empty()))
            fail(found.getError());
        else if (signatures.empty())
            fail(Error::NO_SIGNATURES);

        // Signature number n starts at step 3n and is done at 3n + 2. With two signatures the
        // total is 6, and the second one goes from 3 to 5.
        constexpr int stepsOfOne = 3;
        if (monitor) {
            monitor->setStepCount(stepsOfOne * count);
            monitor->onStart();
        }
        // Addresses are reliable keys here because the signatures collected above keep their
        // certificates alive during the loop.
        std::map<const CCertRaw*, int> codes;  // fields that name one signature share its signer
        // With an index the count starts there, so index 2 is shown as signature 3.
        for (int number = index.value_or(0); const auto& signature : signatures) {
            if (monitor)
                monitor->setStepText(
                    stepsOfOne * number,
                    wxString::Format(CMsg::getMsgText(CMsg::CHECKING_SIGNATURE), number + 1, count) + "\n" +
                        CMsg::getMsgText(CMsg::READING_FIELD));
            // The code starts at 0, and isNew is true just the first time a certificate turns up.
            // Later fields take over the stored code and are marked as repeats in their item.
            const auto [code, isNew] = codes.try_emplace(signature->getSignerCert().get());
            if (isNew) code->second = checkSignature(*signature, settings);
            result->appendResultItem(
                std::make_unique<CVerificationResultItem>(code->second, signature, m_suitability, !isNew));
            if (monitor) monitor->setStep(stepsOfOne * number + 2);
            ++number;
        }
    } catch (const std::exception& error) {
        // Items added before the exception stay in the result.
        result->setAppErrorOccured(true);
        result->setErrorDescription("Exception occured " + text::fromBytes(error.what()));
    }
    // Outside the try block, so that a monitor hears of the end after an exception too.
    if (monitor) monitor->onFinish();
    return result;
}

std::unique_ptr<CVerificationResult> CSignatureProvider::CheckEmbeddedSignatures(
    const CInputDescriptor& input, const Settings& settings, IProgressMonitor* monitor) const {
    const platform::LogScope scope(logger, "CheckEmbeddedSignatures", platform::LogLevel::info);
    return checkDocument(input, settings, false, monitor);
}

std::unique_ptr<CVerificationResult> CSignatureProvider::CheckEmbeddedSignature(
    const CInputDescriptor& input, int index, const Settings& settings, IProgressMonitor* monitor) const {
    const platform::LogScope scope(logger, "CheckEmbeddedSignature", platform::LogLevel::info);
    // The caller's settings stay untouched. With the restriction to the last signature left on, an
    // earlier index might not be found.
    Settings all = settings;
    all.setCheckOnlyLastSignature(false);
    return checkDocument(input, all, false, monitor, index);
}

// Looks at the content alone, with default settings: neither the signer's certificate nor its
// revocation plays a part. Any reading error makes the answer false, even if the wanted signature
// was found.
bool CSignatureProvider::CheckEmbeddedSignatureIntegrity(const wxString& file, int index,
                                                         IProgressMonitor* monitor) {
    const platform::LogScope scope(logger, "CheckEmbeddedSignatureIntegrity", platform::LogLevel::info);
    const CSignatureInfo found = CSignatureInfo::ofPdf(file, Settings());
    const auto signature = found.getSignature(index);
    if (found.getError() != 0 || !signature) return false;
    // The monitor gets start and end at once, since there are no steps to show in between.
    if (monitor) {
        monitor->setStepCount(3 * found.getSignaturesNum());
        monitor->onStart();
        monitor->onFinish();
    }
    return signature->CheckIntegrity();
}

std::unique_ptr<CVerificationResult> CSignatureProvider::CheckTiffSignatures(const CInputDescriptor& input,
                                                                             const Settings& settings) const {
    const platform::LogScope scope(logger, "CheckTiffSignatures", platform::LogLevel::info);
    return checkDocument(input, settings, true, nullptr);
}

std::unique_ptr<CDetachedVerificationResult> CSignatureProvider::CheckDetachedSignature(
    const CInputDescriptor& input, const Settings& settings) const {
    const platform::LogScope scope(logger, "CheckDetachedSignature", platform::LogLevel::info);
    const CSignatureInfo found = CSignatureInfo::ofFile(input.getFilename(), input.getSigname(), settings);
    const auto signature = found.getSignature(0);
    // Stays if no signature could be read from the file.
    int code = int(Error::INTEGRITY_WRONG);
    if (signature) {
        Settings checked = settings;  // nothing names a signer here
        // Clears one bit and leaves the other requested checks as they are.
        checked.setVerificationObject(settings.getVerificationObject() & ~Settings::SIGNER_NAME);
        // A message without a certificate is caught here, because checkSignature would call it
        // INTEGRITY_WRONG.
        code = signature->getSignerCert() ? checkSignature(*signature, checked) : Error::UNREADABLE_MESSAGE;
    }
    auto result = std::make_unique<CDetachedVerificationResult>(input, code, signature);
    // The result gets the caller's settings, not the reduced copy.
    attachTo(*result, settings);
    return result;
}

std::unique_ptr<CDetachedVerificationResult> CSignatureProvider::CheckEnvelopedSignature(
    const CInputDescriptor& input, const Settings& settings) const {
    // An enveloping file holds both content and signature, so it is named for both roles.
    return CheckDetachedSignature(CInputDescriptor(input.getFilename(), input.getFilename()), settings);
}

// Goes from the cheap to the slow: an unreadable certificate or one outside its validity is
// answered at once, without chain or network. Otherwise the codes of chain and revocation are
// joined.
std::unique_ptr<CCertificateVerificationResult> CSignatureProvider::CheckCertificateAt(
    const CInputDescriptor& input, const CCertRaw& certificate, const Settings& settings,
    const wxDateTime& time, int attempts, const wxTimeSpan& answerAge) const {
    const platform::LogScope scope(logger, "CheckCertificateAt", platform::LogLevel::info);
    // Works on a copy, as the settings and the findings are written into it; this copy also goes
    // into the result.
    CCertRaw checked(certificate);
    checked.setSSLActive(settings.isSSLActive());
    checked.setSSLCaPath(settings.getSslCaPath());
    checked.setSignatureTime(time);
    uint32_t code = 0;
    if (!platform::certFacts(certificate.der())) {
        code = Error::CERT_CHECK_FAILED;
    } else if (settings.hasVerificationObject(Settings::TIME) && !checked.isValidSigningTime(time)) {
        code = Error::OUTSIDE_VALIDITY;
    } else {
        if (settings.hasVerificationObject(Settings::CHAIN))
            code = uint32_t(checked.CheckChain(settings.getVerificationModel(), time, m_trustedCerts));
        // The condition only says whether revocation was asked for; the loop ends at the break.
        for (int attempt = 1; settings.hasVerificationObject(Settings::REVOCATION); ++attempt) {
            const int found = checkCertRevocation(checked, settings, time, answerAge);
            // With attempts = 3, missing answers to the first two are dropped and the third counts
            // whatever it is. The first question is asked even if attempts is 0.
            if (!Error::IsocspCommError(found) || attempt >= attempts) {
                code |= uint32_t(found);
                break;
            }
            logger.warn("no answer from the OCSP responder in attempt ", attempt, " of ", attempts);
            // The lock on the revocation lists was released when checkCertRevocation returned, so
            // other checks can go on during the pause.
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
    }
    auto result = std::make_unique<CCertificateVerificationResult>(input, int(code), checked);
    attachTo(*result, settings);
    return result;
}

std::unique_ptr<CCertificateVerificationResult> CSignatureProvider::CheckCertificateFileAt(
    const CInputDescriptor& input, const Settings& settings, const wxDateTime& time) const {
    // An unreadable file yields empty bytes and takes the same way as any other certificate, so
    // the caller gets a result in this case too.
    const platform::Bytes der =
        platform::readFile(text::path(input.getFilename())).value_or(platform::Bytes());
    const CCertRaw certificate(der, CCertRaw::CERT, settings.isSSLActive(), settings.getSslCaPath());
    return CheckCertificateAt(input, certificate, settings, time);
}

}
