#pragma once

#include <wx/object.h>

#include <optional>
#include <vector>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

// One line of a visible signature: literal text or a placeholder such as "SIG:DATE".
class CSignatureFormFieldElement : public wxObject {
public:
    enum ContentId {
        LITERAL = 0,
        CERT_DN = 1,
        CERT_SERIAL = 2,
        CERT_ISSUER = 3,
        CERT_ORG = 4,
        CERT_OU = 5,
        CERT_EMAIL = 6,
        CERT_FINGERPRINT = 7,
        SIG_DATE = 10,
        SIG_REASON = 11,
        SIG_LOCATION = 12,
        SIG_DATETZ = 13,
        SIG_DATEUTC = 14
    };

    CSignatureFormFieldElement() = default;
    explicit CSignatureFormFieldElement(const CSignatureFormFieldElement* other) {
        if (other) *this = *other;
    }

    int getContentId() const;

    CONFIG_SETTING(wxString, getFieldId, setFieldId);
    CONFIG_SETTING(wxString, getContent, setContent);
    CONFIG_SETTING(int, getXPosition, setXPosition, 0);
    CONFIG_SETTING(int, getYPosition, setYPosition, 0);
    CONFIG_SETTING(int, getWidth, setWidth, 0);
    CONFIG_SETTING(int, getHeight, setHeight, 0);
    CONFIG_SETTING(int, getTextPos, setTextPos, 0);  // 0 left, 1 right, 2 centre
    CONFIG_SETTING(int, getTextSize, setTextSize, 8);
    CONFIG_SETTING(int, getFontName, setFontName, 0);    // 0 Helvetica, 1 Times-Roman, 2 Courier
    CONFIG_SETTING(int, getFontStyle, setFontStyle, 0);  // 0 normal, 1 bold, 2 italic, 3 bold italic
    CONFIG_SETTING(int, getBorder, setBorder, 0);
    CONFIG_SETTING(wxString, getFormatStr, setFormatStr);     // of dates; empty: the default format
    CONFIG_SETTING(double, getTimeOffset, setTimeOffset, 0);  // hours
};

// Appearance of a visible signature. Everything handed in is copied.
class CSignatureFormField : public wxObject {
public:
    CSignatureFormField() = default;
    explicit CSignatureFormField(const CSignatureFormField* other) {
        if (other) *this = *other;
    }

    void addElement(const CSignatureFormFieldElement* element);
    int getElementCount() const { return int(m_elements.size()); }
    // Walk with a cursor of the caller's; null at the end.
    const CSignatureFormFieldElement* getFirstElement(int& cursor) const;
    const CSignatureFormFieldElement* getNextElement(int& cursor) const;

    void setBackground(const CSignatureFormFieldElement* element);  // its content is the image's path
    const CSignatureFormFieldElement* getBackground() const {
        return m_background ? &*m_background : nullptr;
    }
    void setSignature(const CSignatureFormFieldElement* element);
    const CSignatureFormFieldElement* getSignature() const { return m_signature ? &*m_signature : nullptr; }

private:
    std::vector<CSignatureFormFieldElement> m_elements;
    std::optional<CSignatureFormFieldElement> m_background;
    std::optional<CSignatureFormFieldElement> m_signature;
};

}
