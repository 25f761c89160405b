#include "core/src/engines/filestore/MetaFile.h"

#include <wx/tokenzr.h>
#include <wx/xml/xml.h>

#include "core/src/config/XmlFile.h"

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
        result.reason = fields[0];
        result.location = fields[1];
    }
    return result;
}

std::optional<MetaFile> ReadXmlMetaFile(const platform::Path& file) {
    const auto document = LoadXmlFile(file);
    if (!document || !document->GetRoot()->GetName().IsSameAs("MetaInformation", false)) return std::nullopt;
    MetaFile result;
    for (const wxXmlNode* node = document->GetRoot()->GetChildren(); node; node = node->GetNext()) {
        if (node->GetName().IsSameAs("Reason", false)) result.reason = node->GetNodeContent();
        if (node->GetName().IsSameAs("Location", false)) result.location = node->GetNodeContent();
    }
    return result;
}
