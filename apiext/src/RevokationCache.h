#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <memory>
#include <vector>

#include "apiext/src/Setting.h"
#include "apiext/src/VerificationError.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

class CCertRaw;

// What a responder or the server of a revocation list said.
struct RevokationAnswer {
    uint32_t result = CVerificationError::OCSP_COMM_ERROR;
    bool has(CVerificationError::Code reason) const { return (result & reason) == reason; }
    std::shared_ptr<const platform::Bytes> response;  // null when nothing came
    int64_t revocationTime = 0;                       // seconds since 1970, 0 for none
    platform::Bytes responderCert;
};

// A list from a server and what it asks of those who want it.
struct CrlRequest {
    wxString url;
    wxString user, password;  // for LDAP; empty: anonymous
    wxString domain;          // its controller answers for LDAP addresses without a host
    wxString proxy;
};

// Asks responders and list servers, and keeps their answers for a while. An answer does for signatures that
// were made before it came; for newer ones it is asked for again. Used by one thread at a time.
class CRevokationCache {
public:
    explicit CRevokationCache(bool sslActive = false) { setSSLActive(sslActive); }
    virtual ~CRevokationCache() = default;

    RevokationAnswer checkOCSP(const wxString& url, const CCertRaw& certificate, const CCertRaw& issuer,
                               const wxDateTime& signingTime, const wxString& proxy);
    RevokationAnswer loadCRL(const CrlRequest& request, const wxDateTime& signingTime);

    CONFIG_SETTING(int, getValitidy, setValitidy, 300);  // seconds
    CONFIG_SETTING(bool, isSSLActive, setSSLActive, false);
    CONFIG_SETTING(bool, isNoOpnSSL, setNoOpnSSL, false);  // never ask through the SSL flavour

private:
    struct Entry {
        bool isCrl;
        wxString key;  // fingerprint of the certificate, address of the list
        wxDateTime fetched;
        RevokationAnswer answer;
    };
    template <class Ask>
    RevokationAnswer answer(bool isCrl, const wxString& key, const wxDateTime& signingTime, Ask ask);

    std::vector<Entry> m_entries;
};

}
