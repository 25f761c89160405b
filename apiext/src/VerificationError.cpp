#include "apiext/src/VerificationError.h"

#include "apiext/src/Messages.h"

namespace cordelapi::core {

namespace {

using I18N::CMsg;

// A code bit and the message that explains it; the order is that of the description.
struct Reason {
    uint32_t code;
    int message;
};

const Reason warnings[] = {{0x40000100, 67}, {0x80040000, 32}, {0x80080000, 33}};

const Reason deMailReasons[] = {{0x40002000, 72}, {0x40000001, 59}, {0x40000002, 60}, {0x40000004, 61},
                                {0x40000008, 62}, {0x40000010, 63}, {0x40000020, 64}, {0x40000040, 65},
                                {0x40000080, 66}, {0x40000100, 67}, {0x40000200, 68}, {0x40000400, 69},
                                {0x40000800, 70}, {0x40001000, 71}, {0x40004000, 73}, {0x40008000, 74}};

const Reason reasons[] = {{0x80000001, 15}, {0x80000002, 16}, {0x80000004, 17}, {0x80000008, 18},
                          {0x80000080, 22}, {0x80000200, 24}, {0x80000400, 25}, {0x80002000, 27},
                          {0x80000800, 26}, {0x80000020, 20}, {0x80004000, 28}, {0x80008000, 29},
                          {0x80010000, 30}, {0x80800000, 97}, {0x80020000, 31}, {0x80001000, 82},
                          {0x80000040, 21}};

template <size_t N>
void append(wxString& text, int code, const Reason (&table)[N]) {
    for (const Reason& reason : table) {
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
    if (code == OUTSIDE_VALIDITY) code = int(CERT_TIME_WRONG);
    append(text, code, deMailReasons);
    if (!deMail || text.empty()) append(text, code, reasons);
    return text;
}

}
