/*
 * Validates a trusted list in up to three steps: the number of entries, the digest over them and
 * the signature over that digest. The first step that fails ends the run and leaves its code and
 * text through fail. The signature step hands digest and signature to the provider as files and
 * keeps the provider's result, from which the signer, the report and the list's signer data are
 * taken. Each run first drops the findings of the one before.
 */
#include "apiext/src/TrustedCertListValidator.h"

#include <wx/tokenzr.h>

#include <algorithm>
#include <cstdlib>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Messages.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/SingleVerificationResults.h"
#include "apiext/src/Text.h"
#include "apiext/src/TrustedCertList.h"
#include "apiext/src/VerificationResult.h"
#include "der/Asn1.h"
#include "der/MessageDigest.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using I18N::CMsg;
using Settings = CVerificationDescriptor;

const platform::Logger logger("CordelAPIExt.CTrustedCertListValidator");

// Nobody else can look in or exchange what lies there; gone at the end.
class PrivateFolder {
public:
    PrivateFolder() {
        std::error_code error;
        std::string name = std::filesystem::temp_directory_path(error) / "CordelAPIXXXXXX";
        // mkdtemp replaces the six X in the buffer itself and creates the folder with access for
        // its owner alone. On failure the path stays empty, which operator bool reports.
        if (mkdtemp(name.data())) m_folder = name;
    }
    ~PrivateFolder() {
        std::error_code error;
        // The overload with an error code keeps a failed removal from throwing out of the
        // destructor.
        if (!m_folder.empty()) std::filesystem::remove_all(m_folder, error);
    }
    // A copy would delete the folder while the other object still uses it.
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;

    platform::Path file(const char* name) const { return m_folder / name; }
    explicit operator bool() const { return !m_folder.empty(); }

private:
    platform::Path m_folder;
};

// Compares whole entries and minds the case: "AA:BB" lists "AA" and "BB", but not "aa" or "A". An
// empty list names nobody.
bool isListed(const wxString& fingerprints, const CCertRaw& certificate) {
    wxStringTokenizer entries(fingerprints, ":");
    while (entries.HasMoreTokens())
        if (entries.GetNextToken() == certificate.getHashSHA256()) return true;
    return false;
}

}

CTrustedCertListValidator::CTrustedCertListValidator() = default;
CTrustedCertListValidator::~CTrustedCertListValidator() = default;

// Returns false in each case, so that a check can end in "condition || fail(...)".
bool CTrustedCertListValidator::fail(Error code, const std::string& line, const wxString& reason) {
    const struct {
        Error code;
        CMsg::Id text;
    } texts[] = {{WRONG_COUNT, CMsg::LIST_INCOMPLETE},
                 {WRONG_DIGEST, CMsg::LIST_CHANGED},
                 {WRONG_SIGNATURE, CMsg::LIST_NOT_SIGNED},
                 {OTHER, CMsg::LIST_NOT_CHECKED},
                 {WRONG_SIGNER, CMsg::LIST_FOREIGN_SIGNER}};
    // The result is used without a test for the end, so a new Error value needs a row in the table
    // above.
    const auto text = std::ranges::find(texts, code, [](const auto& entry) { return entry.code; });
    m_errorCode = code;
    m_errorDescription = CMsg::getMsgText(text->text);
    m_errorDescription.Replace("%s", reason);
    // For these two codes the log line ends with the description; the others carry their details
    // in the line itself.
    const bool isSignature = code == WRONG_SIGNATURE || code == WRONG_SIGNER;
    logger.error(line, isSignature ? text::utf8(m_errorDescription) : std::string());
    return false;
}

bool CTrustedCertListValidator::Validate(CTrustedCertList* list, CSignatureProvider* provider) {
    // Must come first, since doCheckSignature asks for the provider.
    setSignatureProvider(provider);
    return Validate(list);
}

bool CTrustedCertListValidator::Validate(CTrustedCertList* list) {
    m_list = list;
    m_errorCode = 0;
    m_errorDescription.clear();
    m_result.reset();
    // A null list fails with error code 0, so the return value is what tells it from a success.
    if (!list) return false;
    // These flags record which checks are switched on, not how they end; the report shows them.
    list->SetCheckedCertcount(isCheckCertCount());
    list->SetCheckedDigest(isCheckDigest());
    list->SetCheckedSignature(isCheckSignature());
    list->SetCheckedCertchain(isCheckCertChain());
    list->SetCheckedCertcrl(isCheckCertCRL());
    list->SetCheckedSigner(isCheckSigner());
    // The order matters: the signature is checked over the stated digest, which doCheckDigest has
    // by then compared with the entries.
    const bool valid = doCheckCount() && doCheckDigest() && doCheckSignature();
    if (valid) assingSignerInfos();
    return valid;
}

bool CTrustedCertListValidator::doCheckCount() {
    // The list states its own number of entries: 3 stated and 2 read gives WRONG_COUNT.
    return !isCheckCertCount() || m_list->getInfoCertificates() == int(m_list->getTrustedCertCount()) ||
           fail(WRONG_COUNT, "doCheckCount: inconsistent number of certificates CheckCount");
}

// The signature is one over the digest, so it says nothing about the entries without this check.
bool CTrustedCertListValidator::doCheckDigest() {
    // Switching off the digest check alone doesn't skip this step; the signature check must be off
    // too.
    if (!isCheckDigest() && !isCheckSignature()) return true;
    const wxString algorithm = m_list->getSignatureDigestAlgo();
    const auto digest = CTrustedCertList::getMessageDigest(algorithm);
    if (!digest) return fail(OTHER, "doCheckDigest: invalid digest algorithm: " + text::utf8(algorithm));
    auto fields = m_list->getSignedContentList();
    // A list that names no fields is digested over the certificate hashes alone.
    if (fields.empty()) fields = {CTrustedCertList::HASH};
    // Nobody signs the names of the fields: the signed hashes could stand in another one, beside foreign
    // ones.
    if (std::ranges::find(fields, CTrustedCertList::HASH) == fields.end())
        return fail(WRONG_DIGEST, "doCheckDigest: the signed digest doesn't cover the certificates");
    // Goes entry by entry, and within an entry in the order of the fields, without separators.
    // With HASH and TYPE, two entries give hash 1, type 1, hash 2, type 2; another order gives
    // another digest.
    for (const CTrustedCertListItem& item : m_list->getTrustedCertList()) {
        for (const auto field : fields) {
            switch (field) {
                case CTrustedCertList::HASH:
                    digest->AddData(item.getHashValue());
                    break;
                case CTrustedCertList::SUBJECT_HASH:
                    digest->AddData(item.getSubjectHashValue());
                    break;
                case CTrustedCertList::TYPE:
                    digest->AddData(platform::bytesOf(text::utf8(item.getType())));
                    break;
                case CTrustedCertList::STATUS:
                    digest->AddData(platform::bytesOf(text::utf8(item.getStatus())));
                    break;
            }
        }
    }
    const platform::Bytes calculated = digest->finish(), stated = m_list->getSignatureDigestValue();
    return calculated == stated ||
           fail(WRONG_DIGEST, "doCheckDigest: Invalid hash value: signed hash: " + CASN1::toHex(stated) +
                                  " calculated hash: " + CASN1::toHex(calculated));
}

bool CTrustedCertListValidator::doCheckSignature() {
    if (!isCheckSignature()) return true;
    const PrivateFolder folder;
    const auto document = folder.file("digest"), signature = folder.file("digest.p7s");
    // The folder is tested before the writes: without one, both paths would be relative to the
    // working directory.
    if (!getSignatureProvider() || !folder ||
        !platform::writeFile(document, m_list->getSignatureDigestValue()) ||
        !platform::writeFile(signature, m_list->getSignaturePKCS7Data()))
        return fail(OTHER, "doCheckSignature: other error");

    Settings settings;
    // Integrity and time are checked whatever the settings; chain and revocation depend on them.
    settings.setVerificationObject(Settings::INTEGRITY | Settings::TIME |
                                   (isCheckCertChain() ? Settings::CHAIN : 0) |
                                   (isCheckCertCRL() ? Settings::REVOCATION : 0));
    settings.setVerificationModel(Settings::CHAIN_MODEL);
    settings.setVerificationMethod(Settings::OCSP);
    // With no fallback, OCSP is the one method that can answer for revocation.
    settings.setOcspFallBackVerificationMethod(Settings::NONE);
    settings.setSSLActive(getSignatureProvider()->getSSLActive());
    settings.setSslCaPath(getSignatureProvider()->getCApath());
    // The signed document is the digest in its binary form, not the XML. The folder lives until
    // this method returns, so the files are there during the call.
    m_result = getSignatureProvider()->CheckDetachedSignature(
        CInputDescriptor(text::fromBytes(document.native()), text::fromBytes(signature.native())), settings);
    if (!m_result) return fail(OTHER, "error on verify signature: verificationresult is null");
    // The code is shown as 32 bits in hex: -2147483647 appears as [0x80000001].
    if (m_result->getResult() != 0)
        return fail(
            WRONG_SIGNATURE, "error on verify signature: ",
            wxString::Format("%s [0x%X]", m_result->getDescription(), unsigned(m_result->getErrorCode())));
    logger.info("signer: ", text::utf8(getSignerInfo()));
    // The signer is compared only when the chain was checked too, since a root means nothing
    // without a verified chain.
    return !isCheckCertChain() || !isCheckSigner() || isValidSigner(m_result->getCertificate()) ||
           fail(WRONG_SIGNER, "error on verify signer: ");
}

bool CTrustedCertListValidator::isValidSigner(const CCertRaw* certificate) const {
    if (!certificate) return false;
    // A listed signer is enough by itself, whatever root its chain ends at.
    if (isListed(getSignerFingerprints(), *certificate)) return true;
    const auto chain = certificate->GetCertChain(false);
    // The last certificate of the chain is taken as the root; an empty chain is refused.
    return !chain.empty() && isListed(getRootFingerprints(), chain.back());
}

void CTrustedCertListValidator::assingSignerInfos() {
    const CCertRaw* signer = getSignerCertificate();
    // Without a signature check there is no result and so no signer. A signer implies a result,
    // which is why m_result is used untested below.
    if (!signer) return;
    m_list->setSignerSubject(signer->getDisplayname());
    m_list->setSignerIssuer(signer->getIssuerCN());
    if (const CPkcs7info* message = m_result->getPKCS7()) m_list->setSigningTime(message->getSigningTime());
    // The list gets a copy, because the result goes away with the next validation.
    if (isAssingSignerCert()) m_list->setSignerCert(std::make_shared<CCertRaw>(*signer));
}

const CCertRaw* CTrustedCertListValidator::getSignerCertificate() const {
    return m_result ? m_result->getCertificate() : nullptr;
}

wxString CTrustedCertListValidator::getSignerInfo() const {
    const CCertRaw* signer = getSignerCertificate();
    // A question mark stands for a signer that isn't known.
    return wxString::Format(CMsg::getMsgText(CMsg::LIST_SIGNED_BY),
                            signer ? signer->getDisplayname() : wxString("?"),
                            signer ? signer->getIssuerCN() : wxString("?"));
}

wxString CTrustedCertListValidator::getXMLReport() const {
    return m_result ? m_result->toXML() : wxString();
}

}
