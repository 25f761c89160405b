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
        const Path name = NameIn(found, part);
        if (name.empty()) return written;
        found /= name;
    }
    return platform::pathBelow(m_folder, found.native());
}

// Documents come and go during a scan. So a name that isn't there is looked for anew, but not for each of
// many that are missing.
Path NamedFiles::NameIn(const Path& folder, const Path& written) {
    using Clock = std::chrono::steady_clock;
    auto& [names, holdsUntil] = m_known[folder];
    const wxString key = KeyOf(written);
    for (;;) {
        const auto name = names.find(key);
        if (name != names.end() && !name->second.empty() && platform::fileFacts(folder / name->second))
            return name->second;
        if (Clock::now() < holdsUntil) return {};
        names.clear();
        for (const Path& file : platform::listFolder(folder, platform::Listing::all)) {
            const auto [known, isOnly] = names.emplace(KeyOf(file.filename()), file.filename());
            if (!isOnly) known->second.clear();
        }
        holdsUntil = Clock::now() + std::chrono::seconds(2);
    }
}
