// Checks of signatures and time stamps in files of their own.

#include "api/CheckReport.h"
#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "crypto/TimeStamp.h"
#include "flat/Border.h"
#include "platform/Files.h"

using api::checkOptions;
using api::Report;
using api::textOf;
using CordelCrypto::CHash;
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

int checkDetached(const char* dataPath, const char* signaturePath, const CVerifyMsg::Options& options,
                  Report kind, char* report) {
    return api::guarded("checkDetached", noData, [&]() -> int {
        clear(report);
        if (!platform::isReadable(textOf(dataPath))) return noData;
        const platform::MappedFile data(textOf(dataPath));
        const auto signature = platform::readFile(textOf(signaturePath));
        if (!signature) return noSignatureFile;
        return api::report(kind, CVerifyMsg::CheckSign(*signature, data.view(), options), report);
    });
}

}

int CheckDetachedSignature(const char* dataPath, const char* signaturePath, uint32_t checks,
                           uint32_t revocation, const char* revocationLocation, char* report) {
    return checkDetached(dataPath, signaturePath, checkOptions(checks, revocation, revocationLocation),
                         Report::detached, report);
}
API_ALIAS(CheckDetachedSignature);

int CheckDetachedSignatureExt(const char* dataPath, const char* signaturePath, uint32_t checks,
                              uint32_t revocation, const char* revocationLocation, char* report,
                              int validityModel) {
    return checkDetached(dataPath, signaturePath,
                         checkOptions(checks, revocation, revocationLocation, validityModel),
                         Report::detachedExt, report);
}

int CheckEnvelopedSignatureExt(const char* signaturePath, uint32_t checks, uint32_t revocation,
                               const char* revocationLocation, char* report, int validityModel) {
    return api::guarded("CheckEnvelopedSignatureExt", noSignatureFile, [&]() -> int {
        clear(report);
        if (!platform::isReadable(textOf(signaturePath))) return noSignatureFile;
        const platform::MappedFile signature(textOf(signaturePath));
        if (!CPKCS7::isEnveloped(signature.view())) return api::noContent;
        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        return api::report(Report::detachedExt, CVerifyMsg::CheckSign(signature.view(), {}, options), report);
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

        const int named = CordelCrypto::CTimeStamp::getTimeStampHashAlgo(*tstInfo);
        const auto hash = CHash::hashFile(textOf(dataPath), named ? named : HashNumber::sha256);
        if (!hash) return noStampedFile;
        const auto options = checkOptions(checks, revocation, revocationLocation, validityModel);
        return api::report(Report::timestamp, CVerifyMsg::CheckTSRHash(token, *hash, options), report);
    });
}
