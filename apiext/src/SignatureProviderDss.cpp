// Validation data in signed PDFs: they carry the proof of their certificates for as long as they are kept.
#include "apiext/src/FlatApi.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using Settings = CVerificationDescriptor;

// Gathers the proof that the certificates behind a fresh PDF signature were good at signing time,
// and writes it into the PDF. The signer is checked first, then on request its issuer, and each
// valid outcome leaves a certificate with its revocation answer in a common list. The certificate
// of the time stamper joins them last, and the flat API appends the whole list to the file.
// SignDocument comes here after it has released the signing lock, so nothing here runs under it.
const platform::Logger logger("CordelAPIExt.CSignatureProvider");

// Reported when the check itself gave no error code, yet no answer was there to keep.
constexpr int nothingFound = -1409;

platform::Bytes bytesOf(const CCertRaw& certificate) {
    return {certificate.der().begin(), certificate.der().end()};
}

// The certificate with the answer that vouches for it, and whoever gave that answer.
void collect(const CCertRaw& certificate, CDSSCertItemList& items) {
    const CRevokation* found = certificate.getRevokation();
    // A certificate without an answer adds nothing, which addValidationData recognises by the
    // empty list.
    if (!found || found->getResponseLength() == 0) return;
    CDSSCertItem& item = items.emplace_back();
    item.SetCertdata(bytesOf(certificate));
    const platform::Bytes answer(found->getResponseBlob(),
                                 found->getResponseBlob() + found->getResponseLength());
    // What does not come from OCSP is stored as a revocation list.
    found->getSource() == CRevokation::OCSPSTORE ? item.SetOCSPRespdata(answer) : item.SetX509CRLdata(answer);
    // Whoever gave the answer gets an entry of its own, with no answer for it. The entry above has
    // to be filled by now, as its reference may not outlive the growth of the list.
    if (found->getResponseCert()) items.emplace_back().SetCertdata(bytesOf(*found->getResponseCert()));
}

// Who has time-stamped the last signature; null without a time stamp.
std::shared_ptr<CCertRaw> lastTimeStamper(const wxString& file) {
    Settings settings;
    // With this setting the signature at index 0 is the last one of the file, not the first.
    settings.setCheckOnlyLastSignature(true);
    const CSignatureInfo found = CSignatureInfo::ofPdf(file, settings);
    const auto signature = found.getSignature(0);
    const auto* message = signature ? signature->getPkcs7Info() : nullptr;
    if (!message) return nullptr;
    return CPkcs7info(message->getTimeStamp(), false, "").getSignerCert();
}

// Without a chain in the session the issuer is looked up from the certificate. Otherwise the first
// element of the chain is taken as the issuer, so a session has to list that one first. The result
// is a new object either way and belongs to the caller.
std::unique_ptr<CCertRaw> issuerOf(const CCertRaw& certificate, const CSignSession* session) {
    if (!session || session->getCertificateChainListSize() == 0) return CCertRaw::GetCaCert(&certificate);
    const auto& first = session->getCertificateChainList().front();
    return std::make_unique<CCertRaw>(std::span(first.data, size_t(first.length)), CCertRaw::CERT, false, "");
}

}

CSignatureStatus CSignatureProvider::AppendDSSInformationToPDF(const wxString& inputFile,
                                                               const wxString& outputFile,
                                                               const CDSSCertItemList& items) const {
    // Nothing to add is a success, and no output file is written then.
    if (items.empty()) return status(CSignatureStatus::SUCCESS);
    const auto append = api().PDFAppendDSS;
    if (!append) return status(CSignatureStatus::NOT_AVAILABLE);
    std::vector<pdf_dss_struct> entries;
    for (const CDSSCertItem& item : items)
        entries.push_back({item.GetSignatureIndex(), item.GetCertdataBase64String(),
                           item.GetOCSPRespdataBase64String(), item.GetX509CRLdataBase64String()});
    return status(append(text::path(inputFile).c_str(), text::path(outputFile).c_str(), entries.data(),
                         int(entries.size()), true));
}

CSignatureStatus CSignatureProvider::addValidationData(const SignedPdf& pdf) const {
    const platform::LogScope scope(logger, "addValidationData");
    Settings settings;
    // Authorities are in the configured folder, else in the certificate store, wherever the key is.
    settings.setSSLActive(!getCApath().empty());
    settings.setSslCaPath(getCApath());
    settings.setVerificationMethod(Settings::OCSP);
    settings.setVerificationObject(Settings::INTEGRITY | Settings::TIME | Settings::REVOCATION);
    const auto answerAge = wxTimeSpan::Seconds(m_revocations->getValitidy());

    CDSSCertItemList items;
    // Only a valid certificate leaves entries in items; the result goes back in either case,
    // because its error code and description are needed below.
    const auto check = [&](const CCertRaw& certificate) {
        auto checked = CheckCertificateAt(CInputDescriptor(""), certificate, settings, pdf.signingTime,
                                          GetDssInfosOCSPRetryCount(), answerAge);
        if (checked->getCheckStatus() == CHECK_VALID) collect(*checked->getCertificate(), items);
        return checked;
    };
    auto checked = check(pdf.signer);
    if (checked->getCheckStatus() == CHECK_VALID && IsAddCACertDSSInformationToPDF()) {
        const auto issuer = issuerOf(*checked->getCertificate(), pdf.session);
        // A self-signed issuer is left out, as no one above it could vouch for it. Otherwise the
        // issuer's result replaces the signer's, and the error code below is that of the last
        // check made.
        if (issuer && !issuer->isSelfsigned()) checked = check(*issuer);
    }
    // If the signer's check fails, the list is empty and the work ends with its code. If the
    // signer has its proof and the issuer gives NO_OCSP_URL, the work goes on; any other error of
    // the issuer ends it, even with the signer's proof in hand.
    const int code = checked->getErrorCode();
    // Many authorities name no responder: the signer's proof has to do then.
    if (items.empty() || (code && uint32_t(code) != CVerificationError::NO_OCSP_URL)) {
        if (items.empty()) logger.error("AppendDSSInformationToPDF: No DSS Information found!");
        if (code) logger.error("CheckCertificate: ", text::utf8(checked->getDescription()));
        CSignatureStatus none = status(code ? code : nothingFound);
        if (code) none.setErrorDescription(checked->getDescription());
        return none;
    }
    // Added only after the test for an empty list, so that a time stamp alone does not count as
    // validation data.
    if (const auto stamper = lastTimeStamper(pdf.file)) items.emplace_back().SetCertdata(bytesOf(*stamper));

    // Beside the signed file, which stays as it is until the new one is whole.
    return AppendDSSInformationToPDF(pdf.file, pdf.file, items);
}

}
