#pragma once

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// Where a visible signature goes, and the file that says what it looks like.
class CSignaturePosition {
public:
    enum Anchor {
        REL_BOTTOM_LEFT = 0,
        ABS_BOTTOM_LEFT = 1,
        ABS_TOP_LEFT = 2,
        ABS_BOTTOM_RIGHT = 3,
        ABS_TOP_RIGHT = 4
    };
    enum PagePosition { FIRST_PAGE = 0, LAST_PAGE = 1, N_PAGE = 2 };

    CONFIG_SETTING(wxString, getName, setName);
    CONFIG_SETTING(wxString, getDefinition, setDefinition);
    CONFIG_SETTING(int, getAnchor, setAnchor, REL_BOTTOM_LEFT);
    CONFIG_SETTING(int, getXPosition, setXPosition, 0);
    CONFIG_SETTING(int, getYPosition, setYPosition, 0);
    CONFIG_SETTING(bool, getDefault, setDefault, false);
    CONFIG_SETTING(int, getPage, setPage, 0);  // for N_PAGE
    CONFIG_SETTING(int, getPagePosition, setPagePosition, LAST_PAGE);
};

}
