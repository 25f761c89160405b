#include "crypto/SignMessage.h"

#include "crypto/PKCS7.h"
#include "crypto/TimeStamp.h"
#include "der/Pkcs7.h"
#include "platform/Certificates.h"
#include "platform/Cms.h"
#include "platform/Files.h"
#include "platform/Log.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <map>
#include <mutex>

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto.CSignMessage");

using platform::Bytes;
using platform::ByteView;
using platform::HashAlg;

int cadesLevel = 2;
std::string timestampUrl;

std::optional<HashAlg> hashByNumber(int number) {
    return number >= 0 && number <= 5 ? std::optional(static_cast<HashAlg>(number)) : std::nullopt;
}

// Some issuers ask for PSS, and what their certificates say is the only sign of it.
CASN1::SignatureScheme chooseScheme(const platform::CertFacts& certificate) {
    constexpr std::string_view pss = "1.2.840.113549.1.1.10";
    constexpr int64_t newYear2017 = 1'483'228'800;
    const auto issuerSays = [&](std::string_view word) {
        return platform::textOf(certificate.issuer).find(word) != std::string_view::npos;
    };
    if (certificate.keyType == platform::KeyType::ec) return CASN1::SA_ECDSA;
    if (certificate.signatureOid == pss || certificate.keyOid == pss) return CASN1::SA_RSASSA_PSS;
    if (issuerSays("D-Trust") || issuerSays("D-TRUST"))
        return certificate.notBefore >= platform::toFileTime(newYear2017) ? CASN1::SA_RSASSA_PSS
                                                                          : CASN1::SA_RSA;
    return issuerSays("dgnservice") ? CASN1::SA_RSASSA_PSS : CASN1::SA_RSA;
}

struct Signer {
    std::shared_ptr<platform::CertStore> store;
    Bytes certificate;
    CASN1::SignatureScheme scheme;
};

std::optional<Signer> findSigner(int position) {
    Signer signer{platform::CertStore::open("MY"), {}, {}};
    if (!signer.store || position < 0) return {};
    auto certificate = signer.store->cert(static_cast<size_t>(position));
    const auto facts = certificate ? platform::certFacts(*certificate) : std::nullopt;
    if (!facts) return {};
    signer.certificate = std::move(*certificate);
    signer.scheme = chooseScheme(*facts);
    return signer;
}

ByteView certificateOf(const _ASN1_CERT_BLOB& link) {
    return link.data && link.length > 0 ? ByteView(link.data, static_cast<size_t>(link.length)) : ByteView();
}

bool prepare(CAsn1_Pkcs7& message, const Signer& signer, const SignOptions& options, HashAlg hash,
             ByteView digest, ByteView content) {
    CAsn1_SignatureInput input{.certificate = signer.certificate,
                               .scheme = signer.scheme,
                               .hash = hash,
                               .digest = digest,
                               .signingTime = options.signingTime.value_or(time(nullptr)),
                               .cadesLevel = cadesLevel};
    if (options.enveloping) input.content = content;
    for (const _ASN1_CERT_BLOB& link : options.chain)
        if (!certificateOf(link).empty()) input.chain.push_back(certificateOf(link));
    return message.createSignedData(input);
}

int sign(std::span<const ByteView> pieces, ByteView content, const SignOptions& options, Bytes& signature) {
    platform::LogScope scope(logger, "CSignMessage::SignBlob");
    const auto signer = findSigner(options.certIndex);
    if (!signer) return scope.result(CSignMessage::noCertificate);
    const HashAlg hash = hashByNumber(options.hashAlgorithm).value_or(HashAlg::sha256);
    CAsn1_Pkcs7 message;
    if (!prepare(message, *signer, options, hash, platform::digestPieces(hash, pieces), content))
        return scope.result(CSignMessage::noMessage);

    const auto key = signer->store->key(static_cast<size_t>(options.certIndex));
    if (!key) {
        logger.error("the key of certificate ", options.certIndex, " cannot be opened");
        return scope.result(CSignMessage::notSigned);
    }
    using platform::Pad;
    const Pad padding = signer->scheme == CASN1::SA_ECDSA        ? Pad::ecdsa
                        : signer->scheme == CASN1::SA_RSASSA_PSS ? Pad::pss
                                                                 : Pad::pkcs1;
    const Bytes digest = platform::digest(hash, message.getSignedAttributes(0)->getSignedForm());
    const auto value = key->sign(padding, hash, digest);
    if (!value || !platform::verify(signer->certificate, padding, hash, digest, *value)) {
        logger.error("the key of certificate ", options.certIndex,
                     value ? " does not belong to it" : " cannot sign");
        return scope.result(CSignMessage::notSigned);
    }
    message.setSignature(0, *value);
    signature.assign(message.getEncoding().begin(), message.getEncoding().end());
    return scope.result(0);
}

int signFile(const char* inputPath, const char* outputPath, const SignOptions& options) {
    constexpr size_t longestPath = 256;
    if (!inputPath || !outputPath) return CSignMessage::badPath;
    if (strlen(inputPath) > longestPath || strlen(outputPath) > longestPath) return CSignMessage::pathTooLong;
    if (platform::isSameFile(inputPath, outputPath)) return CSignMessage::samePath;
    const auto content = platform::readFile(inputPath);
    if (!content) return CSignMessage::notReadable;
    if (content->empty()) return CSignMessage::emptyInput;

    Bytes signature;
    if (CSignMessage::SignBlob(*content, options, signature) != 0) return CSignMessage::notSigned;
    if (!timestampUrl.empty()) {
        const size_t room = signature.size() + CSignMessage::timestampRoom;
        const int error = CSignMessage::addTimestamp(signature, room, options.hashAlgorithm);
        if (error) return error;
    }
    return platform::writeFile(outputPath, signature) ? 0 : CSignMessage::notWritten;
}

}  // namespace

void CSignMessage::setCAdES_Level(int level) {
    cadesLevel = level;
}

void CSignMessage::setTSUrl(std::string url) {
    timestampUrl = std::move(url);
}

int CSignMessage::SignBlob(ByteView data, const SignOptions& options, Bytes& signature) {
    return sign({&data, 1}, data, options, signature);
}

int CSignMessage::SignPieces(std::span<const ByteView> pieces, const SignOptions& options, Bytes& signature) {
    SignOptions detached = options;
    detached.enveloping = false;
    return sign(pieces, {}, detached, signature);
}

int CSignMessage::SignBlobForLength(ByteView data, const SignOptions& options, size_t& length) {
    platform::LogScope scope(logger, "CSignMessage::SignBlobForLength");
    const auto signer = findSigner(options.certIndex);
    if (!signer) return scope.result(noCertificate);
    const HashAlg hash = hashByNumber(options.hashAlgorithm).value_or(HashAlg::sha256);

    // The length of a detached signature depends on nothing but these, and the same certificate signs
    // document after document.
    std::string inputs{static_cast<char>(hash), static_cast<char>(cadesLevel)};
    inputs += platform::textOf(signer->certificate);
    for (const _ASN1_CERT_BLOB& link : options.chain) inputs += platform::textOf(certificateOf(link));
    static std::mutex mutex;
    static std::map<std::string, size_t> lengths;
    const std::lock_guard lock(mutex);
    const auto known = options.enveloping ? lengths.end() : lengths.find(inputs);
    if (known != lengths.end()) {
        length = known->second;
        return scope.result(0);
    }

    CAsn1_Pkcs7 message;
    if (!prepare(message, *signer, options, hash, Bytes(platform::digestSize(hash)), data))
        return scope.result(noMessage);
    length = static_cast<size_t>(message.getLength());
    if (!options.enveloping) lengths.emplace(std::move(inputs), length);
    return scope.result(0);
}

int CSignMessage::SignDetached(const char* inputPath, const char* outputPath, SignOptions options) {
    options.enveloping = false;
    return signFile(inputPath, outputPath, options);
}

int CSignMessage::SignEnveloped(const char* inputPath, const char* outputPath, SignOptions options) {
    options.enveloping = true;
    return signFile(inputPath, outputPath, options);
}

int CSignMessage::addTimestamp(Bytes& message, size_t room, int hashAlgorithm, int signer) {
    platform::LogScope scope(logger, "CSignMessage::addTimestamp");
    const auto read = platform::readCms(message);
    if (!read || signer < 0 || static_cast<size_t>(signer) >= read->signers.size()) {
        logger.error("no signed data found");
        return scope.result(noSignature);
    }
    const HashAlg hash = hashByNumber(hashAlgorithm).value_or(HashAlg::sha1);
    CTimeStamp stamp(timestampUrl,
                     platform::digest(hash, read->signers[static_cast<size_t>(signer)].signature),
                     static_cast<int>(hash));
    stamp.sendRequest();
    if (stamp.getError()) {
        logger.error("timestamp request error: ", stamp.getError());
        return scope.result(stamp.getError());
    }
    Bytes stamped = message;
    if (!CPKCS7::AddTimeStamp(stamped, stamp.getTimeStamp(), signer)) return scope.result(noSignature);
    if (stamped.size() > room) {
        logger.error("timestamp to long: ", stamped.size());
        return scope.result(noRoom);
    }
    message = std::move(stamped);
    return scope.result(0);
}

int CSignMessage::SignHash(ByteView hash) {
    return hash.empty() ? emptyInput : notSigned;
}

std::optional<Bytes> CSignMessage::SignHashRaw(ByteView hash, int certIndex) {
    const platform::LogScope scope(logger, "CSignMessage::SignHashRaw");
    const auto store = platform::CertStore::open("MY");
    const auto key = store && certIndex >= 0 ? store->key(static_cast<size_t>(certIndex)) : nullptr;
    auto signature = key ? key->sign(platform::Pad::pkcs1, HashAlg::sha1, hash) : std::nullopt;
    if (signature)
        std::ranges::reverse(*signature);
    else
        logger.error("error signing hashvalue");
    return signature;
}

Bytes CSignMessage::HashBlob(ByteView data, int hashAlgorithm) {
    const auto hash = hashByNumber(hashAlgorithm);
    return hash ? platform::digest(*hash, data) : Bytes();
}

std::optional<Bytes> CSignMessage::GetHashValueFromPKCS7(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return {};
    const CASN1::Cursor digest(read->signers[0].signedValue("1.2.840.113549.1.9.4"));
    if (digest.tag() == CASN1::OctetString) return Bytes(digest.content().begin(), digest.content().end());
    logger.error("error: messageDigest attribute not found");
    return {};
}

}  // namespace CordelCrypto
