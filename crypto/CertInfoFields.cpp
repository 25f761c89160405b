/*
 * Reads single fields out of the DER of X.509 and attribute certificates and turns them into text
 * or numbers. Cursors step down through the nested elements, and a missing or unexpected element
 * mostly ends as an empty cursor, which the public methods turn into an empty text or 0.
 * Extensions and attributes take a longer way: their identifier is mapped to a number, the number
 * selects a row in a decoder table, and the decoder of that row renders the value. Nothing is kept
 * between calls, so each one walks the certificate anew.
 */
#include <algorithm>

#include "crypto/CertInfo.h"
#include "crypto/DecoderText.h"
#include "crypto/Extension.h"
#include "crypto/Restriction.h"
#include "crypto/TimeConvert.h"
#include "der/MessageDigest.h"
#include "der/PublicKey.h"
#include "der/TokHelp.h"

namespace CordelCrypto {

namespace {

using Cursor = CASN1::Cursor;
using platform::ByteView;

constexpr int64_t noTime = CCertInfo::noTime;

// A validity may use either of the two time types. Another tag, an empty cursor or digits that
// make no date all give noTime.
int64_t seconds(const Cursor& time) {
    if (time.tag() != CASN1::UtcTime && time.tag() != CASN1::GeneralizedTime) return noTime;
    return secondsOfDigits(CASN1::getDateTimeText(time)).value_or(noTime);
}

// Certificates have about ten extensions, however many somebody could write into one.
constexpr int mostEntries = 1000;

// For n = 2 the loop steps over two entries and the third is returned. An element that is no
// SEQUENCE ends the walk early, and the result is then empty, as it is for a negative n or one
// from 1000 on.
Cursor nth(Cursor list, int n) {
    if (n < 0 || n >= mostEntries) return {};
    for (; n > 0 && list.tag() == CASN1::Sequence; --n) list.next();
    return list.tag() == CASN1::Sequence ? within(list) : Cursor();
}

// The list of extensions: X.509 certificates have a tag around it.
Cursor extensions(ByteView certificate) {
    // 0xA3 is the explicit tag [3] of the extensions in a certificate.
    return child(CASN1::getCertField(certificate, CASN1::ExtensionsField), 0xA3);
}
Cursor attrExtensions(ByteView certificate) {
    return CASN1::getAttrCertField(certificate, CASN1::ExtensionsField);
}
Cursor attributes(ByteView certificate) {
    return CASN1::getAttrCertField(certificate, CASN1::AttributesField);
}

// An extension or attribute: its identifier, and the cursor that goes on from there.
Cursor entry(const Cursor& list, int n) {
    // Three levels: into the list, on to its entry n, and into that entry, where the identifier
    // comes first.
    return child(nth(child(list, CASN1::Sequence), n), CASN1::Sequence);
}
std::string entryOid(const Cursor& list, int n) {
    auto oid = entry(list, n);
    return oid.tag() == CASN1::ObjectIdentifier ? CASN1::oidToText(oid) : "";
}

// The holder is named directly ([1]) or by issuer and serial number of his certificate ([0]).
Cursor holder(ByteView certificate) {
    // Down through the outer SEQUENCE and the signed part. The version may stand before the
    // holder, and as the only INTEGER there it is recognised by its tag.
    auto c = child(child(Cursor(certificate), CASN1::Sequence), CASN1::Sequence);
    if (c.tag() == CASN1::Integer) c.next();
    return c ? within(c) : c;
}

using Wording = CCertInfo::Wording;

// One row of a table: which decoder renders the value of this kind. A null second decoder means
// that both wordings are the same.
struct Decoder {
    int kind;
    std::string (*decode)(Cursor);
    std::string (*decodeForFolders)(Cursor) = nullptr;  // if that differs
};

// The tables hold plain functions of one cursor, so this and the next three functions each fix the
// second argument of a shared decoder.
std::string statementsWithNames(Cursor value) {
    return CExtension::getQCStatements(value, true);
}
std::string statements(Cursor value) {
    return CExtension::getQCStatements(value, false);
}
std::string admission(Cursor value) {
    return CRestriction::getRestrictionAdmission(value, false);
}
std::string separatedAdmission(Cursor value) {
    return CRestriction::getRestrictionAdmission(value, true);
}

// By the numbers of CASN1::getExtensionType.
constexpr Decoder certificateDecoders[] = {
    {1, CExtension::getAuthorityKeyIdent},
    {2, CExtension::getSubjectKeyIdent},
    {3, CExtension::getKeyUsage},
    {4, CExtension::getCRLDistrbutionPoints},
    {5, CExtension::getAuthorityInfoAccess},
    {6, CExtension::getCertPolicies, CExtension::getFirstPolicy},
    {7, statementsWithNames},
    {10, CExtension::getRestriction},
    {12, CExtension::getSubjectAltName},
    {13, CExtension::getIssuerAltName},
    {17, CExtension::getCertBaseURL},
    {18, CExtension::getCAPolicyURL},
    {19, CExtension::getExtendedKeyUsage},
    {20, CExtension::getIdIsismmtAtAsmission},
    {21, CExtension::getIdIsismmtAtIccsn},
};
// Kinds without a row here, such as 3 for the key usage, give an empty text for attribute
// certificates. Kind 7 uses another variant than the table above.
constexpr Decoder attrCertificateDecoders[] = {
    {1, CExtension::getAuthorityKeyIdent},
    {4, CExtension::getCRLDistrbutionPoints},
    {5, CExtension::getAuthorityInfoAccess},
    {6, CExtension::getCertPolicies, CExtension::getFirstPolicy},
    {7, statements},
};
// By the numbers of CASN1::getAttributeType.
constexpr Decoder attributeDecoders[] = {
    {2, CRestriction::getRestrictionMonetary},   {3, CRestriction::getRestrictionProkura},
    {4, admission, separatedAdmission},          {5, CRestriction::getRestrictionMajority},
    {7, CRestriction::getRestrictionAdditional}, {8, CRestriction::getRestriction},
    {9, CRestriction::getRestrictionIdentity},
};

// The identifier cursor must stand on the OID, since next() moves from there to what the decoder
// reads; an entry with nothing after its OID gives an empty text. For certificates, kind 6 with
// Wording::folder goes to getFirstPolicy, while kind 4 has one decoder for both wordings.
std::string decode(std::span<const Decoder> decoders, int kind, Cursor identifier,
                   Wording wording = Wording::store) {
    for (const auto& row : decoders) {
        if (row.kind != kind) continue;
        const bool isOther = wording == Wording::folder && row.decodeForFolders;
        return identifier.next() ? (isOther ? row.decodeForFolders : row.decode)(identifier) : "";
    }
    return {};
}

std::string algorithmOid(const Cursor& algorithm) {
    auto oid = child(algorithm, CASN1::Sequence);
    return oid ? CASN1::oidToText(oid) : "";
}

// The parts of a public key that are shown: an RSA key has two numbers, an EC key its curve and its point.
struct KeyParts {
    enum { rsa, ec, other } type = other;
    // Modulus and exponent are set for RSA alone and the curve for EC alone; for other keys all
    // four stay empty.
    Cursor whole, modulus, exponent, curve;
};
KeyParts keyParts(ByteView certificate) {
    KeyParts parts;
    auto algorithm = child(CASN1::getCertField(certificate, CASN1::PublicKeyField), CASN1::Sequence);
    // The key follows the algorithm as its sibling, so a copy moves on and the first cursor stays
    // for the OID and the curve.
    auto key = algorithm;
    key.next();
    auto oid = algorithmOid(algorithm);
    // This is rsaEncryption. A key under another OID, even RSASSA-PSS, is not taken apart here.
    if (oid == "1.2.840.113549.1.1.1") {
        parts.type = KeyParts::rsa;
        parts.whole = child(key, CASN1::BitString);
        // Inside the BIT STRING is a SEQUENCE of modulus and exponent, in this order.
        parts.modulus = child(parts.whole, CASN1::Sequence);
        parts.exponent = parts.modulus;
        parts.exponent.next();
    } else if (oid == "1.2.840.10045.2.1") {
        parts.type = KeyParts::ec;
        parts.curve = child(algorithm, CASN1::Sequence);
        // The parameters follow the OID of the algorithm. They need not be a named curve, so
        // getPkExp tests the tag before it reads them.
        parts.curve.next();
        parts.whole = key;
    }
    return parts;
}

// A DER INTEGER is signed, so a modulus with its top bit set gets a zero octet in front. Without
// it, a 2048-bit key has 256 octets instead of 257.
ByteView modulus(const KeyParts& key) {
    const ByteView octets = key.modulus.content();
    return !octets.empty() && octets[0] == 0 ? octets.subspan(1) : octets;
}

std::string shortHex(const Cursor& integer) {
    // Eight hexadecimal digits of a 32-bit number and the final zero. There is no padding: 10
    // becomes "A".
    char text[9];
    std::snprintf(text, sizeof text, "%X", static_cast<unsigned>(CASN1::getIntValue(integer)));
    return text;
}

// The same limit as in nth, so each index below the count is accepted there: of 1200 entries 1000
// are counted, with 999 as the last index.
int countEntries(const Cursor& list) {
    return std::min(CASN1::countSequences(list), mostEntries);
}

}

std::string CCertInfo::getVersion(ByteView certificate) {
    // The version has the explicit tag [0] and is left out for version 1, which therefore gives
    // "0".
    auto version = child(CASN1::getCertField(certificate, CASN1::VersionField), 0xA0);
    return std::to_string(version ? CASN1::getIntValue(version) : 0);
}

std::string CCertInfo::getSerialNum(ByteView certificate) {
    return CASN1::contentToHex(CASN1::getCertField(certificate, CASN1::SerialNumberField));
}

std::string CCertInfo::getSubject(ByteView certificate) {
    return CASN1::getNameText(CASN1::getCertField(certificate, CASN1::SubjectField));
}

std::string CCertInfo::getIssuer(ByteView certificate) {
    return CASN1::getNameText(CASN1::getCertField(certificate, CASN1::IssuerField));
}

// Empty input gives 0, but a certificate whose time cannot be read gives noTime, so callers have
// to expect both.
int64_t CCertInfo::getNotBefore(ByteView certificate) {
    if (certificate.empty()) return 0;
    return seconds(child(CASN1::getCertField(certificate, CASN1::ValidityField), CASN1::Sequence));
}

int64_t CCertInfo::getNotAfter(ByteView certificate) {
    if (certificate.empty()) return 0;
    auto time = child(CASN1::getCertField(certificate, CASN1::ValidityField), CASN1::Sequence);
    // The validity is a pair, and its end is the second time.
    time.next();
    return seconds(time);
}

// Unlike getNotBefore this relies on certFacts, and an unreadable certificate gives a default
// FileTime instead of noTime.
platform::FileTime CCertInfo::getIssued(ByteView certificate) {
    const auto facts = platform::certFacts(certificate);
    return facts ? facts->notBefore : platform::FileTime();
}

std::string CCertInfo::getSignaturOID(ByteView certificate) {
    return algorithmOid(CASN1::getCertField(certificate, CASN1::SignatureAlgorithmField));
}

std::string CCertInfo::getCertSigOID(ByteView certificate) {
    auto c = child(Cursor(certificate), CASN1::Sequence);
    // A certificate is a SEQUENCE of signed part, algorithm and signature. One step leads to the
    // algorithm; getCertSigValue needs two to reach the signature.
    c.next();
    return algorithmOid(c);
}

std::string CCertInfo::getCertSigValue(ByteView certificate) {
    auto c = child(Cursor(certificate), CASN1::Sequence);
    c.next();
    c.next();
    return c.tag() == CASN1::BitString ? CASN1::bitStringToHex(c) : "";
}

std::string CCertInfo::getPkOID(ByteView certificate) {
    if (certificate.empty()) return {};
    return CAsn1_PublicKey(CASN1::getCertField(certificate, CASN1::PublicKeyField).element())
        .getAlgorithmOID();
}

int CCertInfo::getPkLen(ByteView certificate) {
    auto key = CASN1::getCertField(certificate, CASN1::PublicKeyField);
    return key ? CAsn1_PublicKey(key.element()).getKeySize() : 0;
}

std::string CCertInfo::getPkExp(ByteView certificate) {
    auto key = keyParts(certificate);
    if (key.type == KeyParts::ec)
        return key.curve.tag() == CASN1::ObjectIdentifier ? CASN1::oidToText(key.curve) : "";
    if (key.exponent.tag() != CASN1::Integer) return {};
    const std::string digits = CTokHelp::binToHex(key.exponent.content());
    // Leading zeros are dropped: 65537 is stored as 01 00 01 and shown as "10001". If there is no
    // other digit, find_first_not_of gives npos, and min turns that into the size, so substr
    // returns an empty text and does not throw.
    return digits.substr(std::min(digits.find_first_not_of('0'), digits.size()));
}

std::string CCertInfo::getPkMod(ByteView certificate) {
    auto key = keyParts(certificate);
    if (key.type == KeyParts::ec) return CASN1::bitStringToHex(key.whole);
    // Keys that are neither RSA nor EC come here too, with an empty modulus.
    return CASN1::toHex(modulus(key));
}

// The result is a view into the caller's bytes and must not outlive them.
ByteView CCertInfo::getPublicKey(ByteView certificate) {
    return keyParts(certificate).whole.element();
}

int CCertInfo::getPublicKeySize(ByteView certificate) {
    const auto size = std::ssize(getPublicKey(certificate));
    // An empty view means that no key was found, and -1 sets this apart from a size.
    return size ? static_cast<int>(size) : -1;
}

// For RSA this counts octets in spite of its name: a 2048-bit key gives 256. getPkLen is the one
// that gives bits.
int CCertInfo::getPublicKeyBits(ByteView certificate) {
    const auto key = keyParts(certificate);
    return key.type == KeyParts::rsa ? static_cast<int>(modulus(key).size()) : getPublicKeySize(certificate);
}

int CCertInfo::getKeyUsage(ByteView certificate) {
    auto bits = getExtensionByOid(certificate, "2.5.29.15");
    // The decoder's text is read back as hexadecimal: C0 gives 192, which is 0x80 and 0x40
    // together. An empty text gives 0, so a missing extension looks like one without any usage.
    return static_cast<int>(std::strtoul(bits.c_str(), nullptr, 16));
}

// Hashes the signed part without the outer algorithm and signature, so the result differs from the
// usual thumbprint. CCertHandler::GetIndexByFingerprint depends on this. Without a signed part the
// text is empty, not the hash of nothing.
std::string CCertInfo::getFingerprint(ByteView certificate, int hashAlgorithm) {
    auto tbs = CASN1::getTbsCertificate(certificate);
    return tbs.empty() ? "" : hexDigest(hashAlgorithm, tbs);
}

int CCertInfo::getExtensionNum(ByteView certificate) {
    return countEntries(extensions(certificate));
}

std::string CCertInfo::getExtensionOID(ByteView certificate, int n) {
    return entryOid(extensions(certificate), n);
}

std::string CCertInfo::getExtensionValue(ByteView certificate, int n, Wording wording) {
    auto list = extensions(certificate);
    // The list is walked twice, once for the OID that selects the decoder and once for the cursor
    // that the decoder starts from.
    return decode(certificateDecoders, CASN1::getExtensionType(entryOid(list, n)), entry(list, n), wording);
}

std::string CCertInfo::getExtensionByOid(ByteView certificate, std::string_view oid) {
    const auto found = CExtension::find(certificate, oid);
    // The cursor from find is used like that of entry: it has to stand on the identifier, because
    // decode steps on from there.
    return found ? decode(certificateDecoders, CASN1::getExtensionType(oid), found) : "";
}

std::string CCertInfo::getAltSubjectName(ByteView certificate) {
    return getExtensionByOid(certificate, "2.5.29.17");
}

std::string CCertInfo::GetCertAuthorityKeyIndentifier(ByteView certificate) {
    return getExtensionByOid(certificate, "2.5.29.35");
}

std::string CCertInfo::GetCertSubjectKeyIndentifier(ByteView certificate) {
    return getExtensionByOid(certificate, "2.5.29.14");
}

std::string CCertInfo::S_getIssuerName(ByteView entry) {
    return CASN1::getNameText(child(Cursor(entry), CASN1::Sequence));
}

std::string CCertInfo::S_getSerial(ByteView entry) {
    auto c = child(Cursor(entry), CASN1::Sequence);
    // The serial number follows the name of the issuer.
    c.next();
    return c.tag() == CASN1::Integer ? CASN1::contentToHex(c) : "";
}

// Goes down along the first element of each level until it meets a directory name, tag [4]. A
// holder named directly, under [1], gives his own name; one named by his certificate, under [0],
// gives the name of its issuer, since that comes first there.
std::string CCertInfo::A_getSubject(ByteView certificate) {
    auto c = holder(certificate);
    while (c.tag() == CASN1::Sequence || c.tag() == 0xA0 || c.tag() == 0xA1) c = child(c, c.tag());
    return c.tag() == 0xA4 ? CASN1::getNameText(child(c, 0xA4)) : "";
}

std::string CCertInfo::A_getSubjectSerial(ByteView certificate) {
    auto c = holder(certificate);
    while (c.tag() == CASN1::Sequence || c.tag() == 0xA0) {
        c = child(c, c.tag());
        // A copy looks at the neighbour, so that c can still go deeper. For a holder under [0] the
        // first round finds no INTEGER beside it; the second stands on the issuer's names and
        // finds the serial number next to them. The tag [1] ends the loop, as a direct name has no
        // serial number.
        auto second = c;
        if (second.next() && second.tag() == CASN1::Integer) return shortHex(second);
    }
    return {};
}

std::string CCertInfo::A_getIssuer(ByteView certificate) {
    auto c = CASN1::getAttrCertField(certificate, CASN1::IssuerField);
    // The names of the issuer may be wrapped in a SEQUENCE. Only the first is looked at, and it
    // must be a directory name to give a text.
    if (c.tag() == CASN1::Sequence) c = child(c, CASN1::Sequence);
    return c.tag() == 0xA4 ? CASN1::getNameText(child(c, 0xA4)) : "";
}

std::string CCertInfo::A_getSerial(ByteView certificate) {
    auto serial = CASN1::getAttrCertField(certificate, CASN1::SerialNumberField);
    // This goes through an integer, unlike getSerialNum, so the two may write the same serial
    // number differently.
    return serial ? shortHex(serial) : "";
}

std::string CCertInfo::A_getSignatureOID(ByteView certificate) {
    return algorithmOid(CASN1::getAttrCertField(certificate, CASN1::SignatureAlgorithmField));
}

// Differs from getNotBefore just in where the validity is looked up; 0 and noTime have the same
// meaning here.
int64_t CCertInfo::A_getNotBefore(ByteView certificate) {
    if (certificate.empty()) return 0;
    return seconds(child(CASN1::getAttrCertField(certificate, CASN1::ValidityField), CASN1::Sequence));
}

int64_t CCertInfo::A_getNotAfter(ByteView certificate) {
    if (certificate.empty()) return 0;
    auto time = child(CASN1::getAttrCertField(certificate, CASN1::ValidityField), CASN1::Sequence);
    time.next();
    return seconds(time);
}

int CCertInfo::A_getAttributeNum(ByteView certificate) {
    return countEntries(attributes(certificate));
}

std::string CCertInfo::A_getAttributeOID(ByteView certificate, int n) {
    return entryOid(attributes(certificate), n);
}

std::string CCertInfo::A_getAttributeValue(ByteView certificate, int n, Wording wording) {
    auto list = attributes(certificate);
    // Attributes have a numbering of their own: 4 is an admission here but CRL distribution points
    // among the extensions, so getAttributeType and attributeDecoders belong together.
    return decode(attributeDecoders, CASN1::getAttributeType(entryOid(list, n)), entry(list, n), wording);
}

int CCertInfo::A_getExtensionNum(ByteView certificate) {
    return countEntries(attrExtensions(certificate));
}

std::string CCertInfo::A_getExtensionOID(ByteView certificate, int n) {
    return entryOid(attrExtensions(certificate), n);
}

std::string CCertInfo::A_getExtensionValue(ByteView certificate, int n, Wording wording) {
    auto list = attrExtensions(certificate);
    // The numbers are those of X.509 extensions, but the table is the shorter one for attribute
    // certificates.
    return decode(attrCertificateDecoders, CASN1::getExtensionType(entryOid(list, n)), entry(list, n),
                  wording);
}

}
