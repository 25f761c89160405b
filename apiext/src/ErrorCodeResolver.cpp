#include "apiext/src/ErrorCodeResolver.h"

#include <wx/xml/xml.h>

#include <algorithm>
#include <cstdlib>

#include "apiext/src/Text.h"
#include "apiext/src/XMLFile.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.XMLErrorCodeResolver");

int decodeSeverity(const wxString& keyword) {
    const char* const keywords[] = {"INFO", "WARNING", "ERROR", "FATAL"};
    const auto found = std::find_if(std::begin(keywords), std::end(keywords),
                                    [&](const char* k) { return keyword.IsSameAs(k, false); });
    return found == std::end(keywords) ? 1 : int(found - keywords) + 1;
}

CErrorCode readEntry(const wxXmlNode& node) {
    CErrorCode entry;
    for (const wxXmlNode* field = node.GetChildren(); field; field = field->GetNext()) {
        const wxString name = field->GetName();
        const wxString content = field->GetNodeContent();
        if (name == "id") {
            entry.SetId(std::atoi(content.utf8_str()));
        } else if (name == "severity") {
            entry.SetSeverity(decodeSeverity(content));
        } else if (name == "short") {
            entry.SetErrcode(content);
        } else if (name == "full") {
            entry.SetMsg(content);
        }
    }
    return entry;
}

}

bool XMLErrorCodeResolver::Initialize(const wxString& file) {
    const auto document = LoadXmlFile(text::path(file));
    if (!document) return false;
    for (const wxXmlNode* node = document->GetRoot()->GetChildren(); node; node = node->GetNext()) {
        if (node->GetName() == "error-description") m_codes.push_back(readEntry(*node));
    }
    logger.debug("error codes read: ", m_codes.size());
    return document->GetRoot()->GetName() == "errorcodes";
}

const CErrorCode* XMLErrorCodeResolver::find(int code) const {
    const auto found = std::find_if(m_codes.begin(), m_codes.end(),
                                    [&](const CErrorCode& entry) { return entry.GetId() == code; });
    return found == m_codes.end() ? nullptr : &*found;
}

wxString XMLErrorCodeResolver::getMessage(int code) const {
    for (const CErrorCode* entry : {find(code), find(1)}) {
        if (entry && !entry->GetMsg().empty()) return entry->GetMsg();
    }
    return {};
}

int XMLErrorCodeResolver::getSeverity(int code) const {
    const CErrorCode* entry = find(code);
    return entry ? entry->GetSeverity() : 1;
}

}
