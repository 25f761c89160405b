#pragma once

#include <wx/string.h>

class wxXmlNode;

namespace platform {
class Logger;
}

namespace cordelapi::core {

// Goes through the elements of an XML file and reports each with its text. Unknown elements are for the
// reader to pass over. An empty element that comes first in its parent is not reported.
class CXMLElementReader {
public:
    virtual ~CXMLElementReader() = default;

protected:
    // What is wrong with the file, empty when nothing is. The log says it of "KIND: FILE".
    wxString readElements(const wxString& file, const wxString& root, const platform::Logger& logger,
                          const char* kind);

    virtual void startElement(const wxString& name) = 0;
    virtual void characters(const wxString& text) = 0;
    virtual void endElement(const wxString& name) = 0;

private:
    void walk(const wxXmlNode* first);
};

}
