#pragma once

#include <wx/string.h>

#include <vector>

// A path like /a/b/@c, cut into its parts.
class CXpathDescriptor {
public:
    explicit CXpathDescriptor(const wxString& path = wxString()) { setXpath(path); }

    wxString getXpath() const { return m_path; }
    void setXpath(const wxString& path);

    int getDepth() const { return static_cast<int>(m_parts.size()); }
    bool isLastOption() const { return m_attribute; }  // a part names an attribute
    const std::vector<wxString>& getPathArray() const { return m_parts; }
    wxString getPathpartAt(int index) const;  // empty when there is no such part

private:
    wxString m_path;
    std::vector<wxString> m_parts;
    bool m_attribute = false;
};
