#pragma once

#include <wx/string.h>

#include <vector>

#include "apiext/src/Setting.h"
#include "apiext/src/SignatureFormField.h"
#include "core/src/config/XmlSettings.h"
#include "platform/Files.h"

// One text in the box of a visible signature.
using CLogoField = cordelapi::core::CSignatureFormFieldElement;

// What a visible signature looks like: a box with a picture behind it and texts in it, measured in 1/72 inch.
// Kept in an XML file of its own.
class CLogoConfiguration {
public:
    // Replaces everything; false when it is no such file.
    bool loadConfig(const wxString& file);
    // Into the file that was loaded or saved last, unless another is named. What stood there before stays
    // beside it as FILE_bak.
    bool saveConfig(const wxString& file = {});
    const wxString& getConfigFile() const { return m_file; }

    // The box with its picture and texts, as the signature provider takes it.
    cordelapi::core::CSignatureFormField buildSignatureFormField() const;

    std::vector<CLogoField>& getFieldList() { return m_fields; }
    void addField(const CLogoField& field) { m_fields.push_back(field); }

    CONFIG_SETTING(wxString, getImage, setImage);  // a path, or the name of a file beside this one
    CONFIG_SETTING(int, getWidth, setWidth, 0);
    CONFIG_SETTING(int, getHeight, setHeight, 0);

protected:
    // The attributes and elements of an appearance, for files that hold one.
    static std::vector<Quillmark::Configuration::Element> appearanceElements();

    wxString m_file;

private:
    platform::Path findImage() const;

    std::vector<CLogoField> m_fields;
};
