/*
 * Loads an XML file, checks the name of its root and replays the tree below it depth first as
 * virtual calls, so that a derived class gets start, text, nested elements and end in that order.
 */
#include "apiext/src/XMLElementReader.h"

#include <wx/xml/xml.h>

#include "apiext/src/Text.h"
#include "apiext/src/XMLFile.h"
#include "platform/Log.h"

namespace cordelapi::core {

wxString CXMLElementReader::readElements(const wxString& file, const wxString& root,
                                         const platform::Logger& logger, const char* kind) {
    const std::string path = text::path(file);
    if (!platform::fileFacts(path)) return "File does not exist";
    const auto document = LoadXmlFile(path);
    if (!document || document->GetRoot()->GetName() != root) {
        logger.error(document ? "invalid root element in " : "error on load ", kind, ": ", path);
        return "XML parse error";
    }
    // The root itself is not reported, and an empty root passes as valid without a single call.
    walk(document->GetRoot()->GetChildren());
    return {};
}

void CXMLElementReader::walk(const wxXmlNode* first) {
    for (const wxXmlNode* node = first; node; node = node->GetNext()) {
        startElement(node->GetName());
        characters(node->GetNodeContent());
        // The first child is as a rule the text that was just handed over.
        if (const wxXmlNode* child = node->GetChildren())
            walk(child->GetChildren() ? child : child->GetNext());
        endElement(node->GetName());
    }
}

}
