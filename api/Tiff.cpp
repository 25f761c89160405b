// TIFF files with a signature on each page.

#include "tiff/Tiff.h"

#include "api/CheckReport.h"
#include "api/Settings.h"
#include "api/SignerField.h"
#include "crypto/CertHandler.h"
#include "flat/Border.h"
#include "flat/TiffSigning.h"
#include "platform/Files.h"

#include <memory>

using api::guarded;
using api::textOf;

namespace {

constexpr int notTiff = -10200;
constexpr int noRoom = -10102;
constexpr int noSignature = -10300;
constexpr int noSuchSignature = -10301;

// Callers take signatures one by one, in several calls each, so the directories stay in memory until the file
// changes, another one is asked for or cleanupTiff ends it.
struct Opened {
    platform::FileFacts facts;
    CTiff tiff;  // its tag is the path
};
std::unique_ptr<Opened> opened;

int OpenTiffCached(const char* path, CTiff*& tiff) {
    const std::string name = textOf(path);
    const auto facts = platform::fileFacts(name);
    if (!facts || !platform::isReadable(name)) return CTiff::unreadable;
    if (!opened || opened->tiff.GetTag() != name || opened->facts != *facts) {
        opened.reset();
        opened.reset(new Opened{*facts, CTiff(name)});
        opened->tiff.SetTag(name);
    }
    if (!opened->tiff.isValid()) {
        opened.reset();  // the next call may have more luck
        return notTiff;
    }
    tiff = &opened->tiff;
    return 0;
}

using Reader = int (CTiff::*)(uint32_t index, CPieces&);

// Leaves the document in `opened`.
int readSignature(const char* path, int index, platform::Bytes& signature) {
    const int count = GetTiffSignatureCount(path);
    if (count < 0) return noSignature;
    if (index < 0 || index >= count) return noSuchSignature;
    CPieces value;
    if (int error = opened->tiff.getSignature(static_cast<uint32_t>(index), value)) return error;
    signature = value.joined();
    return signature.empty() ? noSignature : 0;
}

int copyOut(const char* path, int signatureIndex, Reader read, uint8_t* buffer, uint32_t* length) {
    CTiff* tiff = nullptr;
    CPieces data;
    const auto index = static_cast<uint32_t>(signatureIndex);
    int error = OpenTiffCached(path, tiff);
    if (!error) error = (tiff->*read)(index, data);
    if (error) return error;
    if (!length || data.size() > UINT32_MAX) return CTiff::unreadable;
    // Without such a signature the length stays as it was.
    if (index >= static_cast<uint32_t>(tiff->getSignatureCount())) return 0;
    if (buffer && *length < data.size()) return noRoom;
    if (buffer) data.read([&](platform::ByteView piece) { buffer = std::ranges::copy(piece, buffer).out; });
    *length = static_cast<uint32_t>(data.size());
    return 0;
}

}

int SignTIFFDocument(const char* inputPath, const char* outputPath, int certIndex, const char* date,
                     SignSessionHandle, int hashAlgorithm, const _ASN1_CERT_BLOB* chain, int chainLength) {
    return api::guarded("SignTIFFDocument", CTiff::unreadable, [&] {
        CordelCrypto::CSignMessage::setCAdES_Level(api::settings().cadesLevel);
        CordelCrypto::CSignMessage::setTSUrl(api::settings().tsServerUrl);
        return api::signTiff(inputPath, outputPath, date, CordelCrypto::CCertHandler::GetSigner(certIndex),
                             api::signOptions(hashAlgorithm, chain, chainLength),
                             !api::settings().tsServerUrl.empty());
    });
}

int CheckTiffSignature(const char* path, int signatureIndex, uint32_t checks, uint32_t revocation,
                       const char* revocationLocation, char* report, int validityModel) {
    if (report) *report = '\0';
    return guarded("CheckTiffSignature", CTiff::unreadable, [&] {
        platform::Bytes signature;
        if (int error = readSignature(path, signatureIndex, signature)) return error;
        CPieces data;
        if (int error = opened->tiff.getSignedData(static_cast<uint32_t>(signatureIndex), data)) return error;
        const auto options = api::checkOptions(checks, revocation, revocationLocation, validityModel);
        const int result = CordelCrypto::CVerifyMsg::CheckSignHash(
            signature, [&](platform::HashAlg algorithm) { return data.digest(algorithm); }, options);
        return api::report(api::Report::detachedExt, result, report);
    });
}

int GetTiffCertField(const char* path, int signatureIndex, const char* field, char* text, int* length) {
    if (signatureIndex < 0) return noSignature;
    return guarded("GetTiffCertField", CTiff::unreadable, [&] {
        platform::Bytes signature;
        if (int error = readSignature(path, signatureIndex, signature)) return error;
        api::copySignerField(signature, field, text, length);
        return 0;
    });
}

int GetTiffPageCount(const char* path) {
    return guarded("GetTiffPageCount", CTiff::unreadable, [&] {
        CTiff* tiff = nullptr;
        const int error = OpenTiffCached(path, tiff);
        return error ? error : static_cast<int>(tiff->GetPageCount());
    });
}

int GetTiffSignatureCount(const char* path) {
    return guarded("GetTiffSignatureCount", CTiff::unreadable, [&] {
        CTiff* tiff = nullptr;
        const int error = OpenTiffCached(path, tiff);
        return error ? error : tiff->getSignatureCount();
    });
}

int getTiffSignature(const char* path, int signatureIndex, unsigned char* data, uint32_t* length) {
    return guarded("getTiffSignature", CTiff::unreadable,
                   [&] { return copyOut(path, signatureIndex, &CTiff::getSignature, data, length); });
}

int getTiffSignedData(const char* path, int signatureIndex, char* data, uint32_t* length) {
    return guarded("getTiffSignedData", CTiff::unreadable, [&] {
        return copyOut(path, signatureIndex, &CTiff::getSignedData, reinterpret_cast<uint8_t*>(data), length);
    });
}

bool isValidTiff(const char* path) {
    return GetTiffPageCount(path) >= 0;
}

int testTiff() {
    return 0;
}

void cleanupTiff(const char* path) {
    if (opened && path && opened->tiff.GetTag() == path) opened.reset();
}
