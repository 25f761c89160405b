#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

namespace cordelapi::core {

class CAlgorithmSuitability;
class CCertRaw;
class CSignatureInfoItem;

// What a signature was made with, and until when that is suitable: for signing, and for checking what was
// signed. Dates are invalid and names empty when the signature or its signer can't be read.
struct SignatureAlgorithms {
    struct Algorithm {
        wxString name;
        wxDateTime signing, checking;
    };
    Algorithm digest, cipher;

    SignatureAlgorithms(const CSignatureInfoItem* signature, const CCertRaw* signer,
                        const CAlgorithmSuitability* policy);
};

// The same for who holds the result of a check.
class CAlgorithmsOfResult {
public:
    wxString getDigestAlgoName() const { return algorithms().digest.name; }
    wxString getCipherAlgoName() const { return algorithms().cipher.name; }
    wxDateTime getDigestAlgoSuitability() const { return algorithms().digest.signing; }
    wxDateTime getCipherAlgoSuitability() const { return algorithms().cipher.signing; }
    wxDateTime getDigestAlgoSuitabilityVerify() const { return algorithms().digest.checking; }
    wxDateTime getCipherAlgoSuitabilityVerify() const { return algorithms().cipher.checking; }

protected:
    ~CAlgorithmsOfResult() = default;

private:
    virtual SignatureAlgorithms algorithms() const = 0;
};

}
