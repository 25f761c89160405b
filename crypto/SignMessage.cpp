/*
 * Builds CMS signatures in memory or from file to file. The work is done by sign(), which makes a
 * detached message from a digest: it prepares the signed attributes, has the key sign their hash,
 * checks the value against the certificate and puts it in. The public methods hash the data before
 * that and, for an enveloping message, lay the parts from enclose() around the content afterwards.
 * A time stamp goes into the detached message, so it has to come before the enclosing. CAdES level
 * and time-stamp server are shared by all calls in the process.
 */
#include "crypto/SignMessage.h"

#include "crypto/Hash.h"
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
using platform::Pad;
using platform::Signer;

// Read by each prepare() and part of the key under which SignBlobForLength() remembers lengths, so
// a new level does not bring back a length of the old one.
int cadesLevel = 2;
std::string timestampUrl, timestampProxy;

CASN1::SignatureScheme schemeOf(const Signer& signer) {
    switch (signer.padding) {
        case Pad::pkcs1:
            return CASN1::SA_RSA;
        case Pad::pss:
            return CASN1::SA_RSASSA_PSS;
        default:
            return CASN1::SA_ECDSA;
    }
}

ByteView certificateOf(const _ASN1_CERT_BLOB& link) {
    // A link without data or with a length of zero gives an empty view, which isReadable() lets
    // pass and prepare() leaves out of the message.
    return link.data && link.length > 0 ? ByteView(link.data, static_cast<size_t>(link.length)) : ByteView();
}

// Programs that read the message would stumble over one that is cut short.
bool isReadable(std::span<const _ASN1_CERT_BLOB> chain) {
    return std::ranges::all_of(chain, [](const _ASN1_CERT_BLOB& link) {
        return certificateOf(link).empty() || platform::certFacts(certificateOf(link));
    });
}

bool takes(const Signer& signer, HashAlg hash) {
    // Asks the certificate's public key, so the answer is there even if the private key is missing
    // or fails.
    return platform::PublicKey(signer.certificate).takes(signer.padding, hash);
}

// False: there is no such signature.
bool prepare(CAsn1_Pkcs7& message, const Signer& signer, const SignOptions& options, HashAlg hash,
             ByteView digest) {
    // The digest and the certificates are handed over as views, so their owners must outlive the
    // call. Without a set signing time, the time of this call is taken.
    CAsn1_SignatureInput input{.certificate = signer.certificate,
                               .scheme = schemeOf(signer),
                               .hash = hash,
                               .digest = digest,
                               .signingTime = options.signingTime.value_or(time(nullptr)),
                               .cadesLevel = cadesLevel};
    for (const _ASN1_CERT_BLOB& link : options.chain)
        if (!certificateOf(link).empty()) input.chain.push_back(certificateOf(link));
    return message.createSignedData(input);
}

// Whether the certificate confirms a signature. Where keys look at their values themselves, the first one
// shows for all that key and certificate belong together.
bool isConfirmed(const Signer& signer, HashAlg hash, ByteView digest, ByteView value) {
    thread_local std::weak_ptr<platform::PrivateKey> provenKey;
    thread_local Bytes provenCertificate;
    // Both key and certificate must be those of the last success on this thread, because the same
    // key with another certificate proves nothing. The weak pointer does not keep the key open,
    // and once the key is gone lock() gives null, so a new key at the same address is not taken
    // for it. signer.key must not be null here; sign() calls this only with a value that the key
    // has made.
    if (signer.key->checksValues() && provenKey.lock() == signer.key &&
        provenCertificate == signer.certificate)
        return true;
    if (!platform::verify(signer.certificate, signer.padding, hash, digest, value)) return false;
    provenKey = signer.key;
    provenCertificate = signer.certificate;
    return true;
}

// A detached signature over the content with this digest.
int sign(HashAlg hash, ByteView digest, const Signer& signer, const SignOptions& options, Bytes& signature) {
    // On an error `signature` keeps what it held, as it is assigned at the very end.
    platform::LogScope scope(logger, "CSignMessage::SignBlob");
    if (signer.certificate.empty()) return scope.result(CSignMessage::noCertificate);
    if (!isReadable(options.chain)) return scope.result(CSignMessage::badChain);
    CAsn1_Pkcs7 message;
    if (!prepare(message, signer, options, hash, digest)) {
        // An ECDSA signer whose certificate holds an RSA key is a mismatch of key and certificate,
        // not a matter of the hash, and so gets the other code.
        const bool isOfAnother =
            signer.padding == Pad::ecdsa && platform::PublicKey(signer.certificate).isRsa();
        return scope.result(isOfAnother ? CSignMessage::notSigned : CSignMessage::unfitHash);
    }

    // The key signs the hash of the signed attributes and not that of the content. The content is
    // covered because its digest is one of these attributes.
    const Bytes toSign = platform::digest(hash, message.getSignedAttributes(0)->getSignedForm());
    const auto value = signer.key ? signer.key->sign(signer.padding, hash, toSign) : std::nullopt;
    if (!value || !isConfirmed(signer, hash, toSign, *value)) {
        logger.error("the key of ", platform::displayName(signer.certificate),
                     !signer.key ? " cannot be opened"
                     : value     ? " does not belong to the certificate"
                                 : " cannot sign");
        // The reason is worked out after the failure: if the certificate's key could sign with
        // this padding and hash, the fault lies with the private key, otherwise with the choice of
        // hash.
        return scope.result(takes(signer, hash) ? CSignMessage::notSigned : CSignMessage::unfitHash);
    }
    message.setSignature(0, *value);
    signature.assign(message.getEncoding().begin(), message.getEncoding().end());
    return scope.result(0);
}

int signFile(const char* inputPath, const char* outputPath, const Signer& signer,
             const SignOptions& options) {
    constexpr size_t longestPath = 256;
    // Null must be ruled out before strlen() reads the paths.
    if (!inputPath || !outputPath) return CSignMessage::badPath;
    if (strlen(inputPath) > longestPath || strlen(outputPath) > longestPath) return CSignMessage::pathTooLong;
    // Checked before anything is read, since the output would take the place of the input.
    if (platform::isSameFile(inputPath, outputPath)) return CSignMessage::samePath;
    const HashAlg hash = CSignMessage::hashOf(options);
    // Only a content that the message carries is held in memory.
    std::optional<Bytes> content;
    std::optional<platform::FileDigest> digest;
    // The two ways differ in memory: digestFile() leaves `content` empty, and whether `content` is
    // set later decides if the output is enclosed.
    if (!options.enveloping)
        digest = platform::digestFile(hash, inputPath);
    else if ((content = platform::readFile(inputPath)))
        digest.emplace(platform::digest(hash, *content), content->size());
    if (!digest) return CSignMessage::notReadable;
    if (digest->size == 0) return CSignMessage::emptyInput;

    Bytes signature;
    if (const int error = sign(hash, digest->value, signer, options, signature))
        return error == CSignMessage::noCertificate ? CSignMessage::notSigned : error;
    if (!timestampUrl.empty()) {
        // The room is counted from the finished signature: one of 3,000 octets may grow to 23,000.
        const size_t room = signature.size() + CSignMessage::timestampRoom;
        const int error = CSignMessage::addTimestamp(signature, room, options.hashAlgorithm);
        if (error) return error;
    }
    // Opened after signature and time stamp are complete, so none of the errors above concerns an
    // output file.
    platform::PendingFile output(outputPath);
    if (content) {
        // Written in three pieces, which spares a second copy of the content in memory.
        const auto [before, after] = CAsn1_Pkcs7::enclose(signature, content->size());
        output.write(before);
        output.write(*content);
        output.write(after);
    } else {
        output.write(signature);
    }
    return output.commit() ? 0 : CSignMessage::notWritten;
}

}  // namespace

void CSignMessage::setCAdES_Level(int level) {
    cadesLevel = level;
}

void CSignMessage::setTSUrl(std::string url, std::string proxy) {
    timestampUrl = std::move(url);
    timestampProxy = std::move(proxy);
}

// Asks for no time stamp even if a server is set; a caller who wants one uses addTimestamp().
int CSignMessage::SignBlob(ByteView data, const Signer& signer, const SignOptions& options,
                           Bytes& signature) {
    const HashAlg hash = hashOf(options);
    const int error = sign(hash, platform::digest(hash, data), signer, options, signature);
    if (error || !options.enveloping) return error;
    const auto [before, after] = CAsn1_Pkcs7::enclose(signature, data.size());
    signature = before;
    signature.insert(signature.end(), data.begin(), data.end());
    signature.insert(signature.end(), after.begin(), after.end());
    return 0;
}

int CSignMessage::SignDigest(ByteView digest, const Signer& signer, const SignOptions& options,
                             Bytes& signature) {
    return sign(hashOf(options), digest, signer, options, signature);
}

int CSignMessage::SignBlobForLength(ByteView data, const Signer& signer, const SignOptions& options,
                                    size_t& length) {
    platform::LogScope scope(logger, "CSignMessage::SignBlobForLength");
    if (signer.certificate.empty()) return scope.result(noCertificate);
    if (!isReadable(options.chain)) return scope.result(badChain);
    const HashAlg hash = hashOf(options);

    // The length of a detached signature depends on nothing but these, and the same certificate signs
    // document after document.
    std::string inputs{static_cast<char>(hash), static_cast<char>(signer.padding),
                       static_cast<char>(cadesLevel)};
    inputs += platform::textOf(signer.certificate);
    for (const _ASN1_CERT_BLOB& link : options.chain) inputs += platform::textOf(certificateOf(link));
    static std::mutex mutex;
    static std::map<std::string, size_t> lengths;
    // Held until the return, so that lookup, building and storing are one step. Threads that ask
    // for lengths at the same time wait for each other.
    const std::lock_guard lock(mutex);
    // The length of an enveloping message also depends on the size of the data, which is not in
    // the key, so it is worked out anew each time.
    const auto known = options.enveloping ? lengths.end() : lengths.find(inputs);
    if (known != lengths.end()) {
        length = known->second;
        return scope.result(0);
    }

    CAsn1_Pkcs7 message;
    // No key is used that could refuse the hash, so the certificate is asked first. For the
    // length, a digest of the right size does as well as the real one.
    if (!takes(signer, hash) || !prepare(message, signer, options, hash, Bytes(platform::digestSize(hash))))
        return scope.result(unfitHash);
    length = static_cast<size_t>(message.getLength());
    if (options.enveloping) {
        // Adds up the same three pieces that SignBlob() joins. Of the data only the size matters.
        const auto [before, after] = CAsn1_Pkcs7::enclose(message.getEncoding(), data.size());
        length = before.size() + data.size() + after.size();
    } else {
        lengths.emplace(std::move(inputs), length);
    }
    return scope.result(0);
}

int CSignMessage::SignDetached(const char* inputPath, const char* outputPath, const Signer& signer,
                               SignOptions options) {
    options.enveloping = false;
    return signFile(inputPath, outputPath, signer, options);
}

int CSignMessage::SignEnveloped(const char* inputPath, const char* outputPath, const Signer& signer,
                                SignOptions options) {
    options.enveloping = true;
    return signFile(inputPath, outputPath, signer, options);
}

int CSignMessage::addTimestamp(Bytes& message, size_t room, int hashAlgorithm, int signer) {
    platform::LogScope scope(logger, "CSignMessage::addTimestamp");
    const auto read = platform::readCms(message);
    // The negative case has to be tested before the cast, which would turn -1 into a huge index.
    if (!read || signer < 0 || static_cast<size_t>(signer) >= read->signers.size()) {
        logger.error("no signed data found");
        return scope.result(noSignature);
    }
    const HashAlg hash = CHash::forSigning(hashAlgorithm).value_or(HashAlg::sha1);
    // The stamp covers the signer's signature value, not the message. The hash goes as a number
    // that CTimeStamp passes through CHash::forSigning() again, so the values of HashAlg must
    // agree with the numbers of SignOptions.
    CTimeStamp stamp(timestampUrl,
                     platform::digest(hash, read->signers[static_cast<size_t>(signer)].signature),
                     static_cast<int>(hash), timestampProxy);
    stamp.sendRequest();
    if (stamp.getError()) {
        logger.error("timestamp request error: ", stamp.getError());
        return scope.result(stamp.getError());
    }
    // Works on a copy, because the final size is known only after the stamp is in, and the
    // caller's message must stay as it was if that exceeds the room.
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

std::optional<Bytes> CSignMessage::SignHashRaw(ByteView hash, const Signer& signer) {
    const platform::LogScope scope(logger, "CSignMessage::SignHashRaw");
    // The caller's hash goes to the key as it is. Unlike sign(), this does not compare the result
    // with the certificate.
    auto signature = signer.key ? signer.key->sign(Pad::pkcs1, HashAlg::sha1, hash) : std::nullopt;
    if (signature)
        std::ranges::reverse(*signature);
    else
        logger.error("error signing hashvalue");
    return signature;
}

HashAlg CSignMessage::hashOf(const SignOptions& options) {
    // A number unknown to CHash becomes SHA-256 here, while HashBlob() returns nothing for it. A
    // digest meant for SignDigest() must therefore follow this method.
    return CHash::forSigning(options.hashAlgorithm).value_or(HashAlg::sha256);
}

Bytes CSignMessage::HashBlob(ByteView data, int hashAlgorithm) {
    const auto hash = CHash::forSigning(hashAlgorithm);
    return hash ? platform::digest(*hash, data) : Bytes();
}

std::optional<Bytes> CSignMessage::GetHashValueFromPKCS7(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return {};
    const CASN1::Cursor digest(read->signers[0].signedValue("1.2.840.113549.1.9.4"));
    // Returned as a copy, since the message read above ends with this call.
    if (digest.tag() == CASN1::OctetString) return Bytes(digest.content().begin(), digest.content().end());
    logger.error("error: messageDigest attribute not found");
    return {};
}

}  // namespace CordelCrypto
