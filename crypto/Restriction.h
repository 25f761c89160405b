#pragma once

#include <string>

#include "der/Asn1.h"

namespace CordelCrypto {

// Attributes of the German signature law and of qualified certificates as lines of text. The cursor stands
// on the attribute's SET of values or on the value itself; what is not there is left out of the text.
class CRestriction {
public:
    static std::string getRestriction(CASN1::Cursor value);
    static std::string getRestrictionAdditional(CASN1::Cursor value);
    static std::string getRestrictionAdmission(CASN1::Cursor value, bool separated);
    static std::string getRestrictionIdentity(CASN1::Cursor value);
    static std::string getRestrictionMajority(CASN1::Cursor value);
    static std::string getRestrictionMonetary(CASN1::Cursor value);
    static std::string getRestrictionProkura(CASN1::Cursor value);
};

}
