// What the signatures of a PDF say, without judging them.

#include "api/SignerField.h"
#include "crypto/CertHandler.h"
#include "crypto/PKCS7.h"
#include "der/TokHelp.h"
#include "flat/Border.h"
#include "pdf/PdfDoc.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfInfo.h"
#include "platform/Files.h"
#include "platform/Time.h"

#include <algorithm>
#include <utility>

#include <strings.h>

using api::textOf;
using CordelCrypto::CCertHandler;
using CordelCrypto::CPKCS7;
using platform::Bytes;
using platform::ByteView;

namespace {

/// In the order of CPdf::SignatureField.
constexpr std::string_view fieldNames[] = {"REASON",    "LOCATION",  "DATE",       "NAME",    "FILTER",
                                           "SUBFILTER", "BYTERANGE", "CONTENTS",   "FORMTAG", "CERT",
                                           "TYPE",      "R",         "CONTACTINFO"};

/// Stores the length, and the bytes when the caller brings the room that his first call asked for.
int deliver(int result, std::string_view bytes, unsigned char* data, uint64_t* length, int noRoom) {
    // An earlier error goes through untouched. Without length nothing can be delivered, and the
    // result is 0.
    if (result || !length) return result;
    // For 4000 bytes, a first call with null data stores 4000 and a second one with that room gets
    // them. A room of 3999 gives noRoom, and length keeps the caller's value.
    if (data && bytes.size() > *length) return noRoom;
    if (data) std::ranges::copy(bytes, data);
    *length = bytes.size();
    return 0;
}

/// The bytes of a signature's /Contents, padding included.
int readContents(const char* path, int index, Bytes& message) {
    // The field comes as hex digits, two for each byte, and is turned into the bytes themselves.
    // The message is filled whatever the result was, so callers must look at the result first.
    std::string digits;
    const int result = CPdfInfo::GetSignatureField(textOf(path), index, CPdf::CONTENTS, digits);
    const std::string bytes = CPdfHelper::StringToHex(digits);
    message.assign(bytes.begin(), bytes.end());
    return result;
}

/// The message with a signature of a PDF; index -1: the file is the message.
int readMessage(const char* path, int index, Bytes& message) {
    // Zero and above name a signature in the PDF. Below that only -1 is accepted; -2, for example,
    // ends as notReadable without opening a file.
    if (index >= 0) return readContents(path, index, message);
    auto file = index == -1 ? platform::readFile(textOf(path)) : std::nullopt;
    if (!file) return api::notReadable;
    message = std::move(*file);
    return 0;
}

// Without a certificate neither text nor length is touched. The callers return 0 all the same, so
// only an unchanged length tells that there was nothing to copy.
void copyCertificateField(const std::optional<CordelCrypto::CCertRecord>& certificate, const char* field,
                          char* text, int* length) {
    if (certificate) api::copyField(certificate->GetCertField(textOf(field)), text, length);
}

}

int GetNumSignature(const char* path) {
    return api::guarded("GetNumSignature", PdfError::unreadable,
                        [&]() -> int { return CPdfInfo::GetNumSignature(textOf(path)); });
}
API_ALIAS(GetNumSignature);

// Call it with null text to learn the size, then with that much room. A null length or an unknown
// field name gives 0 and writes nothing.
int GetSignatureField(const char* path, int signatureIndex, const char* field, char* text, int* length) {
    return api::guarded("GetSignatureField", PdfError::unreadable, [&]() -> int {
        const auto* name = std::ranges::find(fieldNames, textOf(field));
        if (name == std::end(fieldNames) || !length) return 0;
        // The position in fieldNames is the distance from CPdf::REASON: "DATE" is found at 2 and
        // becomes REASON + 2. A name inserted out of step with the enumeration would shift those
        // behind it.
        const auto code = static_cast<CPdf::SignatureField>(name - fieldNames + CPdf::REASON);
        std::string value;
        const int result = CPdfInfo::GetSignatureField(textOf(path), signatureIndex, code, value);
        // Takes the caller's room and stores the needed size in one step, with one more for the
        // terminator: a value of 10 characters stores 11. This also happens when reading the field
        // failed.
        const int room = std::exchange(*length, static_cast<int>(value.size()) + 1);
        // Tested after length was stored, so the caller still learns the size. A negative room
        // would become a huge one in the cast below.
        if (text && room <= 0) return PdfError::badArgument;
        if (text) api::copyText(value, text, static_cast<size_t>(room));
        return result;
    });
}
API_ALIAS(GetSignatureField);

// Gives the bytes that the signature covers in the two calls described by deliver. Too little room
// is told as badRanges.
int GetSignatureBlob(const char* path, int signatureIndex, unsigned char* data, uint64_t* length) {
    return api::guarded("GetSignatureBlob", PdfError::unreadable, [&]() -> int {
        std::string bytes;
        const int result = CPdfDoc::GetSignatureBlob(textOf(path), signatureIndex, bytes);
        return deliver(result, bytes, data, length, PdfError::badRanges);
    });
}

// Hands out the contents with their padding, so the length is that of the reserved room and may
// exceed the message. Too little room is told as badContents.
int GetSignaturePKCS7(const char* path, int signatureIndex, unsigned char* data, uint64_t* length) {
    return api::guarded("GetSignaturePKCS7", PdfError::unreadable, [&]() -> int {
        Bytes message;
        const int result = readContents(path, signatureIndex, message);
        return deliver(result, platform::textOf(message), data, length, PdfError::badContents);
    });
}

// Too little room gives noPkcs1Value, so this code alone does not prove that the value is missing.
int GetSignaturePKCS1(const char* path, int signatureIndex, unsigned char* data, uint64_t* length) {
    return api::guarded("GetSignaturePKCS1", PdfError::unreadable, [&]() -> int {
        std::string value;
        const int result = CPdfDoc::GetSignPKCS1(textOf(path), signatureIndex, value);
        return deliver(result, value, data, length, PdfError::noPkcs1Value);
    });
}

int GetSignaturePKCS1CertNum(const char* path, int signatureIndex) {
    return api::guarded("GetSignaturePKCS1CertNum", PdfError::unreadable,
                        [&]() -> int { return CPdfDoc::GetSignPKCS1CertNum(textOf(path), signatureIndex); });
}

// certIndex selects one of the certificates that GetSignaturePKCS1CertNum counts.
int GetSignaturePKCS1Cert(const char* path, int signatureIndex, int certIndex, unsigned char* data,
                          uint64_t* length) {
    return api::guarded("GetSignaturePKCS1Cert", PdfError::unreadable, [&]() -> int {
        std::string certificate;
        const int result = CPdfDoc::GetSignPKCS1Cert(textOf(path), signatureIndex, certIndex, certificate);
        return deliver(result, certificate, data, length, PdfError::noPkcs1Value);
    });
}

// Reads the signer's certificate from wherever the kind of signature keeps it: from the PDF's own
// entry for PKCS#1 signatures, otherwise from the message.
int GetSignatureCertField(const char* path, int signatureIndex, const char* field, char* text, int* length) {
    return api::guarded("GetSignatureCertField", PdfError::unreadable, [&]() -> int {
        std::string subFilter;
        if (signatureIndex >= 0) {
            // A failure is not returned here. The subfilter is then no match, and readMessage
            // below goes to the same document and reports what is wrong. Index -1 skips this,
            // since the file is then a message and no PDF.
            CPdfInfo::GetSignatureField(textOf(path), signatureIndex, CPdf::SUBFILTER, subFilter);
        }
        if (strcasecmp(subFilter.c_str(), "/adbe.x509.rsa_sha1") == 0) {
            std::string certificate;
            // This kind has no PKCS#7 message; its certificate is an entry of the signature itself
            // and comes as hex digits.
            CPdfInfo::GetSignatureField(textOf(path), signatureIndex, CPdf::CERT, certificate);
            copyCertificateField(CCertHandler::GetEntry(CTokHelp::hexToBin(certificate)), field, text,
                                 length);
            return 0;
        }
        Bytes message;
        if (const int result = readMessage(path, signatureIndex, message)) return result;
        api::copySignerField(message, field, text, length);
        return 0;
    });
}
API_ALIAS(GetSignatureCertField);

// Looks at the certificates inside the message, with chainIndex choosing one. PKCS#1 signatures
// get no branch of their own here, unlike in GetSignatureCertField.
int GetSignatureCertChainField(const char* path, int signatureIndex, const char* field, char* text,
                               int* length, int chainIndex) {
    return api::guarded("GetSignatureCertChainField", PdfError::unreadable, [&]() -> int {
        Bytes message;
        if (const int result = readMessage(path, signatureIndex, message)) return result;
        copyCertificateField(CCertHandler::GetCertFromPKCS7Chain(message, chainIndex), field, text, length);
        return 0;
    });
}

// The older form of it has always told of the signer.
int GetSignatureCertChainFieldA(const char* path, int signatureIndex, const char* field, char* text,
                                int* length, int) {
    return GetSignatureCertField(path, signatureIndex, field, text, length);
}

// Count and error share the return value, so a caller has to tell them apart before using it as a
// limit for chainIndex.
int GetSignatureCertChainSize(const char* path, int signatureIndex) {
    return api::guarded("GetSignatureCertChainSize", PdfError::unreadable, [&]() -> int {
        Bytes message;
        const int result = readMessage(path, signatureIndex, message);
        return result ? result : CPKCS7::GetCertChainSize(message);
    });
}
API_ALIAS(GetSignatureCertChainSize);

// Only index -1 looks for a time stamp, in a file that holds the message itself. Any other index
// is answered by GetSignatureCertField with the signature's signer.
int GetTsrCertField(const char* path, int signatureIndex, const char* field, char* text, int* length) {
    return api::guarded("GetTsrCertField", PdfError::unreadable, [&]() -> int {
        if (signatureIndex != -1) return GetSignatureCertField(path, signatureIndex, field, text, length);
        Bytes response;
        if (const int result = readMessage(path, signatureIndex, response)) return result;
        // The token is only a view, so response has to live until the field is copied.
        const ByteView token = CPKCS7::FindTimestamp(response);
        if (token.empty()) return api::noTimestamp;
        api::copySignerField(token, field, text, length);
        return 0;
    });
}

// An error from reading and the answer of FindQualifiedSC come back through the same number.
int IsQualified(const char* path, int signatureIndex) {
    return api::guarded("IsQualified", PdfError::unreadable, [&]() -> int {
        Bytes message;
        const int result = readMessage(path, signatureIndex, message);
        return result ? result : CPKCS7::FindQualifiedSC(message);
    });
}
API_ALIAS(IsQualified);

// A null path gives 1 without any file being opened, as in Is_PDFSignable.
int Is_PDFVerifiable(const char* path) {
    return api::guarded("Is_PDFVerifiable", PdfError::unreadable,
                        [&]() -> int { return path ? CPdfInfo::CheckEncryption(path) : 1; });
}

int convertPDFTime(const char* date, timeb* time) {
    // __func__ is taken outside the lambda, where it still names this function; inside it would
    // name the lambda's call operator.
    return api::guarded(__func__, PdfError::badArgument, [&] {
        // A date that cannot be read leaves the record untouched and still gives 0. A caller who
        // needs to know can preset the record and compare.
        if (const auto seconds = CPdfHelper::AdobeDateString2Time(textOf(date)); seconds && time) {
            // The values are set by position, so their order has to follow the members of timeb.
            const auto record = platform::timeRecord(*seconds);
            *time = {record.time, record.millitm, record.timezone, record.dstflag};
        }
        return 0;
    });
}
