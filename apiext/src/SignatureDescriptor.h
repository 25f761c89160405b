#pragma once

#include <optional>

#include "apiext/src/Setting.h"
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

    bool isEmbeddedSignature() const { return getProperties() & PDF; }
    bool isVisibleSignature() const { return getProperties() & VISIBLE; }
    bool isTimestampedSignature() const { return getProperties() & TIMESTAMPED; }
    bool isEnvelopedSignature() const { return getProperties() & ENVELOPED; }
    bool isTiffEmbeddedSignature() const { return getProperties() & TIFF; }
    bool isTimestamp() const { return getProperties() == ONLY_TIMESTAMP; }
    bool isIgnore() const { return getProperties() == IGNORE_FILE; }
    bool isDigestSignature() const { return getProperties() == DIGEST; }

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

    void setSignatureHashAlgo(const wxString& name) { setSignatureHashAlgo(decodeSignatureHashAlgo(name)); }
    void setSignatureHashAlgo(const char* name) { setSignatureHashAlgo(wxString(name)); }
    static int checkSignatureHashAlgo(const wxString& name);   // -1 for an unknown name
    static int decodeSignatureHashAlgo(const wxString& name);  // SHA-1 for an unknown name

    bool isRASSignatuePadding() const { return getRASSignatuePadding() != 0; }
    int getLockAfterSignLockAction() const { return isLockAfterSign() ? 1 : 0; }

    CONFIG_SETTING(int, getProperties, setProperties, DETACHED);  // the kind
    CONFIG_SETTING(wxString, getReason, setReason);
    CONFIG_SETTING(wxString, getLocation, setLocation);
    CONFIG_SETTING(wxString, getContactInfo, setContactInfo);
    CONFIG_SETTING(wxString, getTimestampURL, setTimestampURL);
    // 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160
    CONFIG_SETTING(int, getSignatureHashAlgo, setSignatureHashAlgo, 0);
    CONFIG_SETTING(int, getRASSignatuePadding, setRASSignatuePadding, 1);
    CONFIG_SETTING(bool, isShowAdobeLayer, setShowAdobeLayer, false);
    CONFIG_SETTING(bool, isLockAfterSign, setLockAfterSign, false);
    CONFIG_SETTING(bool, isIgnorePNGTransparency, setIgnorePNGTransparency, false);
    // Account of a remote service
    CONFIG_SETTING(wxString, getUsername, setUsername);
    CONFIG_SETTING(wxString, getAccountID, setAccountID);
    CONFIG_SETTING(wxString, getPassword, setPassword);

private:
    int m_anchor = 0;
    int m_x = 0;
    int m_y = 0;
    int m_width = 0;
    int m_height = 0;
    int m_pageId = 0;
    int m_pageNumber = 0;
    std::optional<CSignatureFormField> m_formfields;
};

}
