// PDF signing in steps, for signature values and time stamps that are made elsewhere.

#include "crypto/CertHandler.h"
#include "crypto/PKCS7.h"
#include "crypto/TimeStamp.h"
#include "crypto/VerifyMsg.h"
#include "flat/Border.h"
#include "flat/PdfSigning.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Cms.h"
#include "platform/Files.h"

using api::textOf;
using CordelCrypto::CCertHandler;
using CordelCrypto::CSignMessage;

namespace {

// Given by GetPDFSignature and MergeTimestamp when hasCertificate says no.
constexpr int badCertificate = -29;

/// The same arguments always give the same bytes to sign, so the steps need to pass nothing on.
int prepare(CPdfSign& signer, const char* path, int certIndex, const char* reason, const char* location,
            const char* signerName, const char* date, size_t reservedSize) {
    // No output path and no visible field: the prepared document stays in signer, from where the
    // callers digest, sign or save it. A null or empty date means now, so a caller who spreads the
    // work over several calls has to pass a fixed date.
    auto job = api::visiblePdfSigning(path, nullptr, 0, 0, 0, 0, 0, 0, reason, location, signerName, date, 0,
                                      0, nullptr, nullptr, 0, 0, false, nullptr);
    // Must precede complete, which takes the certificate's name when signerName is null.
    job.signer = CCertHandler::GetSigner(certIndex, false);
    if (int result = job.complete()) return result;
    // The reserved size shapes the prepared bytes too, so it must be the same in each call that
    // belongs together.
    job.signature.reservedSize = reservedSize;
    return signer.SignPDFFile(textOf(path), job.signature);
}

// Asks for the length of a signature over no data, which works only with a usable signer. The
// length itself is not needed.
bool hasCertificate(int certIndex) {
    size_t length = 0;
    return CSignMessage::SignBlobForLength({}, CCertHandler::GetSigner(certIndex, false), api::signOptions(),
                                           length) == 0;
}

// An algorithm that yields no hash and a digest that cannot be copied both end as badArgument. The
// digest's length is not told, so the caller must know it from the algorithm and offer
// cordelapi_room::digest bytes.
int copyDigest(platform::ByteView data, int hashAlgorithm, unsigned char* digest) {
    const auto hash = CSignMessage::HashBlob(data, hashAlgorithm);
    uint32_t length = 0;
    return !hash.empty() && api::copyBytes(hash, digest, &length, cordelapi_room::digest)
               ? 0
               : PdfError::badArgument;
}

// A signature time stamp covers the signature value and not the document, so that value is what
// gets digested and compared with the token.
bool isTimestampOf(platform::ByteView message, platform::ByteView token) {
    using CordelCrypto::CPKCS7;
    const auto signature = CPKCS7::GetSignatureBlob(message, 0, true);
    const auto digestOf = [&](platform::HashAlg algorithm) {
        return platform::digest(algorithm, *signature);
    };
    // The test of signature must stay in front, because digestOf dereferences it. Any finding of
    // CheckTSR, not just an error, makes the answer false.
    return signature && CordelCrypto::CVerifyMsg::CheckTSR(token, digestOf, {}) == 0;
}

}

// Writes the document ready for signing and tells where the signature belongs. The caller has the
// written file signed elsewhere and gives the result to SignPDFDocument_FernSig_Step2 with the
// same reservedSize and the offset from here.
int SignPDFDocument_FernSig_Step1(const char* inputPath, const char* outputPath, int page, int anchor, int x,
                                  int y, int width, int height, int certIndex, int, const char* reason,
                                  const char* location, const char* signerName, const char* date,
                                  SignSessionHandle, uint32_t reservedSize, uint32_t* insertionOffset,
                                  const FormfieldInfo_tag* fields, int fieldCount, int showAdobeLayer,
                                  int background, const char* backgroundPath, int lockAction,
                                  bool ignoreTransparency, const char* contact) {
    return api::guarded("SignPDFDocument_FernSig_Step1", api::noMemory, [&]() -> int {
        auto job =
            api::visiblePdfSigning(inputPath, outputPath, page, anchor, x, y, width, height, reason, location,
                                   signerName, date, showAdobeLayer, background, backgroundPath, fields,
                                   fieldCount, lockAction, ignoreTransparency, contact);
        job.signer = CCertHandler::GetSigner(certIndex, false);
        // Fills in date and name, so it has to come before the document is prepared from them.
        if (int result = job.complete()) return result;
        // Here a location that is too long is told before a reason.
        if (job.signature.location.size() > api::PdfSigning::maxText) return api::PdfSigning::locationTooLong;
        if (job.signature.reason.size() > api::PdfSigning::maxText) return api::PdfSigning::reasonTooLong;
        job.signature.reservedSize = reservedSize;
        CPdfSign signer;
        int result = signer.SignPDFFile(textOf(inputPath), job.signature);
        // The file is written only when the preparation succeeded, and it holds just the bytes to
        // be signed: the contents are missing and not blanked out.
        if (!result && !platform::writeFile(textOf(outputPath), platform::bytesOf(signer.GetPreparedBytes())))
            return PdfError::notWritten;
        // Also set when the preparation failed, so the offset counts only together with a result
        // of 0.
        if (insertionOffset) *insertionOffset = static_cast<uint32_t>(signer.GetContentsPosition());
        return result;
    });
}
API_ALIAS(SignPDFDocument_FernSig_Step1);

// Inserts the signature into the file from the first step, which is input and output at once. The
// checks therefore come before the first write.
int SignPDFDocument_FernSig_Step2(const char* path, uint32_t insertionOffset, uint32_t reservedSize,
                                  uint32_t signatureLength, const unsigned char* signature) {
    return api::guarded("SignPDFDocument_FernSig_Step2", api::noMemory, [&]() -> int {
        const auto document = platform::readFile(textOf(path));
        if (!document) return api::notReadable;
        const auto text = platform::textOf(*document);
        const auto value = api::view(signature, signatureLength);
        // The offset is compared first, because substr throws when it lies behind the end. The
        // text expected at that place is derived from offset, reserved size and file size, so
        // values that do not belong to the first step are refused.
        if (value.empty() || insertionOffset > text.size() ||
            !text.substr(insertionOffset)
                 .starts_with(CPdfSign::TextBehindRoom(insertionOffset, reservedSize, text.size())))
            return PdfError::notWritten;
        const auto contents = CPdfSign::buildSignContent(value, reservedSize);
        if (contents.empty()) return PdfError::notWritten;
        // What a service returned for another document, or no signature at all.
        const auto message = platform::readCms(value);
        // The file still lacks its contents here and so equals what was signed; after the
        // insertion this comparison would need the byte ranges.
        if (!message || !CordelCrypto::CPKCS7::FitsContent(*message, *document))
            return PdfError::otherSignature;

        // The contents go between the two halves and replace nothing: with 10000 bytes and offset
        // 9000, the last 1000 move back by the length of the contents. Both halves are views of
        // the copy in memory, so writing to the same path does not disturb them.
        platform::PendingFile file(path);
        file.write(text.substr(0, insertionOffset));
        file.write(contents);
        file.write(text.substr(insertionOffset));
        return file.commit() ? 0 : PdfError::notWritten;
    });
}
API_ALIAS(SignPDFDocument_FernSig_Step2);

// Gives the digest of the prepared document without writing a file. Index -1 stands for no
// certificate, so the signer's name should come from the caller.
int GetNewPDFHashValue(const char* path, const char* reason, const char* location, const char* signerName,
                       const char* date, int hashAlgorithm, unsigned char* digest, uint32_t reservedSize) {
    return api::guarded("GetNewPDFHashValue", api::noMemory, [&]() -> int {
        CPdfSign signer;
        if (int result = prepare(signer, path, -1, reason, location, signerName, date, reservedSize))
            return result;
        return copyDigest(platform::bytesOf(signer.GetPreparedBytes()), hashAlgorithm, digest);
    });
}
API_ALIAS(GetNewPDFHashValue);

// Signs the prepared document and returns two things: the message in signature, and in digest the
// hash of its signature value, which is what a time stamp service needs. MergeTimestamp finishes
// the work with the same arguments.
int GetPDFSignature(const char* path, int certIndex, const char* reason, const char* location,
                    const char* signerName, const char* date, unsigned char* signature, uint32_t reservedSize,
                    unsigned char* digest, int hashAlgorithm) {
    return api::guarded("GetPDFSignature", api::noMemory, [&]() -> int {
        CPdfSign signer;
        if (int result = prepare(signer, path, certIndex, reason, location, signerName, date, reservedSize))
            return result;
        if (!hasCertificate(certIndex)) return badCertificate;
        // Has to be set before SignBlob, and is not put back afterwards.
        CSignMessage::setCAdES_Level(1);
        platform::Bytes value;
        const auto prepared = platform::bytesOf(signer.GetPreparedBytes());
        if (CSignMessage::SignBlob(prepared, CCertHandler::GetSigner(certIndex),
                                   api::signOptions(hashAlgorithm), value))
            return CSignMessage::notSigned;
        uint32_t length = 0;
        // The signature buffer must hold reservedSize bytes. The message's length is not returned;
        // MergeTimestamp finds it again from the message's own header.
        if (!api::copyBytes(value, signature, &length, reservedSize)) return PdfError::notWritten;
        // Must pick the value with the same arguments as isTimestampOf, or the stamp made for this
        // digest would not be recognised there.
        const auto signatureValue = CordelCrypto::CPKCS7::GetSignatureBlob(value, 0, true);
        return signatureValue ? copyDigest(*signatureValue, hashAlgorithm, digest) : CSignMessage::notSigned;
    });
}

// Prepares the document once more, adds the token to the message from GetPDFSignature and saves
// both to outputPath. The signature buffer is read and then overwritten with the longer message.
int MergeTimestamp(const char* inputPath, const char* outputPath, int certIndex, const char* reason,
                   const char* location, const char* signerName, const char* date, unsigned char* signature,
                   uint32_t reservedSize, const unsigned char* token, int tokenLength) {
    return api::guarded("MergeTimestamp", api::noMemory, [&]() -> int {
        CPdfSign signer;
        if (int result =
                prepare(signer, inputPath, certIndex, reason, location, signerName, date, reservedSize))
            return result;
        if (!hasCertificate(certIndex)) return badCertificate;

        const auto given = api::view(signature, reservedSize);
        // The view spans the whole buffer, but the message is shorter. Its outer SEQUENCE tells
        // how long it is: a header of 30 82 10 00 stands for 4 + 4096 = 4100 bytes.
        const auto message = given.first(CPdfHelper::getSeqLength(platform::textOf(given)));
        // A copy of its own, because AddTimeStamp makes the message longer.
        platform::Bytes value(message.begin(), message.end());
        // Another date or text than the signature was made with gives another document.
        const auto read = platform::readCms(value);
        if (!read || !CordelCrypto::CPKCS7::FitsContent(*read, platform::bytesOf(signer.GetPreparedBytes())))
            return CSignMessage::noSignature;
        // A negative length counts as 0, since the cast alone would turn it into a huge size.
        const auto stamp = api::view(token, static_cast<size_t>(std::max(tokenLength, 0)));
        // The stamp is compared with the signature before it is added, so a foreign one never
        // changes the message.
        if (!isTimestampOf(value, stamp) || !CordelCrypto::CPKCS7::AddTimeStamp(value, stamp))
            return CSignMessage::noSignature;
        uint32_t length = 0;
        // The message has grown by the stamp and must still fit into reservedSize; if it does not,
        // no document is saved.
        if (!api::copyBytes(value, signature, &length, reservedSize)) return PdfError::notWritten;
        return signer.SaveSignature(textOf(outputPath), value);
    });
}
API_ALIAS(MergeTimestamp);
