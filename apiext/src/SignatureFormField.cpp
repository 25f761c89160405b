/*
 * Copies the elements of a visible signature into the field and hands them out again through a
 * cursor that the caller keeps. It also maps an element's text to the id of its placeholder.
 */
#include "apiext/src/SignatureFormField.h"

namespace cordelapi::core {

namespace {

void assign(std::optional<CSignatureFormFieldElement>& held, const CSignatureFormFieldElement* element) {
    element ? void(held = *element) : held.reset();
}

}

int CSignatureFormFieldElement::getContentId() const {
    static const struct {
        const char* text;
        ContentId id;
    } placeholders[] = {
        {"CERT:DN", CERT_DN},
        {"CERT:SERIAL", CERT_SERIAL},
        {"CERT:ISSUER", CERT_ISSUER},
        {"CERT:ORG", CERT_ORG},
        {"CERT:OU", CERT_OU},
        {"CERT:EMAIL", CERT_EMAIL},
        {"CERT:FINGERPRINT", CERT_FINGERPRINT},
        {"SIG:DATE", SIG_DATE},
        {"SIG:REASON", SIG_REASON},
        {"SIG:LOCATION", SIG_LOCATION},
        {"SIG:DATETZ", SIG_DATETZ},
        {"SIG:DATEUTC", SIG_DATEUTC},
    };
    for (const auto& placeholder : placeholders) {
        // The whole content has to match, in either case: "sig:date" gives 10, but "Date:
        // SIG:DATE" stays literal.
        if (getContent().IsSameAs(placeholder.text, false)) return placeholder.id;
    }
    return LITERAL;
}

void CSignatureFormField::addElement(const CSignatureFormFieldElement* element) {
    if (element) m_elements.push_back(*element);
}

void CSignatureFormField::setBackground(const CSignatureFormFieldElement* element) {
    assign(m_background, element);
}

void CSignatureFormField::setSignature(const CSignatureFormFieldElement* element) {
    assign(m_signature, element);
}

const CSignatureFormFieldElement* CSignatureFormField::getFirstElement(int& cursor) const {
    cursor = 0;
    return getNextElement(cursor);
}

const CSignatureFormFieldElement* CSignatureFormField::getNextElement(int& cursor) const {
    const int current = cursor;
    const bool found = current >= 0 && current < getElementCount();
    // The cursor turns to -1 along with the last element. With two elements it goes 0, 1, -1, and
    // a further call returns null and leaves -1. The pointer is into the vector, so addElement may
    // invalidate it.
    cursor = found && current + 1 < getElementCount() ? current + 1 : -1;
    return found ? &m_elements[size_t(current)] : nullptr;
}

}
