/*
 * Looks up certificates by position, fingerprint or message, and keeps a list of open sign
 * sessions whose addresses serve as handles. Signers come from signerOf, which prefers the signer
 * of an open session to what the store holds now. GetEntryPINHandle adds a session and
 * ReleaseHandle removes it; both take the one mutex that guards the list. That mutex is not
 * recursive, so neither signerOf nor ReleaseHandle may be called while it is held.
 */
#include "crypto/CertHandler.h"

#include "crypto/CertInfo.h"
#include "crypto/PKCS7.h"
#include "crypto/SignMessage.h"
#include "der/TokHelp.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"
#include "platform/Log.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto.CCertHandler");

using Store = std::shared_ptr<platform::CertStore>;

// The shared pointer keeps the store object alive until forgetKey is called on it at the end of
// the session.
struct Session {
    Store store;
    size_t position;
    platform::Signer signer;
};

std::mutex sessionsMutex;
// Each session has its own allocation, so its address, the handle, stays the same when the vector
// grows or other sessions are erased.
std::vector<std::unique_ptr<Session>> sessions;

// Null if none is open. The caller holds the mutex.
const Session* sessionOf(const Store& store, size_t position) {
    // Stores are compared as shared pointers, so a second CertStore object for the same name would
    // count as another store.
    const auto found = std::ranges::find_if(sessions, [&](const auto& session) {
        return session->store == store && session->position == position;
    });
    return found == sessions.end() ? nullptr : found->get();
}

// Some issuers ask for PSS, and what their certificates say is the only sign of it.
platform::Pad choosePadding(const platform::CertFacts& certificate) {
    using platform::Pad;
    constexpr int64_t newYear2017 = 1'483'228'800;
    const auto issuerSays = [&](std::string_view word) {
        return platform::textOf(certificate.issuer).find(word) != std::string_view::npos;
    };
    // This goes first, since an EC key takes no RSA padding, whoever issued the certificate.
    if (certificate.keyType == platform::KeyType::ec) return Pad::ecdsa;
    if (certificate.signatureOid == platform::rsaPssOid || certificate.keyOid == platform::rsaPssOid)
        return Pad::pss;
    // For this issuer the date decides: a validity that begins on 2016-12-31 gives pkcs1, one from
    // 2017-01-01 00:00 UTC on gives pss.
    if (issuerSays("D-Trust") || issuerSays("D-TRUST"))
        return certificate.notBefore >= platform::toFileTime(newYear2017) ? Pad::pss : Pad::pkcs1;
    return issuerSays("dgnservice") ? Pad::pss : Pad::pkcs1;
}

// With an open session openKey has no effect, as the copy of its signer carries the key. Otherwise
// the store is asked, outside the lock, and an unreadable certificate gives an empty signer.
platform::Signer signerOf(const Store& store, int position, bool openKey) {
    if (!store || position < 0) return {};
    const auto index = static_cast<size_t>(position);
    {
        // It stays who it was, whatever becomes of the file meanwhile.
        const std::lock_guard lock(sessionsMutex);
        if (const Session* session = sessionOf(store, index)) return session->signer;
    }
    auto certificate = store->cert(index);
    const auto facts = certificate ? platform::certFacts(*certificate) : std::nullopt;
    if (!facts) return {};
    return {std::move(*certificate), openKey ? store->key(index) : nullptr, choosePadding(*facts)};
}

}  // namespace

platform::Signer CCertHandler::GetSigner(int position, bool openKey) {
    return signerOf(platform::CertStore::open("MY"), position, openKey);
}

std::optional<CCertRecord> CCertHandler::GetEntry(std::string_view store, int position) {
    const platform::LogScope scope(logger, "CCertHandler::GetEntry");
    const auto opened = platform::CertStore::open(store);
    // The sign is tested before the cast, which would turn -1 into a huge index.
    const auto certificate =
        opened && position >= 0 ? opened->cert(static_cast<size_t>(position)) : std::nullopt;
    return certificate ? CCertRecord::of(*certificate) : std::nullopt;
}

std::optional<CCertRecord> CCertHandler::GetEntry(platform::ByteView certificate) {
    const platform::LogScope scope(logger, "CCertHandler::GetEntry");
    return CCertRecord::of(certificate);
}

std::optional<CCertRecord> CCertHandler::GetCertFromPKCS7(platform::ByteView message) {
    const auto read = platform::readCms(message);
    return read ? CCertRecord::of(platform::signerCertificate(*read, 0)) : std::nullopt;
}

std::optional<CCertRecord> CCertHandler::GetCertFromPKCS7Chain(platform::ByteView message, int level) {
    constexpr int longestChain = 32;
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return {};
    auto certificate = CPKCS7::FindCert(read->signers[0].id.issuer);
    if (!certificate) return {};
    // Level 0 skips the loop and gives the signer's issuer; level 2 climbs twice from there. If no
    // further issuer is found, the break leaves the last certificate in place.
    for (int i = 0; i < std::min(level, longestChain); ++i) {
        auto issuer = CCertInfo::GetNextChainCert(*certificate);
        if (!issuer) break;
        certificate = std::move(issuer);
    }
    return CCertRecord::of(*certificate);
}

int CCertHandler::GetNumEntries(std::string_view store) {
    constexpr int noStore = -2;
    const auto opened = platform::CertStore::open(store);
    return opened ? static_cast<int>(opened->size()) : noStore;
}

// The hash covers the signed part alone, so the usual SHA-1 thumbprint of a whole certificate
// finds nothing here. Upper and lower case are equal.
int CCertHandler::GetIndexByFingerprint(std::string_view fingerprint) {
    const std::string wanted = CTokHelp::toLower(fingerprint);
    const auto store = platform::CertStore::open("MY");
    for (size_t i = 0; store && i < store->size(); ++i) {
        const auto certificate = store->cert(i);
        // Skipped entries still count, so the result is a true position in the store.
        if (!certificate) continue;
        if (CTokHelp::toLower(CCertInfo::getFingerprint(*certificate, HashNumber::sha1)) == wanted)
            return static_cast<int>(i);
    }
    return -1;
}

unsigned long* CCertHandler::GetEntryPINHandle(std::string_view store, int position, bool test,
                                               int hashAlgorithm) {
    const platform::LogScope scope(logger, "CCertHandler::GetEntryPINHandle");
    const auto opened = platform::CertStore::open(store);
    // This comes before the lock, because signerOf takes the same mutex.
    const platform::Signer signer = signerOf(opened, position, true);
    if (!signer.key) return nullptr;
    unsigned long* handle;
    {
        const std::lock_guard lock(sessionsMutex);
        sessions.push_back(std::make_unique<Session>(opened, static_cast<size_t>(position), signer));
        handle = reinterpret_cast<unsigned long*>(sessions.back().get());
    }
    platform::Bytes signature;
    // The session is already listed, so a failed test ends it through ReleaseHandle, which also
    // forgets the key if no other session uses it.
    if (test && CSignMessage::SignBlob(platform::bytesOf("Vorlund GmbH - CordelAPI"), signer,
                                       {.hashAlgorithm = hashAlgorithm}, signature) != 0) {
        ReleaseHandle(handle);
        return nullptr;
    }
    return handle;
}

// The key stays unlocked until its last session ends; after that its PIN is asked for again.
bool CCertHandler::ReleaseHandle(unsigned long* handle) {
    const platform::LogScope scope(logger, "CCertHandler::ReleaseHandle");
    const std::lock_guard lock(sessionsMutex);
    // The handle is compared but not followed, so null or a foreign pointer just gives false.
    const auto found = std::ranges::find(sessions, reinterpret_cast<Session*>(handle),
                                         [](const auto& session) { return session.get(); });
    if (found == sessions.end()) return false;
    // A copy is needed, because erase destroys the session while its store and position are still
    // used below.
    const Session ended = **found;
    sessions.erase(found);
    // This must follow the erase, or the session would find itself and the key would stay
    // unlocked. With two sessions on one entry, the first release keeps the key and the second
    // forgets it.
    if (!sessionOf(ended.store, ended.position)) ended.store->forgetKey(ended.position);
    return true;
}

}  // namespace CordelCrypto
