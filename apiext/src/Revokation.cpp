#include "apiext/src/Revokation.h"

#include "apiext/src/Text.h"
#include "der/Asn1.h"

namespace cordelapi::core {

CRevokation::CRevokation(Source source, const wxString& url, Response response)
    : m_response(std::move(response)) {
    setSource(source);
    setUrl(url);
}

wxString CRevokation::getResponseHexStr() const {
    return m_response ? text::fromLatin1(CASN1::toHex(*m_response)) : wxString();
}

}
