#pragma once

#include <wx/object.h>
#include <wx/string.h>

#include <optional>
#include <vector>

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

    wxString getFieldId() const { return m_fieldId; }
    void setFieldId(const wxString& id) { m_fieldId = id; }
    wxString getContent() const { return m_content; }
    void setContent(const wxString& content) { m_content = content; }
    int getContentId() const;
    int getXPosition() const { return m_x; }
    void setXPosition(int x) { m_x = x; }
    int getYPosition() const { return m_y; }
    void setYPosition(int y) { m_y = y; }
    int getWidth() const { return m_width; }
    void setWidth(int width) { m_width = width; }
    int getHeight() const { return m_height; }
    void setHeight(int height) { m_height = height; }
    int getTextPos() const { return m_textPos; }  // 0 left, 1 right, 2 centre
    void setTextPos(int position) { m_textPos = position; }
    int getTextSize() const { return m_textSize; }
    void setTextSize(int size) { m_textSize = size; }
    int getFontName() const { return m_font; }  // 0 Helvetica, 1 Times-Roman, 2 Courier
    void setFontName(int font) { m_font = font; }
    int getFontStyle() const { return m_fontStyle; }  // 0 normal, 1 bold, 2 italic, 3 bold italic
    void setFontStyle(int style) { m_fontStyle = style; }
    int getBorder() const { return m_border; }
    void setBorder(int border) { m_border = border; }
    wxString getFormatStr() const { return m_format; }  // of the date placeholders; empty: the default format
    void setFormatStr(const wxString& format) { m_format = format; }
    double getTimeOffset() const { return m_timeOffset; }  // hours
    void setTimeOffset(double hours) { m_timeOffset = hours; }

private:
    wxString m_fieldId;
    wxString m_content;
    int m_x = 0;
    int m_y = 0;
    int m_width = 0;
    int m_height = 0;
    int m_textPos = 0;
    int m_textSize = 8;
    int m_font = 0;
    int m_fontStyle = 0;
    int m_border = 0;
    wxString m_format;
    double m_timeOffset = 0.0;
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
