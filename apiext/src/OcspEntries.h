/*
 * Two immutable records for OCSP checks: one holds a prepared request with its key and address,
 * the other maps an issuer or a single certificate to a responder. Both take all values in the
 * constructor and only hand them out afterwards.
 */
#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <span>
#include <vector>

namespace cordelapi::core {

// A request to an OCSP responder, prepared for one key before any check.
class COcspRequestCacheEntry : public wxObject {
public:
    // Copies the request bytes, so the span needs to be valid only during the call.
    COcspRequestCacheEntry(const wxString& publicKey, const wxString& url, const wxDateTime& timestamp,
                           std::span<const unsigned char> request, bool enabled)
        : m_publicKey(publicKey),
          m_url(url),
          m_timestamp(timestamp),
          m_request(request.begin(), request.end()),
          m_enabled(enabled) {}

    wxString getPublickey() const { return m_publicKey; }
    wxString getUrl() const { return m_url; }
    wxDateTime getTimestamp() const { return m_timestamp; }
    // Points into this entry's own vector: it is valid while the entry lives, must not be freed by
    // the caller, and goes together with getOR_length(). For an empty request the length is 0 and
    // the pointer must not be read.
    const unsigned char* getOR_bytes() const { return m_request.data(); }
    int getOR_length() const { return int(m_request.size()); }
    bool isEnabled() const { return m_enabled; }

private:
    wxString m_publicKey;
    wxString m_url;
    wxDateTime m_timestamp;
    std::vector<unsigned char> m_request;
    bool m_enabled;
};

// Which OCSP responder to ask about the certificates of an issuer, or about one of them.
class COcspURLTable : public wxObject {
public:
    COcspURLTable(const wxString& issuer, const wxString& url, const wxString& serial, bool enabled)
        : m_issuer(issuer), m_url(url), m_serial(serial), m_enabled(enabled) {}

    wxString getIssuer() const { return m_issuer; }
    wxString getUrl() const { return m_url; }
    wxString getSerial() const { return m_serial; }
    bool isEnabled() const { return m_enabled; }

private:
    wxString m_issuer;
    wxString m_url;
    wxString m_serial;
    bool m_enabled;
};

}
