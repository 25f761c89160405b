/*
 * Defines the result codes of the checks and the questions that can be asked of them. Most codes
 * are sets of bits with a high bit for their family, 0x80000000 for the general ones and
 * 0x40000000 for De-Mail, so one int can hold several findings. hasCode asks whether a finding is
 * among them, is whether it is the only one.
 */
#pragma once

#include <wx/string.h>

#include <cstdint>

namespace cordelapi::core {

// Reads the results of checks: 0 for valid, else bits that name what was found.
class CVerificationError {
public:
    // Each value is its family bit and one more bit, so values of a family can be joined with "|":
    // INTEGRITY_WRONG and REVOKED make 0x80000005. As an int, the general codes are negative.
    enum Code : uint32_t {
        INTEGRITY_WRONG = 0x80000001,
        CERT_CHECK_FAILED = 0x80000002,
        REVOKED = 0x80000004,
        CHAIN_FAILED = 0x80000008,
        SERVER_CONN_FAILED = 0x80000010,
        NAME_WRONG = 0x80000020,
        CERT_TIME_WRONG = 0x80000040,
        CRL_UNREADABLE = 0x80000080,
        CRL_EXPIRED = 0x80000100,
        OCSP_COMM_ERROR = 0x80000200,
        OCSP_WRONG_RESPONSE = 0x80000400,
        OCSP_ERROR = 0x80000800,
        NOT_CHECKED = 0x80001000,  // the signature of a message that is broken anyway
        CERT_SIGNATURE_WRONG = 0x80002000,
        SIGNED_NOT_IN_TIME = 0x80004000,
        SIGNED_NOT_IN_CA_TIME = 0x80008000,
        CA_CERT_NOT_FOUND = 0x80010000,
        CRL_MISMATCH = 0x80020000,
        REVOKED_AFTER_SIGN = 0x80040000,
        NO_OCSP_URL = 0x80080000,
        SELF_SIGNED = 0x80800000,

        DEMAIL_LINE_BREAKS = 0x40000100,  // and others, as demail/DeMailVerifier.h has them
        DEMAIL_NOT_SIGNED = 0x40000200,
        NO_DEMAIL = 0x40002000
    };
    // Beside them
    static constexpr int OUTSIDE_VALIDITY = 8002;
    // A plain number like the one above, to be compared as a whole and not by bits.
    static constexpr int NO_SIGNATURES = 8006;
    static constexpr int UNREADABLE_MESSAGE = -22;

    // The flag for certificates changes only the sentence for valid codes, and De-Mail goes before
    // it.
    static wxString GetErrorString(int code, bool deMail = false, bool certificate = false);
    static wxString GetCertErrorString(int code) { return GetErrorString(code, false, true); }
    static wxString GetDeMailErrorString(int code) { return GetErrorString(code, true, false); }

    // These codes count as warnings when they stand alone.
    static bool IsWaring(int code) {
        // REVOKED_AFTER_SIGN together with REVOKED, 0x80040004, is no warning.
        return is(code, DEMAIL_LINE_BREAKS) || is(code, REVOKED_AFTER_SIGN) || is(code, NO_OCSP_URL);
    }
    // Another set than that of IsWaring: SELF_SIGNED is in it, NO_OCSP_URL and the De-Mail line
    // breaks are not.
    static bool IsWaringOnly(int code) { return is(code, REVOKED_AFTER_SIGN) || is(code, SELF_SIGNED); }
    // Plain numbers such as UNREADABLE_MESSAGE count as errors too.
    static bool IsDeMailError(int code) { return code != 0 && !is(code, DEMAIL_LINE_BREAKS); }

    static bool IscaCertNotFound(int code) {
        // A self-signed certificate is treated like one whose issuer is missing.
        return hasCode(code, CA_CERT_NOT_FOUND) || hasCode(code, SELF_SIGNED);
    }
    static bool IsSelfSignedSignCert(int code) { return hasCode(code, SELF_SIGNED); }
    static bool IscertCheckFailed(int code) { return hasCode(code, CERT_CHECK_FAILED); }
    static bool IscertChainFailed(int code) { return hasCode(code, CHAIN_FAILED); }
    static bool IscertSubjectWrong(int code) { return hasCode(code, NAME_WRONG); }
    static bool IscertTimeWrong(int code) {
        return hasCode(code, CERT_TIME_WRONG) || code == OUTSIDE_VALIDITY;
    }
    static bool IscertSignatWrong(int code) { return hasCode(code, CERT_SIGNATURE_WRONG); }
    static bool IsintegrityWrong(int code) { return hasCode(code, INTEGRITY_WRONG); }
    // Asks for a revoked certificate; unreadable, expired and mismatched lists have their own
    // questions below.
    static bool IscrlCheckFailed(int code) { return hasCode(code, REVOKED); }
    static bool IscrlUnreadable(int code) { return hasCode(code, CRL_UNREADABLE); }
    static bool IscrlExpired(int code) { return hasCode(code, CRL_EXPIRED); }
    static bool IscrlMismatchError(int code) { return hasCode(code, CRL_MISMATCH); }
    static bool IsserverConnFailed(int code) { return hasCode(code, SERVER_CONN_FAILED); }
    static bool IsocspCommError(int code) { return hasCode(code, OCSP_COMM_ERROR); }
    static bool IsocspWrongResponse(int code) { return hasCode(code, OCSP_WRONG_RESPONSE); }
    static bool IsocspError(int code) { return hasCode(code, OCSP_ERROR); }
    static bool IsnoOCSPUrl(int code) { return hasCode(code, NO_OCSP_URL); }
    static bool IsrevokedAfterSign(int code) { return hasCode(code, REVOKED_AFTER_SIGN); }
    static bool IssignNotInTime(int code) { return hasCode(code, SIGNED_NOT_IN_TIME); }
    static bool IssignNotInCATime(int code) { return hasCode(code, SIGNED_NOT_IN_CA_TIME); }

    // Never for the small negative codes such as UNREADABLE_MESSAGE, which are no sets of bits.
    static bool hasCode(int code, uint32_t bits) {
        // All bits must be there, the family bit included, so 0x40000004 from De-Mail isn't taken
        // for REVOKED. As unsigned, -22 is 0xFFFFFFEA and fails the limit; without it, its many
        // set bits would match nearly every code.
        return uint32_t(code) < 0xF0000000 && (uint32_t(code) & bits) == bits;
    }

private:
    static bool is(int code, Code other) { return uint32_t(code) == other; }
};

}
