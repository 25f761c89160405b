#pragma once

#include <vector>

#include "apiext/src/Setting.h"

// A type of document, known by its file extension, and whether it is opened for the operator.
class CDocTypeDscr {
public:
    enum OpenMode { OPEN = 1, DISABLED = 2 };

    CONFIG_SETTING(wxString, GetName, SetName);
    CONFIG_SETTING(wxString, GetExtension, SetExtension);  // without the point
    CONFIG_SETTING(int, GetOpenMode, SetOpenMode, DISABLED);
};

// The document types of an engine.
class CDocTypes {
public:
    std::vector<CDocTypeDscr>& GetDoctypes() { return m_doctypes; }
    void AddDoctype(CDocTypeDscr type) { m_doctypes.push_back(std::move(type)); }
    // The last type with this extension in any case, or null.
    CDocTypeDscr* GetDoctype(const wxString& extension);

private:
    std::vector<CDocTypeDscr> m_doctypes;
};
