/*
 * Fetches a time stamp for a hash over HTTP and keeps it only if it passes a chain of checks.
 * sendRequest() drops the earlier token and leaves the outcome of exchange() in m_error.
 * exchange() sends the request, finds the token in the reply and compares hash, nonce, signature
 * and clock in turn. The token is stored as the last step, so after an error there is none.
 */
#include "crypto/TimeStamp.h"

#include "crypto/Hash.h"
#include "crypto/Http.h"
#include "crypto/PKCS7.h"
#include "der/TstInfo.h"
#include "platform/Cms.h"
#include "platform/Log.h"
#include "platform/Time.h"

#include <openssl/rand.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <stdexcept>

namespace CordelCrypto {

namespace {

const platform::Logger logger("CordelCrypto::CTimeStamp");

// Between the authority's clock and ours: one of them may be set to another time zone.
constexpr int64_t longestDifference = 24 * 3600;

// Eight octets that read as a positive INTEGER without padding.
std::array<uint8_t, 8> makeNonce() {
    std::array<uint8_t, 8> nonce;
    do {
        if (RAND_bytes(nonce.data(), static_cast<int>(nonce.size())) != 1)
            throw std::runtime_error("no random numbers");
        // A set top bit would make the INTEGER negative, and a leading zero octet could be
        // padding. 0x9C becomes 0x1C and is kept; 0x80 becomes 0 and is drawn again.
        nonce[0] &= 0x7F;
    } while (nonce[0] == 0);
    return nonce;
}

platform::Bytes buildRequest(const char* algorithm, platform::ByteView hash, platform::ByteView nonce) {
    constexpr uint8_t certificateWanted[] = {0x01, 0x01, 0xFF};
    const auto imprint = CASN1::encodeElement(
        CASN1::Sequence,
        {CAsn1_AlgoIdent(CAsn1_Oid(algorithm)).getEncoding(), CAsn1_OctetString::of(hash).getEncoding()});
    // The protocol fixes this order: version, imprint, nonce, wish for the certificate. The
    // optional policy is left out.
    return CASN1::encodeElement(
        CASN1::Sequence,
        {CASN1::encodeInt(1), imprint, CASN1::encodeElement(CASN1::Integer, {nonce}), certificateWanted});
}

// The token of a reply that grants one; empty for all others.
platform::ByteView extractToken(platform::ByteView reply) {
    CASN1::Cursor status(reply);
    status.into();
    // The second step leads from the reply into its status information, which begins with the
    // status number. 0 is granted; 1, granted with changes, is refused too.
    status.into();
    const bool granted = status.tag() == CASN1::Integer && CASN1::getIntValue(status) == 0;
    return granted ? CPKCS7::FindTimestamp(reply) : platform::ByteView();
}

}  // namespace

// The hash is copied, so the caller's may go. An unknown algorithm number counts as SHA-1, and
// then exchange() accepts a hash of 20 octets only.
CTimeStamp::CTimeStamp(std::string url, platform::ByteView hash, int hashAlgorithm, std::string proxy)
    : m_url(std::move(url)),
      m_proxy(std::move(proxy)),
      m_hash(hash.begin(), hash.end()),
      m_algorithm(CHash::forSigning(hashAlgorithm).value_or(platform::HashAlg::sha1)) {}

void CTimeStamp::sendRequest() {
    const platform::LogScope scope(logger, "CTimeStamp::sendRequest");
    m_token.clear();
    m_error = exchange();
    if (m_error) m_response.clear();
}

int CTimeStamp::exchange() {
    const char* const algorithm = platform::hashOid(m_algorithm);
    // Caught before anything is sent: 20 octets with SHA-256, which has 32, end here.
    if (m_hash.size() != platform::digestSize(m_algorithm)) {
        logger.error("a hash of ", m_hash.size(), " octets does not fit ", algorithm);
        return notBuilt;
    }
    const auto nonce = makeNonce();
    const int error = CHttp::SendHttpRequest(m_url, "POST", buildRequest(algorithm, m_hash, nonce),
                                             {"Content-Type: application/timestamp-query"}, m_response,
                                             CHttp::largestAnswer, m_proxy);
    if (error) {
        logger.error("error while SendHttpRequest: ", error);
        return notSent;
    }

    // A view into m_response, which must stay unchanged until the token is copied at the end.
    const platform::ByteView token = extractToken(m_response);
    const auto message = platform::readCms(token);
    if (!message || !message->content) {
        logger.error("invalid Timestamp response");
        return notUsable;
    }
    const CAsn1_TSTInfo info(*message->content);
    const CAsn1_MessageImprint* imprint = info.getMessageImprint();
    // Algorithm and hash tie the stamp to our data, the nonce to this very request: an earlier
    // stamp for the same hash would carry another one.
    if (!imprint || imprint->getHashAlgorithmOID() != algorithm ||
        !std::ranges::equal(imprint->getHashedMessage(), m_hash) ||
        !std::ranges::equal(info.getNonce(), nonce)) {
        logger.error("the time stamp is for something else");
        return notUsable;
    }
    // 0 stands for a stamp that could not be verified and is not taken as a time.
    const int64_t time = CPKCS7::GetVerifiedTime(*message);
    if (!time) {
        logger.error("the time stamp can't be verified");
        return notUsable;
    }
    // Counts in both directions, and `ahead` is negative if the authority's clock is behind. A
    // difference of 86,400 seconds still passes, 86,401 does not.
    if (const int64_t ahead = time - platform::now().time; std::abs(ahead) > longestDifference) {
        logger.error("the clock of the time-stamp authority is ", ahead, " seconds ahead of ours");
        return otherClock;
    }
    m_token.assign(token.begin(), token.end());
    logger.debug("m_ulTimeStampLen: ", m_token.size());
    return 0;
}

}  // namespace CordelCrypto
