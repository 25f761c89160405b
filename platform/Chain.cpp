/*
 * Climbs from a certificate to its root, one issuer at a time, and judges what it meets.
 * chooseIssuer ranks the candidates for a single step. trustedChain repeats that step over
 * authorities given as callbacks and has isPermitted put the finished chain to OpenSSL, while
 * chainStatus climbs through the stores and gathers status bits on the way. The one state that
 * outlives a call is the set of chains that isPermitted has passed, kept under its mutex.
 */
#include "platform/Chain.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <tuple>

#include "platform/RevocationList.h"
#include "platform/Ssl.h"

namespace platform {

namespace {

// Chains are short; this only ends the walk through stores that somebody has tangled.
constexpr size_t longestChain = 32;

bool isValidAt(const X509* cert, FileTime when) {
    return ssl::fileTime(X509_get0_notBefore(cert)) <= when &&
           when <= ssl::fileTime(X509_get0_notAfter(cert));
}

// The flag rests on names and key identifiers, not on a verified signature, which is why
// chainStatus verifies a root's signature on its own.
bool isSelfSigned(X509* cert) {
    return X509_get_extension_flags(cert) & EXFLAG_SS;
}

bool isTrustedRoot(X509* root, ByteView der) {
    const auto trusted = certificatesNamed(ssl::encode<i2d_X509_NAME>(X509_get_subject_name(root)), {"ROOT"});
    return std::ranges::any_of(trusted, [&](const Bytes& each) { return std::ranges::equal(each, der); });
}

// Anybody can make a self-signed certificate: it counts only in "ROOT".
std::vector<Bytes> authoritiesFrom(std::initializer_list<const char*> stores, ByteView name) {
    std::vector<Bytes> found;
    for (const char* store : stores)
        for (Bytes& each : certificatesNamed(name, {store}))
            if (const auto read = ssl::cert(each);
                read && (std::string_view(store) == "ROOT" || !isSelfSigned(read.get())))
                found.push_back(std::move(each));
    return found;
}

void visitStoredLists(ByteView name, const std::function<bool(ByteView)>& take) {
    for (const char* store : {"CA", "ROOT"})
        if (const auto opened = CertStore::open(store)) opened->visitCrls(name, take);
}

unsigned revocation(ByteView cert, FileTime when, const std::vector<Bytes>& given) {
    Authorities authorities = storedAuthorities();
    // Only the lists are replaced: issuers still come from the stores. Given lists are offered
    // before stored ones.
    authorities.visitLists = [&](ByteView name, const std::function<bool(ByteView)>& take) {
        std::ranges::for_each(given, take);
        visitStoredLists(name, take);
    };
    const Revocation found = revocationOf(cert, authorities);
    // A revocation after the time in question doesn't count: revoked on 10 March and asked about 1
    // March gives 0.
    if (found.isKnown) return found.since && *found.since <= when ? unsigned{chainRevoked} : 0;
    return found.isForged ? chainRevocationUnknown | chainForgedList : chainRevocationUnknown;
}

}

std::optional<FoundIssuer> chooseIssuer(ByteView der, FileTime when, const Authorities& authorities) {
    const std::shared_ptr<X509> cert = ssl::cert(der);
    if (!cert || isSelfSigned(cert.get())) return {};
    const auto issuersOf = [&](const X509* each) {
        return authorities.certificates(ssl::encode<i2d_X509_NAME>(X509_get_issuer_name(each)));
    };
    std::optional<FoundIssuer> best;
    // Compared from left to right, so an earlier reason outweighs all later ones together: an
    // expired issuer whose key fits beats a valid one that is merely named.
    std::tuple<bool, bool, bool, bool, bool, bool, FileTime> bestReasons;
    std::vector<Bytes> candidates = issuersOf(cert.get());
    const bool isOnlyOne = candidates.size() == 1;
    for (Bytes& candidate : candidates) {
        const std::shared_ptr<X509> issuer = ssl::cert(candidate);
        // A signer who is trusted is no authority for others.
        if (!issuer || !X509_check_ca(issuer.get())) continue;
        const bool hasSigned = ssl::hasSigned(issuer.get(), cert.get());
        // By its key, or by its own issuer and number, where the certificate says that.
        const bool isNamed = X509_check_issued(issuer.get(), cert.get()) == X509_V_OK;
        // An issuer that is named but hasn't signed stays as a last resort, so that chainStatus
        // can report a bad signature rather than a missing issuer. In trustedChain such a chain
        // fails when isPermitted verifies it.
        if (!hasSigned && !isNamed) continue;
        // X509_get_pathlen gives -1 where there is no limit, so only a limit of 0 counts against
        // issuing to another authority, and it merely lowers the rank.
        const bool mayIssue = !X509_check_ca(cert.get()) || X509_get_pathlen(issuer.get()) != 0;
        const bool isRoot = isSelfSigned(issuer.get());
        // A long search. What none of them has signed is refused either way.
        const bool leadsOn = !hasSigned || isOnlyOne || isRoot ||
                             std::ranges::any_of(issuersOf(issuer.get()), [&](const Bytes& next) {
                                 return isSignedBy(candidate, next);
                             });
        const FileTime begin = ssl::fileTime(X509_get0_notBefore(issuer.get()));
        const std::tuple reasons(hasSigned, mayIssue, leadsOn, isValidAt(issuer.get(), when), isNamed, isRoot,
                                 begin);
        if (best && reasons <= bestReasons) continue;
        best = {std::move(candidate), hasSigned};
        bestReasons = reasons;
    }
    return best;
}

std::optional<FoundIssuer> findIssuer(ByteView cert, FileTime when, std::initializer_list<const char*> stores,
                                      const std::vector<Bytes>& except) {
    const auto certificates = [&](ByteView name) {
        auto found = authoritiesFrom(stores, name);
        // chooseIssuer also looks one step ahead through this callback, so the exceptions don't
        // count as an issuer's issuer either.
        std::erase_if(found, [&](const Bytes& each) { return std::ranges::count(except, each) > 0; });
        return found;
    };
    return chooseIssuer(cert, when, {certificates, {}});
}

Authorities storedAuthorities() {
    return {[](ByteView name) { return authoritiesFrom({"ROOT", "CA"}, name); }, visitStoredLists};
}

std::optional<std::vector<Bytes>> trustedChain(ByteView cert, FileTime when, const Authorities& authorities,
                                               bool chainModel) {
    std::vector<Bytes> chain = {{cert.begin(), cert.end()}};
    auto facts = certFacts(cert);
    // Two authorities that certify each other run into the limit of 32, and the test for
    // selfSigned below then refuses the chain.
    while (facts && !facts->selfSigned && chain.size() < longestChain) {
        // For a certificate from 2015 whose authority was renewed in 2018, the chain model thus
        // prefers the authority's older certificate.
        auto issuer = chooseIssuer(chain.back(), chainModel ? facts->notBefore : when, authorities);
        if (!issuer) return {};
        facts = certFacts(issuer->cert);
        chain.push_back(std::move(issuer->cert));
    }
    // A self-signed certificate passes the loop without a single lookup, so the authorities
    // themselves must hold the last one, byte for byte.
    const bool isKnown = facts && facts->selfSigned &&
                         std::ranges::count(authorities.certificates(facts->subject), chain.back());
    return isKnown && isPermitted(chain) ? std::optional(std::move(chain)) : std::nullopt;
}

bool isTrusted(ByteView cert, FileTime when, const Authorities& authorities, bool chainModel) {
    const auto chain = trustedChain(cert, when, authorities, chainModel);
    // Goes from the signer upwards, and in the chain model each certificate sets the time for the
    // next. Take a signer valid from 2019 to 2022, an authority from 2010 to 2020, and a question
    // about 2021: the signer passes, the time becomes 2019, and the authority passes too. Without
    // the chain model it fails.
    return chain && std::ranges::all_of(*chain, [&](const Bytes& each) {
               const auto read = ssl::cert(each);
               const bool isValid = isValidAt(read.get(), when);
               if (chainModel) when = ssl::fileTime(X509_get0_notBefore(read.get()));
               return isValid;
           });
}

namespace {

// Passes over periods of validity, which depend on the model, over keys that write out their curve, since
// roots are compared as a whole, and over critical extensions that this server reads although OpenSSL
// doesn't.
int passOver(int ok, X509_STORE_CTX* question) {
    const int error = X509_STORE_CTX_get_error(question);
    if (ok || error == X509_V_ERR_CERT_HAS_EXPIRED || error == X509_V_ERR_CERT_NOT_YET_VALID ||
        error == X509_V_ERR_EC_KEY_EXPLICIT_PARAMS)
        return 1;
    if (error != X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION) return 0;
    const X509* cert = X509_STORE_CTX_get_current_cert(question);
    // The error tells the certificate but not the extension, so its critical ones are gone through
    // until one turns up that nobody here knows.
    for (int i = 0; i < X509_get_ext_count(cert); i++) {
        X509_EXTENSION* extension = X509_get_ext(cert, i);
        if (!X509_EXTENSION_get_critical(extension) || X509_supported_extension(extension)) continue;
        const std::string oid = ssl::oidText(X509_EXTENSION_get_object(extension));
        // What is said about the signer: qualified statements, and those of German authorities.
        if (oid != "1.3.6.1.5.5.7.1.3" && !oid.starts_with("1.3.36.8.3.")) return 0;
    }
    return 1;
}

// The chain stands already: who issued a certificate comes behind it.
int comesNext(X509_STORE_CTX* question, X509* cert, X509* issuer) {
    // Replaces OpenSSL's own test for issuers, so that it judges this chain and not another that
    // it could build. The last certificate has nobody behind it and gets 0.
    const auto* chain = X509_STORE_CTX_get0_untrusted(question);
    for (int i = 0; i + 1 < sk_X509_num(chain); i++)
        if (X509_cmp(sk_X509_value(chain, i), cert) == 0)
            return X509_cmp(sk_X509_value(chain, i + 1), issuer) == 0;
    return 0;
}

}

bool isPermitted(const std::vector<Bytes>& chain) {
    constexpr size_t most = 1000;
    static std::mutex mutex;
    // Holds only chains that passed. An entry doesn't go out of date, since passOver ignores
    // periods of validity.
    static std::set<Bytes> known;  // checking costs as much as signing, and the same few come again
    Bytes key = digestPieces(HashAlg::sha256, [&](const auto& add) {
        for (const Bytes& der : chain) add(der);
    });
    {
        // Not held during the verification, so that slow checks don't wait for each other. Two
        // threads may check the same chain; the second insert changes nothing.
        std::lock_guard lock(mutex);
        if (known.contains(key)) return true;
    }
    std::vector<std::shared_ptr<X509>> certs;
    // Frees the list but not the certificates, which belong to certs; that is declared first and
    // so outlives it.
    const ssl::Owned<STACK_OF(X509), [](STACK_OF(X509) * all) { sk_X509_free(all); }> between(
        sk_X509_new_null());
    for (const Bytes& der : chain) {
        certs.push_back(ssl::cert(der));
        if (!certs.back()) return false;
        sk_X509_push(between.get(), certs.back().get());
    }
    const ssl::Owned<X509_STORE, X509_STORE_free> trusted(X509_STORE_new());
    // Must come before X509_STORE_CTX_init, which copies this callback from the store. passOver is
    // set after it, since it would be overwritten.
    X509_STORE_set_check_issued(trusted.get(), comesNext);
    const ssl::Owned<X509_STORE_CTX, X509_STORE_CTX_free> question(X509_STORE_CTX_new());
    if (certs.empty() || X509_STORE_add_cert(trusted.get(), certs.back().get()) != 1 ||
        X509_STORE_CTX_init(question.get(), trusted.get(), certs.front().get(), between.get()) != 1)
        return false;
    X509_STORE_CTX_set_flags(question.get(), X509_V_FLAG_PARTIAL_CHAIN);
    X509_STORE_CTX_set_verify_cb(question.get(), passOver);
    // What is said about hosts isn't meant for signers with a common name like "firm.example".
    X509_VERIFY_PARAM_set_hostflags(X509_STORE_CTX_get0_param(question.get()),
                                    X509_CHECK_FLAG_NEVER_CHECK_SUBJECT);
    const bool permitted = X509_verify_cert(question.get()) == 1;
    // Failed checks can leave entries in this thread's error queue, which a later SSL_get_error
    // would take for its own.
    ERR_clear_error();
    if (!permitted) return false;
    std::lock_guard lock(mutex);
    if (known.size() >= most) known.clear();
    known.insert(std::move(key));
    return true;
}

std::optional<unsigned> chainStatus(ByteView der, FileTime when, const std::vector<Bytes>& crls) {
    std::shared_ptr<X509> cert = ssl::cert(der);
    if (!cert) return {};
    unsigned status = 0;
    std::vector<Bytes> chain;
    while (true) {
        Bytes current = ssl::encode<i2d_X509>(cert.get());
        // findIssuer gets no exceptions here, so this ends the walk: if A and B certify each
        // other, A turns up again as the third. A chain that is too long is reported the same way.
        if (chain.size() == longestChain || std::ranges::find(chain, current) != chain.end())
            return status | chainCyclic;
        if (!isValidAt(cert.get(), when)) status |= chainNotTimeValid;
        if (isSelfSigned(cert.get())) {
            if (X509_verify(cert.get(), X509_get0_pubkey(cert.get())) != 1) status |= chainBadSignature;
            return isTrustedRoot(cert.get(), current) ? status : status | chainUntrustedRoot;
        }
        const auto issuer = findIssuer(current, when);
        // Bits from further down are kept: an expired certificate without an issuer gives 0x1 |
        // 0x10000 = 0x10001.
        if (!issuer) return status | chainPartial;
        status |= issuer->hasSigned ? revocation(current, when, crls) : unsigned{chainBadSignature};
        chain.push_back(std::move(current));
        cert = ssl::cert(issuer->cert);
    }
}

std::optional<Bytes> storedList(ByteView cert, ByteView issuer) {
    Authorities authorities = storedAuthorities();
    // The old callback is copied into the new one; a reference to it would make the new one call
    // itself.
    authorities.certificates = [issuer, stored = authorities.certificates](ByteView name) {
        auto found = stored(name);
        found.emplace_back(issuer.begin(), issuer.end());
        return found;
    };
    Bytes list;
    return revocationOf(cert, authorities, &list).isKnown ? std::optional(std::move(list)) : std::nullopt;
}

}
