#pragma once

#include <wx/arrstr.h>
#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include "apiext/src/CertEntry.h"
#include "apiext/src/Setting.h"

namespace cordelapi::core {

// A certificate described by texts alone. Kept for callers of this library; the system itself works with
// CCertRaw.
class CCertificate : public wxObject {
public:
    // ISO-8859-1. Names are lists like "CN=…, O=…", dates are written "2015.12.31 23:59:58".
    struct Texts {
        const char* subject;
        const char* displayname;
        const char* issuer;
        const char* validFrom;
        const char* validTo;
        const char* fingerprint;
        const char* serialNumber;
    };
    // Where the SSL flavour has the certificate.
    struct SslPlace {
        void* x509;  // stays the caller's
        int readerID;
        int slotID;
        const char* certID;
    };
    CCertificate(int id, const Texts& texts, bool check);
    CCertificate(const SslPlace& place, const Texts& texts, bool check);

    int getID() const { return m_id; }
    wxString getDisplayname() const { return m_displayname; }
    wxString getFingerprint() const { return m_fingerprint; }
    wxString getSerialNumber() const { return m_serialNumber; }
    const CCertEntry& getUser() const { return m_owner; }
    const CCertEntry& getIssuer() const { return m_issuer; }
    wxDateTime getValidFrom() const { return m_validFrom; }  // invalid when the text was no date
    wxDateTime getValidTo() const { return m_validTo; }

    void setKeyusage(int bits);
    int getKeyusageId() const { return m_keyusage; }
    const wxArrayString& getKeyusage() const { return m_keyusageNames; }

    // Only known after the constructor's check. Certificates of the store are not permitted to sign.
    bool isExpired() const { return m_expired; }
    bool isSigningPermitted() const { return m_signingPermitted; }
    bool isValid() const { return !m_expired && m_signingPermitted; }

    wxString toXML() const;

    CONFIG_SETTING(bool, getSSLActive, setSSLActive, false);
    CONFIG_SETTING(void*, getSSLx509Cert, setSSLx509Cert, nullptr);
    CONFIG_SETTING(wxString, getSSLCertID, setSSLCertID);
    CONFIG_SETTING(int, getSSLSlotID, setSSLSlotID, 0);
    CONFIG_SETTING(int, getSSLReaderID, setSSLReaderID, 0);

private:
    int m_id;
    wxString m_displayname;
    CCertEntry m_owner, m_issuer;
    wxDateTime m_validFrom, m_validTo;
    wxString m_fingerprint, m_serialNumber;
    int m_keyusage = 0;
    wxArrayString m_keyusageNames;
    bool m_signingPermitted = false;
    bool m_expired = false;
};

}
