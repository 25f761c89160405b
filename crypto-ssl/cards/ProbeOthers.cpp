#include <algorithm>

#include "crypto-ssl/cards/CardProbe.h"

namespace CordelCryptoSSL {

namespace {

using namespace words;

// clang-format off
constexpr CertRow micardoCerts[] = {
    {"3F004016C000", "Qualified Cert",         "3F0040160050", "3F0040160013", 0x82,  0x50,  1024, 200, asCard},
    {"3F004016C500", "Advanced Cert",          "3F0040160051", "3F0040160015", 0x01,  0x51,  1024, 204, no},
    {"3F004016C050", "Qualified CA Cert",      "3F0040160051", "3F0040160015", noKey, noKey, 1024, 204, no},
    {"3F004016C060", "Advanced CA Cert",       "3F0040160051", "3F0040160015", noKey, noKey, 1024, 204, no},
    {"3F004016C70E", "Qualified Root CA Cert", "3F0040160051", "3F0040160015", noKey, noKey, 1024, 204, no},
    {"3F004016C008", "Root CA Cert",           "3F0040160051", "3F0040160015", noKey, noKey, 1024, 204, no},
};

constexpr PinRow micardoPins[] = {
    {202, other, "3F0040160015", 0x01, global},
    {200, sign,  "3F0040160013", 0x82, local},
};

constexpr PinRow telia2Pins[] = {
    {225, other, "3F000080",         0x01, global},
    {226, sign,  "3F00501550160080", 0x82, local},
};

constexpr PinRow identityPins[] = {
    {225, other, "3F000080",     0x81, global},
    {225, other, "3F000080",     0x01, global},
    {226, sign,  "3F0050160080", 0x82, local},
    {227, iCode, "3F000080",     0x83, global},
};

constexpr PinRow telia5Pins[] = {
    {225, other, "3F005B01",     0x81, global},
    {225, other, "3F005B02",     0x81, global},
    {225, other, "3F004B01",     0x81, global},
    {226, sign,  "3F0050164B02", 0x82, local},
    {226, sign,  "3F0050165B03", 0x82, local},
};

constexpr PinRow instantPins[] = {
    {225, other, "3F004B01",     0x81, global},
    {225, other, "3F005B01",     0x81, global},
    {225, other, "3F005B02",     0x81, global},
    {226, sign,  "3F0050164B02", 0x82, local},
    {226, sign,  "3F0050165B05", 0x82, local},
};

constexpr PinRow otherSetCosPins[] = {
    {225, other, "3F0050155B005B01", 0x01, global},
    {226, sign,  "3F0050155B005B05", 0x82, local},
    {225, other, "3F0050155B005B02", 0x01, global},
};

struct SetCosPins {
    std::string_view label;
    bool isFor441;  // else 4.4.2 only
    std::span<const PinRow> pins;
};

constexpr SetCosPins setCosPins[] = {
    {"Telia EID IP2i",  true,  telia2Pins},
    {"IDENTITETSKORT",  true,  identityPins},
    {"Telia EID IP5a",  false, telia5Pins},
    {"Instant EID IP9", false, instantPins},
};

// The length of the keys depends on the chip.
constexpr CertRow secCosCerts[] = {
    {"3F00AB00C000", "SigG Cert",    "3F00AB000016", "3F00AB000016", 0x81,  0x01,  0, 200, no},
    {"3F00AB00C500", "Auth Cert",    "3F00AB00C500", "3F00AB00C500", 0x03,  0x82,  0, 201, no},
    {"3F00AB00C608", "SigG CA Cert", "3F00AB000016", "3F00AB000016", noKey, noKey, 0, 200, no},
    {"3F00AB00C708", "Auth CA Cert", "3F00AB00C500", "3F00AB00C500", noKey, noKey, 0, 201, no},
    {"3F00AB00B000", "Root CA Cert", "3F00AB00C500", "3F00AB00C500", noKey, noKey, 0, 201, no},
};

constexpr PinRow secCosPins[] = {
    {201, other, "3F00AB00C500", 0x03, global},
    {200, sign,  "3F00AB000016", 0x81, local},
};

struct SecCosChip {
    std::string_view chip, versions;  // their last two characters
    int signatureBits, otherBits;
    bool isOther;  // signs in another way
};

constexpr SecCosChip secCosChips[] = {
    {"SDI1G280", "_1 11 21",          1536, 1536, false},
    {"SDI1P080", "_1",                1536, 1536, false},
    {"SDP2G330", "_0 _1 10 11 20 21", 1536, 1536, false},
    {"SWI1G270", "_1 11 21",          1536, 1536, false},
    {"SWI1P070", "_0",                1536, 1536, false},
    {"SDI2G4G0", "_4 14 24",          1728, 1728, false},
    {"SDI3G6G0", "_0 10 20",          1728, 1728, false},
    {"SDI3P3G0", "_0",                1728, 1728, false},
    {"SDP2G3F0", "_2 12 22",          1728, 1728, false},
    {"SWI2G4H0", "_2 12 22",          1728, 1728, false},
    {"SWI3G6H0", "_0 10 20",          1728, 1728, false},
    {"SWI3P3H0", "_0",                1728, 1728, false},
    {"SWP2G3H0", "_1 11 21",          1728, 1728, false},
    {"SWP3G5J0", "_1 11 21",          1728, 1728, false},
    {"SDI3G6G0", "_1 11 21",          1984, 1984, false},
    {"SDI3P3G0", "_1",                1984, 1984, false},
    {"SDR0O1G0", "_0",                1984, 1984, false},
    {"SSI3G6M0", "_0 10 20",          1984, 1984, false},
    {"SWI3G6H0", "_1 11 21",          1984, 1984, false},
    {"SWI3P3H0", "_1",                1984, 1984, false},
    {"SWR0O1H0", "_0",                1984, 1984, false},
    {"SDI3G6G0", "_3 13 23",          1976, 1728, false},
    {"SDI3P3G0", "_2",                1976, 1728, false},
    {"SDR0O1G0", "_B",                1976, 1728, false},
    {"SSI3G6M0", "_2 12 22",          1976, 1728, false},
    {"SWI3G6H0", "_3 13 23",          1976, 1728, false},
    {"SWI3P3H0", "_2",                1976, 1728, false},
    {"SWR0O1H0", "_5",                1976, 1728, false},
    {"SSI3P3M6", "_1",                1976, 1728, true},
    {"SDP4G801", "_B",                2048, 2048, false},
    {"SWP4G821", "_7",                2048, 2048, false},
    {"SSP4G851", "_7",                2048, 2048, false},
    {"SDI3P801", "_2",                2048, 2048, false},
    {"SWI3P821", "_2",                2048, 2048, false},
    {"SDI4G901", "_2",                2048, 2048, false},
    {"SWI4G921", "_2 _A",             2048, 2048, false},
    {"SDI3P881", "_0",                2048, 2048, false},
    {"SSS0PC51", "_1",                2048, 2048, false},
    {"SSS0PC50", "_0",                2048, 2048, true},
};
// clang-format on

const SecCosChip* findChip(std::string_view chip, std::string version) {
    std::erase_if(version, [](char c) { return c == ' ' || c == '.'; });
    if (version.size() < 3) return nullptr;
    const auto* found = std::ranges::find_if(secCosChips, [&](const SecCosChip& row) {
        return row.chip == chip && row.versions.find(version.substr(1, 2)) != row.versions.npos;
    });
    return found == std::end(secCosChips) ? nullptr : found;
}

}

void CardProbe::micardo21() {
    m_found.cardSubType = 2;
    m_found.cardNum = m_card.GetCardNum();
    add(micardoPins);
    addFound(micardoCerts, 2);
}

void CardProbe::setCos() {
    const CPkcs15DfTi* token = readToken();
    if (!token) return;
    addListed();
    const bool is441 = m_card.GetCardType() == CardType::SetCos441;
    const auto* row = std::ranges::find_if(setCosPins, [&](const SetCosPins& row) {
        return row.label == token->label && (row.isFor441 || !is441);
    });
    add(row == std::end(setCosPins) ? std::span<const PinRow>(otherSetCosPins) : row->pins);
}

void CardProbe::secCos5() {
    m_found.cardNum = m_card.GetCardNum();
    const auto data = m_card.GetData(0xDF, 0x20);
    const std::string_view text = data ? platform::textOf(*data) : "";
    const SecCosChip* chip =
        text.size() < 128 ? nullptr : findChip(text.substr(112, 8), std::string(text.substr(120, 7)));
    add(secCosPins);
    addFound(secCosCerts, 8);
    for (FCardKeyEntry& entry : m_found.entries) {
        const bool isSignature = entry.keyRef == 0x01;
        entry.keyBits = !chip ? 1536 : isSignature ? chip->signatureBits : chip->otherBits;
        if (isSignature && chip && chip->isOther) entry.profileNumber = 12;
    }
}

}
