/*
 * Keeps what the process trusts and finds with it the issuers of a certificate and whether it is
 * trusted. One shared state behind one lock holds the authorities of a folder, those added singly
 * and the store built from both. Searches for issuers and checks of trust fetch their authorities
 * through takeFolder(), which rebuilds the store only when the folder or its files have changed.
 */
#include "crypto-ssl/CertInfoSSL.h"

#include <openssl/pem.h>

#include <algorithm>
#include <mutex>
#include <ranges>
#include <vector>

#include "crypto-ssl/TrustStore.h"
#include "der/TokHelp.h"
#include "platform/Chain.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::Path;
namespace ssl = platform::ssl;

const platform::Logger logger("CordelCryptoSSL::CCertInfoSSL");

// Authorities can certify each other in circles.
constexpr int longestChain = 32;

// What the process trusts.
struct Trusted {
    Path folder;
    std::shared_ptr<platform::CertStore> files;  // of the folder: tells when they change, and has the lists
    std::optional<uint64_t> changes;             // of these files, when the authorities were read
    // Kept as octets beside the store, because the store is rebuilt from nothing when the folder
    // changes.
    std::vector<Bytes> added;
    TrustStore store;
};
// Guards all of trusted. It can't be locked twice by one thread, so takeFolder() leaves the
// locking to its callers.
std::mutex trustedMutex;
Trusted& trusted = *new Trusted;  // stays: at the end of the process OpenSSL is gone before it

// Of two certificates of one authority the one that was taken in first is found first: the last by name.
std::vector<Bytes> readFolder(const Path& folder) {
    std::vector<Bytes> certificates;
    const auto files = platform::listFolder(folder, platform::Listing::files);
    // The extension ranks before the name: a.crt, b.crt and c.pem are read as b.crt, a.crt, c.pem.
    // Files that hold no readable certificate are passed over.
    for (const char* extension : {".crt", ".pem", ".der", ".cer"})
        for (const Path& file : files | std::views::reverse)
            if (CTokHelp::toLower(file.extension().string()) == extension)
                if (auto certificate = CCertInfo::ReadX509(file))
                    certificates.push_back(std::move(*certificate));
    return certificates;
}

// Trusts this folder from now on. With the lock held.
int takeFolder(const Path& folder) {
    // An empty folder means the one in use. Another one drops everything, the certificates added
    // singly too.
    if (!folder.empty() && folder != trusted.folder) {
        trusted = {};
        trusted.folder = folder;
    }
    if (trusted.folder.empty()) return 0;
    if (auto files = platform::CertStore::openFolder(trusted.folder)) trusted.files = std::move(files);
    const uint64_t changes = trusted.files ? trusted.files->changes() : 0;
    // changes is empty before the first reading, so even a count of 0 differs from it and the
    // folder is read once. The answer 0 can thus mean that nothing has changed, not that the store
    // is empty.
    if (trusted.changes == changes) return 0;
    trusted.changes = changes;
    trusted.store = {};
    const auto takeIn = [](const Bytes& certificate) { return trusted.store.add(certificate); };
    const auto taken = std::ranges::count_if(readFolder(trusted.folder), takeIn);
    // After those of the folder, and not part of the number returned.
    std::ranges::for_each(trusted.added, takeIn);
    return static_cast<int>(taken);
}

}

int CCertInfo::InitSSL_CAStore(const Path& folder) {
    const platform::LogScope scope(logger, "InitSSL_CAStore");
    const std::lock_guard lock(trustedMutex);
    return takeFolder(folder);
}

// Reads the files without touching the trusted state, so it needs no lock. It also counts
// certificates that the store would refuse.
int CCertInfo::CountSSL_CAStore(const Path& folder) {
    return static_cast<int>(readFolder(folder).size());
}

bool CCertInfo::AddCertToSSL_CAStore(ByteView certificate) {
    const std::lock_guard lock(trustedMutex);
    if (!trusted.store.add(certificate)) return false;
    // Only what the store took is remembered for later rebuilds.
    trusted.added.emplace_back(certificate.begin(), certificate.end());
    return true;
}

void CCertInfo::CleanUpSSL_CAStore() {
    const std::lock_guard lock(trustedMutex);
    // Forgets the folder as well, so its authorities are gone until a caller names it again.
    trusted = {};
}

std::optional<Bytes> CCertInfo::ReadX509(const Path& file) {
    const auto data = platform::readFile(file);
    if (!data) return {};
    const ssl::Io text(BIO_new_mem_buf(data->data(), static_cast<int>(data->size())));
    // PEM first, of which only the first certificate is read; if that fails, the same octets are
    // tried as DER. The answer is DER in both cases.
    ssl::Cert certificate(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr));
    const unsigned char* at = data->data();
    if (!certificate) certificate.reset(d2i_X509(nullptr, &at, static_cast<long>(data->size())));
    return certificate ? std::optional(ssl::encode<i2d_X509>(certificate.get())) : std::nullopt;
}

platform::Authorities CCertInfo::authorities(const Path& folder) {
    const std::lock_guard lock(trustedMutex);
    takeFolder(folder);
    auto known = trusted.store.authorities();
    // The function shares ownership of the files, so it can still visit the lists when the lock is
    // released and another folder has been taken.
    known.visitLists = [files = trusted.files](ByteView name, const std::function<bool(ByteView)>& take) {
        if (files) files->visitCrls(name, take);
    };
    return known;
}

std::optional<Bytes> CCertInfo::sslGetNextChainCert(ByteView certificate, const Path& folder,
                                                    platform::FileTime when) {
    // Not a mere query: naming another folder here changes what the whole process trusts.
    auto found = platform::chooseIssuer(certificate, when, authorities(folder));
    return found ? std::optional(std::move(found->cert)) : std::nullopt;
}

int CCertInfo::sslGetChainSize(ByteView certificate, const Path& folder) {
    int size = 0;
    // Counts the issuers, not the certificate itself: 0 when none is found. Two authorities that
    // certify each other would go on for ever; the limit ends that at 32.
    for (auto issuer = sslGetNextChainCert(certificate, folder); issuer && size < longestChain;
         issuer = sslGetNextChainCert(*issuer, folder))
        ++size;
    return size;
}

// Judges by the present time, and takes in changes to the folder first, as authorities() looks for
// them at each call.
bool CCertInfo::isTrusted(ByteView certificate) {
    return platform::isTrusted(certificate, platform::fileTimeNow(), authorities());
}

}
