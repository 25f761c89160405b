/*
 * Opens private keys from cards and PKCS#12 files and uses them by handle. Opened keys stand in
 * one list for the process, guarded by a mutex; the calls that take a handle look it up there
 * first. Opening a card reads its profile, sets up the link, gives the PIN and only then adds the
 * key. CloseSSLKey takes a key off the list, but whoever is still using it keeps it alive.
 */
#include "crypto-ssl/SignMessageSSLM.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "crypto-ssl/cards/CardKey.h"
#include "crypto-ssl/cards/Reader.h"
#include "platform/Log.h"
#include "platform/Pkcs12.h"

namespace CordelCryptoSSL {

namespace {

const platform::Logger logger("CordelCryptoSSL.CSignMessage");

using platform::Pad;
using platform::PrivateKey;

std::mutex keysMutex;
std::vector<std::shared_ptr<PrivateKey>> keys;  // a handle is the address of one of them

// The caller must hold keysMutex. Only addresses are compared, so a closed or foreign handle is
// not found rather than followed.
auto find(unsigned long* handle) {
    return std::ranges::find(keys, reinterpret_cast<PrivateKey*>(handle),
                             [](const auto& key) { return key.get(); });
}

unsigned long* keep(std::shared_ptr<PrivateKey> key) {
    const std::lock_guard lock(keysMutex);
    // When the list grows only the shared pointers move, not the keys, so handles given out before
    // stay good.
    return reinterpret_cast<unsigned long*>(keys.emplace_back(std::move(key)).get());
}

std::shared_ptr<PrivateKey> keyOf(unsigned long* handle) {
    const std::lock_guard lock(keysMutex);
    const auto found = find(handle);
    // A share of its own, so that another thread may close the key while this one signs.
    return found == keys.end() ? nullptr : *found;
}

}

unsigned long* CSignMessage::OpenSSLKey(int reader, int slot, const std::string& pin,
                                        const std::string& accessNumber, int& error) {
    const platform::LogScope scope(logger, "OpenSSLKey");
    const auto fail = [&](int why) {
        error = why;
        return nullptr;
    };
    if (reader == -1) return fail(noReader);
    // Kept by the card object as well, so that it can read the profile again.
    const auto read = [reader] { return CReader().ShareSCProfile(reader); };
    auto profile = read();
    if (!profile) return fail(noCard);
    auto card = std::make_unique<CSCM_Interface>(std::move(profile), slot, read);
    if (!card->HasKey()) return fail(noCard);
    // What to report when the PIN isn't accepted, unless the card is in doubt (notSigned) or gone
    // (noCard), which come first. `prepare` changes it to noPACE when the link fails before a PIN
    // can be given.
    int refusal = noPIN;
    // The profile may have been in use, and what was agreed and selected then may no longer hold.
    const auto prepare = [&] {
        CSC_Profile_Base& link = card->GetProfile().card();
        link.channel.reset();
        if (!card->IsPACECard()) link.startAnew();
        // Whether the card takes PINs is asked only once PACE has succeeded.
        refusal = card->InitPACE(accessNumber) && link.takesPins() ? noPIN : noPACE;
        return refusal == noPIN;
    };
    // A card that is pulled out meanwhile has refused nothing, but may have counted a wrong PIN: then it
    // isn't one to wait for and give the PIN again and again.
    if (!card->VerifyPIN(pin, prepare))
        return fail(card->isPinInDoubt() ? notSigned : card->wasGone() ? noCard : refusal);
    error = 0;
    // Fetched in a step of its own, because the card is moved away in the next one.
    Bytes certificate = card->GetCertificate();
    return keep(std::make_shared<CardKey>(std::move(card), std::move(certificate)));
}

unsigned long* CSignMessage::OpenSSLKey_P12(const char* file, const char* password, int& error) {
    const platform::LogScope scope(logger, "OpenSSLKey_P12");
    if (!file || !*file) {
        error = noFileName;
        return nullptr;
    }
    // A null password is tried as an empty one.
    auto opened = platform::openPkcs12(file, password ? password : "");
    if (opened.how != platform::Pkcs12::opened) {
        const bool locked = opened.how == platform::Pkcs12::locked;
        logger.error(file, locked ? " has another password, or no key" : " is no PKCS#12 file");
        error = locked ? wrongPassword : notPkcs12;
        return nullptr;
    }
    error = 0;
    return keep(std::move(opened.signer.key));
}

bool CSignMessage::CloseSSLKey(unsigned long* key) {
    const platform::LogScope scope(logger, "CloseSSLKey");
    const std::lock_guard lock(keysMutex);
    const auto found = find(key);
    if (found == keys.end()) return false;
    // Drops only the list's share: a signer from GetSigner can still sign.
    keys.erase(found);
    return true;
}

platform::Signer CSignMessage::GetSigner(platform::ByteView certificate, unsigned long* handle) {
    auto key = keyOf(handle);
    // Read before the key is moved into the signer. Without a key there is nothing to ask, so
    // PKCS#1 stands in.
    const Pad padding = key ? key->padding() : Pad::pkcs1;
    return {{certificate.begin(), certificate.end()}, std::move(key), padding};
}

int CSignMessage::SignBlobSSLRaw(platform::ByteView data, bool isDigest, int hashAlgorithm,
                                 unsigned long* handle, platform::Bytes& signature) {
    platform::LogScope scope(logger, "SignBlobSSLRaw");
    const auto key = keyOf(handle);
    if (!key) return scope.result(noKey);
    if (!data.data()) return scope.result(notSigned);
    const auto hash = hashOf({.hashAlgorithm = hashAlgorithm});
    const bool isOnCard = dynamic_cast<const CardKey*>(key.get());
    // Only ECDSA keys from files change here, to get the sequence; other keys keep their own
    // padding.
    const Pad padding = key->padding() == Pad::ecdsa && !isOnCard ? Pad::ecdsaDer : key->padding();
    // With `isDigest` the data is signed as it is, so it must already be a digest by this
    // algorithm.
    auto value = key->sign(padding, hash, isDigest ? data : platform::digest(hash, data));
    if (!value) return scope.result(isOnCard ? notByCard : notSigned);
    signature = std::move(*value);
    return scope.result(0);
}

int CSignMessage::RSADecryptBlobSSL(platform::ByteView data, unsigned long* handle, platform::Bytes& plain) {
    platform::LogScope scope(logger, "RSADecryptBlobSSL");
    const auto key = keyOf(handle);
    // An unknown handle gives notSigned here, not noKey as in SignBlobSSLRaw.
    if (!key || !data.data()) return scope.result(notSigned);
    auto decrypted = key->decrypt(data);
    // The kind of key picks the error: notByCard tells that the card itself failed.
    if (!decrypted) return scope.result(dynamic_cast<const CardKey*>(key.get()) ? notByCard : notSigned);
    plain = std::move(*decrypted);
    return scope.result(0);
}

}
