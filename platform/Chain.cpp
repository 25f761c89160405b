#include "platform/Chain.h"

#include <openssl/x509v3.h>

#include <algorithm>

#include "platform/Ssl.h"

namespace platform {

namespace {

// Chains are short; this only ends the walk through stores that somebody has tangled.
constexpr size_t longestChain = 32;

// The issuer whose key fits the signature, else one of the right name with `fits` false, else null.
std::shared_ptr<X509> findIssuer(X509* cert, ByteView der, bool& fits) {
    std::shared_ptr<X509> namesake;
    for (const char* name : {"CA", "ROOT"}) {
        auto store = CertStore::open(name);
        for (Issuer at; store && (at = store->issuerOf(der, at.position)).how == Issuer::found;
             at.position++) {
            std::optional<Bytes> candidate = store->cert(at.position);
            std::shared_ptr<X509> issuer = candidate ? ssl::cert(*candidate) : nullptr;
            if (!issuer || !X509_check_ca(issuer.get())) continue;
            fits = X509_verify(cert, X509_get0_pubkey(issuer.get())) == 1;
            if (fits) return issuer;
            if (!namesake) namesake = issuer;
        }
    }
    return namesake;
}

bool isTrusted(X509* root, ByteView der) {
    auto store = CertStore::open("ROOT");
    Bytes name = ssl::encode<i2d_X509_NAME>(X509_get_subject_name(root));
    std::optional<size_t> at;
    for (size_t from = 0; store && (at = store->findSubject(name, from)); from = *at + 1) {
        std::optional<Bytes> trusted = store->cert(*at);
        if (trusted && std::ranges::equal(*trusted, der)) return true;
    }
    return false;
}

unsigned revocation(X509* cert, X509* issuer, FileTime when, const std::vector<Bytes>& given) {
    std::vector<Bytes> lists = given;
    Bytes name = ssl::encode<i2d_X509_NAME>(X509_get_issuer_name(cert));
    for (const char* store : {"CA", "ROOT"}) {
        if (auto opened = CertStore::open(store))
            std::ranges::move(opened->crls(name), std::back_inserter(lists));
    }
    unsigned status = chainRevocationUnknown;
    for (const Bytes& der : lists) {
        std::shared_ptr<X509_CRL> list = ssl::crl(der);
        if (!list || X509_NAME_cmp(X509_CRL_get_issuer(list.get()), X509_get_issuer_name(cert)) != 0 ||
            X509_CRL_verify(list.get(), X509_get0_pubkey(issuer)) != 1)
            continue;
        X509_REVOKED* entry = nullptr;
        // 2 would be a certificate that was taken off the list again.
        if (X509_CRL_get0_by_cert(list.get(), &entry, cert) == 1 &&
            ssl::fileTime(X509_REVOKED_get0_revocationDate(entry)) <= when)
            return chainRevoked;
        status = 0;
    }
    return status;
}

}

std::optional<unsigned> chainStatus(ByteView der, FileTime when, const std::vector<Bytes>& crls) {
    std::shared_ptr<X509> cert = ssl::cert(der);
    if (!cert) return {};
    unsigned status = 0;
    std::vector<Bytes> chain;
    while (true) {
        Bytes current = ssl::encode<i2d_X509>(cert.get());
        if (chain.size() == longestChain || std::ranges::find(chain, current) != chain.end())
            return status | chainCyclic;
        if (when < ssl::fileTime(X509_get0_notBefore(cert.get())) ||
            when > ssl::fileTime(X509_get0_notAfter(cert.get())))
            status |= chainNotTimeValid;
        if (X509_get_extension_flags(cert.get()) & EXFLAG_SS) {
            if (X509_verify(cert.get(), X509_get0_pubkey(cert.get())) != 1) status |= chainBadSignature;
            return isTrusted(cert.get(), current) ? status : status | chainUntrustedRoot;
        }
        bool fits = false;
        std::shared_ptr<X509> issuer = findIssuer(cert.get(), current, fits);
        if (!issuer) return status | chainPartial;
        status |= fits ? revocation(cert.get(), issuer.get(), when, crls) : unsigned{chainBadSignature};
        chain.push_back(std::move(current));
        cert = std::move(issuer);
    }
}

}
