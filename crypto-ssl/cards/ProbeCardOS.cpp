#include <algorithm>

#include "crypto-ssl/cards/CardProbe.h"

namespace CordelCryptoSSL {

namespace {

using namespace words;

// clang-format off
constexpr CertRow cardOS43Qualified[] = {  // subtypes 22 to 25
    {"3F005015430443F1", "Qualified Cert", "3F001FFF0102", "3F001FFF0102", 0x81, 0x02, 2048, 200, asCard},
};

constexpr CertRow cardOS43Qualified28[] = {  // 28 and 29
    {"3F005015430443F1", "Qualified Cert", "3F001FFFC100", "3F001FFFC100", 0x81, 0x02, 2048, 200, asCard},
};

constexpr CertRow cardOS43Others[] = {
    {"3F00501543044301", "Advanced Cert",     "3F00501550724B010101", "3F00501550724B010101", 0x01,  0x01,  2048, 204, no},
    {"3F00501543044302", "Auth Cert",         "3F00501550724B010101", "3F00501550724B010101", 0x01,  0x01,  2048, 204, no},
    {"3F0050154304C008", "DS CA Cert",        "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
    {"3F0050154304C708", "Root DS CA Cert",   "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
    {"3F0050154304C00F", "Enc CA Cert",       "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
    {"3F0050154304C70F", "Root Enc CA Cert",  "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
    {"3F0050154304C00E", "Auth CA Cert",      "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
    {"3F0050154304C70E", "Root Auth CA Cert", "3F00501550724B01",     "3F002F02",             noKey, noKey, 2048, 204, no},
};

constexpr CertRow cardOS43Siemens[] = {
    {"3F00501543044301", "Qualified Cert", "3F00501550724B015501", "3F00501550724B015501", 0x81, 0x01, 2048, 200, no},
};

constexpr CertRow cardOS43QSign[] = {
    {"3F001003C008", "Qualified Cert", "3F001003B100", "3F001003B100", 0x81, 0x01, 2048, 200, asCard},
};

constexpr PinRow cardOS43Pins20[] = {
    {202, other, "3F002F02",     0x01, global},
    {200, sign,  "3F001FFF0101", 0x83, local},
};

constexpr PinRow cardOS43Pins21[] = {
    {200, sign, "3F00501550724B015501", 0x81, local},
};

constexpr PinRow cardOS43Pins22[] = {
    {221, other, "3F002F02",     0x01, global},
    {222, sign,  "3F001FFF0102", 0x81, local},
};

constexpr PinRow cardOS43Pins26[] = {
    {202, other, "3F002F02",             0x01, global},
    {202, other, "3F00501550724B035503", 0x81, local},
    {202, other, "3F00501550724B015501", 0x81, local},
    {200, sign,  "3F001FFFC100",         0x81, local},
};

constexpr PinRow cardOS43Pins28[] = {
    {221, other, "3F002F02",     0x01, global},
    {222, sign,  "3F001FFFC100", 0x81, local},
};

constexpr PinRow cardOS43Pins40[] = {
    {200, other, "3F00501550724B025502", 0x81, local},
    {200, sign,  "3F001FFFC100",         0x81, local},
};

constexpr PinRow cardOS43Pins41[] = {
    {200, sign, "3F00501550724B025502", 0x81, local},
};

constexpr CertRow cardOS44Certs50[] = {
    {"3F0020002001000C", "Root CA Cert",       "3F0020002001000C",     "3F0020002001000C",     noKey, noKey, 2048, 204, no},
    {"3F0020002001000E", "VPKI CA Cert",       "3F0020002001000E",     "3F0020002001000E",     noKey, noKey, 2048, 204, no},
    {"3F0020002001002A", "Qualified Cert",     "3F002000200100260001", "3F002000200100260001", 0x81,  0x01,  2048, 202, asCard},
    {"3F00200020010010", "Auth Cert",          "3F00200020010010",     "3F00200020010010",     0x81,  0x01,  2048, 202, no},
    {"3F00200020010012", "E-Mail Sig Cert",    "3F00200020010012",     "3F00200020010012",     0x81,  0x01,  2048, 202, no},
    {"3F00200020010018", "E-Mail Cipher Cert", "3F00200020010018",     "3F00200020010018",     0x81,  0x01,  2048, 202, no},
    {"3F00200020010024", "Advanced Cert",      "3F00200020010024",     "3F00200020010024",     0x81,  0x01,  2048, 202, no},
};

constexpr CertRow cardOS44Qualified51[] = {
    {"3F00501543044301", "Qualified Cert", "3F00501550724B015501", "3F00501550724B015501", 0x81, 0x01, 2048, 200, no},
};

constexpr CertRow cardOS44Authorities51[] = {
    {"3F00501543044302", "Root CA Cert", "3F00501543044302", "3F00501543044302", noKey, noKey, 2048, 204, no},
    {"3F00501543044303", "Sig CA Cert",  "3F00501543044303", "3F00501543044303", noKey, noKey, 2048, 204, no},
};

constexpr CertRow cardOS44Signature52[] = {
    {"3F00501543044303", "Sig Cert", "3F00501550724B025502", "3F00501550724B02", 0x81, 0x02, 2048, 200, no},
};

constexpr PinRow cardOS44Pins50[] = {
    {202, other, "3F00200020010010", 0x81, global},
};

constexpr PinRow cardOS44Pins51[] = {
    {200, sign, "3F00501550724B015501", 0x81, local},
};

constexpr PinRow cardOS44Pins52[] = {
    {200, sign, "3F00501550724B02", 0x81, local},
};

constexpr CertRow cardOS50Certs[] = {
    {"3F001FFEC001", "Qualified Cert", "3F001FFF", "3F001FFF", 0x81, 0x81, 0, 200, asCard},
    {"3F001FFEC101", "Auth Cert",      "3F001FFD", "3F000011", 0x11, 0x12, 0, 230, no},
};

constexpr PinRow cardOS50Pins[] = {
    {200, sign,  "3F001FFF", 0x81, local},
    {230, other, "3F000011", 0x11, global},
};

constexpr CertRow cardOS54Certs[] = {
    {"3F0001030201", "Qualified Cert", "3F000101", "3F000101", 0x87, 0x02, 0, 200, asCard},
    {"3F0001030204", "Auth Cert",      "3F000102", "3F00",     0x83, 0x03, 0, 230, asCard},
};

constexpr PinRow cardOS54Pins[] = {
    {200, sign,  "3F000101", 0x87, local},
    {230, other, "3F00",     0x83, global},
};

constexpr CertRow cardOS60Certs[] = {
    {"3F0001030201", "Qualified Cert", qualified, qualified, 0x87, 0x02, 0, 200, asCard, 0, qualified},
    {"3F0001030204", "Auth Cert",      eSign,     eSign,     0x91, 0x03, 0, 230, asCard, 0, eSign},
};

constexpr PinRow cardOS60Pins[] = {
    {200, sign,  qualified, 0x87, local},
    {230, other, eSign,     0x91, global},
};

constexpr LabelRow cardOS50Labels[] = {
    {"D-TRUST Card V3.1 standard",  77, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card V3.1 batch100",  78, false, CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card V3.1 multicard", 79, false, CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card V3.4 standard",  80, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card V3.4 multicard", 81, false, CSC_Profile::RSASSA_PSS},
};

constexpr LabelRow cardOS54Labels[] = {
    {"D-TRUST Card 4.1 Std. RSA",  82, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 4.1 M100 ECC",  83, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 4.1 Multi ECC", 84, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 4.4 Std. RSA",  85, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 4.4 Multi ECC", 86, false, CSC_Profile::ECDSA},
};

constexpr LabelRow cardOS60Labels[] = {
    {"D-TRUST Card 5.1 Std. RSA",  90, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 5.1 M100 ECC",  91, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 5.1 Multi ECC", 92, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 5.4 Std. RSA",  93, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 5.4 Multi ECC", 94, false, CSC_Profile::ECDSA},
};
// clang-format on

struct OldLabelRow {
    std::string_view label;
    bool isWhole;  // else the card's label goes on
    int cardSubType;
    bool singleSign = true;
};

constexpr OldLabelRow cardOS43Labels[] = {
    {"SignCard single", false, 20},
    {"SignCard mult", false, 20, false},
    {"PKCS15andSigG", false, 20, false},
    {"TC QSign", true, 27},
    {"TC QSign unlimited", false, 26, false},
    {"D-SIGN multicard 2.0 2ce", true, 28, false},
    {"D-SIGN multicard", false, 22, false},
    {"D-TRUST multicard", false, 23, false},
    {"D-TRUST card 2.4 2ce", false, 29},
    {"D-TRUST card", false, 25},
    {"Vorlund", false, 20},
    {"SwissSignID", false, 40, false},
    {"SuisseID", false, 41, false},
};

}

void CardProbe::cardOS43() {
    const CPkcs15DfTi* token = readToken();
    if (!token) return;
    m_found.cardNum = m_card.GetCardNum();
    const std::string& label = token->label;
    const auto* row = std::ranges::find_if(cardOS43Labels, [&](const OldLabelRow& row) {
        return row.isWhole ? label == row.label : label.starts_with(row.label);
    });
    if (row != std::end(cardOS43Labels)) {
        m_found.cardSubType = row->cardSubType;
        m_singleSign = row->singleSign;
    } else if (token->manufacturerID.starts_with("Siemens")) {
        m_found.cardSubType = 21;
    }

    const int subType = m_found.cardSubType;
    switch (subType) {
        case 0:
            return;
        case 20:
            addListed();
            return add(cardOS43Pins20);
        case 40:
            addListed();
            return add(cardOS43Pins40);
        case 41:
            addListed();
            return add(cardOS43Pins41);
        case 21:
            add(cardOS43Siemens[0], subType);
            return add(cardOS43Pins21);
        case 26:
        case 27:
            addListed();
            add(cardOS43QSign[0], subType);
            return add(cardOS43Pins26);
        case 28:
        case 29:
            addFound(cardOS43Qualified28, subType);
            addFound(cardOS43Others, subType);
            return add(cardOS43Pins28);
        default:
            addFound(cardOS43Qualified, subType);
            addFound(cardOS43Others, subType);
            return add(cardOS43Pins22);
    }
}

void CardProbe::cardOS44() {
    if (exists("3F00200020010001")) {
        m_found.cardSubType = 50;
        addFound(cardOS44Certs50, 50);
        return add(cardOS44Pins50);
    }
    const CPkcs15DfTi* token = exists("3F0050155600") ? readToken() : nullptr;
    if (!token) return;
    if (token->manufacturerID.starts_with("Siemens")) {
        m_found.cardSubType = 51;
        add(cardOS44Qualified51[0], 51);
        addFound(cardOS44Authorities51, 51);
        add(cardOS44Pins51);
    } else if (token->manufacturerID.starts_with("SwissSign")) {
        m_found.cardSubType = 52;
        add(cardOS44Signature52[0], 52);
        add(cardOS44Pins52);
    }
}

void CardProbe::cardOS50() {
    recogniseLabel(cardOS50Labels);
    if (m_found.cardSubType) addFound(cardOS50Certs, 15, cardOS50Pins);
}

void CardProbe::cardOS54() {
    recogniseLabel(cardOS54Labels);
    const int subType = m_found.cardSubType;
    if (subType) addFound(std::span(cardOS54Certs).first(subType <= 84 ? 2 : 1), 16, cardOS54Pins);
}

void CardProbe::cardOS60() {
    recogniseLabel(cardOS60Labels);
    const int subType = m_found.cardSubType;
    if (!subType) return;
    m_found.paceType = CSC_Profile::CAN;
    addFound(std::span(cardOS60Certs).first(subType <= 92 ? 2 : 1), 20, cardOS60Pins);
}

}
