#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// The digest algorithm that one signer of a signature used.
class CSignerHashAlgo : public wxObject {
public:
    CSignerHashAlgo(int signer, int algorithm, const wxString& oid)
        : m_signer(signer), m_algorithm(algorithm), m_oid(oid) {}

    int getSigner() const { return m_signer; }
    // 0 unknown, 1 SHA-1, 2 RIPEMD-160, 3 MD5, 4 SHA-256, 5 SHA-384, 6 SHA-512
    int getHashAlgoID() const { return m_algorithm; }
    wxString getOID() const { return m_oid; }

private:
    int m_signer;
    int m_algorithm;
    wxString m_oid;
};

}
