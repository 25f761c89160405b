#include "der/MessageDigest.h"

#include "der/Asn1.h"
#include "der/Ripemd128.h"

#include <openssl/evp.h>

#include <stdexcept>
#include <string>

namespace {

struct FreeContext {
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};

// Looked up once for the whole process: the search costs more than hashing a short message.
const EVP_MD* find(const char* name) {
    EVP_MD* algorithm = EVP_MD_fetch(nullptr, name, nullptr);
    if (!algorithm) throw std::runtime_error(std::string("no message digest ") + name);
    return algorithm;
}

class OpensslDigest : public IMessageDigest {
public:
    explicit OpensslDigest(const EVP_MD* algorithm) : m_algorithm(algorithm), m_context(EVP_MD_CTX_new()) {
        Reset();
    }
    void AddData(std::span<const uint8_t> data) override {
        check(EVP_DigestUpdate(m_context.get(), data.data(), data.size()));
    }
    void FinalDigest(uint8_t* out) override {
        check(EVP_DigestFinal_ex(m_context.get(), out, nullptr));
        Reset();
    }
    void Reset() override { check(EVP_DigestInit_ex2(m_context.get(), m_algorithm, nullptr)); }
    int getDigestLength() const override { return EVP_MD_get_size(m_algorithm); }

private:
    static void check(int done) {
        if (!done) throw std::runtime_error("hashing failed");
    }

    const EVP_MD* m_algorithm;
    std::unique_ptr<EVP_MD_CTX, FreeContext> m_context;
};

std::unique_ptr<IMessageDigest> makeSha(int method) {
    static const EVP_MD* const algorithms[] = {find("SHA1"), find("SHA256"), find("SHA384"), find("SHA512")};
    return std::make_unique<OpensslDigest>(algorithms[method >= 1 && method <= 3 ? method : 0]);
}

std::unique_ptr<IMessageDigest> makeRipemd(int method) {
    if (method == 0) return std::make_unique<Ripemd128>();
    static const EVP_MD* const algorithm = find("RIPEMD160");
    return std::make_unique<OpensslDigest>(algorithm);
}

std::unique_ptr<IMessageDigest> makeMd5() {
    static const EVP_MD* const algorithm = find("MD5");
    return std::make_unique<OpensslDigest>(algorithm);
}

}  // namespace

std::vector<uint8_t> IMessageDigest::finish() {
    std::vector<uint8_t> digest(static_cast<size_t>(getDigestLength()));
    FinalDigest(digest.data());
    return digest;
}

CSHA::CSHA(int method) : CDigest(makeSha(method)) {}
CRIPEMD::CRIPEMD(int method) : CDigest(makeRipemd(method)) {}
CMD5::CMD5() : CDigest(makeMd5()) {}

std::unique_ptr<IMessageDigest> makeDigest(int algorithm) {
    switch (algorithm) {
        case HashNumber::sha1:
            return makeSha(0);
        case HashNumber::ripemd160:
            return makeRipemd(1);
        case HashNumber::md5:
            return makeMd5();
        case HashNumber::sha256:
            return makeSha(1);
        case HashNumber::sha384:
            return makeSha(2);
        case HashNumber::sha512:
            return makeSha(3);
        default:
            return nullptr;
    }
}

std::vector<uint8_t> digest(int algorithm, std::span<const uint8_t> data) {
    const auto running = makeDigest(algorithm);
    if (!running) return {};
    running->AddData(data);
    return running->finish();
}

std::string hexDigest(int algorithm, std::span<const uint8_t> data) {
    return CASN1::toHex(digest(algorithm, data));
}
