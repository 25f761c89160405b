#pragma once

#include "core/src/config/FileSignSettings.h"
#include "core/src/config/XmlBaseParser.h"

namespace Quillmark::Configuration {

// Reads the XML file that carries the settings of one document.
class CFileSignSettingsParser : private IXmlBaseParser {
public:
    // Reads at once. Settings that the file doesn't name stay as they are in the target.
    CFileSignSettingsParser(const wxString& file, CFileSignSettings* target);

    bool isParsed() const { return m_parsed; }

private:
    wxString getRootName() const override { return "signaturesettings"; }
    void startElement(const wxString& name, wxXmlNode* node) override;
    void characters(const wxString& text) override;
    void endElement(const wxString& name) override;

    CFileSignSettings* m_target;
    bool m_parsed = false;
};

}
