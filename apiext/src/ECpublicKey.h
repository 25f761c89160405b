#pragma once

#include <wx/object.h>
#include <wx/string.h>

namespace cordelapi::core {

// A named curve.
struct _eccurves {
    int id;  // 0 ends the table
    const char* oid;
    const char* name;
};

// An elliptic-curve public key.
class CECpublicKey : public wxObject {
public:
    static constexpr _eccurves curveTab[] = {
        {1, "1.2.840.10045.3.1.1", "prime192v1"},
        {2, "1.2.840.10045.3.1.2", "prime192v2"},
        {3, "1.2.840.10045.3.1.3", "prime192v3"},
        {0, "", ""},
    };
};

}
