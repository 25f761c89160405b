#pragma once

#include "platform/Bytes.h"

#include <chrono>
#include <string>
#include <vector>

namespace CordelCrypto {

// The exchange behind time stamps: one request, one reply of at most `room` octets.
class CHttp {
public:
    static constexpr int notStarted = -264;
    static constexpr int notConnected = -265;
    static constexpr int notAnswered = -272;  // or not in full, or at too great length
    static constexpr int badUrl = -273;
    static constexpr int certificateNotChosen = -275;  // no certificate of ours was chosen for a server
    static constexpr int certificateWanted = -276;     // the server asks for one of ours

    // Of a time-stamp authority or an OCSP responder. Revocation lists may be longer.
    static constexpr size_t largestAnswer = 64'000;

    // A configured time-out: 0 stands for the usual ten seconds.
    static std::chrono::milliseconds patience(std::chrono::milliseconds configured) {
        return configured.count() > 0 ? configured : std::chrono::seconds(10);
    }

    // Whether a reply that begins like this is worth reading: DER, or a revocation list in PEM.
    static bool IsAnswer(platform::ByteView beginning);

    // 0 or one of the above. A page that stands in place of an answer gives 0 and an empty reply.
    static int SendHttpRequest(const std::string& url, const std::string& verb, platform::ByteView body,
                               const std::vector<std::string>& headers, platform::Bytes& reply, size_t room,
                               const std::string& proxy = {});
};

}  // namespace CordelCrypto
