/*
 * Hashes a growing beginning of one content once and finishes each digest on a copy of that state.
 * Per algorithm one running state is kept, which can only move forward.
 */
#include "platform/PrefixDigests.h"

#include <algorithm>

#include "platform/Ssl.h"

namespace platform {

namespace {

using Context = ssl::Owned<EVP_MD_CTX, EVP_MD_CTX_free>;

void add(void* state, ByteView data) {
    EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(state), data.data(), data.size());
}

}

Bytes PrefixDigests::digest(HashAlg alg, size_t length, ByteView rest) {
    length = std::min(length, content_.size());
    auto known = std::ranges::find_if(running_, [&](const Running& r) { return r.alg == alg; });
    // After 400 octets, a request for 900 adds just 500, but one for 300 can't go back and starts
    // again from zero.
    if (known == running_.end() || known->length > length) {
        Context fresh(EVP_MD_CTX_new());
        EVP_DigestInit_ex(fresh.get(), ssl::method(alg), nullptr);
        if (known != running_.end()) running_.erase(known);
        running_.push_back({alg, 0, std::shared_ptr<void>(std::move(fresh))});
        known = std::prev(running_.end());
    }
    add(known->state.get(), content_.subspan(known->length, length - known->length));
    known->length = length;

    // Finishing ends a context, so the running one must stay without `rest`.
    const Context whole(EVP_MD_CTX_new());
    EVP_MD_CTX_copy_ex(whole.get(), static_cast<EVP_MD_CTX*>(known->state.get()));
    add(whole.get(), rest);
    Bytes result(digestSize(alg));
    EVP_DigestFinal_ex(whole.get(), result.data(), nullptr);
    return result;
}

}
