// De-Mail messages, alone in a file or in a mailbox.

#include <algorithm>
#include <new>

#include "demail/CordelDemail.h"
#include "demail/DeMailVerifier.h"
#include "flat/Border.h"
#include "flat/DeMailCheck.h"

using platform::bytesOf;

namespace {

// Stores the length when there is no buffer, else fills the buffer unless its length is 0. False when a
// required value is missing or too long.
bool deliver(std::string_view value, bool required, unsigned char* buffer, uint32_t* length) {
    if (!length) return true;
    if (!buffer) {
        *length = static_cast<uint32_t>(value.size());
    } else if (*length) {
        std::fill_n(buffer, *length, 0);
        // Without a value the length stays as it is.
        if (!value.empty() && !api::copyBytes(bytesOf(value), buffer, length, *length)) return false;
    }
    return !required || !value.empty();
}

// Empty when the work fails.
template <class Work>
DeMailTexts* textsOf(const char* name, Work work) {
    auto texts = new (std::nothrow) DeMailTexts;
    api::guarded(name, -1, [&] {
        if (texts) *texts = work();
        return 0;
    });
    return texts;
}

}

int checkDeMailWithInfos(const char* path, int unused1, int unused2, const char* unused3, char* version,
                         bool* mustBeSigned, char* date, char* hashAlgorithm, unsigned char* bodyHash,
                         unsigned char* calculatedBodyHash, unsigned char* headerHash,
                         unsigned char* calculatedHeaderHash, uint32_t* hashLength, char* unused4,
                         int* certificateResult) {
    return checkDeMailInBoxWithInfos(path, -1, -1, unused1, unused2, unused3, version, mustBeSigned, date,
                                     hashAlgorithm, bodyHash, calculatedBodyHash, headerHash,
                                     calculatedHeaderHash, hashLength, unused4, certificateResult);
}

int checkDeMailInBoxWithInfos(const char* path, int64_t begin, int64_t end, int, int, const char*,
                              char* version, bool* mustBeSigned, char* date, char* hashAlgorithm,
                              unsigned char* bodyHash, unsigned char* calculatedBodyHash,
                              unsigned char* headerHash, unsigned char* calculatedHeaderHash,
                              uint32_t* hashLength, char*, int* certificateResult) {
    return api::checkDeMail(path, begin, end,
                            {version, mustBeSigned, date, hashAlgorithm, bodyHash, calculatedBodyHash,
                             headerHash, calculatedHeaderHash, hashLength, certificateResult});
}

DeMailTexts* getDeMailHeaderMap(const char* path) {
    return getDeMailInBoxHeaderMap(path, -1, -1);
}

DeMailTexts* getDeMailInBoxHeaderMap(const char* path, int64_t begin, int64_t end) {
    return textsOf("getDeMailInBoxHeaderMap", [&] {
        const auto message = CCordelDemail::LoadDeMail(api::textOf(path), begin, end).message;
        return message ? message->getHeaderMap() : DeMailTexts();
    });
}

int getDeMailSignatureData(const char* path, unsigned char* signature, uint32_t* signatureLength,
                           unsigned char* certificate, uint32_t* certificateLength, unsigned char* headerData,
                           uint32_t* headerDataLength) {
    return getDeMailInBoxSignatureData(path, -1, -1, signature, signatureLength, certificate,
                                       certificateLength, headerData, headerDataLength);
}

int getDeMailInBoxSignatureData(const char* path, int64_t begin, int64_t end, unsigned char* signature,
                                uint32_t* signatureLength, unsigned char* certificate,
                                uint32_t* certificateLength, unsigned char* headerData,
                                uint32_t* headerDataLength) {
    return api::guarded("getDeMailInBoxSignatureData", DeMailVerifier::noDeMail, [&]() -> int {
        const auto [loadResult, message] = CCordelDemail::LoadDeMail(api::textOf(path), begin, end);
        if (!message) return loadResult;
        const bool isSigned = message->getIsSigned();
        const auto ofSigned = [&](std::string value) { return isSigned ? value : std::string(); };
        bool complete =
            deliver(ofSigned(message->getSignatureOrHeaderHash()), isSigned, signature, signatureLength);
        complete &=
            deliver(ofSigned(message->getSignerCertificate()), isSigned, certificate, certificateLength);
        complete &= deliver(message->getHeaderDataToHash(), false, headerData, headerDataLength);
        return complete ? 0 : DeMailVerifier::noDeMail;
    });
}

int getDeMailVersion(const char* path, char* version) {
    return api::guarded("getDeMailVersion", DeMailVerifier::noDeMail, [&]() -> int {
        const auto [loadResult, message] = CCordelDemail::LoadDeMail(api::textOf(path));
        if (!message) return loadResult;
        api::copyText(message->getDeMailVersion(), version, cordelapi_room::deMailVersion);
        return DeMailVerifier::isVersionSupported(*message) ? loadResult
                                                            : loadResult | DeMailVerifier::badVersion;
    });
}

int getMailBoxItemCount(const char* path) {
    return api::guarded("getMailBoxItemCount", DeMailVerifier::noDeMail,
                        [&]() -> int { return CCordelDemail::getMailBoxItemCount(api::textOf(path)); });
}

DeMailTexts* getMailBoxItems(const char* path) {
    return textsOf("getMailBoxItems", [&] { return CCordelDemail::getMailBoxItems(api::textOf(path)); });
}

int saveDeMailFromMailBox(const char* mailboxPath, const char* outputPath, int64_t begin, int64_t end) {
    return api::guarded("saveDeMailFromMailBox", DeMailVerifier::noDeMail, [&]() -> int {
        return CCordelDemail::saveDeMailFromMailBox(api::textOf(mailboxPath), api::textOf(outputPath), begin,
                                                    end);
    });
}
