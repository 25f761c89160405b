/*
 * Stores where a visible signature goes and translates hash names into the numbers that the hash
 * setting holds.
 */
#include "apiext/src/SignatureDescriptor.h"

#include <algorithm>

#include "apiext/src/HashAlgorithm.h"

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

// Walks the table from hashAlgorithms() ignoring case; the first match gives the id.
int CSignatureDescriptor::checkSignatureHashAlgo(const wxString& name) {
    for (const auto& digest : hashAlgorithms())
        if (name.IsSameAs(digest.name, false)) return int(digest.id);
    return -1;
}

int CSignatureDescriptor::decodeSignatureHashAlgo(const wxString& name) {
    // max lifts -1 to 0, so an unknown name can't be told from SHA-1 here; ask
    // checkSignatureHashAlgo first.
    return std::max(0, checkSignatureHashAlgo(name));
}

}
