#pragma once
// Certificate stores, the private keys in them, public-key operations on certificates, and names as text.
// Certificates are DER, names are the DER of an X.501 Name, texts are UTF-8. Everything here is thread-safe.

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/Algorithms.h"
#include "platform/Bytes.h"
#include "platform/Time.h"

struct x509_st;  // a certificate of OpenSSL

namespace platform {

// We make PSS salts as long as the digest and accept any. An ECDSA value is r and s side by side, each as
// long as the curve's order (ecdsa), or their DER sequence as messages and certificates carry it (ecdsaDer).
enum class Pad { pkcs1, pss, ecdsa, ecdsaDer };  // the last one also for DSA

enum class KeyType { rsa, ec, other };

// A key that says why it doesn't work: a card without its PIN, or one that can't use this digest. The code is
// meant for whoever asked for the signature.
class KeyRefused : public std::runtime_error {
public:
    KeyRefused(int code, const std::string& reason) : std::runtime_error(reason), code_(code) {}
    int code() const { return code_; }

private:
    int code_;
};

// An unlocked private key, in a file or on a card.
class PrivateKey {
public:
    virtual ~PrivateKey() = default;
    // What the key itself signs with: pkcs1, pss or ecdsa.
    virtual Pad padding() const = 0;
    // Signs a finished digest. Nothing if the padding does not suit the key or the operation fails; throws
    // KeyRefused where the key has a code for that.
    virtual std::optional<Bytes> sign(Pad, HashAlg, ByteView digest) const = 0;
    // Whether sign() itself finds out when a value has gone wrong.
    virtual bool checksValues() const { return false; }
    // Takes an RSA block apart for callers who hold nothing but a session. Only cards do that.
    virtual std::optional<Bytes> decrypt(ByteView) const { return {}; }
};

// By whom a signature is made.
struct Signer {
    Bytes certificate;                     // empty: there is none
    std::shared_ptr<PrivateKey> key = {};  // null: it can't be opened, or isn't needed
    Pad padding = Pad::pkcs1;              // pkcs1, pss or ecdsa
};

std::filesystem::path storeRoot();  // holds a folder for each store

// A store by name: "MY", "CA", "ROOT" or "ADDRESSBOOK", in any case. All holders of one name share one
// store, which is read once and again only when its folder has changed. Positions run from 0 to size() - 1
// and stay with their entry for the life of the process; a removed entry leaves a hole that reads as
// nothing.
class CertStore {
public:
    // The machine's stores hold what the system itself trusts; the user's "ROOT" contains that as well.
    enum class Place { user, machine };

    // Null for a name that is no store, or a folder that cannot be read. A missing folder is an empty store.
    // Opening is what looks for changes: open anew for each piece of work rather than keep the store.
    static std::shared_ptr<CertStore> open(std::string_view name, Place = Place::user);
    // The same for any folder with certificates and revocation lists.
    static std::shared_ptr<CertStore> openFolder(const std::filesystem::path& folder);

    size_t size() const;
    std::optional<Bytes> cert(size_t position) const;
    // The key that belongs to the certificate, in its file or in another one that holds both. An encrypted
    // one is unlocked once, asking for its PIN through platform::askSecret, and then kept until forgetKey.
    // Null: no key, wrong PIN or no answer.
    std::shared_ptr<PrivateKey> key(size_t position) const;
    void forgetKey(size_t position) const;
    // The first entry from `from` on whose subject is this name.
    std::optional<size_t> findSubject(ByteView name, size_t from = 0) const;
    // Hands over the revocation lists that were issued under this name, the newest first, until one is taken.
    // Only their names and dates are kept: the lists themselves can be large.
    void visitCrls(ByteView issuerName, const std::function<bool(ByteView)>& take) const;
    // Grows with each file that is found to be new, changed or gone.
    uint64_t changes() const;

    CertStore(std::filesystem::path folder, bool withSystemRoots);
    ~CertStore();

private:
    struct Entry;
    struct File;

    static std::shared_ptr<CertStore> openAt(const std::filesystem::path& folder, bool withSystemRoots);
    bool refresh();
    void readFile(const std::filesystem::path&, File&);
    void put(File&, std::shared_ptr<Entry>);
    void addSystemRoots();
    std::shared_ptr<Entry> entry(size_t position) const;
    std::shared_ptr<Entry> entryWithKey(size_t position) const;

    const std::filesystem::path folder_;
    mutable std::shared_mutex mutex_;
    std::vector<std::shared_ptr<Entry>> entries_;     // null: a hole
    std::multimap<unsigned long, size_t> bySubject_;  // hash of the subject
    std::map<std::filesystem::path, File> files_;
    uint64_t changes_ = 0;
    int64_t folderTime_ = -1;  // of the last reading; -1: read again
    std::chrono::steady_clock::time_point filesChecked_;
};

// The certificates with this subject in some stores, in their order.
std::vector<Bytes> certificatesNamed(ByteView subject, std::initializer_list<const char*> stores);

// The parts of a certificate that most callers want, from one decode.
struct CertFacts {
    int version = 0;  // 1 to 3
    Bytes serial;     // content octets of the INTEGER, most significant first
    Bytes issuer, subject;
    FileTime notBefore, notAfter;
    std::string signatureOid, keyOid;
    KeyType keyType = KeyType::other;
    size_t signatureSize = 0;  // octets of a plain signature: the modulus, or twice the order of the curve
    Bytes publicKey;           // content of the BIT STRING, without the octet that counts spare bits
    bool selfSigned = false;
    bool authority = false;    // may sign certificates
    bool signer = false;       // may sign documents; keys for encryption often have copies elsewhere
    bool timeStamper = false;  // is for time stamps and for nothing else, as their certificates must be
};
std::optional<CertFacts> certFacts(ByteView cert);

// The public key of a certificate, decoded once for any number of signatures.
class PublicKey {
public:
    explicit PublicKey(ByteView cert);
    bool isRsa() const;
    bool isSlow() const;  // a check takes milliseconds
    // Whether the key signs digests of this algorithm: small ones have no room for long digests, and some are
    // bound to one algorithm. The padding matters to RSA only.
    bool takes(Pad, HashAlg) const;
    // The mask of Pad::pss is made with the same digest unless another one is named.
    bool verify(Pad, HashAlg, ByteView digest, ByteView signature, std::optional<HashAlg> mask = {}) const;
    // The bare RSA operation: as many octets as the modulus has, padding and all.
    std::optional<Bytes> openRsa(ByteView signature) const;

private:
    std::shared_ptr<x509_st> cert_;  // null if it can't be read or checks would take too long
};
inline bool verify(ByteView cert, Pad pad, HashAlg alg, ByteView digest, ByteView signature) {
    return PublicKey(cert).verify(pad, alg, digest, signature);
}
// Whether the issuer's key verifies the signature of this certificate or revocation list.
bool isSignedBy(ByteView certOrCrl, ByteView issuer);

// As X.509 compares them: neither the type of a text nor its case or spaces make a difference.
bool isSameName(ByteView name, ByteView other);
// The attributes of a name in encoded order, values in UTF-8. Who needs one of them reads it here: a text of
// the whole name can't tell an organisation "X, CN=Boss" from a common name.
struct NamePart {
    std::string oid, value;
};
std::vector<NamePart> nameParts(ByteView name);
// "CN=Test Signer, O=Example, C=DE" in encoded order; unknown attributes as OID.1.2.3=value.
std::string x500Text(ByteView name);
// The name to show for a certificate: common name, else unit, organisation, mail address, any other part.
std::string displayName(ByteView cert);
// "sha256RSA" for 1.2.840.113549.1.1.11; empty for an unknown identifier.
std::string algorithmName(std::string_view oid);

}
