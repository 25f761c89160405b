// Checks of the signatures in a PDF.

#include <strings.h>

#include <cstring>
#include <map>

#include "api/CheckReport.h"
#include "crypto/CertRecord.h"
#include "crypto/PKCS7.h"
#include "der/Asn1.h"
#include "der/TextEncoding.h"
#include "flat/Border.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/SignedFile.h"

using api::checkOptions;
using api::Report;
using api::textOf;
using CordelCrypto::CPKCS7;
using CordelCrypto::CVerifyMsg;
using platform::Bytes;
using platform::bytesOf;
using platform::ByteView;

namespace {

// Returned when the document has no signatures, by the check of one signature as well as by the
// check of all.
constexpr int none = -1;
constexpr int noSuchSignature = -2;
// A bit of the caller's checks that is tested here in checkSignature, not by CVerifyMsg.
constexpr uint32_t checkName = 0x2;
// The finding that belongs to checkName. It is set together with the top bit, so a result of 0
// becomes 0x80000020.
constexpr uint32_t otherName = 0x20;

std::string countText(int count) {
    return "Anzahl der Signaturen: " + std::to_string(count) + ". \r\n";
}
// Converted once at start-up, because the reports are put together in Windows-1252 and not in the
// encoding of this source.
const std::string nothingToCheck = utf8ToWindows1252(" Nichts zu Prüfen!\r\n");

// A certificate that cannot be read is nobody's, even when no name is given. With a readable one
// an empty name fits; any other name needs a CN in the subject and has to equal it.
bool isSigner(ByteView certificate, const std::string& name) {
    const auto record = CordelCrypto::CCertRecord::of(certificate);
    if (!record) return false;
    return name.empty() || (record->GetSubject().find("CN=") != std::string::npos &&
                            CVerifyMsg::IsNameEqualToCN(certificate, name));
}

/// A result of CVerifyMsg, or an error of the PDF's reader.
int checkSignature(CPdfSignedFile& file, int index, CVerifyMsg::Options options, Report kind,
                   std::string& report) {
    // checkOne stops only an index that is too high, so a negative one gets as far as this lookup.
    const auto* const found = file.find(index);
    if (!found) return PdfError::noSuchSignature;
    const auto& signature = *found;
    // Comes before anything is digested, since the digest is taken over these ranges. The report
    // stays empty on this way out.
    if (signature.rangesError) return signature.rangesError;
    // Computed on demand, because only the signature tells which algorithm is needed. It refers to
    // file and index, so it must not outlive this call.
    const auto digestOf = [&](platform::HashAlg algorithm) { return file.Digest(index, algorithm); };
    const std::string& subFilter = signature.value(CPdf::SUBFILTER);
    const auto is = [&](const char* name) { return strcasecmp(subFilter.c_str(), name) == 0; };
    const std::string date = CPdfHelper::StandardDate(signature.value(CPdf::DATE));
    // The date in the PDF is the first choice only; each branch below may put a better time in its
    // place or drop it.
    if (const auto time = CPdfHelper::AdobeDateString2Time(date))
        options.signingTime = platform::toFileTime(*time);

    int result = 0;
    Bytes signer;
    // This kind holds a bare PKCS#1 value with the certificates beside it, so it has no message
    // from which a signer or a signing time could be read.
    if (is("/adbe.x509.rsa_sha1")) {
        if (signature.certificates.empty() || signature.pkcs1Error) {
            report = utf8ToWindows1252(
                "Der PKCS#1-Inhalt der Signatur konnte nicht gefunden und überprüft werden.\r\n");
            return PdfError::noPkcs1Value;
        }
        const ByteView certificate = bytesOf(signature.certificates[0]);
        signer.assign(certificate.begin(), certificate.end());
        // Nothing else in such a signature says when; without a time, expired certificates would pass.
        if (!options.signingTime) options.signingTime = platform::fileTimeNow();
        // The stored value is wrapped in an ASN.1 element; the check needs the content without tag
        // and length.
        const ByteView value = CASN1::Cursor(bytesOf(signature.pkcs1)).content();
        result = CVerifyMsg::CheckSignPKCS1Hash(certificate, value, digestOf, options);
    } else {
        if (signature.pkcs7Error) return signature.pkcs7Error;
        const ByteView message = bytesOf(signature.pkcs7);
        // The signed attribute says more than the PDF's own date, which anybody can write.
        if (const int64_t time = CPKCS7::GetSigningTime(message))
            options.signingTime = platform::toFileTime(time);
        if (is("/adbe.pkcs7.sha1")) {
            // What is signed is the message's own content: the digest of the document.
            result = CVerifyMsg::CheckSignDetached(message, {}, options);
            // CheckSignDetached covers the message alone, so the tie to the document is this
            // comparison. It is made only when integrity was asked for and the message could be
            // read, and it adds its bit to the findings already there.
            if (result != CVerifyMsg::unreadable && options.checks & CVerifyMsg::integrity &&
                CPKCS7::GetData(message) != digestOf(platform::HashAlg::sha1))
                result |= static_cast<int>(0x80000000 | CVerifyMsg::badSignature);
        } else if (is("/etsi.rfc3161")) {
            options.signingTime.reset();  // the stamp's own time
            result = CVerifyMsg::CheckTSR(message, digestOf, options);
        } else {
            result = CVerifyMsg::CheckSignHash(message, digestOf, options);
        }
        signer = CPKCS7::GetSignerCertEx(message, 0);
    }
    // Added before the report is made, so that text and return value agree. An unreadable result
    // is left as it is, because a bit set in it would turn it into another value.
    if (result != CVerifyMsg::unreadable && options.checks & checkName && !isSigner(signer, signature.signer))
        result |= static_cast<int>(0x80000000 | otherName);
    report = api::checkReport(kind, result, index);
    return result;
}

// Serves both single checks; kind selects the report's form and how a reader error is told. With
// Report::pdf the error is returned unchanged. Otherwise it stands in for the count below, so an
// error smaller than index ends as noSuchSignature.
int checkOne(const char* path, int index, uint32_t checks, uint32_t revocation,
             const char* revocationLocation, int validityModel, Report kind, char* buffer) {
    return api::guarded("checkOne", PdfError::unreadable, [&]() -> int {
        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        CPdfSignedFile file(textOf(path));
        const int error = file.error();
        const int count = error ? error : static_cast<int>(file.signatures().size());
        std::string report;
        int result = 0;
        if (error && kind == Report::pdf) {
            result = error;
        } else if (count == 0) {
            result = none;
            report = countText(count) + nothingToCheck;
        } else if (index >= count) {
            result = noSuchSignature;
            report = countText(count) + " Signaturindex zu hoch (" + std::to_string(index) +
                     ") ( 0 - GetNumSign() ).\r\n" + nothingToCheck;
        } else {
            result = checkSignature(file, index, options, kind, report);
        }
        // The caller's buffer must hold cordelapi_room::report bytes. A null buffer drops the text
        // but not the result.
        if (buffer) api::copyText(report, buffer, cordelapi_room::report);
        return result;
    });
}

}

// A path of 256 bytes is still taken, one of 257 is refused before the file is touched. The chain
// model is fixed here, while CheckSignatureExt lets the caller choose and sets no limit to the
// path.
int CheckSignature(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                   const char* revocationLocation, char* report) {
    constexpr size_t longestPath = 256;
    if (path && strlen(path) > longestPath) return PdfError::tooLong;
    return checkOne(path, signatureIndex, checks, revocation, revocationLocation, api::chainModel,
                    Report::pdf, report);
}
API_ALIAS(CheckSignature);

int CheckSignatureExt(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                      const char* revocationLocation, char* report, int validityModel) {
    return checkOne(path, signatureIndex, checks, revocation, revocationLocation, validityModel,
                    Report::pdfExt, report);
}

// Checks the signatures in order, joins their reports into one text and their results into one
// number.
int CheckSignatures(const char* path, uint32_t checks, uint32_t revocation, const char* revocationLocation,
                    char* report) {
    return api::guarded("CheckSignatures", PdfError::unreadable, [&]() -> int {
        CPdfSignedFile file(textOf(path));
        const int error = file.error();
        const int count = static_cast<int>(file.signatures().size());
        const auto options = checkOptions(checks, revocation, revocationLocation);
        int result = error ? error : count ? 0 : none;
        std::string text = error ? "" : countText(count) + (count ? "" : nothingToCheck);
        // One that is shown on every page is checked once.
        std::map<const CPdfSignedFile::Signature*, std::pair<int, std::string>> checked;
        for (int i = 0; i < count; ++i) {
            // The key is the address of the signature's record, so two indexes that lead to the
            // same record share one entry and one verification.
            const auto [known, isNew] = checked.try_emplace(file.find(i));
            auto& [found, one] = known->second;
            if (isNew) {
                found = checkSignature(file, i, options, Report::pdf, one);
            } else if (!one.empty() && found != PdfError::noPkcs1Value) {
                // The stored text names the index it was first made for, so a repeat gets a new
                // one from the stored result. Left alone are empty texts and the PKCS#1 text,
                // which carries no number.
                one = api::checkReport(Report::pdf, found, i);  // with its own number
            }
            // Findings add up; the bits of an error are none.
            if (!api::isError(result)) result = api::isError(found) ? found : result | found;
            text += one;
        }
        // The buffer has to hold one report more than there are signatures, three for two of them,
        // so the caller must know the count beforehand.
        const auto room = cordelapi_room::report * (static_cast<size_t>(count) + 1);
        if (report) api::copyText(text, report, room);
        CPdfSignedFile::Forget();
        return result;
    });
}
API_ALIAS(CheckSignatures);
