#include "apiext/src/SignatureDescriptor.h"

#include <algorithm>

namespace cordelapi::core {

void CSignatureDescriptor::setFormfieldOrigin(int anchor, int x, int y, int width, int height) {
    m_anchor = anchor;
    m_x = x;
    m_y = y;
    m_width = width;
    m_height = height;
}

void CSignatureDescriptor::setFormfieldPage(int pageId, int pageNumber) {
    m_pageId = pageId;
    m_pageNumber = pageNumber;
}

void CSignatureDescriptor::setFormfields(const CSignatureFormField* fields) {
    fields ? void(m_formfields = *fields) : m_formfields.reset();
}

void CSignatureDescriptor::clearFormfields() {
    m_formfields.reset();
    setFormfieldOrigin(0, 0, 0, 0, 0);
    m_pageNumber = 0;
}

int CSignatureDescriptor::checkSignatureHashAlgo(const wxString& name) {
    const char* const names[] = {"SHA-1", "SHA-256", "SHA-384", "SHA-512", "RIPEMD-160"};
    const auto found = std::find_if(std::begin(names), std::end(names),
                                    [&](const char* n) { return name.IsSameAs(n, false); });
    return found == std::end(names) ? -1 : int(found - names);
}

int CSignatureDescriptor::decodeSignatureHashAlgo(const wxString& name) {
    return std::max(0, checkSignatureHashAlgo(name));
}

}
