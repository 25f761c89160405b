// Checks of signatures and time stamps in files of their own.

#include "api/CheckReport.h"
#include "crypto/PKCS7.h"
#include "flat/Border.h"
#include "platform/Files.h"

using api::checkOptions;
using api::Report;
using api::textOf;
using CordelCrypto::CPKCS7;
using CordelCrypto::CVerifyMsg;
using platform::Bytes;

namespace {

constexpr int noData = -1001;
constexpr auto noSignatureFile = static_cast<int>(0x81000002);
constexpr auto noTimestampFile = static_cast<int>(0x81000004);
constexpr auto noStampedFile = static_cast<int>(0x81000008);

void clear(char* report) {
    if (report) *report = '\0';
}

// Hashes the file with what a signature asks for; empty when it can't be read.
CPKCS7::Digests digestsOf(const char* path) {
    return [path](platform::HashAlg algorithm) {
        auto digest = platform::digestFile(algorithm, textOf(path));
        return digest ? std::move(digest->value) : Bytes();
    };
}

int checkDetached(const char* dataPath, const char* signaturePath, uint32_t checks, uint32_t revocation,
                  const char* revocationLocation, int validityModel, Report kind, char* report) {
    return api::guarded("checkDetached", noData, [&]() -> int {
        clear(report);
        if (!platform::isReadable(textOf(dataPath))) return noData;
        const auto signature = platform::readFile(textOf(signaturePath));
        if (!signature) return noSignatureFile;
        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        return api::report(kind, CVerifyMsg::CheckSignHash(*signature, digestsOf(dataPath), options), report);
    });
}

}

int CheckDetachedSignature(const char* dataPath, const char* signaturePath, uint32_t checks,
                           uint32_t revocation, const char* revocationLocation, char* report) {
    return checkDetached(dataPath, signaturePath, checks, revocation, revocationLocation, api::chainModel,
                         Report::detached, report);
}
API_ALIAS(CheckDetachedSignature);

int CheckDetachedSignatureExt(const char* dataPath, const char* signaturePath, uint32_t checks,
                              uint32_t revocation, const char* revocationLocation, char* report,
                              int validityModel) {
    return checkDetached(dataPath, signaturePath, checks, revocation, revocationLocation, validityModel,
                         Report::detachedExt, report);
}

int CheckEnvelopedSignatureExt(const char* signaturePath, uint32_t checks, uint32_t revocation,
                               const char* revocationLocation, char* report, int validityModel) {
    return api::guarded("CheckEnvelopedSignatureExt", noSignatureFile, [&]() -> int {
        clear(report);
        const auto signature = platform::readFile(textOf(signaturePath));
        if (!signature) return noSignatureFile;
        if (!CPKCS7::isEnveloped(*signature)) return api::noContent;
        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        return api::report(Report::detachedExt, CVerifyMsg::CheckSignDetached(*signature, {}, options),
                           report);
    });
}

int CheckTsrExt(const char* dataPath, const char* responsePath, uint32_t checks, uint32_t revocation,
                const char* revocationLocation, char* report, int validityModel) {
    return api::guarded("CheckTsrExt", noTimestampFile, [&]() -> int {
        clear(report);
        if (!platform::isReadable(textOf(dataPath))) return noStampedFile;
        const auto response = platform::readFile(textOf(responsePath));
        if (!response) return noTimestampFile;
        const auto token = CPKCS7::FindTimestamp(*response);
        if (token.empty()) return api::noTimestamp;
        const auto tstInfo = CPKCS7::GetData(token);
        if (!tstInfo || tstInfo->empty()) return api::noContent;

        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        return api::report(Report::timestamp, CVerifyMsg::CheckTSR(token, digestsOf(dataPath), options),
                           report);
    });
}
