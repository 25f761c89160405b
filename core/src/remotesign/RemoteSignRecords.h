#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "apiext/src/RemoteSignCertificate.h"
#include "core/src/config/SwisscomSignSettings.h"
#include "platform/Bytes.h"

// What the server and a connector to a remote signing service tell each other.

struct CRemoteSignCertType {
    enum Code { Unknown = 0, Base = 1, Advanced = 2, Qualified = 3 };
    static wxString encode(int code);
    static int decode(const wxString& keyword);
};

// Whether the service gets the document itself or only its hash.
struct CRemoteSignProcessMode {
    enum Code { Unknown = 0, Document = 1, Hash = 2 };
    static wxString encode(int code);
    static int decode(const wxString& keyword);
};

struct CRemoteSignProcessState {
    enum Code { Unknown = 0, Waiting = 1, Finished = 2, Cancelled = 3, SendTAN = 4, WrongTAN = 5 };
    static wxString encode(int code);
    static int decode(const wxString& keyword);
};

// The level of the signature: 0 for the service's choice, else a certificate type.
struct CRemoteSignSignMode {
    static constexpr int Unknown = -10;
    static wxString encode(int code);
    static int decode(const wxString& keyword);
};

// Where the gateway to the service listens.
struct CRemoteSignConfig {
    wxString host;
    int port = 0;
};

// The account at the service: with a password, or with what a front end made of it.
struct CRemoteSignLogin {
    wxString username, useremail, password;
    wxString passwordData, passwordSalt;
};

// A certificate whose key the service holds.
struct CRemoteSignCertInfo {
    wxString certID;  // the service's own name for it
    int certType = CRemoteSignCertType::Unknown;
    wxString serialnum, subject, issuer;
    wxDateTime validfrom, validto;
    wxString subjectCountry, subjectOrganisation, subjectEmail;
    wxString issuerCountry, issuerOrganisation, issuerEmail;
    wxString fingerprintSha1, usage;
    platform::Bytes certdata;                   // DER
    platform::Bytes ocspRespdata, x509CRLdata;  // what proves it later
    int signingTimeOffsetSeconds = 0;           // how far the service's clock is ahead

    bool IsAdvanced() const { return certType == CRemoteSignCertType::Advanced; }
    bool IsQualified() const { return certType == CRemoteSignCertType::Qualified; }
    bool IsRequiresTAN() const { return IsQualified(); }
    cordelapi::core::CRemoteSignCertificate buildRemoteSignCertificate() const;
};

// One document, alone or in a batch. Usually it stays here, and only its hash is signed.
struct CRemoteSignInpItem {
    platform::Bytes hashvalue;
    wxString documentname, documentreason, documentlocation;
    platform::Bytes documentdata{};
    wxString documentpath{};
    wxString requestid{}, taskToken{};
};

// A request. Each takes from it what concerns it.
struct CRemoteSignInput : CRemoteSignInpItem {
    int signmode = 0;   // of CRemoteSignSignMode
    wxString hashalgo;  // "SHA-256"
    std::vector<CRemoteSignInpItem> batchItems;
    size_t documents = 1;  // that the process is about, also when a request doesn't name them any more

    // The process at the service that earlier requests began.
    wxString signprocessid;
    int signprocessmode = CRemoteSignProcessMode::Unknown;
    wxString usersessionsalt, usersessioncontent;
    wxString signtan, signtansalt;

    std::optional<Quillmark::Configuration::CSwisscomSignSettings> signer;  // see NeedsSignSettings
};

struct CRemoteSignResItem {
    bool success = false;
    int errorcode = 0;
    wxString errormessage;
    platform::Bytes signdata;
    wxString signfile;
    int state = CRemoteSignProcessState::Unknown;
};

struct CRemoteSignResult {
    bool isAnswer = false;  // else the service wasn't reached
    bool success = false;
    int errorcode = 0;
    wxString errormessage;
    wxString information;  // such as the version of the service

    platform::Bytes signdata;  // the signature, a CMS message
    wxString signfile;         // where the service has put a document that it signed itself
    std::vector<CRemoteSignResItem> batchItems;
    std::vector<CRemoteSignCertInfo> certificates;
    std::optional<CRemoteSignCertInfo> signcert, signerTSCertificate, signerOCSPCertificate;

    wxString signProcessID, signProcessURL;
    int signProcessState = CRemoteSignProcessState::Unknown;
    wxString userSessionSalt, userSessionContent;

    bool synchronRequest = false;
    bool use2fapp = false;  // the signer confirms in an app
    bool batchSigningSupported = false;

    bool HasItemsSigndata() const {
        return !batchItems.empty() &&
               std::ranges::none_of(batchItems, [](const auto& item) { return item.signdata.empty(); });
    }
    bool HasWaitingItems() const {
        return std::ranges::any_of(
            batchItems, [](const auto& item) { return item.state == CRemoteSignProcessState::Waiting; });
    }
    bool IsAddDSSInformation() const {
        return signcert && !(signcert->ocspRespdata.empty() && signcert->x509CRLdata.empty());
    }
};
