#include "apiext/src/XMLFile.h"

#include <wx/log.h>
#include <wx/mstream.h>
#include <wx/xml/xml.h>

#include <algorithm>

namespace cordelapi::core {

std::unique_ptr<wxXmlDocument> LoadXmlFile(const platform::Path& file) {
    const auto content = platform::readFile(file);
    // Documents bring such files along. wx frees nested elements by recursion, so a million of them would end
    // the server; no more can be nested than there are tags.
    constexpr auto mostTags = 50'000;
    if (!content || std::ranges::count(*content, '<') > mostTags) return nullptr;
    wxLogNull quiet;
    wxMemoryInputStream stream(content->data(), content->size());
    auto document = std::make_unique<wxXmlDocument>();
    return document->Load(stream) && document->GetRoot() ? std::move(document) : nullptr;
}

}
