#include <algorithm>

#include "crypto-ssl/cards/CardProbe.h"

namespace CordelCryptoSSL {

namespace {

using namespace words;

// clang-format off
constexpr CertRow starCos30Certs[] = {
    {"3F003F01C000", "SigG Cert",          "3F003F01C000", "3F003F01C000", 0x81,  0x84,  2048, 200, asCard},
    {"3F003F01C001", "SigG2 Cert",         "3F003F01C001", "3F003F01C001", 0x81,  0x85,  2048, 200, asCard},
    {"3F003F01C008", "SigG CA Cert",       "3F003F01C008", "3F003F01C008", noKey, noKey, 2048, 202, no},
    {"3F003F01C00E", "SigG Root Cert",     "3F003F01C00E", "3F003F01C00E", noKey, noKey, 2048, 202, no},
    {"3F003F01C500", "Auth Cert",          "3F003F01C500", "3F003F01C500", 0x01,  0x86,  2048, 202, no},
    {"3F003F01C508", "Auth CA Cert",       "3F003F01C008", "3F003F01C008", noKey, noKey, 2048, 202, no},
    {"3F003F01C50E", "Auth Root Cert",     "3F003F01C00E", "3F003F01C00E", noKey, noKey, 2048, 202, no},
    {"3F003F01C200", "Decipher Cert",      "3F003F01C200", "3F003F01C200", 0x01,  0x93,  2048, 202, no},
    {"3F003F01C208", "Decipher CA Cert",   "3F003F01C008", "3F003F01C008", noKey, noKey, 2048, 202, no},
    {"3F003F01C20E", "Decipher Root Cert", "3F003F01C00E", "3F003F01C00E", noKey, noKey, 2048, 202, no},
};

constexpr PinRow starCos30Pins[] = {
    {200, sign,  "3F003F01C000", 0x81, local},
    {200, sign,  "3F003F01C001", 0x81, local},
    {202, other, "3F003F01C500", 0x01, global},
    {202, other, "3F003F01C200", 0x01, global},
};

constexpr CertRow starCos32Qualified[] = {
    {"3F003F04C000", "Qualified Cert", "3F003F04C000", "3F003F04C000", 0x81, 0x84, 2048, 200, asCard},
};

constexpr CertRow starCos32Others[] = {
    {"3F003F04C008", "Qualified Cert CA",      "3F003F04C000", "3F003F04C000", noKey, noKey, 2048, 200, yes},
    {"3F003F04C00E", "Qualified Cert Root CA", "3F003F04C000", "3F003F04C000", noKey, noKey, 2048, 200, yes},
    {"3F003F01C500", "Auth Cert",              "3F003F01C500", "3F003F01C500", 0x01,  0x86,  2048, 202, no},
    {"3F003F01C200", "Decipher Cert",          "3F003F01C200", "3F003F01C200", 0x01,  0x93,  2048, 202, no},
    {"3F003F01C508", "Auth Cert CA",           "3F003F01C500", "3F003F01C500", noKey, noKey, 2048, 202, no},
    {"3F003F01C50E", "Auth Cert Root CA",      "3F003F01C500", "3F003F01C500", noKey, noKey, 2048, 202, no},
};

constexpr CertRow starCos32Others11[] = {
    {"3F003F02C500", "Auth Cert",     "3F003F02C500", "3F003F02C500", 0x01, 0x82, 2048, 202, no},
    {"3F003F02C200", "Decipher Cert", "3F003F02C200", "3F003F02C200", 0x01, 0x83, 2048, 202, no},
};

constexpr PinRow starCos32Pins[] = {
    {202, other, "3F002F02",     0x01, global},
    {200, sign,  "3F003F04C000", 0x81, local},
};

constexpr CertRow starCos34Auth[] = {
    {"3F001501C100", "Auth Cert",    "3F000FFF",     "3F000FFF",     0x01,  0x81,  2048, 202, no, 1},
    {"3F001501C101", "Auth Cert CA", "3F001501C101", "3F001501C101", noKey, noKey, 2048, 202, no},
    {"3F001501C102", "Auth Cert CA", "3F001501C102", "3F001501C102", noKey, noKey, 2048, 202, no},
};

constexpr CertRow starCos34Qualified[] = {
    {"3F001501C103", "Qualified Cert",    "3F000604",     "3F000604",     0x81,  0x84,  2048, 200, asCard, 1},
    {"3F001501C104", "Qualified Cert CA", "3F001501C104", "3F001501C104", noKey, noKey, 2048, 200, yes},
    {"3F001501C105", "Qualified Root CA", "3F001501C105", "3F001501C105", noKey, noKey, 2048, 200, yes},
};

constexpr PinRow starCos34AuthPin[] = {
    {202, other, "3F000FFF", 0x01, local},
};

constexpr PinRow starCos34QualifiedPin[] = {
    {200, sign, "3F000604", 0x81, local},
};

constexpr CertRow starCos35Certs74[] = {
    {"3F000604C001", "Signing Cert",    "3F000604C001", "3F000604C001", 0x81,  0x84,  2048, 200, asCard},
    {"3F000604C011", "Signing Cert CA", "3F000604C011", "3F000604C011", noKey, noKey, 2048, 200, yes},
    {"3F000608C003", "Auth Cert",       "3F000608C003", "3F000608C003", 0x06,  0x82,  2048, 202, no},
    {"3F000608C001", "Auth Cert CA",    "3F000608C001", "3F000608C001", noKey, noKey, 2048, 202, yes},
};

constexpr CertRow starCos35Certs76[] = {
    {"3F000604C000", "Signing Cert", "3F000604C000", "3F000604C000", 0x81, 0x84, 2048, 200, asCard},
    {"3F000608C200", "Enc Cert",     "3F000608C200", "3F000608C200", 0x06, 0x82, 2048, 202, no},
    {"3F000608C500", "Auth Cert",    "3F000608C500", "3F000608C500", 0x06, 0x82, 2048, 202, no},
};

constexpr PinRow starCos35Pins74[] = {
    {202, other, "3F002F02",     0x06, global},
    {200, sign,  "3F000604C001", 0x81, local},
};

constexpr PinRow starCos35Pins76[] = {
    {202, other, "3F002F02",     0x06, global},
    {200, sign,  "3F000604C000", 0x81, local},
};

constexpr CertRow starCos37Certs[] = {
    {"C006", "Signing Cert", qualified, qualified, 0x81, 0x86, 2048, 200, asCard, 0, qualified},
    {"C506", "Auth Cert",    eSign,     eSign,     0x01, 0x86, 2048, 230, asCard, 0, eSign},
};

constexpr PinRow starCos37Pins[] = {
    {200, sign,  qualified, 0x81, local},
    {230, other, eSign,     0x01, local},
};

constexpr CertRow starCos37DTrustCerts[] = {
    {"3F0001030201", "Qualified Cert", qualified, qualified, 0x81, 0x11, 0, 200, asCard, 0, qualified},
    {"3F0001030204", "Auth Cert",      eSign,     eSign,     0x82, 0x17, 0, 230, asCard, 0, eSign},
};

constexpr PinRow starCos37DTrustPins[] = {
    {200, sign,  qualified, 0x81, local},
    {203, other, eSign,     0x82, local},
};

constexpr LabelRow starCos37DTrustLabels[] = {
    {"D-TRUST Card 6.1 Std. RSA",  95, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 6.1 M100 ECC",  96, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 6.1 Multi ECC", 97, false, CSC_Profile::ECDSA},
    {"D-TRUST Card 6.4 Std. RSA",  98, true,  CSC_Profile::RSASSA_PSS},
    {"D-TRUST Card 6.4 Multi ECC", 99, false, CSC_Profile::ECDSA},
};
// clang-format on

}

// A control reference of the key, whose tag 9F22 counts its signatures for one PIN.
bool CardProbe::isSingleInRecord(const char* path, int number) {
    constexpr uint8_t tag[] = {0x9F, 0x22}, one[] = {0x01, 0x01};
    const Bytes record = exists(path) ? m_card.ReadRecord(number).value_or(Bytes()) : Bytes();
    const auto found = std::ranges::search(record, tag);
    return record.end() - found.end() >= 2 && std::equal(one, one + 2, found.end());
}

void CardProbe::starCos30() {
    m_found.cardNum = m_card.GetCardNum();
    m_singleSign = isSingleInRecord("3F003F010013", 3);
    m_found.cardSubType = m_singleSign ? 6 : 13;
    addFound(starCos30Certs, m_found.cardSubType);
    add(starCos30Pins);
}

void CardProbe::starCos32() {
    m_found.cardNum = m_card.GetCardNum();
    m_singleSign = isSingleInRecord("3F003F040015", 1);
    if (hasCert("3F003F02C200"))
        m_found.cardSubType = 11;
    else if (hasCert("3F003F01C200") && hasCert("3F003F01C208"))
        m_found.cardSubType = m_singleSign ? 30 : 32;
    const int subType = m_found.cardSubType;
    add(std::span(starCos32Pins).first(1));
    addFound(starCos32Qualified, subType, std::span(starCos32Pins).last(1));
    if (subType == 11)
        addFound(starCos32Others11, subType);
    else
        addFound(starCos32Others, subType);
}

// The card number tells what is on the card.
void CardProbe::starCos34() {
    m_found.cardNum = m_card.GetCardNum();
    constexpr std::pair<std::string_view, int> kinds[] = {
        {"92760032101", 60}, {"92760032102", 61}, {"92760032103", 63}, {"92760032104", 62}};
    const auto* kind =
        std::ranges::find_if(kinds, [&](const auto& row) { return m_found.cardNum.starts_with(row.first); });
    if (kind == std::end(kinds)) return;
    const int subType = m_found.cardSubType = kind->second;
    m_singleSign = subType <= 61;
    for (const CertRow& row : starCos34Auth) add(row, subType);
    add(starCos34AuthPin);
    if (subType == 60) return;
    for (const CertRow& row : starCos34Qualified) add(row, subType);
    add(starCos34QualifiedPin);
}

void CardProbe::starCos35() {
    m_found.cardNum = m_card.GetCardNum();
    if (exists("3F000604C001") && exists("3F000608C003")) {
        m_found.cardSubType = 74;
        m_singleSign = false;
        addFound(starCos35Certs74, 74);
        add(starCos35Pins74);
    } else if (exists("3F000604C000") && exists("3F000608C200")) {
        m_found.cardSubType = 76;
        const auto data = m_card.GetData(0x9F, 0x67);
        m_singleSign = !data || data->size() < 5 || (*data)[3] != 0x0C;
        addFound(starCos35Certs76, 76);
        add(starCos35Pins76);
    }
}

void CardProbe::starCos37() {
    m_found.cardNum = m_card.GetCardNum();
    m_found.cardSubType = 89;
    m_found.signAlgo = CSC_Profile::ECDSA;
    m_singleSign = false;
    for (size_t i = 0; i < std::size(starCos37Certs); ++i) {
        const CertRow& row = starCos37Certs[i];
        if (!m_card.SelectPath(row.appAid, Card::byAID) || !hasCert(row.certPath, true)) continue;
        add(row, m_found.cardSubType);
        add({&starCos37Pins[i], 1});
    }
}

void CardProbe::starCos37DTrust() {
    recogniseLabel(starCos37DTrustLabels);
    const int subType = m_found.cardSubType;
    if (subType)
        addFound(std::span(starCos37DTrustCerts).first(subType <= 97 ? 2 : 1), subType, starCos37DTrustPins);
}

}
