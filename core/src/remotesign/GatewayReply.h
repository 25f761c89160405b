#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "core/src/remotesign/RemoteSignRecords.h"

class wxXmlNode;

// What a gateway answers, in any of the dialects.
struct GatewayReply : CRemoteSignResult {
    wxString resultType = "NONE";
    wxString errorMinor;
    // The certificate is made for each signature; else the signer is always this one.
    bool onDemandCertificate = true;
    wxString staticSubject, staticCountry, staticEmail;
    int signingTimeOffset = 0;  // in seconds
};

// An element that only one dialect has, and what it sets.
template <class Record>
struct GatewayWord {
    const char* name;
    std::function<void(Record&, const wxXmlNode&)> read;
};
using GatewayWords = std::vector<GatewayWord<GatewayReply>>;

// What a reply about so many documents may have: their signatures, and certificates with what proves them.
constexpr size_t LargestGatewayReply(size_t documents) {
    return (size_t{16} << 20) + documents * 100'000;
}
// Names count in any case, and what is unknown is skipped. False when it is no document with this root, or
// one with more elements than such replies have.
bool ReadGatewayReply(std::string_view xml, const char* root, const GatewayWords& dialect, size_t documents,
                      GatewayReply& reply);

// The words of the dialects.
extern const GatewayWords signMeWords, swisscomWords;
