/*
 * Looks digest algorithms up in the table of the header and computes digests with OpenSSL. Digests
 * over pieces begin, feed and finish within one call, and files are hashed that way while they are
 * read.
 */
#include "platform/Algorithms.h"

#include "platform/Files.h"
#include "platform/Ssl.h"

namespace platform {

std::optional<HashAlg> hashAlgByOid(std::string_view oid) {
    for (const DigestAlgorithm& digest : digestAlgorithms)
        if (oid == digest.oid) return digest.id;
    return {};
}

std::optional<HashAlg> hashAlgByNumber(int number) {
    // Rows without a number carry `unknown`, so without this test 0 would find the first of them,
    // SHA-224.
    for (const DigestAlgorithm& digest : digestAlgorithms)
        if (number != HashNumber::unknown && number == digest.number) return digest.id;
    return {};
}

Bytes digest(HashAlg alg, ByteView data) {
    Bytes result(digestSize(alg));
    EVP_Digest(data.data(), data.size(), result.data(), nullptr, ssl::method(alg), nullptr);
    return result;
}

Bytes digestPieces(HashAlg alg, const std::function<void(const std::function<void(ByteView)>& add)>& feed) {
    Bytes result(digestSize(alg));
    const ssl::Owned<EVP_MD_CTX, EVP_MD_CTX_free> context(EVP_MD_CTX_new());
    EVP_DigestInit_ex(context.get(), ssl::method(alg), nullptr);
    // The function handed to `feed` refers to this context and must not be kept beyond the call.
    feed([&](ByteView piece) { EVP_DigestUpdate(context.get(), piece.data(), piece.size()); });
    EVP_DigestFinal_ex(context.get(), result.data(), nullptr);
    return result;
}

std::optional<FileDigest> digestFile(HashAlg alg, const std::filesystem::path& file) {
    uint64_t size = 0;
    // The digest is finished even when reading breaks off and then covers only a part; this flag
    // decides whether it is handed out.
    bool whole = false;
    Bytes value = digestPieces(alg, [&](const auto& add) {
        whole = readPieces(file, [&](ByteView piece) {
            add(piece);
            size += piece.size();
            return true;
        });
    });
    return whole ? std::optional(FileDigest{std::move(value), size}) : std::nullopt;
}

const EVP_MD* ssl::method(HashAlg alg) {
    // Fetched once: looking one up costs more than hashing a short text.
    static const auto methods = [] {
        std::array<const EVP_MD*, digestAlgorithms.size()> all;
        for (size_t i = 0; i < all.size(); i++)
            all[i] = EVP_MD_fetch(nullptr, digestAlgorithms[i].oid, nullptr);
        return all;
    }();
    // The index is the distance of the row from the start of the table: SHA-384 in the third row
    // gives 2.
    return methods[static_cast<size_t>(&digestFacts(alg) - digestAlgorithms.data())];
}

}
