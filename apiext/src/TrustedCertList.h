#pragma once

#include <wx/object.h>

namespace cordelapi::core {

class CCertRaw;

// Entry of a certificate on a trusted list.
class CTrustedCertListItem : public wxObject {};

// A trusted list of certificates. None can be read yet, so nothing is found on it.
class CTrustedCertList : public wxObject {
public:
    const CTrustedCertListItem* findTrustedCertRaw(const CCertRaw*) const { return nullptr; }
};

}
