#pragma once

#include <wx/string.h>

#include <optional>

#include "apiext/src/SignatureFormField.h"

namespace cordelapi::core {

// What kind of signature to make, and with which settings. A plain value: copies are independent.
class CSignatureDescriptor {
public:
    // Bits of the kind, and three whole values that aren't combined with others.
    enum Kind {
        DETACHED = 0,
        PDF = 0x01,
        VISIBLE = 0x02,
        TIMESTAMPED = 0x04,
        ENVELOPED = 0x08,
        TIFF = 0x40,
        ONLY_TIMESTAMP = 0x10,
        IGNORE_FILE = 0x20,
        DIGEST = 0x80
    };

    int getProperties() const { return m_kind; }
    void setProperties(int kind) { m_kind = kind; }
    bool isEmbeddedSignature() const { return m_kind & PDF; }
    bool isVisibleSignature() const { return m_kind & VISIBLE; }
    bool isTimestampedSignature() const { return m_kind & TIMESTAMPED; }
    bool isEnvelopedSignature() const { return m_kind & ENVELOPED; }
    bool isTiffEmbeddedSignature() const { return m_kind & TIFF; }
    bool isTimestamp() const { return m_kind == ONLY_TIMESTAMP; }
    bool isIgnore() const { return m_kind == IGNORE_FILE; }
    bool isDigestSignature() const { return m_kind == DIGEST; }

    wxString getReason() const { return m_reason; }
    void setReason(const wxString& reason) { m_reason = reason; }
    wxString getLocation() const { return m_location; }
    void setLocation(const wxString& location) { m_location = location; }
    wxString getContactInfo() const { return m_contactInfo; }
    void setContactInfo(const wxString& contact) { m_contactInfo = contact; }

    // Place of the visible field; the anchor is the PDF library's code of the corner that x and y start from.
    void setFormfieldOrigin(int anchor, int x, int y, int width, int height);
    int getFormfieldAnchor() const { return m_anchor; }
    int getFormfieldXOrigin() const { return m_x; }
    int getFormfieldYOrigin() const { return m_y; }
    int getFormfieldBoxWidth() const { return m_width; }
    int getFormfieldBoxHeight() const { return m_height; }
    void setFormfieldPage(int pageId, int pageNumber);
    int getPageID() const { return m_pageId; }              // 0 first page, 1 last page, 2 the page number
    int getPageNumber() const { return m_pageNumber; }      // from 1
    void setFormfields(const CSignatureFormField* fields);  // keeps a copy; null for none
    const CSignatureFormField* getFormfields() const { return m_formfields ? &*m_formfields : nullptr; }
    void clearFormfields();

    wxString getTimestampURL() const { return m_timestampURL; }
    void setTimestampURL(const wxString& url) { m_timestampURL = url; }

    // Account of a remote service.
    wxString getUsername() const { return m_username; }
    void setUsername(const wxString& name) { m_username = name; }
    wxString getAccountID() const { return m_accountID; }
    void setAccountID(const wxString& id) { m_accountID = id; }
    wxString getPassword() const { return m_password; }
    void setPassword(const wxString& password) { m_password = password; }

    bool isShowAdobeLayer() const { return m_showAdobeLayer; }
    void setShowAdobeLayer(bool show) { m_showAdobeLayer = show; }

    // 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160
    int getSignatureHashAlgo() const { return m_hashAlgo; }
    void setSignatureHashAlgo(int algo) { m_hashAlgo = algo; }
    void setSignatureHashAlgo(const wxString& name) { m_hashAlgo = decodeSignatureHashAlgo(name); }
    void setSignatureHashAlgo(const char* name) { setSignatureHashAlgo(wxString(name)); }
    static int checkSignatureHashAlgo(const wxString& name);   // -1 for an unknown name
    static int decodeSignatureHashAlgo(const wxString& name);  // SHA-1 for an unknown name

    int getRASSignatuePadding() const { return m_rsaPadding; }
    bool isRASSignatuePadding() const { return m_rsaPadding != 0; }
    void setRASSignatuePadding(int padding) { m_rsaPadding = padding; }

    bool isLockAfterSign() const { return m_lockAfterSign; }
    int getLockAfterSignLockAction() const { return m_lockAfterSign ? 1 : 0; }
    void setLockAfterSign(bool lock) { m_lockAfterSign = lock; }
    bool isIgnorePNGTransparency() const { return m_ignorePNGTransparency; }
    void setIgnorePNGTransparency(bool ignore) { m_ignorePNGTransparency = ignore; }

private:
    int m_kind = DETACHED;
    wxString m_reason;
    wxString m_location;
    wxString m_contactInfo;
    int m_anchor = 0;
    int m_x = 0;
    int m_y = 0;
    int m_width = 0;
    int m_height = 0;
    int m_pageId = 0;
    int m_pageNumber = 0;
    std::optional<CSignatureFormField> m_formfields;
    wxString m_timestampURL;
    wxString m_username;
    wxString m_accountID;
    wxString m_password;
    bool m_showAdobeLayer = false;
    int m_hashAlgo = 0;
    int m_rsaPadding = 1;
    bool m_lockAfterSign = false;
    bool m_ignorePNGTransparency = false;
};

}
