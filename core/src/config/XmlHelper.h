#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/src/config/XpathDescriptor.h"
#include "platform/Files.h"

// Finds elements and attributes in XML by searching its text, as the paths in the configuration of capture
// systems expect it: names match literally with their prefix, entities stay as they are, and a damaged file
// still gives what can be found in it. Texts are octets, never converted.
class CXmlHelper {
public:
    enum Error { Found = 0, Unreadable = 1, NotFound = 3 };

    explicit CXmlHelper(std::string text = {});

    int ReadFile(const platform::Path& file);
    int GetError() const { return m_error; }  // of the last operation

    // The next element of this name, from its start tag to its end tag; empty when there is none. An element
    // without attributes is found before those that have some.
    std::string FindFirst(const std::string& name);
    std::string FindNext();
    std::string GetAttribute(const std::string& name);  // "@ID"
    std::string GetText();                              // of the first element
    std::string GetRootName() const;

    // What a path leads to: attributes, elements with their tags, or what they hold.
    std::vector<std::string> GetNodeValues(const CXpathDescriptor& path, bool asXml);
    int CountNodes(const CXpathDescriptor& path) { return int(GetNodeValues(path, true).size()); }
    std::string GetNodeValue(const CXpathDescriptor& path, int index, bool asXml);

private:
    void StripComments();
    std::optional<std::string> FindAttribute(const std::string& name);
    std::string Fail();

    std::string m_text, m_element;
    size_t m_position = 0;
    bool m_hasPlain = true;  // tags without attributes may follow
    int m_error = Found;
};
