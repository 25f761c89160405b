#pragma once

#include "apiext/src/Setting.h"

// What ends a signing session by itself.
class CSignatureSessionConstraint {
public:
    enum Mode { NONE = 1, DOCUMENT_COUNT = 2, TIMESPAN = 3, ENDDATE = 4, ASK_AT_STARTUP = 5 };

    CSignatureSessionConstraint() = default;
    explicit CSignatureSessionConstraint(int mode, int limit = 0) : m_GetMode(mode), m_GetLimit(limit) {}

    CONFIG_SETTING(int, GetMode, SetMode, NONE);
    CONFIG_SETTING(int, GetLimit, SetLimit, 0);  // documents, or minutes for TIMESPAN
};
