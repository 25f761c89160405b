#include "core/src/config/DocTypeDscr.h"

CDocTypeDscr* CDocTypes::GetDoctype(const wxString& extension) {
    for (auto type = m_doctypes.rbegin(); type != m_doctypes.rend(); ++type)
        if (type->GetExtension().IsSameAs(extension, false)) return &*type;
    return nullptr;
}
