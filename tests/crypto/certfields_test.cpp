/*
 * Tests the getters that read single fields and extensions out of certificates and attribute
 * certificates. One certificate rich in extensions is made by openssl on first use and shared;
 * others come from the lab. Values fixed by the configuration are compared as text, while those
 * that depend on the new key are compared by length or with openssl's own output. Two tests feed
 * the getters hostile shapes: tens of thousands of extensions, and certificates cut off at many
 * places.
 */
#include <gtest/gtest.h>

#include "crypto/CertInfo.h"
#include "tests/crypto/Elements.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

// A certificate with every extension that is shown, made by openssl from certificate.cnf.
const platform::Bytes& certificate() {
    // Made once per process with a new RSA key, so key identifier and signature differ from run to
    // run. The path of the configuration is relative, so the tests must be started from the
    // directory that holds "tests".
    static const auto der = [] {
        auto file = lab::get().file("fields.der").string();
        auto made = lab::run({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-sha256",
                              "-keyout", "/dev/null", "-outform", "DER", "-out", file, "-set_serial",
                              "0xC31A", "-config", "tests/crypto/certificate.cnf"});
        EXPECT_EQ(made.code, 0) << made.text;
        return lab::readFile(file);
    }();
    return der;
}

std::string openssl(const std::string& certificate, const std::string& option) {
    auto text =
        lab::run({"openssl", "x509", "-noout", "-in", lab::get().file(certificate + ".pem"), option}).text;
    // Without a '=' in the output, find gives npos, and adding 1 wraps to 0, so the whole first
    // line is returned.
    auto begin = text.find('=') + 1;
    return text.substr(begin, text.find('\n') - begin);
}

TEST(CertFields, ExtensionsReadAsText) {
    const std::map<std::string, std::string> expected = {
        {"2.5.29.15", "C0"},
        {"2.5.29.37", "OID={1.3.6.1.5.5.7.3.8=timeStamping}, OID={1.3.6.1.5.5.7.3.2=?}"},
        {"1.3.6.1.5.5.7.1.1",
         "URI={1.3.6.1.5.5.7.48.1=http://ocsp.test/}, URI={1.3.6.1.5.5.7.48.2=http://ca.test/ca.cer}"},
        {"2.5.29.32", "1.3.6.1.5.5.7.2.1 - http://cps.test/"},
        {"2.5.29.17", "rfc822Name=a@b.test, host.test"},
        {"2.5.29.18", "ca.test"},
        {"1.3.6.1.5.5.7.1.3",
         "0.4.0.1862.1.1 - id-etsi-qcs-QcCompliance, 0.4.0.1862.1.2 - QcEuLimitValue [10000 EUR], "
         "0.4.0.1862.1.3 - id-etsi-qcs-QcRetentionPeriod, 0.4.0.1862.1.5 - id-etsi-qcs-QcPDS "
         "[URI={https://a.test/en, en}, URI={https://a.test/de, de}], 0.4.0.1862.1.6 - id-etsi-qcs-QcType, "
         "0.4.0.1862.1.6.1 - id-etsi-qct-esign, 0.4.0.1862.1.6.2 - id-etsi-qct-eseal, "
         "0.4.0.1862.1.4 - id-etsi-qcs-QcSSCD"},
        {"1.3.36.8.3.3", "[countryName=DE], lawyer"},
        {"1.3.36.8.3.6", "8027"},
        {"1.3.36.8.3.8", "Only up to 5 EUR"},
        {"2.16.840.1.113730.1.2", "URI={http://base.test/}"},
    };
    std::map<std::string, std::string> texts;
    // Sorted by OID, so the order of the extensions in the certificate does not matter.
    for (int n = 0; n < CCertInfo::getExtensionNum(certificate()); ++n)
        texts[CCertInfo::getExtensionOID(certificate(), n)] = CCertInfo::getExtensionValue(certificate(), n);
    for (int n = 0; n < CCertInfo::getExtensionNum(certificate()); ++n) {
        // In the wording for folders, the certificate policies must read as the bare policy OID,
        // and no other extension may read like that.
        const auto text = CCertInfo::getExtensionValue(certificate(), n, CCertInfo::Wording::folder);
        const bool isPolicy = CCertInfo::getExtensionOID(certificate(), n) == "2.5.29.32";
        EXPECT_EQ(text == "1.2.3.4", isPolicy) << text;
    }

    // An extension that was not found reads as an empty text here and fails with its OID in the
    // output.
    for (const auto& [oid, text] : expected) EXPECT_EQ(texts[oid], text) << oid;
    // The key identifier has 20 bytes, which make 40 hex digits. Its value changes with the key,
    // so just the length is checked.
    EXPECT_EQ(texts["2.5.29.14"].size(), 40u);
    auto points = texts["2.5.29.31"];
    EXPECT_TRUE(points.starts_with("URI={http://crl.test/1.crl}, reasons={")) << points;
    EXPECT_TRUE(
        points.ends_with("cRLIssuer={countryName=DE, commonName=CRL issuer}, URI={ldap://crl.test/cn=x}"))
        << points;

    EXPECT_EQ(CCertInfo::getKeyUsage(certificate()), 0xC0);
    // A number outside the list gives an empty text on either side.
    EXPECT_EQ(CCertInfo::getExtensionValue(certificate(), 99), "");
    EXPECT_EQ(CCertInfo::getExtensionValue(certificate(), -1), "");
}

TEST(CertFields, NamesNumbersAndKeysAgreeWithOpenssl) {
    const auto& der = certificate();
    // Versions are counted from 0 in the encoding, so "2" means version 3.
    EXPECT_EQ(CCertInfo::getVersion(der), "2");
    // The highest bit of 0xC31A is set. DER puts a zero byte before such a number to keep it
    // positive, and the getter shows that byte too.
    EXPECT_EQ(CCertInfo::getSerialNum(der), "00C31A");
    EXPECT_EQ(CCertInfo::getSubject(der),
              "countryName=DE, organizationName=Alpha Müller GmbH, 2.5.4.97=VATDE-123, commonName=Alice");
    EXPECT_EQ(CCertInfo::getSignaturOID(der), "1.2.840.113549.1.1.11");
    EXPECT_EQ(CCertInfo::getCertSigOID(der), "1.2.840.113549.1.1.11");
    // A signature by a 2048-bit key has 256 bytes and so 512 hex digits.
    EXPECT_EQ(CCertInfo::getCertSigValue(der).size(), 512u);
    EXPECT_EQ(CCertInfo::getNotAfter(der) - CCertInfo::getNotBefore(der), 30 * 86400);

    auto rsa = lab::get().der("rsa");
    EXPECT_EQ(CCertInfo::getPkOID(rsa), "1.2.840.113549.1.1.1");
    EXPECT_EQ(CCertInfo::getPkLen(rsa), 2048);
    // Hexadecimal, without leading zeros: 0x10001 is 65537.
    EXPECT_EQ(CCertInfo::getPkExp(rsa), "10001");
    EXPECT_EQ(CCertInfo::getPkMod(rsa), openssl("rsa", "-modulus"));
    // Not a number of bits, whatever the name says: a key for which getPkLen gives 2048 has 256
    // here, and the one with 256 below has 68.
    EXPECT_EQ(CCertInfo::getPublicKeyBits(rsa), 256);
    EXPECT_EQ(CCertInfo::getPublicKeySize({}), -1);
    // Name and key identifier both lead from a certificate to its issuer, so each must be the same
    // on the two sides.
    EXPECT_EQ(CCertInfo::getIssuer(rsa), CCertInfo::getSubject(lab::get().der("ca")));
    EXPECT_EQ(CCertInfo::GetCertAuthorityKeyIndentifier(rsa),
              CCertInfo::GetCertSubjectKeyIndentifier(lab::get().der("ca")));

    auto ec = lab::get().der("p256");
    EXPECT_EQ(CCertInfo::getPkLen(ec), 256);
    EXPECT_EQ(CCertInfo::getPublicKeyBits(ec), 68);
    // An elliptic key has neither exponent nor modulus. The getters give the OID of the curve and
    // the public point instead: one byte 04 and two coordinates of 32 bytes, 65 bytes or 130 hex
    // digits.
    EXPECT_EQ(CCertInfo::getPkExp(ec), "1.2.840.10045.3.1.7");
    EXPECT_TRUE(CCertInfo::getPkMod(ec).starts_with("04"));
    EXPECT_EQ(CCertInfo::getPkMod(ec).size(), 130u);
}

// Each is looked up from the beginning, so somebody could write a certificate that takes minutes.
TEST(CertFields, TensOfThousandsOfExtensions) {
    const auto der = lab::get().der("rsa");
    const auto parts = inside(der);
    auto body = inside(parts[0]);
    const platform::Bytes tiny = {0x30, 0x06, 0x06, 0x02, 0x2A, 0x03, 0x04, 0x00};
    // These are 80,000 views of the same eight bytes; joined makes them into 640,000 real ones.
    std::vector<platform::ByteView> list(80'000, tiny);
    const auto known = inside(inside(body.back())[0]);
    // The real extensions go to the end, so the key usage is found only behind all the others.
    list.insert(list.end(), known.begin(), known.end());
    const auto extensions =
        CASN1::encodeElement(0xA3, {CASN1::encodeElement(CASN1::Sequence, {joined(list)})});
    // The body now holds a view of extensions, which therefore has to live until the body is
    // joined. The old signature no longer fits, but reading fields does not depend on it.
    body.back() = extensions;
    const auto large = CASN1::encodeElement(
        CASN1::Sequence, {CASN1::encodeElement(CASN1::Sequence, {joined(body)}), parts[1], parts[2]});

    // This clock counts processor time, so a busy machine does not spoil the result. Walking from
    // the beginning for each of 80,000 numbers would take about 80,000 * 80,000 / 2 = 3.2 billion
    // steps.
    const auto begin = std::clock();
    EXPECT_EQ(CCertInfo::getKeyUsage(large), 0xE0);
    for (int n = 0; n < CCertInfo::getExtensionNum(large); ++n) CCertInfo::getExtensionOID(large, n);
    EXPECT_LT(std::clock() - begin, 2 * lab::second);
}

// Whatever is cut off, a getter stays within the bytes and says nothing.
TEST(CertFields, BrokenCertificates) {
    const auto& whole = certificate();
    // Up to 64 bytes each length is tried, since the outer headers lie there; after that the
    // lengths go 77, 90 and so on to save time.
    for (size_t size = 0; size < whole.size(); size += size < 64 ? 1 : 13) {
        // A copy of exactly the cut size, so that a memory checker notices a read behind its end.
        // The results are not compared.
        platform::Bytes cut(whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size));
        CCertInfo::getVersion(cut);
        CCertInfo::getNotAfter(cut);
        CCertInfo::getPkMod(cut);
        CCertInfo::getPkLen(cut);
        CCertInfo::getCertSigValue(cut);
        CCertInfo::getFingerprint(cut, HashNumber::sha1);
        for (int n = 0; n < CCertInfo::getExtensionNum(cut); ++n) CCertInfo::getExtensionValue(cut, n);
        // The getters for attribute certificates must also cope with bytes of another kind of
        // certificate.
        CCertInfo::A_getSubject(cut);
        CCertInfo::A_getAttributeValue(cut, 0);
    }
    EXPECT_EQ(CCertInfo::getNotBefore({}), 0);
    EXPECT_EQ(CCertInfo::getSubject({}), "");
}

TEST(CertFields, AttributeCertificate) {
    auto file = lab::get().file("attribute.der").string();
    // With -genconf, openssl builds the DER from a description of its elements, so no key is
    // needed.
    auto made = lab::run({"openssl", "asn1parse", "-noout", "-genconf",
                          "tests/crypto/attribute-certificate.cnf", "-out", file});
    ASSERT_EQ(made.code, 0) << made.text;
    auto der = lab::readFile(file);

    EXPECT_EQ(CCertInfo::A_getSubject(der), "countryName=DE, commonName=Alice");
    EXPECT_EQ(CCertInfo::A_getIssuer(der), "commonName=Issuer");
    EXPECT_EQ(CCertInfo::A_getSerial(der), "2030405");
    EXPECT_EQ(CCertInfo::A_getSignatureOID(der), "1.2.840.113549.1.1.11");
    EXPECT_EQ(CCertInfo::A_getNotBefore(der), 1704067200);  // 2024-01-01
    EXPECT_EQ(CCertInfo::A_getNotAfter(der), 4102444800);   // 2100-01-01

    // A list and not a map, because some OIDs occur more than once and the order is checked too.
    const std::pair<std::string, std::string> expected[] = {
        {"1.3.36.8.3.4", "EUR 10000.00"},
        {"1.3.36.8.3.4", "EUR 1.05"},
        {"1.3.36.8.3.2", "country=DE, signingFor={commonName=Bob}"},
        {"1.3.36.8.3.3",
         "admissionAuthority={countryName=DE}namingAuthority={1.2.3.4, chamber}, "
         "professionInfos=professionItems={lawyer, notary} , professionOIDs={1.3.36.8.4.1} , "
         "registrationNumber=123"},
        {"1.3.36.8.3.5", "notYoungerThan=18"},
        {"1.3.36.8.3.5", " dateOfBirth=01.02.1970"},
        {"1.3.36.8.3.8", "only on weekdays"},
        {"2.5.29.9", "dateOfBirth=01.02.1970, placeOfBirth=Berlin, 2.5.4.99=a,b"},
        {"1.3.36.8.3.1", ""},
    };
    ASSERT_EQ(CCertInfo::A_getAttributeNum(der), std::ssize(expected));
    for (int n = 0; n < std::ssize(expected); ++n) {
        EXPECT_EQ(CCertInfo::A_getAttributeOID(der, n), expected[n].first);
        EXPECT_EQ(CCertInfo::A_getAttributeValue(der, n), expected[n].second);
    }
    // The wording for folders puts a comma between the two authorities, where the usual wording
    // lets them run together.
    EXPECT_TRUE(
        CCertInfo::A_getAttributeValue(der, 3, CCertInfo::Wording::folder)
            .starts_with("admissionAuthority={countryName=DE}, namingAuthority={1.2.3.4, chamber}, "));
    ASSERT_EQ(CCertInfo::A_getExtensionNum(der), 1);
    EXPECT_EQ(CCertInfo::A_getExtensionOID(der, 0), "1.3.6.1.5.5.7.1.3");
    // Here the statement is a bare OID, without the name that getExtensionValue adds for the same
    // OID.
    EXPECT_EQ(CCertInfo::A_getExtensionValue(der, 0), "0.4.0.1862.1.1");
}

}
