/*
 * Tests the reading and writing of ASN.1 encodings, from single steps of a cursor up to fields of
 * certificates, names, dates and RSA blocks. Expected values are given as octets by hand or come
 * from the openssl tool, which serves as an independent second opinion. A cursor without an
 * element is the common answer to missing or broken input, so walks can go on without checks in
 * between. One test cuts and damages real encodings at each position to see that the walks still
 * end.
 */
#include "der/Asn1.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "der/Pkcs7.h"
#include "der/TokHelp.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"

using platform::Bytes;
using Cursor = CASN1::Cursor;

namespace {

Bytes hex(std::string_view text) {
    return hexTextToOctets(text);
}

// An element from an openssl description ("SEQUENCE:name" with the sections behind it).
Bytes generate(const std::string& description, const std::string& sections = {}) {
    // Both files are overwritten by the next call, so the result is returned as octets, not as a
    // path.
    const auto config = lab::get().file("generate.cnf"), out = lab::get().file("generate.der");
    // The asn1 line must come first: openssl looks for it in the default section, which ends at
    // the first [name].
    lab::writeFile(config, platform::bytesOf("asn1 = " + description + "\n" + sections));
    const lab::Output result = lab::run({"openssl", "asn1parse", "-genconf", config, "-noout", "-out", out});
    // EXPECT rather than ASSERT, because gtest's ASSERT can't be used in a function that returns a
    // value.
    EXPECT_EQ(result.code, 0) << result.text;
    return lab::readFile(out);
}

TEST(Asn1, MeasuresEveryFormOfLength) {
    struct {
        const char* element;
        size_t padding, length, content;
    } const rows[] = {
        {"02 01 05", 0, 3, 1},
        {"30 81 80", 128, 131, 128},
        {"30 82 01 00", 256, 260, 256},
        {"30 80 02 01 05 00 00", 0, 7, 3},
        {"30 80 30 80 02 01 05 00 00 00 00", 0, 11, 7},
        {"30 82 01 00", 255, 0, 0},  // one octet is missing
        {"30 80 02 01 05 00", 0, 0, 0},
        {"30 85 00 00 00 00 01", 1, 0, 0},
        {"30", 0, 0, 0},
        {"", 0, 0, 0},
    };
    for (const auto& row : rows) {
        Bytes bytes = hex(row.element);
        // The padding stands in for the content. "30 81 80" with 128 zeros is an element of 131
        // octets: 3 for the header, 128 inside. With an indefinite length, the end-of-contents
        // octets count for the element but not for its own content, hence 7 and 3. A length in
        // five octets is refused though its value is just 1.
        bytes.resize(bytes.size() + row.padding);
        const Cursor c(bytes);
        EXPECT_EQ(c.length(), row.length) << row.element;
        EXPECT_EQ(c.content().size(), row.content) << row.element;
    }
    Bytes deep;
    for (int i = 0; i < 100'000; ++i) deep.insert(deep.end(), {0x30, 0x80});
    // Doubling the size adds 200,000 zeros, an end-of-contents pair for each of the 100,000
    // levels. The encoding is thus complete, and its depth alone is the reason to refuse it.
    deep.resize(deep.size() * 2);
    EXPECT_FALSE(Cursor(deep));
}

TEST(Asn1, StepsStayInsideTheEncoding) {
    Bytes bytes = hex("03 03 00 30 00");
    Cursor c(bytes);
    // Entering a BIT STRING skips the octet that counts its unused bits, here 00, and lands on the
    // "30 00" behind it.
    ASSERT_TRUE(c.into());
    EXPECT_EQ(c.tag(), CASN1::Sequence);
    EXPECT_EQ(c.length(), 2);
    EXPECT_TRUE(c.into());  // an empty SEQUENCE can be entered, but there is nothing
    EXPECT_EQ(c.tag(), CASN1::NoElement);
    EXPECT_FALSE(c.next());

    // The walk leaves a list over the end-of-contents octets of the element around it.
    bytes = hex("30 80 04 03 01 02 03 00 00 05 00");
    c = Cursor(bytes);
    c.into();
    // The step goes from the OCTET STRING past "00 00" to the NULL, which lies behind the list and
    // not in it.
    EXPECT_TRUE(c.next());
    EXPECT_EQ(c.tag(), CASN1::Null);
    EXPECT_FALSE(c.next());

    // Zeros, FF octets or a tag without a length behind an element are no next element. The failed
    // step also takes the cursor off the NULL it stood on.
    for (const char* padded : {"05 00 00 00", "05 00 FF FF", "05 00 30"}) {
        bytes = hex(padded);
        c = Cursor(bytes);
        EXPECT_FALSE(c.next()) << padded;
        EXPECT_EQ(c.tag(), CASN1::NoElement);
    }
}

TEST(Asn1, FindsCertificateFields) {
    const Bytes certificate = lab::get().der("p256");
    const auto field = [&](int code) { return CASN1::getCertField(certificate, code); };

    // The version is returned with its explicit [0] wrapper, whose identifier is A0.
    EXPECT_EQ(field(CASN1::VersionField).identifier(), 0xA0);
    const auto serial =
        lab::run({"openssl", "x509", "-in", lab::get().file("p256.pem"), "-noout", "-serial"});
    std::string number = CASN1::contentToHex(field(CASN1::SerialNumberField));
    if (number.starts_with("00")) number.erase(0, 2);  // the sign, which openssl leaves out
    EXPECT_EQ("serial=" + number + "\n", serial.text);
    EXPECT_EQ(CASN1::getNameText(field(CASN1::IssuerField)),
              "countryName=DE, organizationName=Test Lab, commonName=Test Ca");
    EXPECT_EQ(CASN1::getNameText(field(CASN1::SubjectField)),
              "countryName=DE, organizationName=Test Lab, commonName=Test Prüferin P-256");
    EXPECT_EQ(CASN1::getCertSignatureKind(certificate), 0);
    EXPECT_EQ(CAsn1_PublicKey(field(CASN1::PublicKeyField).element()).getKeySize(), 256);
    EXPECT_FALSE(field(CASN1::IssuerUniqueIdField));
    // This code belongs to CMS messages, and a certificate has no such field.
    EXPECT_FALSE(field(CASN1::ContentTypeField));

    Cursor extensions = field(CASN1::ExtensionsField);
    EXPECT_TRUE(extensions.isContext(3));
    // The field is the [3] wrapper. One step inwards leads to the SEQUENCE whose members are
    // counted.
    extensions.into();
    EXPECT_EQ(CASN1::countSequences(extensions), 6);

    Cursor signature(certificate);
    signature.into();
    // After into() the cursor stands on the first part of the certificate, the one that gets
    // signed. Its size must include its own tag and length, since the signature covers them too.
    EXPECT_EQ(CASN1::getTbsCertificate(certificate).size(), signature.length());
    // The signature is a SEQUENCE itself, so bits has to start behind the count of unused bits.
    EXPECT_EQ(CASN1::getCertSignatureValue(certificate).bits[0], 0x30);
}

TEST(Asn1, FindsFieldsOfOldCertificates) {
    // Version 1: no version field, no extensions, a unique identifier.
    const Bytes certificate =
        hex("30 1A 30 18 02 01 07 30 00 30 01 31 30 02 31 00 30 03 31 01 01 30 04 81 02 00 FF 00 00");
    // Without a version the serial number comes first, so the fields can't be found by a fixed
    // position. An absent field must come back empty rather than as its neighbour.
    EXPECT_FALSE(CASN1::getCertField(certificate, CASN1::VersionField));
    EXPECT_EQ(CASN1::getIntValue(CASN1::getCertField(certificate, CASN1::SerialNumberField)), 7);
    EXPECT_FALSE(CASN1::getCertField(certificate, CASN1::ExtensionsField));
}

TEST(Asn1, FindsAttributeCertificateFields) {
    // openssl builds a SEQUENCE or SET from the lines of a section in their order. The names a and
    // b in front don't get into the encoding.
    const char* const common = R"(
[name]
a = SET:type
[type]
a = SEQUENCE:cn
[cn]
a = OID:2.5.4.3
b = UTF8:Holder
[issuerName]
a = SET:issuerType
[issuerType]
a = SEQUENCE:issuerCn
[issuerCn]
a = OID:2.5.4.3
b = UTF8:Issuer
[names]
a = EXPLICIT:4,SEQUENCE:name
[issuerNames]
a = EXPLICIT:4,SEQUENCE:issuerName
[id]
a = SEQUENCE:issuerNames
b = INTEGER:77
[algorithm]
a = OID:1.2.840.113549.1.1.11
[validity]
a = GENERALIZEDTIME:20250101000000Z
b = GENERALIZEDTIME:20260101000000Z
[attributes]
a = SEQUENCE:attribute
[attribute]
a = OID:1.3.36.8.3.8
[extension]
a = OID:2.5.29.35
[extensions]
a = SEQUENCE:extension
[certificate]
info = SEQUENCE:info
algorithm = SEQUENCE:algorithm
signature = FORMAT:HEX,BITSTRING:00
)";
    // These lines carry on the [info] section, so they must be appended right behind it, with no
    // other section in between.
    const char* const rest = R"(
signature = SEQUENCE:algorithm
serial = INTEGER:5
validity = SEQUENCE:validity
attributes = SEQUENCE:attributes
extensions = SEQUENCE:extensions
)";
    const Bytes bytes = generate("SEQUENCE:certificate", std::string(common) + R"(
[holder]
id = IMPLICIT:0,SEQUENCE:id
name = IMPLICIT:1,SEQUENCE:names
[issuer]
name = SEQUENCE:issuerNames
[info]
version = INTEGER:1
holder = SEQUENCE:holder
issuer = IMPLICIT:0,SEQUENCE:issuer
)" + rest);
    const auto field = [&](int code) { return CASN1::getAttrCertField(bytes, code); };
    EXPECT_EQ(CASN1::getIntValue(field(CASN1::VersionField)), 1);
    // The holder has both an id in [0] and a name in [1], and the name is the one returned.
    EXPECT_EQ(field(CASN1::SubjectField).identifier(), 0xA1);
    Cursor issuer = field(CASN1::IssuerField);
    // The name lies deeper than in a certificate, within a list of names and an explicit [4], so
    // it takes two steps to get there.
    issuer.into();
    issuer.into();
    EXPECT_EQ(CASN1::getNameText(issuer), "commonName=Issuer");
    // The holder's id contains a serial number as well, 77, which must not be mistaken for the
    // certificate's own.
    EXPECT_EQ(CASN1::getIntValue(field(CASN1::SerialNumberField)), 5);
    // Each time has 15 characters and takes 17 octets with its header. Two of them and the header
    // around them make 36.
    EXPECT_EQ(field(CASN1::ValidityField).length(), 36);
    EXPECT_EQ(CASN1::countSequences(field(CASN1::AttributesField)), 1);
    EXPECT_FALSE(field(CASN1::AttrCertIssuerUniqueIdField));
    EXPECT_EQ(CASN1::countSequences(field(CASN1::ExtensionsField)), 1);
    EXPECT_FALSE(CASN1::getAttrCertField(hex("31 00"), CASN1::VersionField));
}

// Calls the readers on input of unknown quality and drops their results. What counts is that each
// call returns and reads nothing outside the octets.
void walkEverything(const Bytes& bytes) {
    for (int field = 99; field <= 115; ++field) {
        const Cursor found = CASN1::getCertField(bytes, field);
        CASN1::getNameText(found);
        CAsn1_PublicKey(found.element()).getKeySize();
        CASN1::getDateText(CASN1::getAttrCertField(bytes, field));
    }
    CASN1::getCmsField(bytes, CASN1::ContentTypeField);
    CASN1::getCertSignatureValue(bytes);
    const CAsn1_Pkcs7 message(bytes);
    // Behind the first headers more of a cut-off encoding is whole.
    for (const size_t skipped : {0, 4, 8, 19}) {
        // subspan is undefined for an offset behind the end, so short input is entered at its end
        // instead.
        Cursor c(platform::ByteView(bytes).subspan(std::min(skipped, bytes.size())));
        // The body runs at least once, so the readers also meet a cursor without an element. The
        // loop enters a SEQUENCE and steps over other elements. into() succeeds on an empty
        // SEQUENCE too, which is why c itself is asked as well.
        do {
            CASN1::getNameText(c);
            CASN1::countSequences(c);
            CASN1::getContentText(c);
            CASN1::oidToText(c);
        } while (c.tagNumber() == CASN1::Sequence ? c.into() && c : c.next());
    }
}

// Damaged input must end every walk; the address sanitizer sees a step too far.
TEST(Asn1, DamagedInputIsSafe) {
    const auto content = lab::get().file("content"), message = lab::get().file("message.p7s");
    lab::writeFile(content, platform::bytesOf("content"));
    const auto signer = lab::get().file("rsa.pem"), key = lab::get().file("rsa.key");
    const lab::Output signing = lab::run({"openssl", "cms", "-sign", "-in", content, "-signer", signer,
                                          "-inkey", key, "-outform", "DER", "-out", message});
    ASSERT_EQ(signing.code, 0) << signing.text;

    for (const Bytes& whole : {lab::get().der("rsa"), lab::readFile(message)}) {
        for (size_t position = 0; position < whole.size(); ++position) {
            // The cut piece is copied into a vector of its own. In a view of the whole, a read
            // behind the cut would still hit valid memory and go unnoticed.
            walkEverything(Bytes(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(position)));
            Bytes damaged = whole;
            // In the place of a length, 80 means an indefinite one and 84 announces four more
            // length octets, so the damage changes where elements seem to end. Each round
            // overwrites the same position, and the rest stays intact.
            for (const uint8_t octet : {0x00, 0x80, 0x84, 0xFF}) {
                damaged[position] = octet;
                walkEverything(damaged);
            }
        }
    }
}

TEST(Asn1, RendersNames) {
    struct {
        const char* name;
        const char* text;
    } const rows[] = {
        // CN and SN in one set; an attribute without a name
        {"30 2D 31 18 30 09 06 03 55 04 03 0C 02 41 42 30 0B 06 03 55 04 05 13 04 31 32 33 34"
         "31 11 30 0F 06 03 55 04 61 0C 08 56 41 54 44 45 2D 31 32",
         "commonName=AB, serialNumber=1234, 2.5.4.97=VATDE-12"},
        // A NumericString ends the text.
        {"30 1A 31 0B 30 09 06 03 55 04 03 0C 02 41 42 31 0B 30 09 06 03 55 04 05 12 02 31 32",
         "commonName=AB, serialNumber="},
        {"30 0E 82 0C 77 77 77 2E 74 65 73 74 2E 6F 72 67", "www.test.org"},
        {"30 08 82 02 61 62 82 02 63 64", "ab, cd"},
        {"30 0F 31 0D 30 0B 06 03 55 04 03 1E 04 00 FC 20 AC", "commonName=ü€"},
        {"30 00", ""},
    };
    // The octets are a temporary that lives until the end of this statement, long enough for the
    // cursor to read them.
    for (const auto& row : rows) EXPECT_EQ(CASN1::getNameText(Cursor(hex(row.name))), row.text);

    // What follows the name in a certificate stays out.
    const Bytes followed =
        hex("30 0D 31 0B 30 09 06 03 55 04 03 0C 02 41 42 31 0B 30 09 06 03 55 04 03 0C 02 41 42");
    // The SEQUENCE ends after 13 octets, and an equal SET follows. A walk past the end would show
    // "commonName=AB" twice.
    EXPECT_EQ(CASN1::getNameText(Cursor(followed)), "commonName=AB");
}

TEST(Asn1, RendersDates) {
    const auto element = [](uint8_t tag, std::string_view text) {
        return CASN1::encodeElement(tag, {platform::bytesOf(text)});
    };
    // Tag 17 has years of two digits: 50 and above belong to the 1900s, 49 and below to the 2000s.
    // Tag 18 spells out the century.
    EXPECT_EQ(CASN1::getDateText(Cursor(element(0x17, "500101000000Z"))), "01.01.1950");
    EXPECT_EQ(CASN1::getDateText(Cursor(element(0x17, "490101000000Z"))), "01.01.2049");
    EXPECT_EQ(CASN1::getDateText(Cursor(element(0x18, "20250131120000Z")), ':'), "31:01:2025");
    EXPECT_EQ(CASN1::getDateTimeText(Cursor(element(0x17, "2501311200Z"))), "20250131120000");
    // Parts that the text lacks are filled with zeros up to 14 digits, even month and day, so the
    // result needn't be a real date.
    EXPECT_EQ(CASN1::getDateTimeText(Cursor(element(0x18, "2025"))), "20250000000000");
}

TEST(Asn1, RendersObjectIdentifiers) {
    // The first two numbers share one value, 2 * 40 + 999 = 1079 in the last example, which no
    // longer fits into one octet. Its final number is the largest of 32 bits.
    for (const char* dotted : {"2.5.29.15", "1.2.840.113549.1.1.11", "2.999.4294967295"}) {
        const Bytes element = generate("OID:" + std::string(dotted));
        EXPECT_EQ(CASN1::oidToText(Cursor(element)), dotted);
    }
    // A set high bit says that the number goes on, but after 8F nothing follows. The 20 octets of
    // FF never finish a number either.
    EXPECT_EQ(CASN1::oidContentToText(hex("55 1D 8F")), "");
    EXPECT_EQ(CASN1::oidContentToText(Bytes(20, 0xFF)), "");
    EXPECT_EQ(CASN1::getOIDDescr("0.4.0.1862.1.2"), "QcEuLimitValue");
    EXPECT_EQ(CASN1::getOIDDescrOrOID("0.4"), "0.4");
}

// Der uses as few length octets as possible. Steps128 moves to the next longer form at 128 and at
// 128 * 128 = 16,384 and has no form with 81. Steps255 uses 81 from 128 on and moves up at 255 and
// at 255 * 255 = 65,025, each time a little earlier than necessary.
TEST(Asn1, WritesLengthsInThreeForms) {
    struct {
        size_t length;
        const char *der, *steps128, *steps255;
    } const rows[] = {
        {127, "7F", "7F", "7F"},
        {128, "8180", "820080", "8180"},
        {255, "81FF", "8200FF", "8200FF"},
        {256, "820100", "820100", "820100"},
        {16384, "824000", "83004000", "824000"},
        {65025, "82FE01", "8300FE01", "8300FE01"},
        {65536, "83010000", "83010000", "83010000"},
    };
    for (const auto& row : rows) {
        const Bytes content(row.length);
        const auto header = [&](CASN1::Lengths lengths) {
            const Bytes element = CASN1::encodeElement(0x04, {content}, lengths);
            // The reader has to accept the longer forms too, with their leading zeros.
            EXPECT_EQ(Cursor(element).content().size(), row.length);
            // Cuts off the tag in front and the content behind, which leaves the length octets.
            return CASN1::toHex(std::span(element).subspan(1, element.size() - 1 - row.length));
        };
        EXPECT_EQ(header(CASN1::Lengths::Der), row.der);
        EXPECT_EQ(header(CASN1::Lengths::Steps128), row.steps128);
        EXPECT_EQ(header(CASN1::Lengths::Steps255), row.steps255);
    }
}

TEST(Asn1, OpensRsaBlocks) {
    const auto opened = [](auto open, const std::string& block) {
        const Bytes bytes = hex(block);
        const auto found = open(bytes);
        return found ? CASN1::toHex(*found) : "none";
    };
    // Sixteen digits are eight octets of FF, the least padding that a signature block may have.
    // The block with a single FF fails for that reason, the others for a missing 00, an 11 within
    // the padding and a wrong block type.
    const std::string ones(16, 'F');
    EXPECT_EQ(opened(CASN1::findPkcs1DigestInfo, "0001" + ones + "00AB00"), "AB00");
    for (const std::string& wrong : std::initializer_list<std::string>{
             "0001" + ones, "0001FF00AB", "0001" + ones + "1100AB", "0002" + ones + "00AB"})
        EXPECT_EQ(opened(CASN1::findPkcs1DigestInfo, wrong), "none") << wrong;
    // Here the padding is 17 03 and ends at the first 00. No minimum length is asked for, unlike
    // above.
    EXPECT_EQ(opened(CASN1::unpadPkcs1Type2, "0002170300AB"), "AB");
    for (const char* wrong : {"", "00", "000217", "0001170300AB"})
        EXPECT_EQ(opened(CASN1::unpadPkcs1Type2, wrong), "none") << wrong;
}

TEST(Asn1, ReadsCardObjects) {
    std::string text;
    Bytes value;
    const Bytes object = hex("30 09 02 01 05 0C 01 41 80 01 42");
    EXPECT_TRUE(CASN1::getUtf8String(object, text));
    EXPECT_EQ(text, "A");
    EXPECT_TRUE(CASN1::getContextString(object, text));
    EXPECT_EQ(text, "B");
    // The object has no OCTET STRING, and value stays empty.
    EXPECT_FALSE(CASN1::getOctetString(object, value));
    EXPECT_TRUE(value.empty());

    Bytes fixed(44, 1);
    fixed[43] = 2;
    // A buffer of 44 octets that is no such object is a special case: the call returns false but
    // still fills value with 16 octets, up to the last one of the buffer. So false alone doesn't
    // mean that value is empty.
    EXPECT_FALSE(CASN1::getOctetString(fixed, value));
    EXPECT_EQ(value.size(), 16);
    EXPECT_EQ(value.back(), 2);
}

}
