// Judges what other people's programs have signed, and describes it in reports.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <wx/sstream.h>
#include <wx/xml/xml.h>

#include "apiext/src/Messages.h"
#include "apiext/src/ProgressMonitor.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/XMLWriter.h"
#include "crypto/VerifyMsg.h"
#include "tests/crypto/Elements.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"
#include "tests/lab/SignedPdf.h"

using namespace cordelapi;
using namespace cordelapi::core;
using platform::Bytes;
using platform::bytesOf;
using testing::HasSubstr;
using testing::Not;
using Error = CVerificationError;
using Settings = CVerificationDescriptor;

namespace {

std::string file(const std::string& name) {
    return lab::get().file(name).string();
}

// Returns the full path, so that a call can stand directly where a file name is expected. An
// existing file of this name is replaced.
wxString write(const std::string& name, const std::string& content) {
    lab::writeFile(file(name), bytesOf(content));
    return text::fromUtf8(file(name));
}

std::string read(const std::string& name) {
    const Bytes bytes = lab::readFile(file(name));
    return {bytes.begin(), bytes.end()};
}

// A failing command is reported with its output, but the test goes on and may then read a file
// that an earlier command left.
void run(const std::vector<std::string>& command) {
    const auto made = lab::run(command);
    EXPECT_EQ(made.code, 0) << made.text;
}

// The signature of "content" by openssl, as a file.
wxString cms(const std::string& signer, std::vector<std::string> more = {},
             const std::string& content = "some text") {
    // Both files keep their names from call to call. Tests read "content" and "message"
    // afterwards, so whatever they still need of them must be read before the next signature is
    // made.
    write("content", content);
    std::vector<std::string> command = {"openssl",  "cms",
                                        "-sign",    "-binary",
                                        "-signer",  file(signer + ".pem"),
                                        "-inkey",   file(signer + ".key"),
                                        "-in",      file("content"),
                                        "-outform", "DER",
                                        "-out",     file("message")};
    // The further options come last. Another -signer with its -inkey among them doesn't replace
    // the first signer but adds a second one.
    command.insert(command.end(), more.begin(), more.end());
    run(command);
    return text::fromUtf8(file("message"));
}

// Flips the lowest bit of the octet that follows the first occurrence of the given text, which
// must exist and not be at the end. Behind "some" in "some text" the blank 0x20 becomes "!", 0x21.
// The length stays the same, so offsets in a PDF and lengths in DER remain right.
std::string withOtherOctet(std::string text, const std::string& behind) {
    const size_t at = text.find(behind) + behind.size();
    text[at] = char(text[at] ^ 1);
    return text;
}

// A name in UTF-16 as most programs write it, with its mark escaped.
std::string utf16(const char* name) {
    // Every character becomes two octal escapes, high octet first: "ü", U+00FC, gives \000\374.
    // With one pair for each character, this holds for letters up to U+FFFF.
    std::string octets = "\\376\\377";
    for (const wxUniChar c : text::fromUtf8(name))
        octets += wxString::Format("\\%03o\\%03o", unsigned(c.GetValue() >> 8), unsigned(c.GetValue() & 0xFF))
                      .ToStdString();
    return octets;
}

class Verification : public testing::Test {
protected:
    Verification() {
        // The lab has to exist before a test asks for its files. The path of the error texts is
        // relative, so the tests depend on the directory they are started in.
        lab::get();
        CSignatureProvider::SetLanguage("en");
        m_codes.Initialize("resources/ERRORCODES-EN.xml");
        m_provider.AttachErrorCodeResolver(&m_codes);
    }
    // The language is shared by all providers, so it is set back for the tests that follow.
    ~Verification() override { CSignatureProvider::SetLanguage("de"); }

    // Revocation is not among these checks. Tests that care about it set up their own descriptor.
    static Settings all() {
        Settings settings;
        settings.setVerificationObject(Settings::INTEGRITY | Settings::SIGNER_NAME | Settings::CHAIN |
                                       Settings::TIME);
        return settings;
    }
    // Takes the signature first, while the descriptor wants the document first. The cast makes
    // codes with the highest bit set comparable with the unsigned constants.
    uint32_t checkFile(const wxString& signature, const wxString& document) {
        return uint32_t(
            m_provider.CheckDetachedSignature(CInputDescriptor(document, signature), all())->getErrorCode());
    }
    // Keeps the whole result in m_pdf, so that a test can look at more than the code returned
    // here. The document must hold exactly one signature; with none, at() throws.
    uint32_t checkPdf(const std::string& pdf) {
        m_pdf = m_provider.CheckEmbeddedSignatures(CInputDescriptor(write("checked.pdf", pdf)), all());
        EXPECT_EQ(m_pdf->getSignatureCount(), 1);
        return uint32_t(m_pdf->getResults().at(0)->getErrorCode());
    }

    // Declared before the provider, which gets its address, so that it is destroyed after it.
    XMLErrorCodeResolver m_codes;
    CSignatureProvider m_provider;
    std::unique_ptr<CVerificationResult> m_pdf;  // the last one
};

}

TEST(VerificationError, TellsWhatTheBitsMean) {
    CSignatureProvider::SetLanguage("en");
    // Two kinds of codes share one integer. 0x80000021 is a set of bits, 0x01 for the integrity
    // and 0x20 for the name, and gives both texts. -22 and 8002 are plain numbers with one text
    // each. The last row shows that an error silences a warning: 0x80040001 no longer mentions the
    // revocation that 0x80040000 alone reports.
    const struct {
        uint32_t code;
        CheckStatus status;
        const char* text;
    } codes[] = {
        {0, CHECK_VALID, "Signature is valid"},
        {0x80040000, CHECK_WARNING,
         "Signature is valid, The signatory certificate was revoked after it was signed"},
        {0x80000021, CHECK_INVALID,
         "invalid integrity, The name of the signer does not match the certificate"},
        {uint32_t(-22), CHECK_INVALID, "PKCS7 structure incorrect"},
        {8002, CHECK_INVALID,
         "The signing time of the certificate is outside of the Validation time frame of the signing "
         "certificate"},
        {0x80040001, CHECK_INVALID, "invalid integrity"},
    };
    for (const auto& known : codes) {
        EXPECT_EQ(Error::GetErrorString(int(known.code)), known.text);
        EXPECT_EQ(checkStatus(int(known.code)), known.status) << known.text;
    }
    EXPECT_EQ(Error::GetDeMailErrorString(0x40002001), "File is not a De-Mail, Unsupported De-Mail version");
    EXPECT_FALSE(Error::IscrlCheckFailed(-22));  // its bits would say so
    EXPECT_TRUE(Error::IsDeMailError(Error::DEMAIL_NOT_SIGNED));
    EXPECT_FALSE(Error::IsDeMailError(Error::DEMAIL_LINE_BREAKS));
    EXPECT_EQ(I18N::CMsg::getMsgText(75), "De-Mail is formally invalid");
    // This test doesn't use the fixture, so it has to restore the language itself.
    CSignatureProvider::SetLanguage("de");
}

TEST(VerificationDescriptor, UsualChecksAndTheirSteps) {
    Settings settings;
    EXPECT_EQ(settings.getVerificationStepsCount(), 4);
    settings.setOCSPCheck(true);
    EXPECT_EQ(settings.getVerificationObject(), 29);
    EXPECT_EQ(settings.getVerificationMethod(), Settings::OCSP);
    // Asking for CRLs adds the bit of value 2 to the 29 from before, giving 31, and makes CRL the
    // method although OCSP was chosen first.
    settings.setCRLCheck(true);
    EXPECT_EQ(settings.getVerificationObject(), 31);
    EXPECT_EQ(settings.getVerificationMethod(), Settings::CRL);
    // The value 31 has five bits set, which matches five steps for each item: 3 items make 15
    // steps, and the item with index 2 begins after 2 * 5 = 10 of them.
    settings.setItemsCount(3);
    settings.setCurrItemIdx(2);
    EXPECT_EQ(settings.getVerificationStepsCount(), 15);
    EXPECT_EQ(settings.getVerificationStepsStart(), 10);

    // The entry that is switched off is passed over, so the first active one wins when just a name
    // is given. Upper and lower case make no difference, neither in the name nor in the third
    // field: "ab" finds "AB". An empty name finds nothing.
    settings.setOcspUrl(
        {{"CA", "off", "1", false}, {"CA", "first", "1", true}, {"ca", "second", "AB", true}});
    EXPECT_EQ(settings.findOcspUrl("ca"), "first");
    EXPECT_EQ(settings.findOcspUrl("CA", "ab"), "second");
    EXPECT_EQ(settings.findOcspUrl(""), "");
}

TEST_F(Verification, SignatureFilesOfOthers) {
    // The options vary what other programs may choose: padding, digest, signed attributes or none,
    // and a second signer. One expired signer spoils a message with two, whether it comes first or
    // second. Without any certificate in it, a message can't be judged at all and gives -22.
    const struct {
        const char* signer;
        std::vector<std::string> more;
        uint32_t result;
    } messages[] = {{"rsa", {}, 0},
                    {"rsa", {"-keyopt", "rsa_padding_mode:pss"}, 0},
                    {"rsa", {"-noattr"}, 0},
                    {"p256", {"-noattr", "-md", "sha512"}, 0},
                    {"rsa", {"-md", "sha224"}, 0},
                    {"rsa", {"-md", "sha3-224"}, 0},
                    {"rsa", {"-md", "sha3-256"}, 0},
                    {"p521", {"-cades"}, 0},
                    {"p384", {"-signer", file("p256.pem"), "-inkey", file("p256.key"), "-md", "sha384"}, 0},
                    {"expired", {}, Error::SIGNED_NOT_IN_TIME | Error::SIGNED_NOT_IN_CA_TIME},
                    {"p384",
                     {"-signer", file("expired.pem"), "-inkey", file("expired.key")},
                     Error::SIGNED_NOT_IN_TIME | Error::SIGNED_NOT_IN_CA_TIME},
                    {"expired",
                     {"-signer", file("p384.pem"), "-inkey", file("p384.key")},
                     Error::SIGNED_NOT_IN_TIME | Error::SIGNED_NOT_IN_CA_TIME},
                    {"p256", {"-nocerts"}, uint32_t(-22)}};
    for (const auto& [signer, more, result] : messages) {
        SCOPED_TRACE(signer + testing::PrintToString(more));
        const wxString message = cms(signer, more), document = text::fromUtf8(file("content"));
        EXPECT_EQ(checkFile(message, document), result);
        // The changes below are tried on messages that were valid before, since another error
        // would mix with the one expected.
        if (result != 0) continue;
        EXPECT_EQ(checkFile(message, write("other", "same text")), Error::INTEGRITY_WRONG);

        // With -nodetach the text lies within the message, so the same file serves as signature
        // and as document. Flipping an octet behind "some" then damages the text inside the
        // message and leaves its structure readable.
        auto enveloping = more;
        enveloping.push_back("-nodetach");
        const wxString whole = cms(signer, enveloping);
        EXPECT_EQ(checkFile(whole, whole), 0u);
        EXPECT_EQ(checkFile(write("changed", withOtherOctet(read("message"), "some")),
                            text::fromUtf8(file("changed"))),
                  Error::INTEGRITY_WRONG);
    }
    // The digest that the signer names is one that nobody knows.
    const wxString document = text::fromUtf8(file("content"));
    // Makes a detached message again, because the loop left an altered one under other options.
    cms("rsa");
    std::string message = read("message");
    // These are the last octets of the identifier of SHA-256. They occur in the message's list of
    // digests too, and the last place is the one in the signer's own entry. Flipping a bit turns
    // 0x65 into 0x64, so 101 in the identifier becomes 100.
    message[message.rfind("\x65\x03\x04\x02\x01")] ^= 1;
    EXPECT_EQ(checkFile(write("changed", message), document), Error::INTEGRITY_WRONG);
    // Something that is no message is told apart from a file that can't be read: the first gives
    // -22, the second counts as wrong integrity, whether signature or document is absent.
    EXPECT_EQ(checkFile(write("garbage", "no message"), write("other", "text")), uint32_t(-22));
    EXPECT_EQ(checkFile(text::fromUtf8(file("missing")), write("other", "text")), Error::INTEGRITY_WRONG);
    EXPECT_EQ(checkFile(cms("rsa"), text::fromUtf8(file("missing"))), Error::INTEGRITY_WRONG);
}

// What the certificates of authorities allow for those below them.
TEST_F(Verification, LimitsOfAuthorities) {
    // Extends the lab's openssl settings by a section for each kind of certificate, then reads
    // lines of name, issuer and section, and issues a key and certificate for each. An issuer has
    // to stand above those it signs. The four new authorities go into the store at the end, so
    // that a failure below is due to their limits and not to an unknown issuer.
    run({"bash", "-ec", "cd " + file("") + R"(
cat openssl.cnf - > limits.cnf <<END
[alone]
basicConstraints = critical,CA:true,pathlen:0
[below]
basicConstraints = critical,CA:true
[names]
basicConstraints = critical,CA:true
nameConstraints = critical,excluded;dirName:stranger,excluded;DNS:example
[stranger]
CN = stranger
[vague]
keyUsage = keyCertSign
[private]
1.2.3.4 = critical,DER:0500
[sealed]
keyUsage = keyEncipherment
[qualified]
1.3.6.1.5.5.7.1.3 = critical,DER:300A3008060604008E460101
END
while read name issuer extensions; do
  openssl req -config /dev/null -new -nodes -subj /CN=$name -newkey ec \
    -pkeyopt ec_paramgen_curve:P-256 -keyout $name.key -out $name.csr
  openssl ca -batch -notext -config limits.cnf -name root -cert $issuer.pem -keyfile $issuer.key     -extensions $extensions -in $name.csr -out $name.pem -days 9
done <<END
alone root alone
near alone signer
below alone below
far below signer
names root names
friend.example names signer
stranger names signer
vague root vague
doubtful vague signer
private ca private
qualified ca qualified
sealed ca sealed
END
for name in alone below names vague; do cp $name.pem store/CA/limits-$name.pem; done)"});
    // "far" fails because "alone" allows no further authority below itself, while "near" comes
    // directly from it. "stranger" bears the name that its issuer excludes; "friend.example"
    // passes although its common name ends like the excluded DNS name. "doubtful" comes from an
    // authority without basic constraints. An unknown critical extension makes "private" fail,
    // whereas the critical one of "qualified" is understood.
    const std::pair<const char*, uint32_t> signers[] = {{"near", 0},
                                                        {"far", Error::CA_CERT_NOT_FOUND},
                                                        {"friend.example", 0},
                                                        {"stranger", Error::CA_CERT_NOT_FOUND},
                                                        {"qualified", 0},
                                                        {"private", Error::CA_CERT_NOT_FOUND},
                                                        {"doubtful", Error::CA_CERT_NOT_FOUND}};
    for (const auto& [signer, result] : signers) {
        EXPECT_EQ(checkFile(cms(signer), text::fromUtf8(file("content"))), result) << signer;
        // The same message is judged once more by the lower layer, with integrity and chain alone.
        // Both must agree, so the provider can't hide or invent such an error.
        const std::string message = read("message"), content = read("content");
        EXPECT_EQ(uint32_t(CordelCrypto::CVerifyMsg::CheckSignDetached(
                      bytesOf(message), bytesOf(content),
                      {.checks = CordelCrypto::CVerifyMsg::integrity | CordelCrypto::CVerifyMsg::chain})),
                  result)
            << signer;
    }
    // This certificate's chain is in order, but its key usage allows encrypting keys and not
    // signing, which gives a different error from those above.
    EXPECT_EQ(checkFile(cms("sealed"), text::fromUtf8(file("content"))), Error::CERT_CHECK_FAILED);
    // The store belongs to the lab that other tests use as well, so the additional authorities are
    // taken out again.
    for (const char* name : {"alone", "below", "names", "vague"})
        std::filesystem::remove(lab::get().store() / "CA" / (std::string("limits-") + name + ".pem"));
}

// The signer's digest algorithm is not that of the imprint.
TEST_F(Verification, TimeStampsOfOthers) {
    write("stamped", "some text");
    // The query asks for the authority's certificate to be put into the stamp, and its imprint is
    // made with SHA-256. The reply below is signed with SHA-512, so a check can't use one
    // algorithm for both.
    run({"openssl", "ts", "-query", "-data", file("stamped"), "-sha256", "-cert", "-out", file("stamp.tsq")});
    const wxString document = text::fromUtf8(file("stamped"));
    // First the complete reply with its status, then the bare token; either may be given as the
    // signature file. The token comes last because the steps after the loop need "stamp" to be a
    // plain CMS message.
    for (const bool token : {false, true}) {
        std::vector<std::string> reply = {
            "openssl", "ts",         "-reply",          "-config", file("openssl.cnf"), "-section", "tsa",
            "-sha512", "-queryfile", file("stamp.tsq"), "-out",    file("stamp")};
        if (token) reply.push_back("-token_out");
        run(reply);
        EXPECT_EQ(checkFile(text::fromUtf8(file("stamp")), document), 0u);
        EXPECT_EQ(checkFile(text::fromUtf8(file("stamp")), write("other", "same text")),
                  Error::INTEGRITY_WRONG);
    }
    write("stamped", "some text");
    // Takes the genuine stamp data out of the token, so that the forgery below differs from a real
    // stamp in its signer alone. It is signed with an ordinary certificate and given the content
    // type of stamp data.
    run({"openssl", "cms", "-verify", "-noverify", "-inform", "DER", "-in", file("stamp"), "-out",
         file("tstinfo")});
    const wxString forged =
        cms("rsa", {"-nodetach", "-econtent_type", "1.2.840.113549.1.9.16.1.4"}, read("tstinfo"));
    EXPECT_EQ(checkFile(forged, document), Error::CERT_CHECK_FAILED) << "by somebody who is no authority";
    const std::string stamp = read("stamp");
    // Searches for five octets that begin 20 before the end and flips the one behind them, 15
    // before the end. That lies in the signature value, which closes the token, so the imprint
    // still fits the document.
    EXPECT_EQ(
        checkFile(write("changed", withOtherOctet(stamp, stamp.substr(stamp.size() - 20, 5))), document),
        Error::INTEGRITY_WRONG);
}

// A signature of a certificate that has expired since counts by its time stamp, but not by just anybody's.
TEST_F(Verification, StampedBeforeTheEnd) {
    // "known" holds the two authorities in the form openssl looks them up. Each copy of it adds a
    // list that revokes the time stamp authority, with the date of revocation set back 20 or 5
    // days. The work is done on copies of the database, so the authority stays unrevoked for other
    // tests. The last lines make an authority that signs its own certificate and is in none of
    // these folders.
    run({"bash", "-ec", "cd " + file("") + R"(
mkdir known; cp root.pem ca.pem known; openssl rehash known
for days in 20 5; do
  here=revoked-$days
  cp -r known $here; cp -r ca.db $here.db; sed "s/ca.db/$here.db/" openssl.cnf > $here.cnf
  openssl ca -config $here.cnf -name ca -revoke tsa.pem
  sed -i "/^R/s/[0-9]*Z/$(date -u -d "-$days days" +%y%m%d%H%M%SZ)/2" $here.db/index.txt
  openssl ca -config $here.cnf -name ca -gencrl -out $here/ca.crl
done
openssl req -config /dev/null -x509 -nodes -subj '/CN=Test Tsa' -newkey rsa:2048 -keyout own.key -out own.pem \
  -addext extendedKeyUsage=critical,timeStamping
sed 's#/tsa\.\(pem\|key\)#/own.\1#' openssl.cnf > own.cnf)"});
    Settings settings = all();
    settings.setSSLActive(true);
    cms("expired");
    const std::string signature = read("message");
    // A time stamp for a signature covers the value of the signature and not the document, so the
    // value is taken out and goes into the query.
    const auto value = CordelCrypto::CPKCS7::GetSignatureBlob(bytesOf(signature), 0, true);
    lab::writeFile(file("value"), value.value());
    run({"openssl", "ts", "-query", "-data", file("value"), "-cert", "-out", file("value.tsq")});
    // All stamps answer the same query and differ in authority and time. The clock is shifted for
    // openssl alone, so the check later runs at the real time.
    const auto stamp = [](const std::string& name, const std::string& authority, const std::string& ago) {
        run({"faketime", "-f", ago, "openssl", "ts", "-reply", "-config", file(authority), "-section", "tsa",
             "-queryfile", file("value.tsq"), "-token_out", "-out", file(name)});
        return lab::readFile(file(name));
    };
    const Bytes then = stamp("then", "openssl.cnf", "-10d"), now = stamp("now", "openssl.cnf", "-0d"),
                byStranger = stamp("stranger", "own.cnf", "-10d");
    // The errors of the signature without a usable stamp, so this result means that no stamp was
    // accepted as proof.
    const uint32_t late = Error::SIGNED_NOT_IN_TIME | Error::SIGNED_NOT_IN_CA_TIME;
    // The certificate was valid 10 days ago and is not now, so a stamp from "then" helps and one
    // from "now" doesn't. For the last two rows, the stamp is 10 days old: with a revocation 20
    // days ago it came too late, with one 5 days ago it was made in time.
    const struct {
        const char* what;
        std::vector<Bytes> stamps;
        uint32_t result;
        const char* authorities = "known";
    } cases[] = {
        {"trusted", {then}, 0},
        {"by a stranger", {byStranger}, late},
        {"a stranger's beside it", {byStranger, then}, 0},
        {"the earliest counts", {now, then}, 0},
        {"but not a stranger's", {now, byStranger}, late},
        {"by a revoked authority", {then}, late, "revoked-20"},
        {"before it was revoked", {then}, 0, "revoked-5"},
    };
    for (const auto& row : cases) {
        settings.setSslCaPath(text::fromUtf8(file(row.authorities)));
        // Starts each row from the unstamped signature, since adding a stamp changes the message
        // in place and would carry over to the next row.
        Bytes message(signature.begin(), signature.end());
        for (const Bytes& each : row.stamps)
            ASSERT_TRUE(CordelCrypto::CPKCS7::AddTimeStamp(message, each, 0));
        lab::writeFile(file("message"), message);
        const auto checked = m_provider.CheckDetachedSignature(
            CInputDescriptor(text::fromUtf8(file("content")), text::fromUtf8(file("message"))), settings);
        EXPECT_EQ(uint32_t(checked->getErrorCode()), row.result) << row.what;
    }
}

TEST_F(Verification, PdfsOfOthers) {
    // Each of these functions gets the octets that the PDF's byte range covers and returns what
    // goes into /Contents. This one signs them directly and leaves them out of the message.
    const auto sign = [](const std::string& bytes) {
        cms("p256", {}, bytes);
        return lab::readFile(file("message"));
    };
    // In this form the signed content is the SHA-1 digest of the covered octets, and it is kept
    // inside the message. A check has to compare it with the document besides checking the
    // signature.
    const auto signHash = [](const std::string& bytes) {
        write("bytes", bytes);
        run({"openssl", "dgst", "-sha1", "-binary", "-out", file("sha1"), file("bytes")});
        cms("p256", {"-nodetach"}, read("sha1"));
        return lab::readFile(file("message"));
    };
    const auto signBare = [](const std::string& bytes) {
        write("bytes", bytes);
        run({"openssl", "dgst", "-sha1", "-sign", file("rsa.key"), "-out", file("bare"), file("bytes")});
        // Wraps the bare signature as an octet string by hand: tag 04, then 82 01 00 for a length
        // of 256, which suits a 2048-bit key and no other. The zero is added as a string of its
        // own because a literal would end there.
        const std::string value = "\x04\x82\x01" + std::string(1, 0) + read("bare");
        return Bytes(value.begin(), value.end());
    };
    const auto stamp = [](const std::string& bytes) {
        write("bytes", bytes);
        run({"openssl", "ts", "-query", "-data", file("bytes"), "-sha384", "-cert", "-out",
             file("stamp.tsq")});
        run({"openssl", "ts", "-reply", "-config", file("openssl.cnf"), "-section", "tsa", "-queryfile",
             file("stamp.tsq"), "-token_out", "-out", file("stamp")});
        return lab::readFile(file("stamp"));
    };
    // A bare signature has no room for a certificate or a date, so both stand in the dictionary.
    // The hexadecimal string is left open here and closed by the ">" in the table.
    std::string certificate = "/M(" + text::latin1(wxDateTime::Now().Format("D:%Y%m%d%H%M%S")) + ")/Cert<";
    for (const uint8_t octet : lab::get().der("rsa"))
        certificate += wxString::Format("%02X", octet).ToStdString();
    // The name is written in one octet per letter, in UTF-16 and in UTF-8 with its mark, and must
    // match the certificate in each. The first literal is split because the "f" behind \xFC would
    // otherwise be read as part of the escape.
    const struct {
        const char* subFilter;
        std::string entries;
        lab::Signing signing;
        uint32_t result;
    } forms[] = {{"adbe.pkcs7.detached",
                  "/Name(Test Pr\xFC"
                  "ferin P-256)",
                  sign, 0},
                 {"adbe.pkcs7.detached", "/Name(Dr. Boss)", sign, Error::NAME_WRONG},
                 {"adbe.pkcs7.detached", "/Name(" + utf16("Test Prüferin P-256") + ")", sign, 0},
                 {"adbe.pkcs7.detached", "/Name(\xEF\xBB\xBFTest Prüferin P-256)", sign, 0},
                 {"ETSI.CAdES.detached", "", sign, 0},
                 {"adbe.pkcs7.sha1", "", signHash, 0},
                 {"adbe.x509.rsa_sha1", certificate + ">/Name(Test Signer RSA)", signBare, 0},
                 {"ETSI.RFC3161", "", stamp, 0}};
    for (const auto& form : forms) {
        SCOPED_TRACE(form.subFilter);
        const std::string pdf = lab::signedPdf(form.subFilter, form.entries, form.signing);
        EXPECT_EQ(checkPdf(pdf), form.result);
        EXPECT_TRUE(m_pdf->getResults()[0]->getSI().sigCoversDoc());
        // The change hits the page size, which the signature covers. The row with the wrong name
        // would report that error too, so the low bits of it are masked out; the highest bit
        // belongs to the integrity error as well and stays.
        EXPECT_EQ(checkPdf(withOtherOctet(pdf, "MediaBox[0 0 59")) & ~uint32_t(Error::NAME_WRONG & 0xFF),
                  Error::INTEGRITY_WRONG);
        EXPECT_FALSE(m_pdf->isValid());
    }
    // Something beside the value that the signature doesn't cover
    EXPECT_EQ(checkPdf(lab::signedPdf("adbe.pkcs7.detached", "", sign, "/Reason(agreed)")),
              Error::INTEGRITY_WRONG);
}

TEST_F(Verification, SignersWithOtherLetters) {
    const std::pair<std::string, std::string> signers[] = {{"boris", "Борис"},
                                                           {"simon", "Šimon Žák"},
                                                           {"ana", "Ana Marković"},
                                                           {"peter", "Peter Groß–Gerau"},
                                                           {"max", "Max (IT) Muster (Bonn)"},
                                                           {"dvorak", "Šimon Dvořák"}};
    // These certificates sign themselves and are not put into the store, so every signature below
    // has an error of its own, whatever the name.
    for (const auto& [signer, name] : signers)
        run({"openssl", "req", "-config", "/dev/null", "-x509", "-nodes", "-utf8", "-newkey", "rsa:2048",
             "-subj", "/CN=" + name, "-keyout", file(signer + ".key"), "-out", file(signer + ".pem")});
    // UTF-16 with its mark as raw octets, not escaped: "ć", U+0107, gives 01 07. They can stand in
    // a PDF string like this because none of them is a parenthesis or a backslash.
    std::string bare = "\xFE\xFF";
    for (const wxUniChar c : text::fromUtf8("Ana Marković")) {
        bare += char(c.GetValue() >> 8);
        bare += char(c.GetValue() & 0xFF);
    }
    // The same field is read in several encodings: 0x96 has to be the dash of Windows-1252 for
    // "peter", while 0x97 and 0x99 are Š and Ž in PDFDocEncoding for "simon". Question marks stand
    // for any letters, but "Мария" with as many letters as "Борис" is still refused. The pairs of
    // parentheses in "max" need no escape in a PDF string.
    const struct {
        std::string signer, name;
        uint32_t result;
    } names[] = {
        {"boris", utf16("Борис"), 0},
        {"boris", utf16("Мария"), Error::NAME_WRONG},
        {"boris", "?????", 0},  // as this server writes it
        {"peter", "Peter Gro\xDF\x96Gerau", 0},
        {"simon", "\x97imon \x99\xE1k", 0},  // in PDFDocEncoding
        {"ana", bare, 0},                    // ends like a blank
        {"max", "Max (IT) Muster (Bonn)", 0},
        {"dvorak", utf16("Šimon Dvorák"), 0},  // as this server writes it
    };
    for (const auto& [signer, name, result] : names) {
        // A structured binding can't be captured by its own name in C++17, so the lambda gets a
        // reference called "by".
        const std::string pdf = lab::signedPdf("adbe.pkcs7.detached", "/Name(" + name + ")",
                                               [&, &by = signer](const std::string& bytes) {
                                                   cms(by, {}, bytes);
                                                   return lab::readFile(file("message"));
                                               });
        // The name error shares its highest bit with other errors, and the unknown issuer always
        // sets that one. So 0x80000000 is expected even for a matching name, and the lower bit of
        // the mask decides.
        EXPECT_EQ(checkPdf(pdf) & Error::NAME_WRONG, result | 0x80000000) << name;
    }
}

// Their only date says that they were made while the certificate was valid.
TEST_F(Verification, DatesAsOtherProgramsWriteThem) {
    // Ten days ago the "expired" certificate was still valid. The zones tried below move the time
    // by a few hours at most, which doesn't matter at this distance.
    const std::string date =
        text::latin1((wxDateTime::Now() - wxTimeSpan::Days(10)).Format("D:%Y%m%d%H%M%S", wxDateTime::UTC));
    for (const char* rest : {"+00'00'", "+0200", "-03", ".123Z", ".5+02'00'", " UTC"}) {
        const std::string pdf =
            lab::signedPdf("adbe.pkcs7.detached", "/M(" + date + rest + ")", [](const std::string& bytes) {
                // Without signed attributes the message holds no signing time, which leaves /M as
                // the only source. If one of the notations weren't understood, the signature would
                // be judged by the present and fail.
                cms("expired", {"-noattr"}, bytes);
                return lab::readFile(file("message"));
            });
        EXPECT_EQ(checkPdf(pdf), 0u) << rest;
        // The date must also reach the report and not just the judgement.
        EXPECT_FALSE(m_pdf->getResults()[0]->toXML(1, *m_pdf).Contains("<timestamp></timestamp>")) << rest;
    }
}

// What a program can ask for is enough for openssl to check the signature once more.
TEST_F(Verification, EverythingAboutASignature) {
    // The message carries the authority's certificate beside the signer's, so that the counts
    // further down have two to find.
    const std::string pdf =
        lab::signedPdf("adbe.pkcs7.detached", "/Location(Bonn)", [](const std::string& bytes) {
            cms("rsa", {"-certfile", file("ca.pem"), "-keyopt", "rsa_padding_mode:pss"}, bytes);
            return lab::readFile(file("message"));
        });
    ASSERT_EQ(checkPdf(pdf), 0u);
    const CVerificationResultItem& item = *m_pdf->getResults()[0];
    EXPECT_EQ(item.getLocation(), "Bonn");
    EXPECT_EQ(item.getCipherAlgoName(), "RSASSA-PSS2048");
    EXPECT_EQ(item.getCipherAlgoSuitability().FormatISODate(), "2029-12-31");
    const CSignatureInfoItem& signature = item.getSI();
    EXPECT_TRUE(signature.isEmbedded());
    // The file size and the byte range describe the document as it was checked, so they are
    // compared with the generated PDF.
    EXPECT_EQ(signature.getFilesize(), pdf.size());
    EXPECT_TRUE(signature.getByteRange().StartsWith("[0 ")) << signature.getByteRange();

    // The contents come as hexadecimal text and are turned into octets for openssl. Despite its
    // name, getSignedHash returns the covered octets and not their digest: openssl verifies the
    // message against them, and their SHA-256 is computed below.
    write("contents", text::latin1(signature.getContents()));
    lab::writeFile(file("covered"), signature.getSignedHash());
    run({"python3", "-c",
         "import sys; open(sys.argv[2], 'wb').write(bytes.fromhex(open(sys.argv[1]).read()))",
         file("contents"), file("contents.der")});
    EXPECT_TRUE(lab::cmsVerifies(file("contents.der"), file("covered")));

    // openssl prints a label, then pairs like "ab:cd". Cutting after the last blank, trimming the
    // line end and replacing the colons gives the "AB CD" of the reports. The digest named in the
    // signature and the one calculated from the file must both equal it.
    run({"openssl", "dgst", "-sha256", "-c", "-out", file("sum"), file("covered")});
    wxString sum = text::fromLatin1(read("sum")).AfterLast(' ').Trim().Upper();
    sum.Replace(":", " ");
    EXPECT_EQ(signature.getSignedHashStr(), sum);
    EXPECT_EQ(signature.getCalculatedHashStr(), sum);

    const CPkcs7info& message = *signature.getPkcs7Info();
    // Positions behind the end are allowed: a second digest algorithm has the ID 0, and a third
    // certificate is empty.
    EXPECT_EQ(message.getDigestAlgo(0).getOID(), "2.16.840.1.101.3.4.2.1");
    EXPECT_EQ(message.getDigestAlgo(1).getHashAlgoID(), 0);
    EXPECT_EQ(message.getVersion(), 1);
    EXPECT_EQ(message.getSignAlgoOID(), "1.2.840.113549.1.1.10");
    ASSERT_EQ(message.getCertNum(), 2);
    EXPECT_EQ(message.getCRLNum(), 0);
    EXPECT_EQ(message.getSignerCert(0)->getDisplayname(), "Test Signer RSA");
    EXPECT_FALSE(message.getCert(2));
    EXPECT_EQ(m_pdf->getXMLEncodingFromXML(m_pdf->toXML()), "ISO-8859-1");
    // With -r the digest comes first in the line, and 32 octets make 64 digits. checked.pdf is
    // still the file that checkPdf wrote, because nothing in between replaces it.
    run({"openssl", "dgst", "-sha256", "-r", "-out", file("sum"), file("checked.pdf")});
    EXPECT_EQ(text::latin1(m_pdf->getHashvalue().Lower()), read("sum").substr(0, 64));
}

TEST_F(Verification, PdfsThatGrow) {
    const std::string nss = lab::get().nssFolder();
    write("page.pdf", lab::onePagePdf("page"));
    // Each signature is appended to the file and the earlier octets stay as they are. The first
    // one therefore remains valid but no longer covers the whole document, which the second does.
    run({"pdfsig", "-nssdir", nss, "-add-signature", "-nick", "rsa", file("page.pdf"), file("once.pdf")});
    run({"pdfsig", "-nssdir", nss, "-add-signature", "-nick", "rsa", file("once.pdf"), file("twice.pdf")});
    const CInputDescriptor twice(text::fromUtf8(file("twice.pdf")));
    const auto result = m_provider.CheckEmbeddedSignatures(twice, all());
    ASSERT_EQ(result->getSignatureCount(), 2);
    EXPECT_TRUE(result->isValid());
    EXPECT_FALSE(result->getResults()[0]->getSI().sigCoversDoc());
    EXPECT_TRUE(result->getResults()[1]->getSI().sigCoversDoc());

    Settings last = all();
    last.setCheckOnlyLastSignature(true);
    const auto one = m_provider.CheckEmbeddedSignatures(twice, last);
    ASSERT_EQ(one->getSignatureCount(), 1);
    // The index is the position in the document, counted from 0, and not the position among the
    // results.
    EXPECT_EQ(one->getResults()[0]->getSignaturIndex(), 1);

    // A page without signatures is not valid either, and says so with a code of its own. An
    // unreadable file must not pass for valid.
    const auto none =
        m_provider.CheckEmbeddedSignatures(CInputDescriptor(text::fromUtf8(file("page.pdf"))), all());
    EXPECT_FALSE(none->isValid());
    EXPECT_EQ(none->getErrorCode(), 8006);
    EXPECT_EQ(none->getErrorDescription(), "The document holds no signature.");
    EXPECT_FALSE(m_provider.CheckEmbeddedSignatures(CInputDescriptor(text::fromUtf8(file("missing"))), all())
                     ->isValid());
}

TEST_F(Verification, CertificatesBeforeAndAfterTheirRevocation) {
    Settings settings;
    settings.setVerificationObject(Settings::CHAIN | Settings::TIME | Settings::REVOCATION);
    settings.setVerificationMethod(Settings::OCSP);
    // Judges a certificate as of so many days ago. The settings are captured by reference, so the
    // responder set further down takes effect here.
    const auto check = [&](const std::string& name, int days) {
        const CCertRaw certificate(lab::get().der(name), CCertRaw::CERT, false, "");
        return uint32_t(m_provider
                            .CheckCertificateAt(CInputDescriptor(""), certificate, settings,
                                                wxDateTime::Now() - wxTimeSpan::Days(days))
                            ->getErrorCode());
    };
    // The days are chosen around the lab's dates: 40 days ago "rsa" wasn't valid yet, and
    // "revoked" was revoked somewhere between 20 and 1 days ago. For the earlier moment that is a
    // revocation after the signature, for the later one a plain revocation.
    EXPECT_EQ(check("rsa", 1), 0u);
    EXPECT_EQ(check("rsa", 40), 8002u);
    EXPECT_EQ(check("revoked", 20), Error::REVOKED_AFTER_SIGN);
    EXPECT_EQ(check("revoked", 1), Error::REVOKED);
    EXPECT_EQ(check("tsa", 1), Error::NO_OCSP_URL);  // its certificate names no responder
    // The address is found by the name of the issuer, so it fills the gap for a certificate that
    // brings none.
    settings.setOcspUrl({{"Test Ca", text::fromUtf8(lab::get().ocspUrl()), "", true}});
    EXPECT_EQ(check("tsa", 1), 0u);
    EXPECT_EQ(uint32_t(m_provider
                           .CheckCertificateFileAt(CInputDescriptor(write("garbage", "text")), settings,
                                                   wxDateTime::Now())
                           ->getErrorCode()),
              Error::CERT_CHECK_FAILED);
}

// Nobody can say that it was signed before the revocation.
TEST_F(Verification, RevokedSignersWhoNameNoTime) {
    // Neither the message nor the dictionary has a date, since the attributes are left out and no
    // /M is given. The milder result for a revocation after signing would need one.
    const std::string pdf = lab::signedPdf("adbe.pkcs7.detached", "", [](const std::string& bytes) {
        cms("revoked", {"-noattr"}, bytes);
        return lab::readFile(file("message"));
    });
    Settings settings;
    settings.setOCSPCheck(true);
    const auto result =
        m_provider.CheckEmbeddedSignatures(CInputDescriptor(write("revoked.pdf", pdf)), settings);
    ASSERT_EQ(result->getSignatureCount(), 1);
    EXPECT_EQ(uint32_t(result->getResults()[0]->getErrorCode()), Error::REVOKED);
    EXPECT_TRUE(result->isCheckFailure());
}

namespace {

// Writes down what a program is told.
class Steps : public IProgressMonitor {
public:
    // Every call but stepDone leaves its text in the log, so one comparison covers the order of
    // the calls as well as their values.
    void setStepCount(int count) override { log += "count " + std::to_string(count) + "\n"; }
    void onStart() override { log += "start\n"; }
    void onFinish() override { log += "finish\n"; }
    void setStepText(int step, const wxString& text) override {
        log += std::to_string(step) + ": " + text::utf8(text) + "\n";
    }
    void setStep(int step) override { log += std::to_string(step) + "\n"; }
    // Counted apart from the log, which therefore shows no trace of where these calls happen.
    void stepDone() override { ++read; }

    std::string log;
    int read = 0;
};

}

TEST_F(Verification, FieldsThatNameOneSignature) {
    run({"openssl", "asn1parse", "-noout", "-genconf", "tests/crypto/attribute-certificate.cnf", "-out",
         file("attribute.der")});
    std::string pdf = lab::signedPdf("adbe.pkcs7.detached", "/Reason(agreed)", [](const std::string& bytes) {
        cms("p256", {}, bytes);
        const Bytes signature = lab::readFile(file("message"));
        Bytes attributes = lab::readFile(file("attribute.der"));
        // Replaces the tag of the sequence, 0x30, by 0xA2, the tag 2 under which CMS holds
        // attribute certificates among the others. It is one octet for another, so the length
        // behind it stays right. The signature doesn't cover the certificates of a message, so
        // adding two leaves it valid.
        attributes[0] = 0xA2;
        SignedData message(signature);
        message.certificates.insert(message.certificates.end(), 2, attributes);
        return message.message();
    });
    // "startxref" and its line end are 10 characters, so this is where the offset of the last
    // table begins. It becomes /Prev of the table appended below.
    const size_t range = pdf.find("/ByteRange"), before = pdf.rfind("startxref\n") + 10;
    // The same once more, and a dictionary that adorns itself with the other's signature
    const std::string objects[] = {
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(Again)/Rect[0 0 0 0]/P 3 0 R/V 5 0 R>>",
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(Other)/Rect[0 0 0 0]/P 3 0 R/V 8 0 R>>",
        "<</Type/Sig/SubFilter/adbe.pkcs7.detached/Reason(forged)" +
            pdf.substr(range, pdf.find(']', range) + 1 - range) + "/Contents<00>>>"};
    const std::string last = pdf.substr(before, pdf.find('\n', before) - before);
    std::string table = "xref\n6 3\n";
    for (int i = 0; i < 3; ++i) {
        // The offset is the size before the object is appended. An entry must be exactly 20 octets
        // long: 10 digits, a blank, 5 digits, a blank, "n", a blank and the line end.
        table += wxString::Format("%010zu 00000 n \n", pdf.size()).ToStdString();
        pdf += std::to_string(i + 6) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    // Taken before the table is appended, as this is the place where the table will start.
    const std::string start = std::to_string(pdf.size());
    pdf += table + "trailer\n<</Root 1 0 R/Size 9/Prev " + last + ">>\nstartxref\n" + start + "\n%%EOF\n";

    const auto result = m_provider.CheckEmbeddedSignatures(CInputDescriptor(write("again.pdf", pdf)), all());
    ASSERT_EQ(result->getSignatureCount(), 3);
    // The signature counts for both of its fields, each with an index of its own. The third result
    // fails although its byte range is the genuine one, and the reason that it claims doesn't
    // spread to the other two.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(result->getResults()[i]->getErrorCode(), 0);
        EXPECT_EQ(result->getResults()[i]->getSignaturIndex(), i);
        EXPECT_EQ(result->getResults()[i]->getReason(), "agreed");
    }
    EXPECT_EQ(uint32_t(result->getResults()[2]->getErrorCode()), Error::INTEGRITY_WRONG);
    for (int i = 0; i < 2; ++i) {
        const auto one =
            m_provider.CheckEmbeddedSignature(CInputDescriptor(text::fromUtf8(file("again.pdf"))), i, all());
        EXPECT_TRUE(one->toXML().Contains("<attrcerts>")) << i;
    }
}

TEST_F(Verification, OneSignatureOfMany) {
    write("page.pdf", lab::onePagePdf("page"));
    const std::string nss = lab::get().nssFolder();
    run({"pdfsig", "-nssdir", nss, "-add-signature", "-nick", "rsa", file("page.pdf"), file("once.pdf")});
    run({"pdfsig", "-nssdir", nss, "-add-signature", "-nick", "rsa", file("once.pdf"), file("twice.pdf")});
    // The second signature alone is broken.
    std::string pdf = read("twice.pdf");
    // An octet just behind the end of the first revision: the first signature doesn't cover it,
    // the second does.
    pdf[read("once.pdf").size() + 5] ^= 1;
    const wxString name = write("second-broken.pdf", pdf);
    const CInputDescriptor input(name);
    Steps steps;
    EXPECT_TRUE(m_provider.CheckEmbeddedSignature(input, 0, all(), &steps)->isValid());
    // The step text has two lines, so the log shows one call as two. The text counts signatures
    // from 1, while the index passed in counts from 0.
    EXPECT_EQ(steps.log,
              "count 6\nstart\n0: Check the signature 1 of 2 on the document.\nExtract the signature field.\n"
              "2\nfinish\n");
    EXPECT_EQ(steps.read, 3);
    EXPECT_FALSE(m_provider.CheckEmbeddedSignature(input, 1, all())->isValid());
    // An index behind the last signature gives an invalid result and no exception, and the same
    // holds for the integrity check below.
    EXPECT_FALSE(m_provider.CheckEmbeddedSignature(input, 2, all())->isValid());
    EXPECT_TRUE(CSignatureProvider::CheckEmbeddedSignatureIntegrity(name, 0));
    EXPECT_FALSE(CSignatureProvider::CheckEmbeddedSignatureIntegrity(name, 1));
    EXPECT_FALSE(CSignatureProvider::CheckEmbeddedSignatureIntegrity(name, 2));
}

// Some programs show their signature on every page. It is read once for all of these places, but reports
// describe it at each: a small file must not ask for gigabytes of them.
TEST_F(Verification, OneSignatureAtManyPlaces) {
    const std::string once = lab::signedPdf("adbe.pkcs7.detached", "", [](const std::string& bytes) {
        cms("p256", {}, bytes);
        return lab::readFile(file("message"));
    });
    // stoi stops at the line end behind the number, so this drops the rest of the file.
    const std::string last = std::to_string(std::stoi(once.substr(once.rfind("startxref") + 10)));
    // 400 places have to work in full. 20,000 are refused as a whole with -1018 and no results,
    // instead of with a shortened list that would look complete.
    for (const auto& [places, error] : {std::pair(400, 0), std::pair(20'000, -1018)}) {
        // The field that is already there counts as one place, so places - 1 are added, beginning
        // with object 6. For 400 these are 6 to 404, which makes /Size 405.
        std::string pdf = once, table = wxString::Format("xref\n6 %d\n", places - 1).ToStdString();
        for (int i = 6; i < places + 5; ++i) {
            table += wxString::Format("%010zu 00000 n \n", pdf.size()).ToStdString();
            pdf += std::to_string(i) + " 0 obj\n<</FT/Sig/V 5 0 R>>\nendobj\n";
        }
        const std::string start = std::to_string(pdf.size());
        pdf += table + "trailer\n<</Size " + std::to_string(places + 5) + "/Root 1 0 R/Prev " + last +
               ">>\nstartxref\n" + start + "\n%%EOF\n";
        const wxString name = write("many.pdf", pdf);
        const std::clock_t begin = std::clock();
        // Asks for the last place, so the limit has to hold for this call as well as for the whole
        // check.
        EXPECT_EQ(CSignatureProvider::CheckEmbeddedSignatureIntegrity(name, places - 1), error == 0);
        const auto result = m_provider.CheckEmbeddedSignatures(CInputDescriptor(name), all());
        EXPECT_EQ(result->getErrorCode(), error);
        EXPECT_EQ(result->getSignatureCount(), error ? 0 : places);
        // std::clock counts the processor time of this process, so a busy machine doesn't make the
        // test fail. The limit covers both checks together.
        EXPECT_LT(std::clock() - begin, 2 * lab::second);
    }
}

namespace {

// The elements with a text, as "path=text" lines; times of the report itself are left out.
void listValues(const wxXmlNode* node, const wxString& path, std::vector<std::string>& values) {
    // Walks down recursively and extends the path by each element's name. It starts with an empty
    // path, so the root element doesn't appear: "/summary/status=SUCCESS". Text of blanks alone is
    // indentation and is skipped; it is trimmed as a copy, since Trim changes its string.
    for (const wxXmlNode* child = node->GetChildren(); child; child = child->GetNext()) {
        if (child->GetType() == wxXML_TEXT_NODE && !wxString(child->GetContent()).Trim().empty() &&
            !path.EndsWith("checktime"))
            values.push_back(text::utf8(path + "=" + child->GetContent()));
        if (child->GetType() == wxXML_ELEMENT_NODE) listValues(child, path + "/" + child->GetName(), values);
    }
}

std::vector<std::string> valuesOf(const std::string& xml) {
    write("report.xml", xml);
    // xmllint judges the form independently of the parser used below. A document that can't be
    // loaded gives an error and an empty list.
    run({"xmllint", "--noout", file("report.xml")});
    wxXmlDocument document;
    std::vector<std::string> values;
    EXPECT_TRUE(document.Load(text::fromUtf8(file("report.xml"))));
    if (document.IsOk()) listValues(document.GetRoot(), "", values);
    return values;
}

// Both forms of a report say the same.
std::vector<std::string> report(const CVerificationResultBase& result) {
    // One form is built as a string and the other through the writer. The lists are compared and
    // not the texts, so indentation and the notation of special characters may differ.
    CXMLWriter writer;
    result.appendToXMLWriter(&writer);
    const auto values = valuesOf(text::latin1(result.toXML()));
    EXPECT_EQ(values, valuesOf(writer.encodedXML()));
    return values;
}

}

TEST_F(Verification, ReportsWithAnyText) {
    // The two characters from U+FFFE on aren't allowed in XML and have to disappear, like \x01 in
    // the reason below. The Polish letters are outside ISO-8859-1 but must come back unharmed.
    m_provider.SetClientName(text::fromUtf8("Müller & <Söhne>\uFFFE \"Łódź\"\uFFFF"));
    const auto sign = [](const std::string& bytes) {
        cms("p256", {}, bytes);
        return lab::readFile(file("message"));
    };
    const std::string pdf = lab::signedPdf("adbe.pkcs7.detached",
                                           "/Reason(Gr\xFCnde & <mehr>\x01)/M(D:20260615120000+02'00)", sign);
    const wxString name = write("Übersicht & <alt>.pdf", pdf);
    const auto document = m_provider.CheckEmbeddedSignatures(CInputDescriptor(name), all());
    // Other values may be in the report too. The date keeps the zone it was written in and isn't
    // converted, and the name of the file must survive its "&" and "<".
    EXPECT_THAT(
        report(*document),
        testing::IsSupersetOf<std::string>(
            {"/summary/verifier/application=Müller & <Söhne> \"Łódź\"", "/summary/status=SUCCESS",
             "/document/name=" + text::utf8(name), "/signatures/signature/details/reason=Gründe & <mehr>",
             "/signatures/signature/details/signer=Test Prüferin P-256",
             "/signatures/signature/details/timestamp=15.06.2026, 12:00:00 +02'00\"",
             "/signatures/signature/details/algorithms/digest/name=SHA256",
             "/signatures/signature/status/checkflags/sigcoversdoc=true"}));

    // For the other kinds of results no values are named. report() itself checks that they are
    // well-formed and that both forms agree.
    const wxString message = cms("rsa");
    report(*m_provider.CheckDetachedSignature(CInputDescriptor(text::fromUtf8(file("content")), message),
                                              all()));
    const CCertRaw certificate(lab::get().der("p256"), CCertRaw::CERT, false, "");
    report(*m_provider.CheckCertificateAt(CInputDescriptor(""), certificate, all(), wxDateTime::Now()));
    report(
        *m_provider.CheckMailBox(CInputDescriptor(text::fromUtf8(lab::get().deMail("box").string())), all()));
}

TEST_F(Verification, DeMailMessages) {
    Settings integrity;  // the message is older than its certificate
    integrity.setVerificationObject(Settings::INTEGRITY);
    const auto check = [&](const std::filesystem::path& message) {
        return m_provider.CheckDeMail(CInputDescriptor(text::fromUtf8(message.string())), integrity);
    };
    const auto signedOne = check(lab::get().deMail("signed.eml"));
    EXPECT_EQ(signedOne->getDeMailErrorCode(), 0);
    EXPECT_EQ(uint32_t(signedOne->getErrorCode()), 0u);
    EXPECT_EQ(signedOne->getBodyHash(), signedOne->getCalculatedBodyHash());
    EXPECT_EQ(signedOne->getDeMailHeader("x-de-mail-sender"), "erika@provider.example");
    EXPECT_EQ(signedOne->getCertificate()->getDisplayname(), "Test Signer RSA");

    const Bytes bytes = lab::readFile(lab::get().deMail("signed.eml"));
    // The change is in the text of the mail, so the hash of the body no longer fits. The error
    // appears among the De-Mail codes, and the signature counts as not checked, which is still an
    // invalid result.
    write("changed.eml", withOtherOctet({bytes.begin(), bytes.end()}, "all is "));
    const auto changed = check(file("changed.eml"));
    EXPECT_EQ(changed->getDeMailErrorCode(), 0x40000020);
    EXPECT_TRUE(Error::hasCode(changed->getErrorCode(), Error::NOT_CHECKED));
    EXPECT_EQ(changed->getResult(), CHECK_INVALID);
    write("text", "no message");
    // A text without De-Mail headers and a file that doesn't exist are both answered with "no
    // De-Mail", not with an exception.
    EXPECT_FALSE(check(file("text"))->getIsDeMail());
    EXPECT_FALSE(check(file("missing"))->getIsDeMail());

    const wxString box = text::fromUtf8(lab::get().deMail("box").string());
    // The local name hides the fixture's function, so that one has to be called with its class.
    const auto all = m_provider.CheckMailBox(CInputDescriptor(box), Verification::all());
    ASSERT_EQ(all->getResultItemCount(), 3);
    Steps steps;
    // One check for each of the three messages makes three steps. The count and the first text
    // arrive before the start is announced.
    m_provider.CheckMailBox(CInputDescriptor(box), integrity, &steps);
    EXPECT_THAT(steps.log, testing::StartsWith("count 3\n1: Integrity is checked\nstart\n"));
    EXPECT_EQ(all->getCheckStatus(), CHECK_INVALID);  // one should be signed and isn't
    const auto parts = CSignatureProvider::GetMailBoxItemList(box);
    // The list of parts and the results of the box follow the same order. A message saved on its
    // own must get the De-Mail code it got inside the box.
    EXPECT_TRUE(
        CSignatureProvider::SaveDeMailFromMailBox(box, text::fromUtf8(file("part.eml")), parts.at(1)));
    EXPECT_EQ(check(file("part.eml"))->getDeMailErrorCode(), all->getResultItems()[1]->getDeMailErrorCode());
}
