#pragma once

#include "platform/Algorithms.h"
#include "platform/Bytes.h"
#include "platform/Certificates.h"

#include <string>

namespace CordelCrypto {

// Fetches a time stamp (RFC 3161) for a digest.
class CTimeStamp {
public:
    static constexpr int notBuilt = -90;    // the digest does not fit its algorithm
    static constexpr int notSent = -91;     // the exchange failed
    static constexpr int notUsable = -92;   // refused, broken, for something else, or not to be checked
    static constexpr int otherClock = -96;  // more than a day away from ours

    // Algorithms by the numbers of SignOptions; others mean SHA-1.
    CTimeStamp(std::string url, platform::ByteView hash, int hashAlgorithm, std::string proxy = {});

    void sendRequest();
    int getError() const { return m_error; }  // 0 or one of the above
    const platform::Bytes& getResponse() const { return m_response; }
    const platform::Bytes& getTimeStamp() const { return m_token; }

private:
    int exchange();

    std::string m_url;
    std::string m_proxy;  // empty: the one for all
    platform::Bytes m_hash;
    platform::HashAlg m_algorithm;
    platform::Bytes m_response;
    platform::Bytes m_token;
    int m_error = 0;
};

}
