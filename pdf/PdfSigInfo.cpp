/*
 * Keeps plain pointers to signature widgets in a fixed array, without owning them.
 */
#include "pdf/PdfSigInfo.h"

CPdfObj* CPdfSigInfo::GetSignRef(int index) const {
    return index >= 0 && index < MaxSignatures ? m_widgets[index] : nullptr;
}

void CPdfSigInfo::SetSignRef(int index, CPdfObj* widget) {
    if (index >= 0 && index < MaxSignatures) m_widgets[index] = widget;
}
