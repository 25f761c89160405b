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

// Names count in any case, and what is unknown is skipped. False when it is no document with this root.
bool ReadGatewayReply(std::string_view xml, const char* root, const GatewayWords& dialect,
                      GatewayReply& reply);

// The words of the dialects.
extern const GatewayWords signMeWords, swisscomWords;
