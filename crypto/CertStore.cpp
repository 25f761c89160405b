/*
 * Lists the certificates of two named stores, and encrypts and decrypts messages through the
 * platform's seal and unseal. Methods that hand out data check their input first, report failure
 * with a negative code, and write the output argument only on success, so a failed call leaves it
 * as it was.
 */
#include "crypto/CertStore.h"

#include <algorithm>
#include <string>

#include "crypto/PKCS7.h"
#include "der/TokHelp.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"

namespace CordelCrypto {

namespace {

// Another name gives nullptr, just like a store that can't be opened, so callers need one check
// for both.
std::shared_ptr<platform::CertStore> openStore(std::string_view name) {
    const std::string lower = CTokHelp::toLower(name);
    return lower == "my" || lower == "addressbook" ? platform::CertStore::open(name) : nullptr;
}

}

int CCertStore::GetCertNum(std::string_view name) {
    auto store = openStore(name);
    return store ? static_cast<int>(store->size()) : 0;
}

int CCertStore::GetCert(std::string_view name, int position, platform::Bytes& certificate) {
    auto store = openStore(name);
    if (!store) return noStore;
    // A negative position is caught before the cast, which would turn -1 into the largest size_t.
    auto found = position < 0 ? std::nullopt : store->cert(static_cast<size_t>(position));
    if (!found) return noCertificate;
    certificate = std::move(*found);
    return 0;
}

int CCertStore::EncryptMsgMulti(const std::vector<platform::Bytes>& recipients, platform::ByteView data,
                                platform::Bytes& message) {
    auto isEmpty = [](const platform::Bytes& certificate) { return certificate.empty(); };
    if (recipients.empty() || std::any_of(recipients.begin(), recipients.end(), isEmpty)) return noRecipient;
    if (data.empty()) return noData;
    for (const auto& certificate : recipients)
        if (!platform::certFacts(certificate)) return badCertificate;
    auto sealed = platform::seal(recipients, data);
    if (!sealed) return notDone;
    message = std::move(*sealed);
    return 0;
}

int CCertStore::GetCipherCert(platform::ByteView message) {
    return CPKCS7::GetNum(message, CPKCS7::Recipient);
}

int CCertStore::DecryptMsg(platform::ByteView message, platform::Bytes& data) {
    if (message.empty()) return noMessage;
    // unseal takes no store; opening "MY" here only tells a missing store from a message that
    // can't be decrypted.
    if (!platform::CertStore::open("MY")) return noStore;
    auto content = platform::unseal(message);
    if (!content) return notDone;
    data = std::move(*content);
    return 0;
}

}
