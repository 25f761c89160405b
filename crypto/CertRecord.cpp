/*
 * Turns one certificate into the texts that callers show. CCertRecord::of has the platform read
 * the facts once, and the getters build their texts from these or from the stored octets on each
 * call. Two tables lead to the getters: by keyword for GetCertField, by number for GetFieldName
 * and GetDetails. GetDetail splits subject and issuer into parts and works on a finished text, so
 * it also serves callers that have only that.
 */
#include "crypto/CertRecord.h"

#include "crypto/Extension.h"
#include "der/Asn1.h"
#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "platform/Time.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace CordelCrypto {

namespace {

std::string timeText(platform::FileTime time) {
    const std::tm local = platform::localTime(platform::toSeconds(time));
    char text[64];
    // tm counts years from 1900 and months from 0, so tm_year 123 and tm_mon 6 come out as
    // "2023.07".
    std::snprintf(text, sizeof text, "%d.%02d.%02d %02d:%02d:%02d", local.tm_year + 1900, local.tm_mon + 1,
                  local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
    return text;
}

// The value of an extension; on no element if the certificate has none of this kind.
CASN1::Cursor extension(platform::ByteView certificate, std::string_view oid) {
    CASN1::Cursor part = CExtension::find(certificate, oid);
    // find leaves the cursor on the identifier. The loop steps over the BOOLEAN that a critical
    // extension has before its OCTET STRING.
    while (part.next())
        if (part.tag() == CASN1::OctetString) return CASN1::Cursor(part.content());
    return {};
}

using Getter = std::string (CCertRecord::*)() const;

// The words must be in lower case, since GetCertField lowers the one it is asked for before it
// compares.
struct Keyword {
    std::string_view word;
    Getter getter;
};
constexpr std::array keywords = std::to_array<Keyword>({{"version", &CCertRecord::GetCertVersion},
                                                        {"fingerprint", &CCertRecord::GetFingerPrint},
                                                        {"user", &CCertRecord::GetSubject},
                                                        {"displayname", &CCertRecord::GetDisplayName},
                                                        {"issuer", &CCertRecord::GetIssuer},
                                                        {"validfrom", &CCertRecord::GetNotBefore},
                                                        {"validuntil", &CCertRecord::GetNotAfter},
                                                        {"restriction", &CCertRecord::GetRestriction},
                                                        {"csp", &CCertRecord::GetCSP}});

// The place in the table below is the field number that callers pass. If rows move, subjectField,
// issuerField and publicKeyField must move with them.
struct Field {
    const char* title;
    Getter getter;
};
constexpr std::array fields = std::to_array<Field>({{"Subject", &CCertRecord::GetSubject},
                                                    {"Issuer", &CCertRecord::GetIssuer},
                                                    {"Not After", &CCertRecord::GetNotAfter},
                                                    {"Not Before", &CCertRecord::GetNotBefore},
                                                    {"Serial Number", &CCertRecord::GetSerialNumber},
                                                    {"Signature Algorithm", &CCertRecord::GetSignatureAlg},
                                                    {"Public Key Algorithm", &CCertRecord::GetSubPubKeyAlg},
                                                    {"Fingerprint", &CCertRecord::GetFingerPrint},
                                                    {"Public Key", &CCertRecord::GetSubPubKey},
                                                    {"CSP", &CCertRecord::GetCSP},
                                                    {"Version", &CCertRecord::GetCertVersion}});
constexpr int subjectField = 0, issuerField = 1, publicKeyField = 8;

struct NamePart {
    std::string_view key;
    const char* missing;
    bool ofIssuer;  // subjects have all of them
};
// The order gives the part numbers. Rows that aren't of the issuer don't count for it: part 2 is
// "L=" of a subject but "O=" of an issuer.
constexpr std::array nameParts = std::to_array<NamePart>({{"C=", "No country!", true},
                                                          {"S=", "No state or province name!", true},
                                                          {"L=", "No locality!", false},
                                                          {"O=", "No organisation!", true},
                                                          {"OU=", "No organisation unit!", true},
                                                          {"CN=", "No common name!", true},
                                                          {"E=", "No email!", true}});

bool isField(int field) {
    return field >= 0 && field < std::ssize(fields);
}

}  // namespace

std::optional<CCertRecord> CCertRecord::of(platform::ByteView certificate) {
    auto facts = platform::certFacts(certificate);
    if (!facts) return {};
    return CCertRecord(certificate, std::move(*facts));
}

std::string CCertRecord::GetFingerPrint() const {
    return CASN1::toHex(platform::digest(platform::HashAlg::sha1, m_certificate));
}

std::string CCertRecord::GetSubPubKey() const {
    return CASN1::toHex(m_facts.publicKey);
}

std::string CCertRecord::GetSubPubKeyAlg() const {
    const std::string name = platform::algorithmName(m_facts.keyOid);
    return name.empty() ? "unknown OID_INFO!" : name;
}

std::string CCertRecord::GetSubject() const {
    return utf8ToWindows1252(platform::x500Text(m_facts.subject));
}

std::string CCertRecord::GetIssuer() const {
    return utf8ToWindows1252(platform::x500Text(m_facts.issuer));
}

std::string CCertRecord::GetNotAfter() const {
    return timeText(m_facts.notAfter);
}

std::string CCertRecord::GetNotBefore() const {
    return timeText(m_facts.notBefore);
}

std::string CCertRecord::GetSignatureAlg() const {
    return platform::algorithmName(m_facts.signatureOid);
}

std::string CCertRecord::GetCertVersion() const {
    return std::to_string(m_facts.version - 1);
}

std::string CCertRecord::GetSerialNumber() const {
    // The facts hold the most significant octet first, as GetCertField shows it; 01 02 03 becomes
    // "030201" here.
    return CASN1::toHex(CASN1::reverseBytes(m_facts.serial));
}

std::string CCertRecord::GetDisplayName() const {
    return utf8ToWindows1252(platform::displayName(m_certificate));
}

std::string CCertRecord::GetRestriction() const {
    const CASN1::Cursor text = extension(m_certificate, "1.3.36.8.3.8");
    // A BMPString holds UTF-16 and a UTF8String UTF-8, so both are converted; a text of another
    // type is passed on as getContentText gives it.
    if (text.tag() == CASN1::BmpString) return utf16ToWindows1252(CASN1::getBmpText(text));
    const std::string content = CASN1::getContentText(text);
    return text.tag() == CASN1::Utf8String ? utf8ToWindows1252(content) : content;
}

uint32_t CCertRecord::GetKeyUsage() const {
    // The first octet carries bits 0 to 7; the ninth bit, decipherOnly, is the top one of a second
    // octet that may be absent. Octets 08 80 give 0x08 + 0x100 = 264.
    const auto bits = CASN1::getBitStringValue(extension(m_certificate, "2.5.29.15")).bits;
    if (bits.empty()) return 0;
    const bool decipherOnly = bits.size() > 1 && bits[1] & 0x80;
    return bits[0] + (decipherOnly ? 0x100u : 0u);
}

std::optional<std::string> CCertRecord::GetCertField(std::string_view keyword) const {
    const std::string word = CTokHelp::toLower(keyword);
    // Two words are handled before the table: the serial number has the other octet order than in
    // GetSerialNumber, and the key usage is a number, so its getter doesn't fit the type Getter.
    if (word == "serialnumber") return CASN1::toHex(m_facts.serial);
    if (word == "keyusage") return std::to_string(GetKeyUsage());
    for (const Keyword& each : keywords)
        if (word == each.word) return (this->*each.getter)();
    return {};
}

int CCertRecord::GetNumberOfFields() {
    return static_cast<int>(fields.size());
}

std::string CCertRecord::GetFieldName(int field) {
    return isField(field) ? fields[static_cast<size_t>(field)].title : "";
}

int CCertRecord::GetNumberOfDetails(int field) const {
    return CountDetails(field, field == publicKeyField ? GetSubPubKey() : "");
}

int CCertRecord::CountDetails(int field, std::string_view publicKey) {
    constexpr size_t digitsInLine = 32;
    if (field == subjectField) return static_cast<int>(nameParts.size());
    if (field == issuerField)
        return static_cast<int>(std::ranges::count(nameParts, true, &NamePart::ofIssuer));
    // A public key of 270 octets has 540 digits, and 540 / 32 + 1 gives 17. Numbers not handled
    // above have 1, even one that is no field.
    return field == publicKeyField ? static_cast<int>(publicKey.size() / digitsInLine + 1) : 1;
}

std::string CCertRecord::GetDetails(int field, int part) const {
    if (!isField(field)) return {};
    return GetDetail(field, part, (this->*fields[static_cast<size_t>(field)].getter)());
}

// part counts down only over rows that apply to the field. For part 2 of an issuer, "C=" and "S="
// use up two counts, "L=" is skipped and "O=" is taken. A negative part, or one past the end,
// matches no row and gives an empty text.
std::string CCertRecord::GetDetail(int field, int part, const std::string& text) {
    if (field != subjectField && field != issuerField) return text;
    for (const NamePart& each : nameParts) {
        if (field == issuerField && !each.ofIssuer) continue;
        if (part-- != 0) continue;
        const size_t start = text.find(each.key);
        if (start == std::string::npos) return each.missing;
        // In "CN=Test Signer, O=Example, C=DE" the key "CN=" starts at 0 and the comma is at 14,
        // which leaves "CN=Test Signer". Behind "C=DE" there is no comma; the length is then huge,
        // and substr stops at the end.
        return text.substr(start, text.find(',', start) - start);
    }
    return {};
}

}  // namespace CordelCrypto
