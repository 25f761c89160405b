#pragma once

#include <wx/string.h>

namespace I18N {

// Texts of this library for operators and reports, in the language that the signature provider was set to.
class CMsg {
public:
    enum Language { GERMAN = 0, ENGLISH = 1, SWEDISH = 2 };
    static void setLanguage(Language language);

    enum Id {
        // What a check is doing
        CHECKING_SIGNATURE = 1,  // number, count
        READING_FIELD = 4,
        CHECKING_INTEGRITY = 77,
        CHECKING_CHAIN = 78,
        CHECKING_NAME = 79,
        CHECKING_TIME = 80,
        CHECKING_REVOCATION = 81,

        LEGALLY_BINDING = 5,  // names of key usages up to UNKNOWN_KEY_USAGE
        ELECTRONIC_SIGNATURE = 6,
        KEY_ENCRYPTION = 7,
        DATA_ENCRYPTION = 8,
        KEY_AGREEMENT = 9,
        SIGN_CERTIFICATE = 10,
        SIGN_REVOCATION_LIST = 11,
        ONLY_ENCRYPTION = 12,
        ONLY_DECRYPTION = 13,
        UNKNOWN_KEY_USAGE = 14,

        // What a check may find; the reasons of the code bits are listed in VerificationError.cpp
        SIGNATURE_VALID = 38,
        CERTIFICATE_VALID = 83,
        DE_MAIL_VALID = 76,
        UNREADABLE_MESSAGE = 39,

        DATE_FORMAT = 40,
        TIME_FORMAT = 41,
        DATE_TIME_FORMAT = 58,
        CERTIFICATE_VALIDITY = 84,  // from, to, tested time

        // Trusted lists of certificates
        LIST_INCOMPLETE = 85,
        LIST_CHANGED = 86,
        LIST_NOT_SIGNED = 87,  // reason
        LIST_NOT_CHECKED = 88,
        LIST_FOREIGN_SIGNER = 89,
        LIST_SIGNED_BY = 96  // signer, issuer
    };
    static wxString getMsgText(int id);
};

}
