#pragma once

#include "apiext/src/Setting.h"

// Settings of signing with a remote service, through its gateway on this machine.
class CRemoteSignDescriptor {
public:
    enum ConnectorType { SIGNME = 0, SWISSCOM = 1, VLSIGN = 2 };
    enum SignatureType { CERTSELECTED = 0, BASE = 1, ADVANCED = 2, QUALIFIED = 3 };

    static wxString EncodeConnectorType(int type);
    static wxString EncodeSignatureType(int type);
    wxString GetConnectorTypeStr() const { return EncodeConnectorType(GetConnectorType()); }
    wxString GetSignatureTypeStr() const { return EncodeSignatureType(GetSignatureType()); }

    CONFIG_SETTING(bool, IsActivated, SetActivated, false);
    CONFIG_SETTING(int, GetConnectorType, SetConnectorType, SIGNME);
    CONFIG_SETTING(int, GetPort, SetPortA, 1121);
    CONFIG_SETTING(wxString, GetHost, SetHost, "localhost");
    CONFIG_SETTING(wxString, GetUser, SetUser);
    CONFIG_SETTING(wxString, GetEmail, SetEmail);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
    CONFIG_SETTING(bool, IsShowLoginDlg, SetShowLoginDlg, false);
    CONFIG_SETTING(int, GetSignatureType, SetSignatureType, CERTSELECTED);
    CONFIG_SETTING(bool, IsNoCertSelection, SetNoCertSelection, false);
};
