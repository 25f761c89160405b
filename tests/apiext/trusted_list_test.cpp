/*
 * Builds small XML lists of two lab authorities, has openssl sign them, and checks how a list is
 * read, searched and validated. A signed list passes through one shared file, list.xml, which is
 * overwritten each time, so a list is loaded right after it is saved. The first test looks at the
 * trust a list adds to a certificate chain, the second at finding an entry by its hashed name, the
 * third at the error code for each kind of damage.
 */
#include <gtest/gtest.h>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/CertRaw.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/TrustedCertList.h"
#include "apiext/src/TrustedCertListValidator.h"
#include "der/MessageDigest.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

CCertRaw record(const std::string& name) {
    return CCertRaw(lab::get().der(name), CCertRaw::CERT, CCertRaw::Source());
}

std::string base64(platform::ByteView bytes) {
    return cordelapi::text::utf8(Base64Coder::encodeBase64Byte(bytes.data(), int(bytes.size())));
}

// A list of the lab's two authorities, signed by openssl with the key of this signer.
std::string signedList(const std::string& signer) {
    // The signed octets are, for each authority in order, the raw hash and then the status text,
    // without separators: twice 32 + 7 octets, so 78 in all. This order has to agree with the
    // paths named in the content element further down.
    auto& lab = lab::get();
    std::string entries;
    platform::Bytes hashes;
    for (const char* name : {"ca", "root"}) {
        const auto hash = digest(HashNumber::sha256, lab.der(name));
        hashes.insert(hashes.end(), hash.begin(), hash.end());
        entries += "<certificate><subject>" + std::string(name) + " &amp; Söhne</subject><hash>" +
                   base64(hash) +
                   "</hash><country>DE</country><status>granted</status><fore_seals>TRUE</fore_seals></"
                   "certificate>\n";
        const std::string status = "granted";
        hashes.insert(hashes.end(), status.begin(), status.end());
    }
    const auto covered = digest(HashNumber::sha512, hashes);
    lab::writeFile(lab.file("list.digest"), covered);
    // What openssl signs is the file with the 64 octets of the SHA-512 digest, not the XML.
    // Without -nodetach the signature doesn't contain them, so a validator has to work them out
    // from the list.
    const auto made = lab::run({"openssl", "cms", "-sign", "-binary", "-in", lab.file("list.digest"),
                                "-signer", lab.file(signer + ".pem"), "-inkey", lab.file(signer + ".key"),
                                "-outform", "DER", "-out", lab.file("list.p7s")});
    EXPECT_EQ(made.code, 0) << made.text;
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<qestsl><informations><timestamp>now</timestamp>"
           "<hashalgo>sha-256</hashalgo><countries>DE</countries><certificates>2</certificates></"
           "informations>\n"
           "<trustedlist>\n" +
           entries +
           "</trustedlist>\n<signature><content>qestsl/trustedlist/certificate/hash:"
           "qestsl/TrustedList/certificate/status</content><digestalgo>SHA512</digestalgo><digestvalue>" +
           base64(covered) + "</digestvalue><pkcs7data>" + base64(lab::readFile(lab.file("list.p7s"))) +
           "</pkcs7data></signature></qestsl>\n";
}

wxString saved(const std::string& content) {
    lab::writeFile(lab::get().file("list.xml"), platform::bytesOf(content));
    return wxString(lab::get().file("list.xml").string());
}

// Replaces the first occurrence alone, so "granted" changes for the first authority and stays for
// the second. The text has to occur, otherwise replace throws std::out_of_range.
std::string changed(std::string text, const std::string& from, const std::string& to) {
    return text.replace(text.find(from), from.size(), to);
}

}

TEST(TrustedList, NamesTheTrustInAChain) {
    CTrustedCertList list;
    ASSERT_TRUE(list.Initialize(saved(signedList("rsa")))) << list.getParseMsg();
    ASSERT_EQ(list.getTrustedCertCount(), 2u);
    EXPECT_TRUE(list.getTrustedCert(0)->getSubject().EndsWith(wxString::FromUTF8("& Söhne")));
    // The certificate itself isn't in the list, its authorities are. The answer therefore depends
    // on the chain: none before it is built, a local one without the list, and the list's once it
    // is passed in.
    CCertRaw cert = record("p256");
    EXPECT_EQ(cert.getCertTrustAnchor(false), CCertRaw::NO_CHAIN);
    cert.buildCertChainList();
    EXPECT_EQ(cert.getCertTrustAnchor(false), CCertRaw::LOCAL);
    cert.buildCertChainList(&list);
    EXPECT_EQ(cert.getCertTrustAnchor(false), CCertRaw::EUTL);
    EXPECT_EQ(cert.getCertTrustAnchor(true), CCertRaw::LOCAL);
    EXPECT_TRUE(cert.CertChainListToXML(1, nullptr).Contains("<eutlcountry>DE</eutlcountry>"));
    const CCertRaw stranger = record("rsa");
    EXPECT_EQ(list.findTrustedCertRaw(&stranger), nullptr);

    // A failed load must not leave the two entries of the earlier one behind.
    EXPECT_FALSE(list.Initialize(saved("<QESTSL/>")));
    EXPECT_EQ(list.getTrustedCertCount(), 0u);
}

TEST(TrustedList, KnowsByNameOnlyWhomItsDigestCovers) {
    const CCertRaw cert = record("p256"), nameless(nullptr);
    const auto sha256 = [](const wxString& text) {
        return digest(HashNumber::sha256, platform::bytesOf(cordelapi::text::utf8(text)));
    };
    CTrustedCertList list;
    list.setInfoHashAlgo("SHA-256");
    // The second entry holds the hash of an empty name. A certificate without a name would find it
    // if the search didn't refuse such names.
    for (const wxString& name : {cert.getDisplayname(), wxString()}) {
        CTrustedCertListItem item;
        item.setSubjectHash(sha256(name));
        list.addTrustedCert(item);
    }
    // Neither of these contents names the subjecthash field, so its value is not covered by the
    // signature and must not lead to a match.
    for (const char* covered : {"", "trustedlist/certificate/hash"}) {
        list.setSignatureContent(covered);
        EXPECT_EQ(list.findTrustedCertRaw(&cert), nullptr) << covered;
    }
    list.setSignatureContent("trustedlist/certificate/hash:trustedlist/certificate/subjecthash");
    EXPECT_EQ(list.findTrustedCertRaw(&cert), list.getTrustedCert(0));
    EXPECT_EQ(list.findTrustedCertRaw(&nameless), nullptr);
}

TEST(TrustedList, IsOnlyValidWholeUnchangedAndSignedByTheRightOne) {
    CSignatureProvider provider;
    CTrustedCertListValidator validator;
    const std::string good = signedList("rsa");
    const wxString ours = record("root").getHashSHA256();
    // The signed hashes moved to another field, to make room for somebody else's.
    wxString moved = wxString::FromUTF8(good);
    // The closing tags go first: done after the next step, this would also rename the end of the
    // inserted hash element. The signed octets stay the same, just in another field, so a
    // validator that followed the content path alone would find the digest correct.
    moved.Replace("</hash>", "</subjecthash>");
    moved.Replace("<hash>", "<hash>AAAA</hash><subjecthash>");
    moved.Replace("certificate/hash", "certificate/subjecthash");
    // Each row after the first breaks one thing: the count, a status, the field of the hashes, the
    // name of the digest algorithm, the signer's certificate, or the root that is expected. The
    // string in good keeps its own signature, although signing for "revoked" overwrites the lab's
    // files.
    const struct {
        std::string content;
        wxString roots;
        int error;
    } cases[] = {
        {good, "_0:" + ours, 0},
        {changed(good, ">2<", ">3<"), ours, CTrustedCertListValidator::WRONG_COUNT},
        {changed(good, "granted", "expired"), ours, CTrustedCertListValidator::WRONG_DIGEST},
        {moved.utf8_string(), ours, CTrustedCertListValidator::WRONG_DIGEST},
        {changed(good, "SHA512", "SHA5"), ours, CTrustedCertListValidator::OTHER},
        {signedList("revoked"), ours, CTrustedCertListValidator::WRONG_SIGNATURE},
        {good, record("ca").getHashSHA256(), CTrustedCertListValidator::WRONG_SIGNER},
    };
    for (const auto& row : cases) {
        CTrustedCertList list;
        ASSERT_TRUE(list.Initialize(saved(row.content)));
        validator.setRootFingerprints(row.roots);
        EXPECT_EQ(validator.Validate(&list, &provider), row.error == 0);
        EXPECT_EQ(validator.getErrorCode(), row.error) << validator.getErrorDesciption();
        EXPECT_EQ(validator.getErrorDesciption().empty(), row.error == 0);
        // The issuer of the signer is filled in for the valid list and stays empty after each of
        // the errors.
        EXPECT_EQ(list.getSignerIssuer(), row.error == 0 ? "Test Ca" : "");
    }
}
