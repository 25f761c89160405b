/*
 * Looks up certificates and revocation lists by name in an OpenSSL X509_STORE and hands them on as
 * encoded bytes. open fills the store from a PEM file and attaches a folder that OpenSSL searches
 * during lookups; add puts in single certificates. authorities wraps the store in two callbacks,
 * and a call to either makes a fresh lookup context through ask, so that lookups share nothing but
 * the store itself.
 */
#include "crypto-ssl/TrustStore.h"

#include <openssl/err.h>
#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <new>

#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

using platform::Bytes;
using platform::ByteView;
namespace ssl = platform::ssl;

using Path = std::filesystem::path;

using Question = ssl::Owned<X509_STORE_CTX, X509_STORE_CTX_free>;
// The context gets no certificate to verify, since it serves just for lookups by name.
Question ask(X509_STORE* store) {
    Question question(X509_STORE_CTX_new());
    if (X509_STORE_CTX_init(question.get(), store, nullptr, nullptr) != 1) throw std::bad_alloc();
    return question;
}

std::vector<Bytes> certificatesNamed(X509_STORE* store, ByteView subject) {
    const auto name = ssl::name(subject);
    const Question question = ask(store);
    const ssl::Owned<STACK_OF(X509), [](STACK_OF(X509) * all) { sk_X509_pop_free(all, X509_free); }> found(
        name ? X509_STORE_CTX_get1_certs(question.get(), name.get()) : nullptr);
    // A name that isn't found may leave errors in OpenSSL's queue for this thread, where later
    // code could take them for its own. Without a result the pointer is null, sk_X509_num gives -1
    // and the loop doesn't run.
    ERR_clear_error();
    std::vector<Bytes> result;
    for (int i = 0; i < sk_X509_num(found.get()); ++i)
        result.push_back(ssl::encode<i2d_X509>(sk_X509_value(found.get(), i)));
    return result;
}

// The newest first.
std::vector<Bytes> listsNamed(X509_STORE* store, ByteView issuer) {
    const auto name = ssl::name(issuer);
    const Question question = ask(store);
    const ssl::Owned<STACK_OF(X509_CRL),
                     [](STACK_OF(X509_CRL) * lists) { sk_X509_CRL_pop_free(lists, X509_CRL_free); }>
        found(name ? X509_STORE_CTX_get1_crls(question.get(), name.get()) : nullptr);
    ERR_clear_error();
    std::vector<const X509_CRL*> lists;
    for (int i = 0; i < sk_X509_CRL_num(found.get()); ++i) lists.push_back(sk_X509_CRL_value(found.get(), i));
    // Lists issued at the same time keep the order in which OpenSSL gave them.
    std::ranges::stable_sort(lists, std::greater(), [](const X509_CRL* list) {
        return ssl::fileTime(X509_CRL_get0_lastUpdate(list));
    });
    std::vector<Bytes> result;
    for (const X509_CRL* list : lists) result.push_back(ssl::encode<i2d_X509_CRL>(list));
    return result;
}

}

TrustStore::TrustStore() : m_store(X509_STORE_new(), X509_STORE_free) {}

std::optional<TrustStore> TrustStore::open(const Path& file, const Path& folder) {
    TrustStore opened;
    X509_STORE* const store = opened.m_store.get();
    if (file.empty()) {
        // Many systems have none, only the folder.
        X509_LOOKUP_load_file(X509_STORE_add_lookup(store, X509_LOOKUP_file()), nullptr,
                              X509_FILETYPE_DEFAULT);
    } else if (X509_STORE_load_file(store, file.c_str()) != 1) {
        ERR_clear_error();
        return {};
    }
    X509_LOOKUP_add_dir(X509_STORE_add_lookup(store, X509_LOOKUP_hash_dir()),
                        folder.empty() ? X509_get_default_cert_dir() : folder.c_str(), X509_FILETYPE_PEM);
    ERR_clear_error();
    return opened;
}

bool TrustStore::add(ByteView certificate) {
    const auto read = ssl::cert(certificate);
    return read && X509_STORE_add_cert(m_store.get(), read.get()) == 1;
}

platform::Authorities TrustStore::authorities() const {
    // Each callback holds its own share of the store, so the result may outlive this TrustStore,
    // and certificates added later are still found.
    return {[store = m_store](ByteView name) { return certificatesNamed(store.get(), name); },
            [store = m_store](ByteView name, const std::function<bool(ByteView)>& take) {
                // A true from take ends the visit.
                for (const Bytes& list : listsNamed(store.get(), name))
                    if (take(list)) return;
            }};
}

}
