#pragma once

#include "core/src/appearance/LogoConfiguration.h"

namespace cordelapi::core {
class CSignatureDescriptor;
}

namespace Quillmark::Configuration {

// Where one document gets its visible signature and what that looks like, from an XML file that comes with
// the document.
class CFileSignPositionConfig : public CLogoConfiguration {
public:
    using Base = CLogoConfiguration;

    bool loadConfig(const wxString& file);  // false for a file without an appearance
    // The signature becomes visible here, whatever was set before.
    void assignSignaturPosition(cordelapi::core::CSignatureDescriptor& settings) const;

    CONFIG_SETTING(wxString, getName, setName);
    CONFIG_SETTING(int, getAnchor, setAnchor, 0);  // a CSignaturePosition::Anchor
    CONFIG_SETTING(bool, getAdobeLayer, setAdobeLayer, false);
    CONFIG_SETTING(int, getPage, setPage, 0);  // a CSignaturePosition::PagePosition
    CONFIG_SETTING(int, getPageNumber, setPageNumber, 0);
    // The box on the page; its picture may have another size.
    CONFIG_SETTING(int, getXPosition, setXPosition, 0);
    CONFIG_SETTING(int, getYPosition, setYPosition, 0);
    CONFIG_SETTING(int, getWidth, setWidth, 0);
    CONFIG_SETTING(int, getHeight, setHeight, 0);

public:
    wxString getImageFile() const { return getImage(); }
    void setImageFile(const wxString& file) { setImage(file); }
    int getImageWidth() const { return Base::getWidth(); }
    void setImageWidth(int width) { Base::setWidth(width); }
    int getImageHeight() const { return Base::getHeight(); }
    void setImageHeight(int height) { Base::setHeight(height); }

private:
    static Element fileSchema();

    bool m_hasAppearance = false;
};

}
