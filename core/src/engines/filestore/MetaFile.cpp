#include "core/src/engines/filestore/MetaFile.h"

#include <wx/tokenzr.h>
#include <wx/xml/xml.h>

#include "apiext/src/XMLFile.h"

std::optional<MetaFile> ReadCsvMetaFile(const platform::Path& file) {
    const auto content = platform::readFile(file);
    if (!content) return std::nullopt;
    // A byte-order mark says which Unicode it is. Without one it is UTF-8, or an old editor's ISO-8859-1.
    const wxString text(reinterpret_cast<const char*>(content->data()), wxConvAuto(wxFONTENCODING_ISO8859_1),
                        content->size());
    MetaFile result;
    for (wxString line : wxStringTokenize(text, "\r\n", wxTOKEN_STRTOK)) {
        line.Trim();
        if (line.StartsWith(";") || !line.Contains("|")) continue;
        const wxArrayString fields = wxStringTokenize(line, "|", wxTOKEN_RET_EMPTY_ALL);
        wxString* const targets[] = {&result.reason, &result.location, &result.recipient, &result.subject,
                                     &result.body};
        for (size_t i = 0; i < std::min(fields.size(), std::size(targets)); ++i) *targets[i] = fields[i];
    }
    return result;
}

std::optional<MetaFile> ReadXmlMetaFile(const platform::Path& file) {
    const auto document = cordelapi::core::LoadXmlFile(file);
    if (!document || !document->GetRoot()->GetName().IsSameAs("MetaInformation", false)) return std::nullopt;
    MetaFile result;
    const std::pair<const char*, wxString*> targets[] = {{"Reason", &result.reason},
                                                         {"Location", &result.location},
                                                         {"Recipient", &result.recipient},
                                                         {"Subject", &result.subject},
                                                         {"Body", &result.body}};
    for (const wxXmlNode* node = document->GetRoot()->GetChildren(); node; node = node->GetNext())
        for (const auto& [name, target] : targets)
            if (node->GetName().IsSameAs(name, false)) *target = node->GetNodeContent();
    return result;
}
