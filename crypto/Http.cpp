/*
 * Sends one request through platform::http and turns the outcome into the result codes of CHttp.
 * IsAnswer goes along as the filter that judges a reply by its first octets.
 */
#include "crypto/Http.h"

#include "platform/Http.h"

namespace CordelCrypto {

// The server's status tells less.
bool CHttp::IsAnswer(platform::ByteView beginning) {
    // In DER's short form the second octet counts what follows, so 30 03 0A 01 06 fits: 5 octets
    // are 2 + 3. Text that merely starts with "0" hardly does.
    const bool isShort = beginning.size() > 1 && beginning.size() == 2u + beginning[1];  // a refusal
    // 0x30 opens a SEQUENCE; the bit 0x80 marks the long form of a length, which contents of 128
    // octets or more need.
    if (beginning.size() > 1 && beginning[0] == 0x30 && (beginning[1] & 0x80 || isShort)) return true;
    const std::string_view text = platform::textOf(beginning);
    return text.find("BEGIN") != text.npos && text.find("CRL") != text.npos;
}

int CHttp::SendHttpRequest(const std::string& url, const std::string& verb, platform::ByteView body,
                           const std::vector<std::string>& headers, platform::Bytes& reply, size_t room,
                           const std::string& proxy) {
    platform::HttpReply answer = platform::http({.url = url,
                                                 .verb = verb,
                                                 .headers = headers,
                                                 .body = {body.begin(), body.end()},
                                                 .proxy = proxy,
                                                 .stallTimeout = std::chrono::seconds(5),
                                                 .followRedirects = true,
                                                 .maxBody = room,
                                                 .accept = IsAnswer});
    // Moved before the outcome is looked at, so the caller's buffer is replaced on failure too.
    reply = std::move(answer.body);
    switch (answer.how) {
        case platform::HttpReply::ok:
            return 0;
        case platform::HttpReply::badUrl:
            return badUrl;
        case platform::HttpReply::init:
            return notStarted;
        case platform::HttpReply::connect:
            return notConnected;
        case platform::HttpReply::clientCert:
            return certificateWanted;
        default:
            return notAnswered;
    }
}

}  // namespace CordelCrypto
