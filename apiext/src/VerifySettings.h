#pragma once

#include <wx/string.h>

#include <vector>

#include "apiext/src/OcspEntries.h"
#include "apiext/src/Setting.h"

namespace cordelapi::core {

class CReportSettings;

// What a check looks at, and whom it asks.
class CVerificationDescriptor {
public:
    enum VerificationObjects {  // bits
        INTEGRITY = 1,
        SIGNER_NAME = 2,
        CHAIN = 4,
        TIME = 8,
        REVOCATION = 16,
        TRUSTED_CERTS = 32  // only reported
    };
    enum VerificationMethod {
        NONE = 0,  // as the fallback
        CRL_STORE = 1,
        CRL = 2,      // from the certificate's distribution points
        CRL_URL = 4,  // from getURL
        OCSP = 8
    };
    enum ValidityModel { SHELL = 0, CHAIN_MODEL = 1 };

    CONFIG_SETTING(int, getVerificationObject, setVerificationObject, INTEGRITY | SIGNER_NAME | CHAIN | TIME);
    CONFIG_SETTING(int, getVerificationMethod, setVerificationMethod, CRL_STORE);
    CONFIG_SETTING(int, getOcspFallBackVerificationMethod, setOcspFallBackVerificationMethod, NONE);
    CONFIG_SETTING(int, getVerificationModel, setVerificationModel, CHAIN_MODEL);
    CONFIG_SETTING(bool, isCheckOnlyLastSignature, setCheckOnlyLastSignature, false);
    CONFIG_SETTING(wxString, getURL, setURL);
    CONFIG_SETTING(wxString, getAuthUser, setAuthUser);
    CONFIG_SETTING(wxString, getAuthPassword, setAuthPassword);
    CONFIG_SETTING(wxString, getAuthDomain, setAuthDomain);
    CONFIG_SETTING(unsigned long, getTimeOut, setTimeOut, 15000);  // milliseconds
    // Certificates are handled by the SSL flavour of the flat signing API, with these authorities.
    CONFIG_SETTING(bool, isSSLActive, setSSLActive, false);
    CONFIG_SETTING(wxString, getSslCaPath, setSslCaPath);
    CONFIG_SETTING(wxString, getSslCaFile, setSslCaFile);
    // Kept for programs that show these settings: the signature provider has a cache of its own.
    CONFIG_SETTING(bool, isOcspCacheEnabled, setOcspCacheEnabled, false);
    CONFIG_SETTING(int, getOcspCacheValidity, setOcspCacheValidity, 300);  // seconds
    // Where a check of several documents stands, for its progress.
    CONFIG_SETTING(int, getItemsCount, setItemsCount, 0);
    CONFIG_SETTING(int, getCurrItemIdx, setCurrItemIdx, 0);
    CONFIG_SETTING(const CReportSettings*, getReportSettings, setReportSettings, nullptr);  // borrowed

public:
    bool hasVerificationObject(int objects) const { return (getVerificationObject() & objects) == objects; }
    bool hasVerificationMethod(int method) const { return (getVerificationMethod() & method) == method; }
    static bool hasVerificationObject(int objects, VerificationObjects object) {
        return (objects & object) == object;
    }
    static bool hasVerificationMethod(int methods, VerificationMethod method) {
        return (methods & method) == method;
    }

    bool isCRLCheck() const { return hasVerificationObject(REVOCATION); }
    // What is usually looked at, with lists or a responder or without asking anybody.
    void setCRLCheck(bool ask);
    void setOCSPCheck(bool ask);  // leaves the signer's name out

    int getVerificationStepsCount() const;  // of all documents
    int getVerificationStepsStart() const;  // of the current one

    // Responders by the common name of the issuer, in any letter case. The first enabled one that fits
    // counts.
    void setOcspUrl(const std::vector<COcspURLTable>& entries);  // adds them
    int getOcspUrlCount() const { return int(m_ocspUrls.size()); }
    wxString findOcspUrl(const wxString& issuer) const;
    wxString findOcspUrl(const wxString& issuer, const wxString& serial) const;
    // Whom the chosen method asks about certificates of this issuer; empty: whom the certificate names.
    wxString getRevocationCheckURL(const wxString& issuer) const;

private:
    wxString findOcspUrl(const wxString& issuer, const wxString* serial) const;
    int stepsOfOne() const;

    std::vector<COcspURLTable> m_ocspUrls;
};

}
