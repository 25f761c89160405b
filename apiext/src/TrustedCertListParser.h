/*
 * Declares a reader driven by XML events, whose state between events lies in its members.
 */
#pragma once

#include "apiext/src/TrustedCertList.h"
#include "apiext/src/XMLElementReader.h"

namespace cordelapi::core {

// Reads a "qestsl" file into a trusted list.
class CTrustedCertListParser : public CXMLElementReader {
public:
    bool read(const wxString& file, CTrustedCertList* list, wxString& message);

private:
    enum Place { NOWHERE, INFORMATIONS, LIST, CERTIFICATE, SIGNATURE };

    void startElement(const wxString& name) override;
    void characters(const wxString& text) override;
    void endElement(const wxString& name) override;

    // Borrowed from the caller of read; the handlers use it without a check, so it must not be
    // null.
    CTrustedCertList* m_list = nullptr;
    CTrustedCertListItem m_item;
    Place m_place = NOWHERE;
    wxString m_element;
};

}
