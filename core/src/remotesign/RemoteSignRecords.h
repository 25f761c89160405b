#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <vector>

// What the core and a connector to a remote signing service tell each other.

// Where the gateway to the service is reached.
struct CRemoteSignConfig {
    wxString host;
    int port = 0;
};

// The account at the service.
struct CRemoteSignLogin {
    wxString username, useremail, password;
};

// A certificate whose key the service holds.
struct CRemoteSignCertInfo {
    enum Type { Unknown = 0, Base = 1, Advanced = 2, Qualified = 3 };

    wxString certID;  // the service's own name for it
    int certType = Unknown;
    wxString serialnum, subject;
    wxDateTime validto;

    bool IsQualified() const { return certType == Qualified; }
};

struct CRemoteSignInput {
    int signmode = 0;  // a CRemoteSignCertInfo::Type, 0 for the service's choice
};

struct CRemoteSignResult {
    std::vector<CRemoteSignCertInfo> certificates;
    bool synchronRequest = false;
    bool batchSigningSupported = false;
};
