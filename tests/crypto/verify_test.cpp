/*
 * Has OpenSSL sign, stamp, issue and revoke in the lab's folder and checks the verdicts of
 * CVerifyMsg on the results. A typical test makes certificates with a shell script, puts some of
 * them into a store for a while, signs under the name of a key and compares the whole result. That
 * result is 0, a set of finding bits below the top bit, or a code of its own such as unreadable.
 * The tests share the lab's folder, so a script that changes a common file there has to put it
 * back.
 */
#include "crypto/VerifyMsg.h"

#include "crypto/CertInfo.h"
#include "crypto/Crl.h"
#include "crypto/Hash.h"
#include "crypto/PKCS7.h"
#include "crypto/SignMessage.h"
#include "crypto/TimeStamp.h"
#include "der/Asn1Base.h"
#include "platform/Cms.h"
#include "tests/crypto/Directory.h"
#include "tests/crypto/Elements.h"
#include "tests/crypto/OpensslSigner.h"

#include <algorithm>
#include <ctime>

using namespace CordelCrypto;
using platform::Bytes;
using platform::FileTime;

namespace {

using V = CVerifyMsg;
// An expired signer passes when validity is left out of the mask, so tests about dates need it,
// just as those about revoked certificates need the revocation bit.
constexpr uint32_t everything = V::integrity | V::chain | V::validity | V::revocation;

// The result is made unsigned because findings have the top bit set and would be negative as a
// signed number, which wouldn't compare cleanly with finding().
uint32_t check(const Bytes& message, const V::Options& options, const std::string& content = "some text") {
    return static_cast<uint32_t>(V::CheckSignDetached(message, text(content), options));
}
// Tests compare for equality with this, so a second finding beside the expected one makes them
// fail too.
constexpr uint32_t finding(uint32_t bits) {
    return 0x80000000 | bits;
}
// A day is taken as 86400 seconds, and the product is an int, which holds up to 24855 days.
FileTime daysAgo(int days) {
    return platform::toFileTime(time(nullptr) - days * 86400);
}

// The algorithm is chosen by the caller of digestOf, not here: CheckTSR passes one in and gets the
// digest of the content under it. That's why one helper serves stamps made with different hashes.
uint32_t checkStamp(const Bytes& token, const std::string& content, const V::Options& options = {}) {
    const auto digestOf = [&](platform::HashAlg algorithm) {
        return platform::digest(algorithm, text(content));
    };
    return static_cast<uint32_t>(V::CheckTSR(token, digestOf, options));
}

// A file in a store for as long as the object lives.
class Stored {
public:
    // copy_file throws when the target exists, so two objects for the same name and store can't
    // live at once. The destructor doesn't run after such a throw, and the file that was there
    // first stays.
    explicit Stored(const std::string& name, const char* store = "CA")
        : m_file(lab::get().store() / store / name) {
        std::filesystem::copy_file(lab::get().file(name), m_file);
    }
    ~Stored() { std::filesystem::remove(m_file); }

private:
    std::filesystem::path m_file;
};

// `issue NAME CA EXTENSIONS BEGIN END` makes a certificate for a new key.
void certificates(const std::string& script) {
    // With -e the script stops at the first command that fails. `issue` keeps an existing NAME.key
    // and then expects NAME.csr beside it, so issuing twice under one name gives two certificates
    // for one key, the later one overwriting NAME.pem. A script that brings its own key must
    // therefore bring the request as well.
    auto made = lab::run({"bash", "-ec", "cd " + lab::get().file("").string() + R"(
at() { date -u -d "$1" +%Y%m%d%H%M%SZ; }
issue() {
  [ -f $1.key ] || openssl req -config /dev/null -new -nodes -subj "/CN=$1" -newkey ec \
    -pkeyopt ec_paramgen_curve:P-256 -keyout $1.key -out $1.csr
  openssl ca -batch -notext -config openssl.cnf -name root -cert $2.pem -keyfile $2.key -extensions $3 \
    -startdate $(at "$4") -enddate $(at "$5") -in $1.csr -out $1.pem
}
)" + script});
    // A failed ASSERT leaves this function but not the test that called it, which goes on without
    // its files.
    ASSERT_EQ(made.code, 0) << made.text;
}

TEST(Verify, SignaturesOfAllKinds) {
    // A salt as long as the digest, in place of the length OpenSSL would choose by itself.
    const std::vector<std::string> pss = {"-keyopt", "rsa_padding_mode:pss", "-keyopt",
                                          "rsa_pss_saltlen:digest"};
    // With -noattr the signature covers the content directly; otherwise it covers the signed
    // attributes, which hold the content's digest. Both ways have to notice a changed letter.
    const std::pair<std::string, std::vector<std::string>> kinds[] = {
        {"rsa", {}},  {"rsa", pss},          {"rsa", {"-noattr"}}, {"rsa", {"-md", "ripemd160"}},
        {"p256", {}}, {"p256", {"-noattr"}}, {"p384", {}},         {"p521", {}}};
    for (const auto& [signer, more] : kinds) {
        const auto message = sign(signer, more);
        for (const uint32_t checks : {uint32_t(V::integrity), everything}) {
            EXPECT_EQ(check(message, {.checks = checks}), 0u) << signer;
            EXPECT_EQ(check(message, {.checks = checks}, "some texT"), finding(V::badSignature)) << signer;
        }
    }
    const auto attached = sign("p384", {"-nodetach"});
    EXPECT_EQ(V::CheckSignDetached(attached, {}, {.checks = everything}), 0);
    // One letter is replaced in place, so no length in the message changes: it can still be read,
    // and the signature is what fails.
    auto changed = attached;
    *std::search(changed.begin(), changed.end(), "text", "text" + 4) = 'T';
    EXPECT_EQ(static_cast<uint32_t>(V::CheckSignDetached(changed, {}, {.checks = everything})),
              finding(V::badSignature));

    EXPECT_EQ(check(text("no message"), {}), static_cast<uint32_t>(V::unreadable));
    // The certificate isn't looked for elsewhere: a message that doesn't bring its signer's
    // certificate can't be judged at all.
    EXPECT_EQ(check(sign("rsa", {"-nocerts"}), {}), static_cast<uint32_t>(V::unreadable));
}

TEST(Verify, EverySignerCounts) {
    const auto first = sign("rsa"), second = sign("p256"), expired = sign("expired"),
               other = sign("p384", {"-in", lab::get().file("ca.pem")});
    // Puts the signer of another message beside the good first one, together with the certificate
    // he needs. A fault of the second must show in the result although the first signature holds.
    const auto with = [&](const Bytes& more) {
        SignedData message(first);
        const SignedData from(more);
        message.certificates.push_back(from.certificates[0]);
        message.signers.push_back(from.signers[0]);
        return check(message.message(), {.checks = everything});
    };
    EXPECT_EQ(with(second), 0u);
    EXPECT_EQ(with(expired), finding(V::signerNotValid));
    EXPECT_EQ(with(other), finding(V::badSignature)) << "taken from a message about something else";
}

// A message of three megabytes: the time it takes grows with its signers, not with their square.
TEST(Verify, ThousandsOfSigners) {
    const auto once = sign("p256");
    SignedData message(once);
    // Comparing each signer with each certificate would take 5,000 times 2,000, that is ten
    // million steps. The copies are all of one good pair, so the result still has to be 0.
    message.certificates.resize(2'000, message.certificates[0]);
    message.signers.resize(5'000, message.signers[0]);
    const auto large = message.message();
    const auto begin = std::clock();
    EXPECT_EQ(check(large, {.checks = everything}), 0u);
    // std::clock counts processor time, so waiting for other programs doesn't spoil the
    // measurement.
    EXPECT_LT(std::clock() - begin, 5 * lab::second);
}

TEST(Verify, ThousandsOfSignersWithSlowKeys) {
    certificates(R"(
openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:sect571r1 -out slow.key
openssl req -config /dev/null -x509 -key slow.key -subj /CN=slow -out slow.pem
)");
    const auto once = sign("slow");
    // Shows that the curve itself is accepted, so that the refusal further down comes from the
    // number of signers.
    EXPECT_EQ(check(once, {.checks = V::integrity}), 0u);
    SignedData message(once);
    message.signers.resize(4'400, message.signers[0]);
    const auto large = message.message();
    const auto begin = std::clock();
    // The same signature that passed alone doesn't pass 4,400 times over. Which code comes back is
    // left open; what matters is that it isn't 0 and that it comes in time.
    EXPECT_NE(check(large, {.checks = V::integrity}), 0u);
    EXPECT_LT(std::clock() - begin, 10 * lab::second);
}

TEST(Verify, LongExponents) {
    // The exponent is 0x1 followed by bits/4 hex digits, the last of them 1, because an RSA
    // exponent must be odd. For 64 that's 16 digits, giving 2^64+1; for 252 it's 2^252+1, which
    // still fits into 32 octets; for 256 it's 2^256+1, which needs 33 and is refused.
    certificates(R"(
for bits in 64 252 256; do
  exponent=0x1$(printf "%0*d" $((bits / 4)) 1)
  openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_pubexp:$exponent -out $bits.key
  openssl req -config /dev/null -x509 -key $bits.key -subj /CN=$bits -out $bits.pem
done
)");
    for (const char* quick : {"64", "252"}) EXPECT_EQ(check(sign(quick), {.checks = V::integrity}), 0u);
    EXPECT_EQ(check(sign("256"), {}), static_cast<uint32_t>(V::unreadable));
    EXPECT_EQ(CCertInfo::getPkExp(lab::get().der("64")), "10000000000000001");
}

// The signer's attributes say what he signed, once, and may say by which certificate.
TEST(Verify, SignedAttributes) {
    // A second certificate for the key of rsa, under another subject. The key is copied and the
    // request made beforehand because `issue` would otherwise make a new key.
    certificates(R"(
cp rsa.key again.key
openssl req -config /dev/null -new -key rsa.key -subj /CN=again -out again.csr
issue again ca signer '-1 day' '+900 days'
)");
    const auto key = platform::CertStore::open("MY")->key(lab::rsa);
    const auto again = lab::get().der("again");
    const auto facts = platform::certFacts(again);
    // Issuer and serial number, the form in which a signer names his certificate.
    const auto party = CASN1::encodeElement(
        CASN1::Sequence, {facts->issuer, CASN1::encodeElement(CASN1::Integer, {facts->serial})});
    for (const bool namesCertificate : {false, true}) {
        const auto stored =
            sign("rsa", namesCertificate ? std::vector<std::string>{"-cades"} : std::vector<std::string>{});
        SignedData message(stored);
        // The parts follow the order of a CMS signer: 1 names the certificate, 3 holds the signed
        // attributes, 4 the signature algorithm and 5 the signature value.
        const auto parts = inside(message.signers[0]);
        const auto checkWith = [&](const std::vector<platform::ByteView>& changed) {
            const auto signer = CASN1::encodeElement(CASN1::Sequence, {joined(changed)});
            message.signers[0] = signer;
            return check(message.message(), {.checks = everything});
        };
        const auto attributes = inside(parts[3]);
        for (const auto& attribute : attributes) {
            auto more = attributes;
            more.push_back(attribute);
            // CMS signs the attributes under the tag of a SET but stores them under 0xA0. So the
            // digest is taken first and the tag changed afterwards; the other way round, each
            // signature here would be bad.
            auto set = CASN1::encodeElement(CASN1::Set, {joined(more)});
            const auto hash = platform::HashAlg::sha256;
            const auto value = CASN1::encodeOctetString(
                key->sign(platform::Pad::pkcs1, hash, platform::digest(hash, set)).value());
            set[0] = 0xA0;
            auto changed = parts;
            changed[3] = set, changed[5] = value;
            const auto oid = CASN1::oidToText(CASN1::Cursor(inside(attribute)[0]));
            // These two are the content type and the message digest. With two of either it would
            // be open which one counts, so a repeat is refused even though the new signature fits.
            const bool mayRepeat = oid != "1.2.840.113549.1.9.3" && oid != "1.2.840.113549.1.9.4";
            EXPECT_EQ(checkWith(changed), mayRepeat ? 0 : finding(V::badSignature)) << oid;
        }
        // The name of the certificate isn't covered by the signature, and the key is the same, so
        // the swap goes unnoticed in a plain message. With -cades a signed attribute holds the
        // hash of the original certificate, and the swap comes out.
        auto changed = parts;
        changed[1] = party;
        message.certificates = {again};
        EXPECT_EQ(checkWith(changed), namesCertificate ? finding(V::badSignature) : 0);
    }
}

// German authorities name another algorithm for ECDSA values that are two bare numbers.
TEST(Verify, PlainEcdsa) {
    const auto stored = sign("p256");
    SignedData message(stored);
    auto parts = inside(message.signers[0]);
    const auto algorithm =
        CASN1::encodeElement(CASN1::Sequence, {CAsn1_Oid("0.4.0.127.0.7.1.1.4.1.3").getEncoding()});
    // The numbers stay the same and are merely packed differently, and the algorithm's name isn't
    // among the signed data, so nothing has to be signed again. For P-256 each number takes 32
    // octets, 64 together.
    const auto value = CASN1::encodeOctetString(*CPKCS7::GetSignatureBlob(stored, 0, false));
    parts[4] = algorithm, parts[5] = value;
    const auto signer = CASN1::encodeElement(CASN1::Sequence, {joined(parts)});
    message.signers[0] = signer;
    EXPECT_EQ(check(message.message(), {.checks = everything}), 0u);
    EXPECT_EQ(check(message.message(), {.checks = everything}, "another"), finding(V::badSignature));
    EXPECT_EQ(CPKCS7::GetSignatureBlob(message.message(), 0, false)->size(), 64u);
}

TEST(Verify, BareSignature) {
    auto& lab = lab::get();
    sign("rsa");  // writes the content
    const auto value = lab.file("bare.sig");
    lab::run(
        {"openssl", "dgst", "-sha512", "-sign", lab.file("rsa.key"), "-out", value, lab.file("content.txt")});
    const auto signature = lab::readFile(value);
    // A bare signature carries no time of its own, so the caller supplies one.
    const V::Options options{.checks = everything, .signingTime = daysAgo(1)};
    const auto judge = [&](const char* signer, const std::string& content) {
        return static_cast<uint32_t>(
            V::CheckSignPKCS1Detached(lab.der(signer), signature, text(content), options));
    };
    EXPECT_EQ(judge("rsa", "some text"), 0u);
    EXPECT_EQ(judge("rsa", "another"), finding(V::badSignature));
    // A key of another kind than the signature's is a bad signature, not an unreadable one.
    EXPECT_EQ(judge("p256", "some text"), finding(V::badSignature));
}

TEST(Verify, CertificatesOfTheSigner) {
    EXPECT_EQ(check(sign("expired"), {.checks = everything}), finding(V::signerNotValid));
    // The certificate ran out less than a week ago: it's judged by the signing time, not by today.
    EXPECT_EQ(check(sign("expired"), {.checks = everything, .signingTime = daysAgo(7)}), 0u);
    EXPECT_EQ(check(sign("expired"), {.checks = V::integrity | V::chain}), 0u);

    // Anybody can make a certificate with a well-known name, and authorities to go with it.
    certificates(R"(
openssl req -config /dev/null -x509 -nodes -subj '/CN=Test Signer RSA' -newkey rsa:2048 -keyout self.key -out self.pem
for link in 'one root' 'two one' 'one two'; do issue $link authority '-40 days' '+90 days'; done
issue unknown one signer '-1 day' '+9 days'
)");
    EXPECT_EQ(check(sign("self"), {.checks = everything}), finding(V::issuerMissing));
    {
        // Trust lasts as long as this block; the same check after it must fail again, so no
        // verdict may be remembered.
        const Stored trusted("self.pem", "ROOT");
        EXPECT_EQ(check(sign("self"), {.checks = everything, .sources = V::storedLists}), 0u);
    }
    EXPECT_EQ(check(sign("self"), {.checks = everything}), finding(V::issuerMissing));
    EXPECT_EQ(check(sign("unknown"), {.checks = everything}), finding(V::issuerMissing));
    // With both in the store the search for an issuer could go round in circles. It has to end,
    // and with the same finding as when they were absent.
    const Stored one("one.pem"), two("two.pem");
    EXPECT_EQ(check(sign("unknown"), {.checks = everything}), finding(V::issuerMissing));
}

// Whoever trusts a signer doesn't trust what the signer's key says about others.
TEST(Verify, SignersAreNoAuthorities) {
    certificates(R"(
openssl req -config /dev/null -x509 -nodes -subj '/CN=trusted' -newkey rsa:2048 -keyout trusted.key \
  -out trusted.pem -addext basicConstraints=critical,CA:false
issue forged trusted signer '-1 day' '+9 days'
issue forged2 rsa signer '-1 day' '+9 days'
)");
    // Both issuers can be found, one even as a trusted root, so a refusal can't come from a
    // missing certificate. What they lack is the right to issue.
    const Stored trusted("trusted.pem", "ROOT"), known("rsa.pem");
    EXPECT_EQ(check(sign("trusted"), {.checks = everything}), 0u);
    EXPECT_EQ(check(sign("forged"), {.checks = everything}), finding(V::issuerMissing));
    EXPECT_EQ(check(sign("forged2"), {.checks = everything}), finding(V::issuerMissing));
}

// An authority whose time was over before the signature was made.
TEST(Verify, ChainAndShellModel) {
    // `short` ended 20 days ago, `late` began 30 days ago, and the signature is made today. By
    // default the authority must be valid at the signing time, which fails. The chain model asks
    // about the time when `late` was issued, and 30 days ago lies within the 50 to 20 days of
    // `short`.
    certificates(R"(
issue short root authority '-50 days' '-20 days'
issue late short signer '-30 days' '+100 days'
)");
    const Stored authority("short.pem");
    const auto message = sign("late");
    EXPECT_EQ(check(message, {.checks = everything}), finding(V::issuerNotValid));
    EXPECT_EQ(check(message, {.checks = everything, .chainModel = true}), 0u);
}

// Both certificates of an authority stay in the store when it was renewed.
TEST(Verify, RenewedAuthority) {
    // Both certificates of `renewed` have one key: the first valid from 60 to 20 days ago, the
    // second from 30 days ago on. The changed settings put issuer and serial number into `named`,
    // and the usual ones are restored because other tests read the same file.
    certificates(R"(
issue renewed root authority '-60 days' '-20 days'
issue before renewed signer '-50 days' '+90 days'
cp renewed.pem a-expired.pem
issue renewed root authority '-30 days' '+90 days'
cp openssl.cnf usual.cnf
sed -i 's/^authorityKeyIdentifier = keyid/&,issuer:always/' openssl.cnf
issue named renewed signer '-25 days' '+90 days'
mv usual.cnf openssl.cnf
)");
    const Stored expired("a-expired.pem"), renewed("renewed.pem");
    const auto message = sign("before");
    // Today the second certificate alone is valid, 40 days ago the first alone. The chain model
    // looks at the start of `before`, 50 days ago, and so needs the first as well.
    EXPECT_EQ(check(message, {.checks = everything}), 0u);
    EXPECT_EQ(check(message, {.checks = everything, .signingTime = daysAgo(40)}), 0u);
    EXPECT_EQ(check(message, {.checks = everything, .chainModel = true}), 0u);
    // This one says by number which of the two has issued it, when both were valid.
    EXPECT_EQ(check(sign("named"), {.checks = everything, .signingTime = daysAgo(22)}), 0u);
}

// The first address gives something else, such as a page or half a list, the second a list past its time.
TEST(Verify, NextDistributionPoint) {
    auto& lab = lab::get();
    const auto list = lab::readFile(lab.file("ca.crl"));
    lab.server.on("/half.crl", [=](const lab::Request&) {
        return lab::Response{{list.begin(), list.begin() + std::ssize(list) / 2}};
    });
    // The certificate is entered in ca.db, which is then copied, so the revocation goes into
    // points.db and the lists of the other tests don't change. Of the three addresses the last
    // alone gives a current list, and that list has the certificate on it: the finding shows that
    // the search went past the first two.
    certificates(R"(
sed 's#^crlDistributionPoints = URI:.*/ca.crl#crlDistributionPoints = URI:)" +
                 lab.server.url("/half.crl") + ",URI:" + lab.server.url("/old.crl") +
                 ",URI:" + lab.server.url("/new.crl") +
                 R"(#' openssl.cnf > points.cnf
openssl req -config /dev/null -new -nodes -subj /CN=points -newkey rsa:2048 -keyout points.key -out points.csr
openssl ca -batch -notext -config points.cnf -name ca -extensions signer -startdate $(at '-9 days') \
  -enddate $(at '+9 days') -in points.csr -out points.pem
mkdir points.db; cp ca.db/* points.db; sed 's/ca.db/points.db/' openssl.cnf > revoke.cnf
openssl ca -config revoke.cnf -name ca -gencrl -crl_lastupdate $(at '-9 days') -crl_nextupdate $(at '-2 days') |
  openssl crl -outform DER -out old.crl
openssl ca -config revoke.cnf -name ca -revoke points.pem
openssl ca -config revoke.cnf -name ca -gencrl | openssl crl -outform DER -out new.crl
)");
    for (const std::string name : {"old.crl", "new.crl"})
        lab.server.on("/" + name, [&lab, name](const lab::Request&) {
            const auto file = lab::readFile(lab.file(name));
            return lab::Response{{file.begin(), file.end()}};
        });
    EXPECT_EQ(check(sign("points"), {.checks = everything, .sources = V::distributionPoints}),
              finding(V::revoked));
}

TEST(Verify, RevocationFromEverySource) {
    auto& lab = lab::get();
    const Directory directory;
    const auto folder = lab.file("lists");
    std::filesystem::create_directories(folder);
    // The extension is added in capitals, giving ca.crl.CRL, so a folder search that looks for
    // small letters alone would miss the lists.
    for (const char* name : {"root.crl", "ca.crl"})
        std::filesystem::copy_file(lab.file(name), folder / (std::string(name) + ".CRL"));
    const Stored stored("ca.crl");
    const std::pair<uint32_t, std::string> sources[] = {
        {V::storedLists, ""},
        {V::distributionPoints, ""},
        {V::listFolder, folder},
        {V::ocsp, ""},
        {V::ocsp, lab.ocspUrl()},
        {V::listFromLdap, "ldap://" + directory.host + "/cn=Test%20CA,dc=test"},
        {V::listFromHttp, lab.crlUrl()},
    };
    const auto good = sign("rsa"), revoked = sign("revoked");
    for (const auto& [source, location] : sources) {
        SCOPED_TRACE(source);
        // One source at a time, so that none can cover for another that finds nothing.
        V::Options options{.checks = everything, .sources = source, .location = location};
        EXPECT_EQ(check(good, options), 0u);
        EXPECT_EQ(check(revoked, options), finding(V::revoked));
        // The signature is now placed before the revocation, which changes the finding but doesn't
        // remove it.
        options.signingTime = daysAgo(15);
        EXPECT_EQ(check(revoked, options), finding(V::revokedLater));
    }
}

TEST(Verify, NoListIsNoFinding) {
    auto& lab = lab::get();
    // The signer really is revoked, so 0 means that no usable list was found. Failing lists are
    // passed over in silence, whereas a failing responder has findings of its own.
    const auto revoked = sign("revoked");
    const std::pair<uint32_t, std::string> sources[] = {
        {V::listFolder, lab.file("nowhere")},
        {V::listFromHttp, lab.server.url("/nowhere")},
        {V::listFromHttp, lab.server.url("/root.crl")},  // of another authority
        {V::listFromLdap, lab.crlUrl()},                 // the other kind of address
    };
    for (const auto& [source, location] : sources)
        EXPECT_EQ(check(revoked, {.checks = everything, .sources = source, .location = location}), 0u)
            << location;
}

TEST(Verify, ResponderThatCannotTell) {
    auto& lab = lab::get();
    const auto ask = [&](const std::string& signer, const std::string& url) {
        return check(sign(signer), {.checks = everything, .sources = V::ocsp, .location = url});
    };
    // Sets up a responder that answers from the given index and signs with the given certificate.
    // The handler runs after this function has returned, so it holds copies of both names.
    const auto respond = [&](const std::string& path, const std::string& index, const std::string& signer) {
        lab.server.on(path, [&lab, index, signer](const lab::Request& request) {
            lab::writeFile(lab.file("asked.der"), text(request.body));
            lab::run({"openssl", "ocsp", "-index", lab.file(index), "-CA", lab.file("ca.pem"), "-rsigner",
                      lab.file(signer + ".pem"), "-rkey", lab.file(signer + ".key"), "-ndays", "1", "-reqin",
                      lab.file("asked.der"), "-respout", lab.file("answered.der")});
            const auto answer = lab::readFile(lab.file("answered.der"));
            return lab::Response{{answer.begin(), answer.end()}};
        });
        return lab.server.url(path);
    };
    EXPECT_EQ(ask("tsa", ""), finding(V::noResponder));
    EXPECT_EQ(ask("rsa", lab.server.url("/nowhere")), finding(V::noOcspAnswer));
    // The answer is about the right certificate but signed by one that may not speak for the
    // authority.
    EXPECT_EQ(ask("rsa", respond("/foreign", "ca.db/index.txt", "p256")), finding(V::badOcspAnswer));
    // The signer of the answer is in order here, but the index is that of another authority and
    // doesn't have the certificate.
    EXPECT_EQ(ask("rsa", respond("/ignorant", "root.db/index.txt", "ocsp")), finding(V::unknownToOcsp));
}

// Lists of busy authorities need three octets for their length.
TEST(Verify, LongRevocationList) {
    // Each entry takes 25 octets: 2 of header, 8 for the serial number and 15 for the date. 3000
    // of them make 75,000, more than the 65,535 that two length octets can express. The real index
    // comes first, so the revoked signer is on the list too.
    certificates(R"(
mkdir -p long.db; sed 's/ca.db/long.db/' openssl.cnf > long.cnf; cp ca.db/crlnumber long.db
{ cat ca.db/index.txt; for i in $(seq 3000); do printf 'R\t301231000000Z\t250101000000Z\tAA%08X\tunknown\t/CN=x\n' $i; done; } > long.db/index.txt
openssl ca -config long.cnf -name ca -gencrl | openssl crl -outform DER -out long.crl
)");
    auto& lab = lab::get();
    ASSERT_GT(std::filesystem::file_size(lab.file("long.crl")), 70'000u);
    lab.server.on("/long.crl", [&](const lab::Request&) {
        const auto list = lab::readFile(lab.file("long.crl"));
        return lab::Response{{list.begin(), list.end()}};
    });
    EXPECT_EQ(
        check(sign("revoked"),
              {.checks = everything, .sources = V::listFromHttp, .location = lab.server.url("/long.crl")}),
        finding(V::revoked));
}

TEST(Verify, TimeStamps) {
    auto& lab = lab::get();
    lab::writeFile(lab.file("stamped"), text("some text"));
    for (const std::string hash : {"sha1", "sha384", "sha512-256", "sha3-256"}) {
        // The stamping settings are rewritten to accept just the hash of this round, and
        // -token_out leaves out the status that surrounds the token in a full reply.
        const auto made = lab::run({"bash", "-ec",
                                    "cd " + lab.file("").string() + R"(
sed 's/^digests = .*/digests = )" + hash +
                                        R"(/' openssl.cnf > stamp.cnf
openssl ts -query -cert -data stamped -out stamp.tsq -)" +
                                        hash + R"(
openssl ts -reply -config stamp.cnf -section tsa -queryfile stamp.tsq -token_out -out stamp)"});
        ASSERT_EQ(made.code, 0) << made.text;
        const Bytes token = lab::readFile(lab.file("stamp"));
        for (const uint32_t checks : {uint32_t(V::integrity), everything}) {
            EXPECT_EQ(checkStamp(token, "some text", {.checks = checks}), 0u) << hash;
            EXPECT_EQ(checkStamp(token, "some texT", {.checks = checks}), finding(V::otherData)) << hash;
        }
    }
    // A signature is no time stamp, whatever it signs.
    EXPECT_EQ(checkStamp(sign("rsa", {"-nodetach"}), "some text"), finding(V::noImprint));
    EXPECT_EQ(checkStamp(text("some text"), "some text"), static_cast<uint32_t>(V::unreadable));
}

// Who has a document signed that reads like a time stamp must not get a time stamp by it.
TEST(Verify, SignedDocumentIsNoTimeStamp) {
    auto& lab = lab::get();
    const auto data = text("some text");
    // Fetches a genuine stamp for the same text, so that its inner data, signed again by somebody
    // else, is right in every detail but the signer.
    CTimeStamp stamp(lab.tsaUrl(), CHash::calculateHashBin(data, HashNumber::sha384), 2);
    stamp.sendRequest();
    lab::writeFile(lab.file("tstinfo"), *CPKCS7::GetData(stamp.getTimeStamp()));
    const std::string tstInfo = "1.2.840.113549.1.9.16.1.4", other = "1.2.840.113549.1.9.16.1.2";
    const auto judge = [&](const std::string& type, const std::vector<std::string>& more = {}) {
        std::vector<std::string> options = {"-nodetach", "-econtent_type", type, "-in", lab.file("tstinfo")};
        options.insert(options.end(), more.begin(), more.end());
        auto token = sign("rsa", options);
        const uint8_t oid[] = {0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x01, 0x09, 0x10, 0x01};
        // Behind the octets searched for comes the last number of the type, which is made 4, as in
        // tstInfo. For `other` it was 2, so the outside now claims a time stamp while the signed
        // attribute keeps the old type. For tstInfo nothing changes.
        std::ranges::search(token, oid).end()[0] = 4;  // the first is beside the content
        return checkStamp(token, "some text", {.checks = everything});
    };
    // Nor may any signer of a trusted authority make time stamps.
    EXPECT_EQ(judge(tstInfo), finding(V::unfitSigner));
    EXPECT_EQ(judge(other), finding(V::badSignature));
    // Without signed attributes nothing covered by the signature tells the type, so the claim
    // outside isn't believed.
    EXPECT_EQ(judge(tstInfo, {"-noattr"}), finding(V::badSignature));
}

TEST(Verify, NameOfTheSigner) {
    const auto certificate = lab::get().der("p256");
    // The literal is split because `f` and `e` are hex digits and would otherwise be read as part
    // of the escape \xFC.
    EXPECT_TRUE(V::IsNameEqualToCN(certificate,
                                   "Test Pr\xFC"
                                   "ferin P-256"));
    EXPECT_FALSE(V::IsNameEqualToCN(certificate, "Test Signer RSA"));
    certificates(R"(
openssl req -config /dev/null -x509 -nodes -newkey rsa:2048 -keyout person.key -out person.pem \
  -subj '/givenName=Erika/surname=Muster/CN=signing card 7'
openssl req -config /dev/null -x509 -nodes -utf8 -newkey rsa:2048 -keyout simon.key -out simon.pem \
  -subj '/CN=Šimon O’Neil'
)");
    // The common name of this certificate is that of a card; given name and surname, joined by a
    // space, count as the signer's name too.
    EXPECT_TRUE(V::IsNameEqualToCN(lab::get().der("person"), "Erika Muster"));
    EXPECT_TRUE(V::IsNameEqualToCN(lab::get().der("simon"), "\x97imon O\x90Neil"));  // in PDFDocEncoding
}

}
