#include "core/src/config/FilestoreProperties.h"

#include <algorithm>

void CFilestoreProperties::SetPriority(int seconds) {
    m_priority = std::clamp(seconds, cMinPriority, cMaxPriority);
}
