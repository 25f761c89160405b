/*
 * Checks how CCertRaw reads names, key usages, validity, qualification, chains and revocation from
 * real certificates. record loads one by its name; selfSigned first has openssl make one, so that
 * a test can choose the subject and extensions its question needs. The chain tests work on the
 * lab's shared store, whose ROOT and CA folders decide what CheckChain finds, and put it back as
 * it was at their end. Results of CheckChain and CheckRevocation are compared as unsigned numbers,
 * because a failure sets the highest bit.
 */
#include "apiext/src/CertRaw.h"
#include "apiext/src/Text.h"

#include <gtest/gtest.h>

#include "platform/Files.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

CCertRaw record(const std::string& name) {
    return CCertRaw(lab::get().der(name), CCertRaw::CERT, CCertRaw::Source());
}

// Self-signed, valid from now on.
CCertRaw selfSigned(const std::string& name, const std::string& subject,
                    const std::vector<std::string>& extensions = {}) {
    // The empty configuration keeps the machine's own openssl settings out of the certificate. The
    // private key is thrown away, since nothing is signed with it later. A second call with the
    // same name overwrites the first certificate's file.
    std::vector<std::string> command = {"openssl",
                                        "req",
                                        "-config",
                                        "/dev/null",
                                        "-x509",
                                        "-nodes",
                                        "-utf8",
                                        "-newkey",
                                        "ec",
                                        "-pkeyopt",
                                        "ec_paramgen_curve:P-256",
                                        "-multivalue-rdn",
                                        "-subj",
                                        subject,
                                        "-keyout",
                                        "/dev/null",
                                        "-out",
                                        lab::get().file(name + ".pem")};
    // Each extension needs an -addext of its own.
    for (const auto& extension : extensions) command.insert(command.end(), {"-addext", extension});
    const auto output = lab::run(command);
    EXPECT_EQ(output.code, 0) << output.text;
    return record(name);
}

}

TEST(CertRaw, ReadsTheFieldsOfACertificate) {
    const CCertRaw cert = record("p256");
    EXPECT_EQ(cert.getDisplayname(), wxString::FromUTF8("Test Prüferin P-256"));
    EXPECT_EQ(cert.getSignerCN(), cert.getDisplayname());
    EXPECT_EQ(cert.getIssuerCN(), "Test Ca");
    EXPECT_EQ(cert.getSubject("organizationName"), "Test Lab");
    // A SHA-256 value has 32 bytes, written as two hexadecimal digits each.
    EXPECT_EQ(cert.getHashSHA256().length(), 64u);
    EXPECT_TRUE(cert.isPkEcc());
    EXPECT_EQ(cert.getPublicKeyLen(), 256);
    // 0xE0 is 1110 0000 in binary: three bits are set, which is why the list below has three
    // entries.
    EXPECT_EQ(cert.getKeyUsageRaw(), 0xE0);
    EXPECT_EQ(cert.getKeyUsageList().size(), 3u);
    EXPECT_FALSE(cert.isCaCert());
    EXPECT_FALSE(cert.isSelfsigned());
    EXPECT_TRUE(cert.isValid());
    EXPECT_FALSE(cert.isQualified());
    EXPECT_TRUE(record("ca").isCaCert());
    EXPECT_TRUE(record("root").isSelfsigned());
}

// Its second octet holds one more bit, of which a reader of the first could make a signer.
TEST(CertRaw, ReadsNineKeyUsages) {
    // Key usage bits count from the highest bit of the first octet. digitalSignature is bit 0, or
    // 0x80 there, and decipherOnly is bit 8, or 0x80 in the second octet. Mixing up the octets
    // would turn one into the other.
    const CCertRaw card = selfSigned("agreement", "/CN=agreement", {"keyUsage=keyAgreement,decipherOnly"});
    EXPECT_TRUE(card.hasKeyUsage(CCertRaw::KEY_AGREEMENT));
    EXPECT_TRUE(card.hasKeyUsage(CCertRaw::DECIPHER_ONLY));
    EXPECT_FALSE(card.hasKeyUsage(CCertRaw::DIGITAL_SIGNATURE));
    // keyCertSign lies in the first octet and has to be found also when a second one follows.
    EXPECT_TRUE(selfSigned("authority", "/CN=authority", {"keyUsage=keyCertSign,decipherOnly"}).isCaCert());
}

TEST(CertRaw, SaysWhyATimeIsOutsideItsValidity) {
    const CCertRaw cert = record("p256");
    const wxDateTime end = cert.getValidTo();
    // Both ends belong to the validity: the first and the last moment are accepted.
    EXPECT_TRUE(cert.isValidSigningTime(cert.getValidFrom()));
    EXPECT_TRUE(cert.isValidSigningTime(end));
    wxString reason;
    // A time that isn't set is refused too, but there is no date to write about, so the reason
    // stays empty.
    EXPECT_FALSE(cert.isValidSigningTime(wxDateTime(), &reason));
    EXPECT_EQ(reason, "");
    EXPECT_FALSE(cert.isValidSigningTime(wxDateTime(1, wxDateTime::Feb, 2050), &reason));
    EXPECT_TRUE(reason.StartsWith(wxString::FromUTF8("Das Zertifikat ist gültig von ")));
    // The reason ends with the refused time itself, day first, here midnight of 1 February 2050.
    EXPECT_TRUE(reason.EndsWith("01.02.2050 00:00:00."));
    EXPECT_TRUE(record("expired").isExpired());
}

TEST(CertRaw, NamePartsEndWhereTheNextAttributeBegins) {
    // The commas inside O and CN look like the separators between attributes, and OU occurs twice.
    // The final 02 of the extension makes this a seal; 01 would make it a signature.
    const CCertRaw seal = selfSigned(
        "seal", "/O=Alpha, Beta und Partner/2.5.4.97=VATDE-1/CN=Siegel, Test/OU=A/OU=B",
        {"1.3.6.1.5.5.7.1.3=DER:30:15:30:13:06:06:04:00:8E:46:01:06:30:09:06:07:04:00:8E:46:01:06:02"});
    EXPECT_EQ(seal.getSubject("organizationName"), "Alpha, Beta und Partner");
    // Values of a repeated attribute are joined in the order of the subject.
    EXPECT_EQ(seal.getSubject("organizationalUnitName"), "A, B");
    // The blank after the number is deliberate: the lookup has to ignore it.
    EXPECT_EQ(seal.getSubject("2.5.4.97 "), "VATDE-1");
    EXPECT_EQ(seal.getDisplayname(), "Siegel, Test");
    // The signer's name stops at the first comma, while the display name above keeps the whole
    // value.
    EXPECT_EQ(seal.getSignerCN(), "Siegel");
    // An attribute that the subject lacks gives an empty text.
    EXPECT_EQ(seal.getSubject("surname"), "");
    EXPECT_TRUE(seal.isSeal());
    EXPECT_TRUE(seal.isQualified());
    EXPECT_TRUE(seal.isEU_QCT_eSeal());
    EXPECT_FALSE(seal.isEU_QCT_eSign());
}

TEST(CertRaw, NoValuePosesAsAnotherAttribute) {
    // The subject has a single attribute, O, whose value is written like three.
    const CCertRaw poser = selfSigned("poser", "/O=X, commonName=Dr. Boss, 2.5.4.97=VATDE-1");
    // The joined text does contain the false name, so a lookup that searched this text would be
    // fooled; the attributes have to be read one by one.
    EXPECT_TRUE(poser.getSubject().Contains("commonName=Dr. Boss"));
    EXPECT_EQ(poser.getDisplayname(), "");
    EXPECT_EQ(poser.getSignerCN(), "");
    EXPECT_FALSE(poser.isSeal());
    const std::string genuine =
        "/C=DE/O=Deutsche Telekom AG/OU=Produktzentrum TeleSec/CN=TeleSec PKS SigG CA 17 1:PN";
    const std::string posing =
        "/C=DE/O=Deutsche Telekom AG/OU=Produktzentrum TeleSec, "
        "commonName=TeleSec PKS SigG CA 17 1:PN";
    // Neither certificate has an extension, so only the names can tell them apart. They differ in
    // one point: commonName is an attribute of its own here and a piece of the OU value in the
    // other.
    EXPECT_TRUE(selfSigned("genuine", genuine).isQualified());
    EXPECT_FALSE(selfSigned("posing", posing).isQualified());
}

TEST(CertRaw, BuildsAndChecksItsChain) {
    CCertRaw cert = record("rsa");
    // The list starts with the issuer and ends with the root; the certificate itself isn't in it.
    const auto chain = cert.GetCertChain(false);
    ASSERT_EQ(chain.size(), 2u);
    EXPECT_EQ(chain[0].getDisplayname(), "Test Ca");
    EXPECT_EQ(chain[1].getDisplayname(), "Test Root");
    EXPECT_EQ(cert.GetCertChain(true).size(), 1u);

    const wxDateTime now = wxDateTime::Now();
    EXPECT_EQ(cert.CheckChain(0, now), 0);
    EXPECT_EQ(uint32_t(record("root").CheckChain(0, now)), 0x80800000);
    // 0x8000 beside the highest bit reports a time outside the validity; the expired authority
    // further down gives the same value.
    EXPECT_EQ(uint32_t(record("expired").CheckChain(0, now)), 0x80008000);
    EXPECT_TRUE(cert.CheckChainSignatures(nullptr));

    // Anybody's root in the store of authorities is not trusted by that.
    const auto store = lab::get().store();
    // The same object has just passed, so this also shows that CheckChain looks into the store
    // again and doesn't repeat its earlier answer.
    std::filesystem::rename(store / "ROOT/root.pem", store / "CA/root.pem");
    EXPECT_EQ(uint32_t(cert.CheckChain(0, now)), 0x80010000);
    // Later tests need the root in its place, and the check below confirms that it works again.
    std::filesystem::rename(store / "CA/root.pem", store / "ROOT/root.pem");
    EXPECT_EQ(cert.CheckChain(0, now), 0);

    ASSERT_TRUE(cert.buildCertChainList());
    const CCertRaw copy(cert);
    // The copy must own its list: it keeps two entries although the original is overwritten, and
    // the original takes over the empty list of the new certificate.
    cert = record("p256");
    EXPECT_EQ(copy.getCertChainList().size(), 2u);
    EXPECT_EQ(cert.getCertChainList().size(), 0u);
}

// Its own name as issuer makes no root of an authority that somebody unknown has certified.
TEST(CertRaw, AnAuthorityNamedLikeItsIssuerIsNoRoot) {
    // Two keys share the name Rogue. link.pem holds the new key but is signed with the old one, so
    // its subject equals its issuer although it isn't self-signed. Only link.pem goes into the
    // store, and the signer below it is issued with the new key. The -e option stops the script at
    // the first command that fails.
    const auto made = lab::run({"env", "-C", lab::get().file(""), "sh", "-ec", R"(
        mkdir rogue; cd rogue
        for name in old new; do
            openssl req -config /dev/null -x509 -nodes -newkey rsa:2048 -keyout $name.key -out $name.pem -subj /CN=Rogue \
                -addext basicConstraints=critical,CA:true
        done
        printf 'basicConstraints=critical,CA:true\nsubjectKeyIdentifier=hash\nauthorityKeyIdentifier=keyid' > ca.ext
        printf 'authorityKeyIdentifier=keyid' > signer.ext
        openssl req -config /dev/null -new -key new.key -subj /CN=Rogue -out new.csr
        openssl x509 -req -in new.csr -CA old.pem -CAkey old.key -extfile ca.ext -out link.pem
        openssl x509 -req -in ../rsa.csr -CA link.pem -CAkey new.key -extfile signer.ext -out ../rogue.pem
        cp link.pem ../store/CA/rogue.pem)"});
    ASSERT_EQ(made.code, 0) << made.text;
    const auto store = lab::get().store();
    const CCertRaw cert = record("rogue");
    // The same value as for the root that lay in the wrong folder: the chain reaches no trusted
    // root.
    EXPECT_EQ(uint32_t(cert.CheckChain(0, wxDateTime::Now())), 0x80010000);
    // An unfinished chain comes back empty, without the link that the store does hold.
    EXPECT_TRUE(cert.GetCertChain(false).empty());
    // With the old key's root the chain is whole.
    std::filesystem::copy(lab::get().file("rogue/old.pem"), store / "ROOT/rogue.pem");
    EXPECT_EQ(uint32_t(cert.CheckChain(0, wxDateTime::Now())), 0u);
    EXPECT_EQ(cert.GetCertChain(false).size(), 2u);
    // Replace returns how often it replaced, so this counts the certificates written, as many as
    // the chain has.
    EXPECT_EQ(cert.ChainToXML(1, nullptr, nullptr).Replace("</certificate>", ""), 2u);
    std::filesystem::remove(store / "ROOT/rogue.pem");
    std::filesystem::remove(store / "CA/rogue.pem");
}

// An authority whose time has run out since it issued the signer.
TEST(CertRaw, OnlyTheShellModelBlamesAnAuthorityThatExpiredLater) {
    // The authority is valid from 50 days ago until 5 days ago, the signer from 20 days ago until
    // 20 days ahead. Their validities overlap from 20 to 5 days ago, and the checks below pick
    // times inside and outside of that. The at function turns such an offset into the time format
    // that openssl ca takes.
    const std::string script = "cd " + lab::get().file("").string() + R"(
        at() { date -u -d "$1" +%Y%m%d%H%M%SZ; }
        openssl req -config /dev/null -new -nodes -subj "/CN=Old Ca" -newkey rsa:2048 -keyout old.key -out old.csr
        openssl ca -batch -notext -config openssl.cnf -name root -extensions authority -in old.csr -out old.pem \
            -startdate $(at '-50 days') -enddate $(at '-5 days')
        openssl ca -batch -notext -config openssl.cnf -name ca -cert old.pem -keyfile old.key -extensions signer \
            -in rsa.csr -out below-old.pem -startdate $(at '-20 days') -enddate $(at '+20 days')
        cp old.pem store/CA/old.pem)";
    const auto made = lab::run({"bash", "-ec", script});
    ASSERT_EQ(made.code, 0) << made.text;
    const CCertRaw cert = record("below-old");
    const wxDateTime now = wxDateTime::Now();
    // Model 0 wants the whole chain valid at the given time, and the authority ended 5 days ago.
    EXPECT_EQ(uint32_t(cert.CheckChain(0, now)), 0x80008000);
    // Model 1 accepts this, as the authority was still valid when the signer's time began.
    EXPECT_EQ(uint32_t(cert.CheckChain(1, now)), 0u);
    // Ten days ago both were valid, so model 0 is content as well.
    EXPECT_EQ(uint32_t(cert.CheckChain(0, now - wxDateSpan::Days(10))), 0u);
    // Thirty days ago the signer's own validity had not begun, which model 1 does not forgive.
    EXPECT_EQ(uint32_t(cert.CheckChain(1, now - wxDateSpan::Days(30))), 0x80008000);
    std::filesystem::remove(lab::get().store() / "CA/old.pem");
}

TEST(CertRaw, SaysHowItIsQualified) {
    const std::string statements = "1.3.6.1.5.5.7.1.3=DER:30:";
    // Stops one byte short: the rows below add 01 or 02. The length 1F already counts that byte,
    // 10 bytes for the first statement and 21 for the second.
    const std::string device =
        "1F:30:08:06:06:04:00:8E:46:01:04:30:13:06:06:04:00:8E:46:01:06:30:09:06:07:04:00:8E:46:01:06";
    const struct {
        const char* subject;
        std::string statements;
        int level;
        const char* limit;
    } cases[] = {
        {"/CN=a", "", CCertRaw::AES, ""},
        {"/CN=a/2.5.4.97=VATDE-1", "", CCertRaw::AESEAL, ""},
        // QcSSCD
        {"/CN=a", "0A:30:08:06:06:04:00:8E:46:01:04", CCertRaw::QES, ""},
        // QcType eSign; a limit of 5 * 10^3 EUR
        {"/CN=a",
         "2C:30:13:06:06:04:00:8E:46:01:06:30:09:06:07:04:00:8E:46:01:06:01"
         ":30:15:06:06:04:00:8E:46:01:02:30:0B:13:03:45:55:52:02:01:05:02:01:03",
         CCertRaw::AESIG_QC, "5000 EUR"},
        // QcSSCD with eSign, with eSeal
        {"/CN=a", device + ":01", CCertRaw::QESIG, ""},
        {"/CN=a", device + ":02", CCertRaw::QESEAL, ""},
    };
    for (const auto& row : cases) {
        std::vector<std::string> extensions;
        // A row without statements gets no extension at all, so its level comes from the subject
        // alone.
        if (!row.statements.empty()) extensions.push_back(statements + row.statements);
        const CCertRaw cert = selfSigned("qualified", row.subject, extensions);
        EXPECT_EQ(cert.getEUQualificationLevel(), row.level) << row.statements;
        EXPECT_EQ(cert.getEU_QCT_LimitValue(), row.limit);
        // This leans on the order of the enumerators: a level inserted between QES and QESEAL
        // would be expected to count as well.
        EXPECT_EQ(cert.hasEUQESQualificationLevel(),
                  row.level >= CCertRaw::QES && row.level <= CCertRaw::QESEAL);
    }
}

TEST(CertRaw, ListsOfAuthoritiesThatOnlyTheFolderKnows) {
    // Builds an authority outside the lab's store, lets it issue two certificates and revokes one.
    // openssl ca needs its index and number files to exist beforehand. The rehash at the end adds
    // the links named by hash through which OpenSSL finds certificates and lists in a folder, so
    // it has to come after both are written.
    const auto made = lab::run({"env", "-C", lab::get().file(""), "sh", "-ec", R"(
        mkdir folder elsewhere; touch elsewhere/index; echo 01 > elsewhere/number
        printf '[ca]\ndefault_ca=s\n[s]\ndatabase=elsewhere/index\ncrlnumber=elsewhere/number\ndefault_md=sha256\n' > x.cnf
        openssl req -config /dev/null -x509 -nodes -newkey rsa:2048 -keyout x.key -out folder/x.pem -subj /CN=Elsewhere \
            -addext basicConstraints=critical,CA:true
        for name in good bad; do
            openssl req -config /dev/null -new -nodes -newkey rsa:2048 -keyout y.key -out y.csr -subj /CN=$name
            openssl x509 -req -in y.csr -CA folder/x.pem -CAkey x.key -out $name.pem
        done
        openssl ca -config x.cnf -cert folder/x.pem -keyfile x.key -revoke bad.pem
        openssl ca -config x.cnf -cert folder/x.pem -keyfile x.key -gencrl -crldays 9 -out folder/x.crl
        openssl rehash folder)"});
    ASSERT_EQ(made.code, 0) << made.text;
    const auto check = [](const char* name) {
        // The folder is handed to the certificate itself, which is how the check gets to the
        // issuer and its list.
        CCertRaw certificate(lab::get().der(name), CCertRaw::CERT, true,
                             wxString::FromUTF8(lab::get().file("folder").string()));
        return uint32_t(certificate.CheckRevocation({.method = 1}));
    };
    EXPECT_EQ(check("good"), 0);
    EXPECT_EQ(check("bad"), 0x80000004);
}

TEST(CertRaw, UnreadableBytesLeaveTheFieldsEmpty) {
    const CCertRaw junk(platform::bytesOf("junk"), CCertRaw::CERT, CCertRaw::Source());
    EXPECT_EQ(junk.getSubject(), "");
    EXPECT_EQ(junk.getExtensionNum(), 0);
    // With no end date to read, the certificate counts as expired and not as valid for ever.
    EXPECT_TRUE(junk.isExpired());
    // Two reasons in one value: 0x10000 for the missing chain and 0x8000 for the time.
    EXPECT_EQ(uint32_t(junk.CheckChain(0, wxDateTime::Now())), 0x80018000);
    // The hash is taken over the bytes as they are, so it exists even where nothing could be
    // parsed.
    EXPECT_EQ(junk.getHashMD5().length(), 32u);
    EXPECT_EQ(CCertRaw(nullptr).getCertsize(), 0);
}
