/*
 * Tests the classes for single ASN.1 objects in both directions: built from values and compared as
 * hex text, or read from octets and asked for their values. Several cases feed the encoding of one
 * object to a second one, which must tell the same. Unusable octets lead to the error Broken,
 * while unusable text for an object identifier gives an object of length 0.
 */
#include <gtest/gtest.h>

#include "der/Attributes.h"
#include "der/PublicKey.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"

using platform::Bytes;

namespace {

std::string encoded(const CAsn1Base& object) {
    return CASN1::toHex(object.getEncoding());
}

TEST(Asn1Objects, EncodeValues) {
    EXPECT_EQ(encoded(CAsn1_OctetString("0A 1B:2C")), "04030A1B2C");
    // Without a value the content is one octet of 00, not nothing.
    EXPECT_EQ(encoded(CAsn1_OctetString()), "040100");
    // The length 200 is written as 82 00 C8, one octet longer than the shortest form, 81 C8.
    EXPECT_EQ(encoded(CAsn1_OctetString::of(Bytes(200))).substr(0, 8), "048200C8");
    // The numbers are signed: 200 needs a leading 00, as C8 alone would read as -56. -128 just
    // fits into one octet, and -129 takes two.
    for (const auto& [value, text] : {std::pair(0, "020100"),
                                      {5, "020105"},
                                      {200, "020200C8"},
                                      {268435455, "02040FFFFFFF"},
                                      {-128, "020180"},
                                      {-129, "0202FF7F"}})
        EXPECT_EQ(encoded(CAsn1_Int(value)), text);
    EXPECT_EQ(encoded(CAsn1_Oid("1.2.840.113549.1.1.11")), "06092A864886F70D01010B");
    // Refused are fewer than three numbers, a first number above 2, a second one above 39 below 1,
    // an empty number at the end and a letter.
    for (const char* wrong : {"", "1.2", "3.1.2", "1.40.2", "1.2.", "1.2.x"})
        EXPECT_EQ(CAsn1_Oid(wrong).getLength(), 0) << wrong;
}

TEST(Asn1Objects, DecodeValues) {
    const CAsn1_Oid oid(hexTextToOctets("06 03 55 1D 0F"));
    EXPECT_EQ(oid.getText(), "2.5.29.15");
    EXPECT_EQ(oid.getName(), "keyUsage");
    // This counts the content, 55 1D 0F, without tag and length.
    EXPECT_EQ(oid.getElementLength(), 3);
    EXPECT_EQ(CAsn1_Int(hexTextToOctets("02 01 80")).getHexText(), "80");
    // The octet 06, the number of unused bits, isn't part of the text.
    EXPECT_EQ(CAsn1_BitString(hexTextToOctets("03 02 06 C0")).getHexText(), "C0");
    // ü, €, and a character that Windows-1252 lacks
    EXPECT_EQ(CAsn1_BmpString(hexTextToOctets("1E 06 00 FC 20 AC 04 10")).getText(), "\xFC\x80?");
    EXPECT_EQ(CAsn1_GeneralizedTime(hexTextToOctets("18 05 32 30 32 35 5A")).getTimeText(), "20250000000000");

    // No octets, a different tag, and a length of 9 with just one octet behind it.
    for (const char* wrong : {"", "04 01 00", "06 09 55"}) {
        const CAsn1_Oid broken{std::span<const uint8_t>(hexTextToOctets(wrong))};
        EXPECT_EQ(broken.getError(), CAsn1Base::Broken) << wrong;
    }
}

TEST(Asn1Objects, TimesAreUtcExceptFromLocalText) {
    // A time without a value is the start of 1970. The text has 13 characters, hence the length
    // 0D.
    EXPECT_EQ(encoded(CAsn1_UtcTime()), "170D" + CASN1::toHex(platform::bytesOf("700101000000Z")));
    // Noon is taken as local time despite the Z. In winter Berlin is an hour ahead of UTC, so
    // 11:00 is encoded.
    const auto winter = CAsn1_UtcTime::fromLocalText("2501011200Z");  // the tests run in Berlin's zone
    EXPECT_EQ(encoded(winter), "170D" + CASN1::toHex(platform::bytesOf("250101110000Z")));
    EXPECT_EQ(CAsn1_UtcTime(winter.getEncoding()).getTime(), winter.getTime());
    // The minutes are missing, and unreadable text gives the time 0.
    EXPECT_EQ(CAsn1_UtcTime::fromLocalText("25010112").getTime(), 0);
}

TEST(Asn1Objects, AlgorithmIdentifiersKeepTheirParameters) {
    const CAsn1_AlgoIdent bare(hexTextToOctets("30 0B 06 09 2A 86 48 86 F7 0D 01 01 0B"));
    // Mind the two cases: missing parameters are represented by a CAsn1_NullTag object, whereas an
    // encoded NULL, 05 00, gives a null pointer and no error. Check the pointer before using it.
    EXPECT_NE(dynamic_cast<const CAsn1_NullTag*>(bare.getParameters()), nullptr);
    const CAsn1_AlgoIdent null(hexTextToOctets("30 0D 06 09 2A 86 48 86 F7 0D 01 01 0B 05 00"));
    EXPECT_EQ(null.getParameters(), nullptr);
    EXPECT_EQ(null.getError(), 0);

    const CAsn1_AlgoIdent sha512(CAsn1_Oid("2.16.840.1.101.3.4.2.3"));
    // Built from an identifier alone, the object gets NULL parameters, the 05 00 at the end.
    EXPECT_EQ(encoded(sha512), "300D06096086480165030402030500");
    EXPECT_EQ(sha512.getDigestLength(), 64);

    const CAsn1_Oid sha256("2.16.840.1.101.3.4.2.1");
    // The three parts lie in [0], [1] and [2]: the digest, the mask function with its own digest,
    // and the salt length 32, hex 20. Here the digests have no 05 00 behind them, unlike the one
    // above.
    EXPECT_EQ(
        encoded(CAsn1_AlgoIdent_Params(sha256, CAsn1_Oid("1.2.840.113549.1.1.8"), sha256, CAsn1_Int(32))),
        "3030A00D300B0609608648016503040201A11A301806092A864886F70D010108300B0609608648016503040201"
        "A203020120");
}

TEST(Asn1Objects, AttributesKnowTheKindOfTheirValue) {
    // The kind is the tag number of the value. For 23, a UTCTime, the text is local time again, so
    // 12:00 becomes 11:00.
    for (const auto& [kind, text, value] : {std::tuple(4, "0A1B", "04020A1B"),
                                            {6, "1.2.840", "06032A8648"},
                                            {23, "2501011200Z", "170D3235303130313131303030305A"}}) {
        const auto attribute = CAsn1_Attribute::fromText("2.5.4.3", kind, text);
        EXPECT_EQ(CASN1::toHex(attribute.getValue().element()), value);
        EXPECT_EQ(CAsn1_Attribute(attribute.getEncoding()).getValueKind(), kind);
    }
    // An INTEGER isn't among the kinds told apart, so it comes back as OtherValue and not as its
    // tag number.
    EXPECT_EQ(CAsn1_Attribute(CAsn1_Oid("2.5.4.3"), CAsn1_Int(1)).getValueKind(),
              CAsn1_Attribute::OtherValue);
    EXPECT_EQ(CAsn1_Attribute::fromText("2.5.4.3", 30, "x").getError(), CAsn1Base::Broken);
    // The value is fine here, but a type with only two numbers is no valid identifier and breaks
    // the whole attribute.
    EXPECT_EQ(CAsn1_Attribute::fromText("2.5", 6, "1.2.840").getError(), CAsn1Base::Broken);
}

TEST(Asn1Objects, PublicKeysTellTheirSize) {
    for (const auto& [name, bits] : {std::pair("rsa", 2048), {"p256", 256}, {"p384", 384}, {"p521", 521}}) {
        // The certificate has a name of its own so that it outlives the field taken from it in the
        // next line.
        const Bytes certificate = lab::get().der(name);
        const CAsn1_PublicKey key(CASN1::getCertField(certificate, CASN1::PublicKeyField).element());
        EXPECT_EQ(key.getError(), 0);
        EXPECT_EQ(key.getKeySize(), bits);
        EXPECT_EQ(key.isRSA(), bits == 2048);
        if (key.isEC()) {
            // A point is one leading octet and two coordinates rounded up to whole octets: for 521
            // bits 66 * 2 + 1 = 133.
            EXPECT_EQ(key.getEcKey()->getPointLength(), (bits + 7) / 8 * 2 + 1);
        }
    }
    // A key without content calls its algorithm "UNKNOWN", but one whose algorithm can't be read
    // gives empty text. Callers have to expect both.
    EXPECT_EQ(CAsn1_PublicKey().getAlgorithmOID(), "UNKNOWN");
    EXPECT_EQ(CAsn1_PublicKey(hexTextToOctets("30 04 05 00 05 00")).getAlgorithmOID(), "");
}

}
