/*
 * Turns the code of a check into text for the user. Valid codes and warnings get a sentence of
 * success with the warning added; other codes are looked up bit by bit in the tables, and the
 * messages found are joined.
 */
#include "apiext/src/VerificationError.h"

#include "apiext/src/Messages.h"

namespace cordelapi::core {

namespace {

using I18N::CMsg;
using Error = CVerificationError;

// A code bit and the message that explains it; the order is that of the description.
struct Reason {
    uint32_t code;
    int message;
};

// The same three codes as in IsWaring; a new warning needs both places.
const Reason warnings[] = {
    {Error::DEMAIL_LINE_BREAKS, 67}, {Error::REVOKED_AFTER_SIGN, 32}, {Error::NO_OCSP_URL, 33}};

const Reason deMailReasons[] = {{0x40002000, 72}, {0x40000001, 59}, {0x40000002, 60}, {0x40000004, 61},
                                {0x40000008, 62}, {0x40000010, 63}, {0x40000020, 64}, {0x40000040, 65},
                                {0x40000080, 66}, {0x40000100, 67}, {0x40000200, 68}, {0x40000400, 69},
                                {0x40000800, 70}, {0x40001000, 71}, {0x40004000, 73}, {0x40008000, 74}};

const Reason reasons[] = {
    {Error::INTEGRITY_WRONG, 15},     {Error::CERT_CHECK_FAILED, 16},    {Error::REVOKED, 17},
    {Error::CHAIN_FAILED, 18},        {Error::CRL_UNREADABLE, 22},       {Error::OCSP_COMM_ERROR, 24},
    {Error::OCSP_WRONG_RESPONSE, 25}, {Error::CERT_SIGNATURE_WRONG, 27}, {Error::OCSP_ERROR, 26},
    {Error::NAME_WRONG, 20},          {Error::SIGNED_NOT_IN_TIME, 28},   {Error::SIGNED_NOT_IN_CA_TIME, 29},
    {Error::CA_CERT_NOT_FOUND, 30},   {Error::SELF_SIGNED, 97},          {Error::CRL_MISMATCH, 31},
    {Error::NOT_CHECKED, 82},         {Error::CERT_TIME_WRONG, 21}};

template <size_t N>
void append(wxString& text, int code, const Reason (&table)[N]) {
    for (const Reason& reason : table) {
        // A code can match several rows: 0x80000005 holds INTEGRITY_WRONG and REVOKED and gives
        // messages 15 and 17, with a comma between them.
        if (!CVerificationError::hasCode(code, reason.code)) continue;
        text += (text.empty() ? "" : ", ") + CMsg::getMsgText(reason.message);
    }
}

}

wxString CVerificationError::GetErrorString(int code, bool deMail, bool certificate) {
    wxString text;
    if (code == 0 || IsWaring(code)) {
        text = CMsg::getMsgText(deMail        ? CMsg::DE_MAIL_VALID
                                : certificate ? CMsg::CERTIFICATE_VALID
                                              : CMsg::SIGNATURE_VALID);
        append(text, code, warnings);
        return text;
    }
    if (code == UNREADABLE_MESSAGE) return CMsg::getMsgText(CMsg::UNREADABLE_MESSAGE);
    // 8002 is a plain number without the high bit that the tables look for, so it is replaced by
    // the code with the same meaning.
    if (code == OUTSIDE_VALIDITY) code = int(CERT_TIME_WRONG);
    append(text, code, deMailReasons);
    // For De-Mail the general reasons are used only if no De-Mail reason was found.
    if (!deMail || text.empty()) append(text, code, reasons);
    return text;
}

}
