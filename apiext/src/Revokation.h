#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <memory>

#include "apiext/src/Setting.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

class CCertRaw;

// What a revocation check found out about a certificate, with the answer that says so. A revocation list may
// have many megabytes: copies share the answer and the responder's certificate, and nobody changes them.
class CRevokation : public wxObject {
public:
    enum Status { REVOKED = 1, UNKNOWN = 2 };  // UNKNOWN: any other answer, a good one too
    enum Source { CRL = 0, OCSPSTORE = 5 };
    using Response = std::shared_ptr<const platform::Bytes>;

    CRevokation(Source source, const wxString& url, Response response = nullptr);

    CONFIG_SETTING(int, getStatus, setStatus, UNKNOWN);
    CONFIG_SETTING(int, getSource, setSource);
    CONFIG_SETTING(wxString, getUrl, setUrl);
    CONFIG_SETTING(wxDateTime, getDate, setDate, time_t(0));  // of the revocation
    CONFIG_SETTING(wxString, getReason, setReason);

public:
    // The OCSP answer or the revocation list; null and 0 without one.
    const unsigned char* getResponseBlob() const { return m_response ? m_response->data() : nullptr; }
    uint32_t getResponseLength() const { return m_response ? uint32_t(m_response->size()) : 0; }
    wxString getResponseHexStr() const;  // upper case

    const CCertRaw* getResponseCert() const { return m_responseCert.get(); }
    void setResponseCert(std::shared_ptr<const CCertRaw> certificate) {
        m_responseCert = std::move(certificate);
    }

private:
    Response m_response;
    std::shared_ptr<const CCertRaw> m_responseCert;
};

}
