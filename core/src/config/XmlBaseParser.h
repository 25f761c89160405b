#pragma once

#include <wx/string.h>

class wxXmlNode;

// Reads an XML file and hands its elements to the derived reader in document order: for each element its
// start, its text, its children, its end.
class IXmlBaseParser {
public:
    virtual ~IXmlBaseParser() = default;

protected:
    // False when the file can't be read or its root is another element; then no element is reported.
    bool parseXml(const wxString& file);

    virtual wxString getRootName() const = 0;
    virtual void startDocument() {}
    virtual void startElement(const wxString& name, wxXmlNode* node) = 0;
    // Once for each element below the root, empty when it has no text.
    virtual void characters(const wxString& text) = 0;
    virtual void endElement(const wxString& name) = 0;
    virtual void endDocument() {}

private:
    void processChildren(wxXmlNode* first);
};
