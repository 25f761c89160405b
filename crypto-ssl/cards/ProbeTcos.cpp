/*
 * Recognises TCOS cards by the files they hold and fills the shared m_found with card number,
 * subtype, certificates, keys and PINs, taken from constant tables. TCOS 2.0 cards are tried
 * against one layout after another until one fits; the TCOS 3 probes begin from a known layout. A
 * path test and the read after it belong together: the read names no file and gets what the test
 * has just selected, so nothing that selects may come between them.
 */
#include <algorithm>

#include "crypto-ssl/cards/CardProbe.h"
#include "der/Asn1.h"

namespace CordelCryptoSSL {

namespace {

using namespace words;

// clang-format off
constexpr CertRow signTrustCerts[] = {
    {"3F008000DF01C000", "Qualified Cert",      "3F008000DF015331", "3F008000DF010000", 0x81,  0x81,  1024, 200, no},
    {"3F00800082008220", "Auth Cert",           "3F00800082008210", "3F00800082000040", 0x81,  0x80,  1024, 202, no},
    {"3F00800083008320", "Decipher Cert",       "3F00800083008310", "3F00800083000040", 0x81,  0x80,  1024, 202, no},
    {"3F008000DF01C00E", "Root Qualified Cert", "3F008000DF015331", "3F008000DF010000", noKey, noKey, 1024, 200, no},
};

// The last four rows have noKey for both PIN and key: such a certificate is listed, but a search
// for its PIN by reference 0xFF finds none.
constexpr CertRow datevCerts[] = {
    {"3F00DF01C000", "SigG Cert",           "3F00DF015331", "3F00DF015081", 0x81,  0x81,  1024, 200, no},
    {"3F003000C500", "Auth Cert",           "3F0030005371", "3F0030004571", 0x01,  0x82,  1024, 203, no},
    {"3F00DF02C200", "Datev Secure Cipher", "3F00DF0253B1", "3F00DF0243B1", 0x01,  0x81,  1024, 203, no},
    {"3F00DF02C500", "Secure Auth Cert",    "3F00DF025371", "3F00DF024371", 0x01,  0x82,  1024, 203, no},
    {"3F00DF01C008", "SigG CA Cert",        "3F00DF015331", "3F00DF015081", noKey, noKey, 1024, 200, no},
    {"3F00DF01B000", "SigG Root Cert",      "3F00DF015331", "3F00DF015081", noKey, noKey, 1024, 200, no},
    {"3F00DF02C008", "Cipher CA Cert",      "3F00DF015331", "3F00DF015081", noKey, noKey, 1024, 200, no},
    {"3F003000C008", "Datev CA Cert",       "3F00DF015331", "3F00DF015081", noKey, noKey, 1024, 200, no},
};

constexpr CertRow medisignCerts[] = {
    {"3F00DF01C000", "SigG Cert",    "3F00DF015103", "3F00DF015103", 0x81,  0x81,  1024, 200, no},
    {"3F00DF01C00E", "SigG CA Cert", "3F00DF015103", "3F00DF015103", noKey, noKey, 1024, 200, no},
    {"3F008300C000", "Auth Cert",    "3F0083005103", "3F0083004E03", 0x81,  0x81,  1024, 203, no},
    {"3F008200C000", "Cipher Cert",  "3F0082005103", "3F0082004E03", 0x81,  0x81,  1024, 204, no},
};

constexpr CertRow quoVadisCerts[] = {
    {"3F00DF064331", "Qualified Cert", "3F00DF065331", "3F00DF064331", 0x81, 0x81, 1024, 200, no},
    {"3F00DF014371", "Advanced Cert",  "3F00DF015371", "3F00DF014371", 0x00, 0x82, 1024, 202, no},
};

constexpr CertRow telesecCerts[] = {
    {"3F00DF06C000", "SigG Cert",      "3F00DF065331", "3F00DF06C000", 0x81, 0x81, 1024, 200, no},
    {"3F00DF064331", "Qualified Cert", "3F00DF065331", "3F00DF064331", 0x81, 0x81, 1024, 200, no},
    {"3F00DF01C000", "Qualified Cert", "3F00DF015331", "3F00DF01C000", 0x81, 0x80, 1024, 202, no},
    {"3F00DF014331", "Qualified Cert", "3F00DF015331", "3F00DF014331", 0x00, 0x80, 1024, 202, no},
    {"3F00DF01C100", "Qualified Cert", "3F00DF0153B1", "3F00DF01C100", 0x00, 0x81, 1024, 202, no},
    {"3F00DF0143B1", "Qualified Cert", "3F00DF0153B1", "3F00DF0143B1", 0x00, 0x81, 1024, 202, no},
    {"3F00DF01C200", "Qualified Cert", "3F00DF0153B1", "3F00DF01C200", 0x81, 0x82, 1024, 202, no},
    {"3F00DF014371", "Qualified Cert", "3F00DF015371", "3F00DF014371", 0x00, 0x82, 1024, 202, no},
};

// The local PIN stands before the global one with the same reference on purpose. FindPinObject
// takes the first match and compares paths just for local PINs: the Qualified Cert
// (3F008000DF010000, 0x81) stops at the first row, the Auth Cert skips it and gets the second. In
// the other order both would get the global PIN.
constexpr PinRow signTrustPins[] = {
    {200, sign,  "3F008000DF010000", 0x81, local},
    {202, other, "3F00800082000040", 0x81, global},
};

constexpr PinRow medisignPins[] = {
    {200, sign,  "3F00DF015103", 0x81, local},
    {202, other, "3F0083004E03", 0x81, global},
};

constexpr PinRow quoVadisPins[] = {
    {200, sign,  "3F00DF064331", 0x81, local},
    {202, other, "3F00DF014371", 0x00, global},
};

// Three rows share 0x81 because a local PIN is told apart by its path. A global one is found by
// reference alone: the row for certificate 3F00DF01C000 asks for 0x81, matches no local path and
// ends at the last PIN here.
constexpr PinRow telesecPins[] = {
    {200, sign,  "3F00DF064331", 0x81, local},
    {200, sign,  "3F00DF06C000", 0x81, local},
    {200, sign,  "3F00DF065331", 0x81, local},
    {202, other, "3F00DF015331", 0x00, global},
    {202, other, "3F00DF01C000", 0x00, global},
    {202, other, "3F00DF0143B1", 0x00, global},
    {202, other, "3F00DF01C200", 0x81, global},
};

// tcos3() looks rows up by certificate path and takes the first match, so a path may stand here
// once.
constexpr CertRow tcos3Certs[] = {
    {"3F00DF01C000", "SigG Cert",      "3F00DF015344", "3F00DF015044", 0x81, 0x81, 2048, 200, asCard},
    {"3F00DF024331", "Signature Cert", "3F00DF024331", "3F005044",     0x00, 0x80, 2048, 203, no},
    {"3F00DF0243B1", "Encoding Cert",  "3F00DF0243B1", "3F005044",     0x00, 0x81, 2048, 203, no},
    {"3F00DF02C000", "Signature Cert", "3F00DF025344", "3F005044",     0x00, 0x80, 2048, 203, no},
    {"3F00DF02C200", "Encoding Cert",  "3F00DF025344", "3F005044",     0x00, 0x81, 2048, 203, no},
    {"3F00DF02C500", "Auth Cert",      "3F00DF025344", "3F005044",     0x00, 0x82, 2048, 203, no},
    {"3F00DF02C201", "TKS Cert",       "3F00DF025344", "3F005044",     0x00, 0x83, 1024, 203, no},
};

constexpr PinRow tcos3Pins[] = {
    {200, sign,  "3F00DF015044", 0x81, local},
    {202, other, "3F005044",     0x00, global},
};

// Key and PIN are reached by the name of an application here. D2760000030102 has seven octets,
// which SelectPath refuses unless byAID is given.
constexpr CertRow tcos3v2Certs[] = {
    {"3F00DF01C001", "QES Cert", eSign,            eSign,            0x81, 0x84, 256, 200, asCard, 1},
    {"3F00DF02C000", "ADS Cert", "D2760000030102", "D2760000030102", 0x03, 0x80, 256, 202, asCard, 1},
};

// Both PINs are for signing, so FindSignatureKey still finds a key when the card has just the
// second certificate.
constexpr PinRow tcos3v2Pins[] = {
    {200, sign, eSign,            0x81, local},
    {202, sign, "D2760000030102", 0x03, global},
};
// clang-format on

// Subjects of the authorities of one issuer, whose cards have other PINs than those of all others.
constexpr std::string_view medisignAuthorities[] = {
    // C=DE, O=DEZOD, OU=Medisign GmbH, CN=ZOD-CA-MED-1 Type C
    "3053310B3009060355040613024445310E300C060355040A0C0544455A4F4431163014060355040B0C0D4D6564697369676E"
    "20476D6248311C301A06035504030C135A4F442D43412D4D45442D3120547970652043",
    // the same with "Testumgebung" at its end
    "3060310B3009060355040613024445310E300C060355040A0C0544455A4F4431163014060355040B0C0D4D6564697369676E"
    "20476D62483129302706035504030C205A4F442D43412D4D45442D31205479706520432054657374756D676562756E67"};

}

// TCOS 2.0 cards came from several issuers, each with a layout of its own.
void CardProbe::tcos2() {
    // Read before a layout is tried, so that a card which fits none still has its number.
    m_found.cardNum = m_card.GetCardNum();
    m_singleSign = false;
    // A layout fits if all its marker certificates are there and its own method agrees. The
    // subtype is set last, so a failed try leaves it as it was.
    const auto is = [this](std::initializer_list<const char*> certs, bool (CardProbe::*kind)(), int subType) {
        if (!std::ranges::all_of(certs, [this](const char* path) { return hasCert(path); })) return false;
        if (!(this->*kind)()) return false;
        m_found.cardSubType = subType;
        return true;
    };
    // The order matters, as || stops at the first fit. 3F00DF01C000 is also in the tables of datev
    // and medisign, so it decides last; both markers of quoVadis are in telesecCerts too, so that
    // pair is tried before telesec.
    is({"3F008000DF01C000"}, &CardProbe::signTrust, 6) || is({"3F003000C500"}, &CardProbe::datev, 7) ||
        is({"3F008200C000"}, &CardProbe::medisign, 10) ||
        is({"3F00DF064331", "3F00DF014371"}, &CardProbe::quoVadis, 15) ||
        is({"3F00DF06C000"}, &CardProbe::telesec, 1) || is({"3F00DF01C000"}, &CardProbe::telesec, 1);
}

bool CardProbe::signTrust() {
    add(signTrustPins);
    addFound(signTrustCerts, 5);
    return !m_found.entries.empty();
}

// No PIN table is added here. Without a signature PIN, FindSignatureKey answers 0, the first
// entry.
bool CardProbe::datev() {
    addFound(datevCerts, 7);
    return !m_found.entries.empty();
}

bool CardProbe::medisign() {
    // The authority's certificate must be tested last, because ReadFile then reads that one. The
    // other way round the holder's subject would be compared.
    if (!exists("3F008300C000") || !exists("3F00DF01C00E")) return false;
    const auto file = m_card.ReadFile();
    const Bytes authority = file ? certificateIn(*file) : Bytes();
    const auto subject = CASN1::getCertField(authority, CASN1::SubjectField);
    if (!subject) return false;
    // The whole DER element of the subject is compared as hex, so a name that differs in one octet
    // counts as unknown.
    const bool isKnown = std::ranges::find(medisignAuthorities, CASN1::toHex(subject.element())) !=
                         std::end(medisignAuthorities);
    add(medisignPins);
    addFound(medisignCerts, 10);
    if (isKnown) return !m_found.entries.empty();
    // Cards of other authorities use reference 0x00 instead of 0x81. PINs and entries must change
    // together, or FindPinObject would no longer match them; noKey stays, since it means that
    // there is no key. This has to follow both additions.
    for (CPinObj& pin : m_found.pins) pin.pinReference = 0x00;
    for (FCardKeyEntry& entry : m_found.entries)
        if (entry.pinRef != noKey) entry.pinRef = 0x00;
    return !m_found.entries.empty();
}

bool CardProbe::quoVadis() {
    add(quoVadisPins);
    addFound(quoVadisCerts, 15);
    return !m_found.entries.empty();
}

bool CardProbe::telesec() {
    add(telesecPins);
    addFound(telesecCerts, 1);
    return !m_found.entries.empty();
}

void CardProbe::tcos3() {
    const auto record = exists("3F00DF015349") ? m_card.ReadRecord(1) : std::nullopt;
    // One signature per PIN is assumed unless the record proves otherwise: the 14th octet from its
    // end must be 0, in a record of 20 octets that with index 6. A missing or shorter record
    // counts as single.
    m_singleSign = !record || record->size() < 14 || (*record)[record->size() - 14] != 0;
    m_found.cardSubType = m_singleSign ? 3 : 4;
    m_found.cardNum = m_card.GetCardNum();
    // Both records come from the file selected here. One that can't be read leaves its part of the
    // key empty.
    if (exists("3F004570")) {
        m_card.authenticationKey.modulus = m_card.ReadRecord(1).value_or(Bytes());
        m_card.authenticationKey.exponent = m_card.ReadRecord(2).value_or(Bytes());
    }

    const auto addIf = [this](std::string_view path) {
        // The result is used without a test for the end, so the path must be one of tcos3Certs.
        const CertRow& row = *std::ranges::find(tcos3Certs, path, &CertRow::certPath);
        if (!hasCert(row.certPath)) return false;
        add(row, m_found.cardSubType);
        return true;
    };
    addIf("3F00DF01C000");
    // The two sets of files exclude each other: where 3F00DF024331 is found, the C-numbered files
    // of that folder aren't asked for. Each miss costs a command to the card.
    if (addIf("3F00DF024331")) {
        addIf("3F00DF0243B1");
    } else {
        addIf("3F00DF02C000");
        if (addIf("3F00DF02C200")) {
            addIf("3F00DF02C500");
            addIf("3F00DF02C201");
        }
    }
    add(tcos3Pins);
}

void CardProbe::tcos3v2() {
    m_found.cardSubType = 75;
    m_found.signAlgo = CSC_Profile::ECDSA;
    m_found.cardNum = m_card.GetCardNum();
    addFound(tcos3v2Certs, m_found.cardSubType, tcos3v2Pins);
}

void CardProbe::tcos3v3() {
    m_found.signAlgo = CSC_Profile::ECDSA;
    // Must come before the use of m_pkcs15, which is null until the card was asked.
    readToken();
    // The name of the signing application tells whether one PIN is good for many signatures.
    constexpr std::string_view multi = "ESIGN-M";
    const auto& application = m_found.m_pkcs15->GetESignEFDir();
    if (application) {
        // The label must equal the name, while the file below need only contain it. If neither
        // source exists, m_singleSign keeps its earlier value.
        m_singleSign = application->label != multi;
    } else if (exists("3F002F00")) {
        const auto list = m_card.ReadFile();
        m_singleSign = !list || platform::textOf(*list).find(multi) == multi.npos;
    }
    m_found.cardSubType = m_singleSign ? 100 : 101;
    m_found.cardNum = m_card.GetCardNum();
    addFound(tcos3v2Certs, m_found.cardSubType, tcos3v2Pins);
}

}
