#pragma once

#include <wx/string.h>

#include "core/src/vocabulary/ReviewRequest.h"

class CPINEnterItem;
struct CRemoteSignCertInfo;
namespace cordelapi::core {
class CCertRaw;
}

// What the core asks of a program with a person in front of it. A service has no view: there nothing is
// confirmed and no PIN is entered. The operations are called on the threads of the engine and of the host.
class IBaseView {
public:
    virtual ~IBaseView() = default;
    virtual bool ConfirmAutostartRemoteCert(const CRemoteSignCertInfo& cert) = 0;
    virtual bool ConfirmAutostartCert(const cordelapi::core::CCertRaw& cert) = 0;
    // Waits for the operator's decision; true lets the document be signed.
    virtual bool ReviewDocument(const ReviewRequest& request) = 0;
    // A question to be answered with yes or no.
    virtual bool Ask(const wxString& title, const wxString& question) = 0;
    // The status of the core has changed.
    virtual void RefreshState() = 0;
    // While the PIN is entered on the keys of the card reader.
    virtual void OpenPINDialog(const wxString& readerName) = 0;
    virtual void ClosePINDialog() = 0;
    // Both fill the item and return false when the operator cancels.
    virtual bool OpenPacePINEnterDialog(CPINEnterItem* item) = 0;
    virtual bool OpenSignPINEnterDialog(CPINEnterItem* item) = 0;
    // The signing mode in words.
    virtual void SetTitle(const wxString& title) = 0;
    virtual void SetStatusText(const wxString& text) = 0;
};
