#pragma once

#include "apiext/src/Setting.h"

// Attributes and options of PDF signatures.
class CPDFSignatureAttributes {
public:
    // When the issuing certificates go into the document security store; AES and QES ask for a signing
    // certificate that is not qualified, or is.
    enum AddCACert { NONE = 0, ALWAYS = 1, AES = 2, QES = 3 };

    // Attempts at the OCSP responder, 1 to 10.
    int GetDssInfosOCSPRetryCount() const { return m_ocspRetryCount; }
    void SetDssInfosOCSPRetryCount(int attempts);

    CONFIG_SETTING(wxString, GetReason, SetReason);
    CONFIG_SETTING(wxString, GetLocation, SetLocation);
    CONFIG_SETTING(wxString, GetContact, SetContact);
    CONFIG_SETTING(wxString, GetTimestampURL, SetTimestampURL);
    CONFIG_SETTING(bool, IsAddDSSInfos, SetAddDSSInfos, false);
    CONFIG_SETTING(int, GetAddCACertDSSInfos, SetAddCACertDSSInfos, NONE);
    CONFIG_SETTING(bool, IsLockAfterSign, SetLockAfterSign, false);
    CONFIG_SETTING(bool, isIgnorePNGTransparency, SetIgnorePNGTransparency, false);

private:
    int m_ocspRetryCount = 1;
};
