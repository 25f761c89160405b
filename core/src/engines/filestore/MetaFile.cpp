/*
 * Reads a companion file, either text lines with separators or XML, into a MetaFile. Both readers
 * return nothing when the file can't be read. A readable file without usable entries gives a
 * MetaFile with empty fields, except that the XML reader also insists on the right root element.
 */
#include "core/src/engines/filestore/MetaFile.h"

#include <wx/xml/xml.h>

#include <algorithm>
#include <string_view>

#include "apiext/src/XMLFile.h"

namespace {

// Takes away what stands before the first of these separators, or all when there is none.
std::wstring_view cut(std::wstring_view& text, const wchar_t* separators) {
    // The separator goes too: "a|b" gives "a" and leaves "b", and a second call gives "b" and
    // leaves nothing. Both limits are needed because find_first_of returns npos when no separator
    // is left.
    const size_t end = std::min(text.find_first_of(separators), text.size());
    const std::wstring_view piece = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return piece;
}

constexpr size_t mostBytes = 16 << 20;  // for a few short texts

}

std::optional<MetaFile> ReadCsvMetaFile(const platform::Path& file) {
    const auto content = platform::readFile(file, mostBytes);
    if (!content) return std::nullopt;
    // A byte-order mark says which Unicode it is. Without one it is UTF-8, or an old editor's ISO-8859-1.
    const wxString text(reinterpret_cast<const char*>(content->data()), wxConvAuto(wxFONTENCODING_ISO8859_1),
                        content->size());
    MetaFile result;
    std::wstring_view rest(text.wc_str(), text.length());
    while (!rest.empty()) {
        std::wstring_view line = cut(rest, L"\r\n");
        // In a blank line nothing is found, and npos + 1 is 0, so the line becomes empty and is
        // skipped below. That also covers the empty piece between "\r" and "\n".
        line = line.substr(0, line.find_last_not_of(L" \t\v\f") + 1);
        if (line.starts_with(L';') || line.find(L'|') == line.npos) continue;
        for (wxString* target :
             {&result.reason, &result.location, &result.recipient, &result.subject, &result.body}) {
            // Has to be asked before cut takes the separator away. "x|y" sets reason and location
            // and leaves the other three as an earlier line set them, while "|y" empties the
            // reason.
            const bool isLast = line.find(L'|') == line.npos;
            const std::wstring_view field = cut(line, L"|");
            target->assign(field.data(), field.size());
            if (isLast) break;
        }
    }
    return result;
}

std::optional<MetaFile> ReadXmlMetaFile(const platform::Path& file) {
    const auto document = cordelapi::core::LoadXmlFile(file, mostBytes);
    if (!document || !document->GetRoot()->GetName().IsSameAs("MetaInformation", false)) return std::nullopt;
    MetaFile result;
    const std::pair<const char*, wxString*> targets[] = {{"Reason", &result.reason},
                                                         {"Location", &result.location},
                                                         {"Recipient", &result.recipient},
                                                         {"Subject", &result.subject},
                                                         {"Body", &result.body}};
    // Where an element occurs twice, the later one wins. Unknown elements are ignored.
    for (const wxXmlNode* node = document->GetRoot()->GetChildren(); node; node = node->GetNext())
        for (const auto& [name, target] : targets)
            if (node->GetName().IsSameAs(name, false)) *target = node->GetNodeContent();
    return result;
}
