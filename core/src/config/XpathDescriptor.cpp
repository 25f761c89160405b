#include "core/src/config/XpathDescriptor.h"

#include <wx/tokenzr.h>

void CXpathDescriptor::setXpath(const wxString& path) {
    m_path = path;
    m_parts.clear();
    m_attribute = false;
    wxStringTokenizer parts(path, "/", wxTOKEN_STRTOK);
    while (parts.HasMoreTokens()) {
        m_parts.push_back(parts.GetNextToken());
        m_attribute |= m_parts.back().StartsWith("@");
    }
}

wxString CXpathDescriptor::getPathpartAt(int index) const {
    return index >= 0 && index < getDepth() ? m_parts[index] : wxString();
}
