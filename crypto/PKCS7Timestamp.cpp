/*
 * Puts time-stamp tokens into signatures, finds them there, and reads and checks them. A stamped
 * time is reached in layers: GetStampedTime for a signer goes through his tokens, the one for a
 * single token compares its imprint with the signature, and GetVerifiedTime then checks the
 * token's own signature and certificate. Each layer answers 0 when its check fails, so callers
 * must take 0 as no time.
 */
#include "crypto/PKCS7.h"
#include "crypto/TimeConvert.h"
#include "der/TstInfo.h"
#include "platform/Cms.h"
#include "platform/Log.h"

#include <algorithm>
#include <string_view>

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto.CPKCS7");

constexpr std::string_view tstInfoType = "1.2.840.113549.1.9.16.1.4";
constexpr const char* tokenAttribute = "1.2.840.113549.1.9.16.2.14";

using platform::Bytes;
using platform::ByteView;

// The element with a part of its content exchanged. Its length keeps the number of octets it is written with
// as long as they suffice, so that nothing else moves.
Bytes exchange(const CASN1::Cursor& element, ByteView part, ByteView fresh) {
    const ByteView content = element.content();
    const size_t before = static_cast<size_t>(part.data() - content.data());
    const ByteView after = content.subspan(before + part.size());
    const size_t length = before + fresh.size() + after.size();

    // Octet 1 starts the length only behind an identifier of one octet, which all elements on
    // AddTimeStamp's path have.
    const uint8_t first = element.data()[1];
    size_t width = first > 0x80 ? first & 0x7F : 0;
    // Grows only if the length doesn't fit: 300 in an element with a short length takes width from
    // 0 to 2 and is written 82 01 2C. A length of 5 where 0x82 stood stays 82 00 05.
    if (length >= 0x80)
        while (length >> (8 * width)) ++width;

    Bytes result{element.identifier(), static_cast<uint8_t>(width ? 0x80 | width : length)};
    result.reserve(length + 2 + width);
    while (width) result.push_back(static_cast<uint8_t>(length >> (8 * --width)));
    for (const ByteView& piece : {content.first(before), fresh, after})
        result.insert(result.end(), piece.begin(), piece.end());
    return result;
}

}  // namespace

bool CPKCS7::AddTimeStamp(Bytes& message, ByteView token, int signer) {
    const platform::LogScope scope(logger, "CPKCS7::AddTimeStamp");
    // From the whole message down to the signer. A cursor inside an element can't leave it.
    std::vector<CASN1::Cursor> path;
    CASN1::Cursor c(message);
    const auto enter = [&](int identifier) {
        if (c.identifier() != identifier) return false;
        path.push_back(c);
        c = CASN1::Cursor(c.content());
        return bool(c);
    };
    // To the last element inside; false when octets follow that are none, or reach out of it.
    const auto goToLast = [&] {
        CASN1::Cursor last;
        for (; c; c.next()) last = c;
        c = last;
        const ByteView content = path.back().content();
        return c && c.end() == content.data() + content.size();
    };
    // Past the content type into [0], then into the SEQUENCE there, whose last element must be the
    // SET of signers. A wrong identifier, an empty element or stray octets at the end stop here,
    // before message is touched.
    if (!enter(0x30) || !c.next() || !enter(0xA0) || !enter(0x30) || !goToLast() || !enter(0x31))
        return false;
    for (; signer > 0 && c; --signer) c.next();
    // A negative index is still not 0 here. One that is too large has run off the last signer,
    // with some count left or with no element to enter.
    if (signer != 0 || !enter(0x30) || !goToLast()) return false;

    const Bytes values = CASN1::encodeElement(CASN1::Set, {token});
    const Bytes attribute =
        CASN1::encodeElement(CASN1::Sequence, {CAsn1_Oid(tokenAttribute).getEncoding(), values});
    // Behind the attributes that are there, or as the first one behind all other fields.
    Bytes fresh = attribute;
    if (c.identifier() == 0xA1)
        path.push_back(c);
    else
        fresh = CASN1::encodeElement(0xA1, {attribute});
    const ByteView inside = path.back().content();
    ByteView part = inside.last(0);
    // From the inside out: each round rebuilds one element around fresh, and the old element
    // becomes the part to exchange in the next. The path points into message, which therefore must
    // not change before the loop is done.
    for (; !path.empty(); path.pop_back()) {
        fresh = exchange(path.back(), part, fresh);
        part = path.back().element();
    }
    message = std::move(fresh);
    return true;
}

Bytes CPKCS7::GetEmbeddedTimestamp(ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty()) return {};
    const ByteView token = read->signers[0].unsignedValue(tokenAttribute);
    return {token.begin(), token.end()};
}

ByteView CPKCS7::FindTimestamp(ByteView response) {
    CASN1::Cursor first(response);
    if (first.tag() != CASN1::Sequence) return {};
    const uint8_t* const end = first.end();
    first.into();
    if (first.tag() == CASN1::ObjectIdentifier) return response;
    first.next();  // behind the status
    // A refusal may hold its status alone. The check against end keeps octets behind the response
    // from passing for its token.
    return first.before(end) && first.tag() == CASN1::Sequence ? first.element() : ByteView();
}

bool CPKCS7::IsTimestamp(ByteView message) {
    const auto read = platform::readCms(message);
    return read && read->contentType == tstInfoType;
}

int CPKCS7::GetTimestampBlob(ByteView message, Bytes& tstInfo) {
    const auto read = platform::readCms(message);
    if (!read) return -1;
    if (read->contentType != tstInfoType) return 1;
    // tstInfo is written only when there is content to copy; after this 0, or the 1 above, it
    // holds what it held before.
    if (!read->content) return 0;
    tstInfo.assign(read->content->begin(), read->content->end());
    return 1;
}

int64_t CPKCS7::GetTimestampDateTime(ByteView tstInfo) {
    return CTimeConvert(CAsn1_TSTInfo(tstInfo).getGenTime()).getTime();
}

Bytes CPKCS7::GetTimestampHash(ByteView tstInfo) {
    const CAsn1_TSTInfo info(tstInfo);
    const CAsn1_MessageImprint* imprint = info.getMessageImprint();
    if (!imprint) return {};
    const ByteView hash = imprint->getHashedMessage();
    return {hash.begin(), hash.end()};
}

int64_t CPKCS7::GetVerifiedTime(const platform::CmsMessage& token) {
    if (token.contentType != tstInfoType || !token.content) return 0;
    const auto stamper = platform::certFacts(platform::signerCertificate(token, 0));
    const auto digestOf = [&](platform::HashAlg hash) { return platform::digest(hash, *token.content); };
    const bool isSound = stamper && stamper->timeStamper && VerifyContent(token, digestOf);
    return isSound ? GetTimestampDateTime(*token.content) : 0;
}

int64_t CPKCS7::GetStampedTime(ByteView token, ByteView signature) {
    const auto read = platform::readCms(token);
    if (!read || !read->content) return 0;
    const CAsn1_TSTInfo info(*read->content);
    const CAsn1_MessageImprint* const imprint = info.getMessageImprint();
    const auto algorithm = imprint ? platform::hashAlgByOid(imprint->getHashAlgorithmOID()) : std::nullopt;
    // Ties the token to this signature; a genuine token for another one has a different digest and
    // fails. Without an imprint algorithm is empty, so the null pointer isn't followed.
    const bool fits =
        algorithm && std::ranges::equal(platform::digest(*algorithm, signature), imprint->getHashedMessage());
    return fits ? GetVerifiedTime(*read) : 0;
}

int64_t CPKCS7::GetStampedTime(const platform::CmsSigner& signer,
                               const std::function<bool(ByteView, platform::FileTime)>& isTrusted) {
    int64_t earliest = 0;
    for (const auto& attribute : signer.unsignedAttributes) {
        if (attribute.oid != tokenAttribute) continue;
        for (const ByteView token : attribute.values) {
            // isTrusted comes last and is asked only about a time that would win. Of 500, 300 and
            // 400 it never sees 400 if 300 is trusted; if 300 isn't, 400 replaces a trusted 500.
            const int64_t time = GetStampedTime(token, signer.signature);
            if (time && (!earliest || time < earliest) && isTrusted(token, platform::toFileTime(time)))
                earliest = time;
        }
    }
    return earliest;
}

}  // namespace CordelCrypto
