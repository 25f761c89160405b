#include "core/src/engines/batch/NamedFiles.h"

#include "apiext/src/Text.h"

using platform::Path;

namespace {

wxString KeyOf(const Path& name) {
    wxString key = cordelapi::text::fromBytes(name.native()).Lower();
    key.Replace("&apos;", "'");
    key.Replace("&amp;", "&");
    return key;
}

// "D:\scans", which only the scanning station can resolve.
bool IsOnDrive(std::string_view name) {
    return name.size() > 1 && name[1] == ':';
}

}

std::optional<Path> NamedFiles::Find(std::string_view name) {
    const auto written = IsOnDrive(name) ? std::nullopt : platform::pathBelow(m_folder, name);
    if (!written || platform::fileFacts(*written)) return written;
    Path found = m_folder.lexically_normal();
    for (const Path& part : written->lexically_relative(found)) {
        if (platform::fileFacts(found / part)) {
            found /= part;
            continue;
        }
        const Names& names = NamesIn(found);
        const auto meant = names.find(KeyOf(part));
        if (meant == names.end() || meant->second.empty()) return written;
        found /= meant->second;
    }
    return platform::pathBelow(m_folder, found.native());
}

const NamedFiles::Names& NamedFiles::NamesIn(const Path& folder) {
    const auto [known, isNew] = m_known.try_emplace(folder);
    if (!isNew) return known->second;
    for (const Path& file : platform::listFolder(folder, platform::Listing::all)) {
        const auto [name, isOnly] = known->second.emplace(KeyOf(file.filename()), file.filename());
        if (!isOnly) name->second.clear();
    }
    return known->second;
}
