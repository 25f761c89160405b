/*
 * Builds small hierarchies of certificates, revocation lists and OCSP responders with the openssl
 * command, then checks which signers the library trusts and which code it returns for the others.
 * The fixture makes certificates with chosen periods of validity and gathers them in folders that
 * the checks take as their authorities. Files lie in the lab's folder under plain names, so a step
 * can use what an earlier one wrote. The certificate store, the proxy and the timeout outlast a
 * single call, so the order of filling and resetting them matters.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <thread>

#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/CrlSSL.h"
#include "crypto-ssl/VerifyMsgSSL.h"
#include "platform/Net.h"
#include "tests/api-ssl/ConnectProxy.h"
#include "tests/crypto/OpensslSigner.h"

using CordelCryptoSSL::CVerifyMsg;
using platform::Bytes;
using platform::FileTime;

namespace {

namespace fs = std::filesystem;

// The constants don't fit into a signed int as written. The casts turn them into the negative
// values that the functions return.
constexpr auto revoked = static_cast<int>(0x80000004), unknown = static_cast<int>(0x80000800),
               noChain = static_cast<int>(0x80010000), noAnswer = static_cast<int>(0x80000200),
               wrongAnswer = static_cast<int>(0x80000400), periods = static_cast<int>(0x80008000);

void openssl(std::vector<std::string> arguments) {
    // The configuration of the lab names its files as they are seen from there.
    arguments.insert(arguments.begin(), {"env", "-C", lab::get().file(""), "openssl"});
    const auto made = lab::run(arguments);
    // A failed assertion leaves this helper but not the test that called it, which goes on and may
    // then fail for want of a file. The first failure reported is the one to look at.
    ASSERT_EQ(made.code, 0) << made.text;
}

// Gives the time in UTC with a four-digit year, the form that -startdate and -enddate take.
// Negative numbers lie in the past.
std::string daysFromNow(int days) {
    const time_t time = ::time(nullptr) + days * 86400;
    char text[32];
    strftime(text, sizeof text, "%Y%m%d%H%M%SZ", gmtime(&time));
    return text;
}

// Certificates, lists and folders of a test's own, beside those of the lab.
class Trust : public testing::Test {
protected:
    std::string file(const std::string& name) { return m_lab.file(name).string(); }

    // An empty folder, or one with these certificates.
    std::string folder(const std::string& name, const std::vector<std::string>& certificates = {}) {
        // Names are used again, "trusted" for example in two tests. Removing the old folder keeps
        // certificates, lists and links of an earlier test out of this one.
        fs::remove_all(file(name));
        fs::create_directory(file(name));
        for (const auto& each : certificates) fs::copy(file(each + ".pem"), file(name + "/" + each + ".pem"));
        return file(name);
    }

    // Makes a new P-256 key and a request for it. The configuration is /dev/null so that no
    // settings of the machine or the lab slip in. With `curve` set to "explicit" the key spells
    // out the parameters of its curve instead of naming it.
    void request(const std::string& name, const std::string& subject,
                 const std::string& curve = "named_curve") {
        openssl({"req", "-config", "/dev/null", "-utf8", "-new", "-nodes", "-newkey", "ec", "-pkeyopt",
                 "ec_paramgen_curve:P-256", "-pkeyopt", "ec_param_enc:" + curve, "-subj", "/CN=" + subject,
                 "-keyout", file(name + ".key"), "-out", file(name + ".csr")});
    }
    // A new certificate, valid for these days from now; of itself if no issuer is named.
    void issue(const std::string& name, const std::string& issuer, int from, int to,
               const std::string& kind = "signer", std::string subject = "") {
        // The subject can differ from the file name, so two files may hold certificates of the
        // same name with different keys.
        request(name, subject.empty() ? name : subject);
        certify(name, name, issuer, from, to, kind);
    }
    // Another one for the key and name of `holder`.
    void certify(const std::string& name, const std::string& holder, const std::string& issuer, int from,
                 int to, const std::string& kind) {
        // Since the request of `holder` is used again, the new certificate has the same key and
        // subject as the old one, with its own number and period. The section "root" of the
        // configuration serves every issuer, because the key and certificate given on the command
        // line take the place of its own.
        std::vector<std::string> command = {"ca",
                                            "-batch",
                                            "-notext",
                                            "-config",
                                            file("openssl.cnf"),
                                            "-name",
                                            "root",
                                            "-in",
                                            file(holder + ".csr"),
                                            "-out",
                                            file(name + ".pem"),
                                            "-extensions",
                                            kind,
                                            "-startdate",
                                            daysFromNow(from),
                                            "-enddate",
                                            daysFromNow(to)};
        // Without an issuer the holder's own key signs, which together with -selfsign makes a
        // root.
        const std::string by = issuer.empty() ? holder : issuer;
        command.insert(command.end(), {"-keyfile", file(by + ".key")});
        if (issuer.empty())
            command.push_back("-selfsign");
        else
            command.insert(command.end(), {"-cert", file(by + ".pem")});
        openssl(command);
    }

    // Tries both rules for periods of validity. Without the chain model every certificate must be
    // valid at the time of the check; with it, an issuer must have been valid when it issued the
    // certificate below. A chain can satisfy one rule and break the other.
    void expectTrusted(const std::string& signer, const std::string& authorities) {
        for (const bool chainModel : {false, true})
            EXPECT_EQ(CVerifyMsg::CheckSignDetached(sign(signer.c_str()), text("some text"),
                                                    {.checks = CVerifyMsg::chain,
                                                     .chainModel = chainModel,
                                                     .caFile = file("root.pem"),
                                                     .caFolder = authorities}),
                      0);
    }

    lab::Lab& m_lab = lab::get();
};

// Counts the issuers found above a certificate. For "rsa", issued by "ca" below "root", that is 2;
// for the root itself it is 0.
int chainSize(const Bytes& certificate, const std::string& folder) {
    return sslCERT_getChainSize(certificate.data(), uint32_t(certificate.size()), folder.c_str());
}

TEST_F(Trust, ChainsLeadThroughTheFolder) {
    const std::string authorities = folder("authorities", {"root"});
    // Stored as DER under another name and with a capital extension, which the folder's reader
    // must accept. The text file added next has the right extension but no certificate, so the
    // count stays at 2.
    openssl({"x509", "-in", file("ca.pem"), "-outform", "DER", "-out", authorities + "/Middle.CER"});
    lab::writeFile(authorities + "/readme.pem", text("no certificate"));
    EXPECT_EQ(sslCountCAStoreCerts(authorities.c_str()), 2);
    EXPECT_EQ(sslInitCAStore(authorities.c_str()), 2);
    EXPECT_EQ(sslInitCAStore(authorities.c_str()), 0) << "known already";

    const Bytes signer = m_lab.der("rsa"), ca = m_lab.der("ca"), root = m_lab.der("root");
    EXPECT_EQ(chainSize(signer, authorities), 2);
    EXPECT_EQ(chainSize(root, authorities), 0);
    Bytes issuer(cordelapi_room::certificate);
    unsigned char* room = issuer.data();
    uint32_t length = 0;
    ASSERT_EQ(
        sslCERT_getNextChainCert(signer.data(), uint32_t(signer.size()), &room, &length, authorities.c_str()),
        0);
    issuer.resize(length);
    EXPECT_EQ(issuer, ca);
    const auto isSigned = [&](const Bytes& by) {
        return sslCERT_checkCertSignature(signer.data(), uint32_t(signer.size()), by.data(),
                                          uint32_t(by.size()), "");
    };
    EXPECT_EQ(isSigned(ca), 0);
    // The root is in the same chain but didn't sign this certificate itself, so the check fails
    // with its key.
    EXPECT_NE(isSigned(root), 0);

    fs::remove(authorities + "/root.pem");
    EXPECT_EQ(chainSize(signer, authorities), 1) << "the folder has changed";
    // An empty folder finds no issuer at all. Once both authorities have been added to the store,
    // the same folder gives 2, and after the store is emptied 0 again.
    EXPECT_EQ(chainSize(signer, folder("nobody")), 0);
    for (const Bytes& each : {ca, root}) EXPECT_TRUE(AddCertToSSLStore(each.data(), uint32_t(each.size())));
    EXPECT_EQ(chainSize(signer, file("nobody")), 2);
    sslCleanUpCAStore();
    EXPECT_EQ(chainSize(signer, file("nobody")), 0);
}

TEST_F(Trust, FieldsOfCertificatesByKeyword) {
    request("names", "J\u00fcrgen \u0141uk");
    // The number is given with leading zeros, which SERIALNUMBER leaves out. The request asks for
    // no key usage, hence the "0" below.
    openssl({"x509", "-req", "-in", file("names.csr"), "-CA", file("ca.pem"), "-CAkey", file("ca.key"),
             "-set_serial", "0x00f1e2", "-out", file("names.pem")});
    Bytes der = m_lab.der("names");
    // `der` is captured by reference, so the same helper reads the other certificate after the
    // assignment further down. An unknown keyword leaves the buffer alone, which is why it starts
    // as "none".
    const auto field = [&](const char* keyword) {
        char text[cordelapissl_room::certificateField] = "none";
        int length = 0;
        GetCertFieldX509(&der, keyword, text, &length);
        return std::string(text);
    };
    EXPECT_EQ(field("USER"), "CN=J\xFCrgen Luk");
    EXPECT_EQ(field("displayname"), "J\xFCrgen Luk");
    EXPECT_EQ(field("Issuer"), "C=DE, O=Test Lab, CN=Test Ca");
    EXPECT_EQ(field("SERIALNUMBER"), "F1E2");
    EXPECT_EQ(field("KEYUSAGE"), "0");
    const std::string told = lab::run({"openssl", "x509", "-in", file("names.pem"), "-noout", "-text"}).text;
    // X.509 counts versions from zero, and openssl prints that raw number in brackets. The
    // expected value is taken from there, so the test doesn't depend on which version openssl
    // chose to make.
    EXPECT_NE(told.find(" (0x" + field("VERSION") + ")\n"), std::string::npos);
    EXPECT_EQ(field("something"), "none");
    std::string print =
        lab::run({"openssl", "x509", "-in", file("names.pem"), "-noout", "-fingerprint"}).text;
    // Twenty bytes of SHA-1 make 20 * 2 digits and 19 colons, 59 characters. The library writes
    // small letters, and a space after each byte including the last.
    print = print.substr(print.find('=') + 1, 59);
    std::ranges::transform(print, print.begin(), [](char c) { return c == ':' ? ' ' : char(tolower(c)); });
    EXPECT_EQ(field("FINGERPRINT"), print + ' ');

    der = m_lab.der("rsa");
    // Each usage is a bit of its own, so the field is their sum, 224.
    EXPECT_EQ(field("KEYUSAGE"), std::to_string(128 + 64 + 32));
    EXPECT_EQ(field("VERSION"), "2");
    // The date depends on when the lab was made, so the test compares just the length of its form.
    EXPECT_EQ(field("VALIDFROM").size(), strlen("2020.07.01 11:00:00"));
}

TEST_F(Trust, ForgedAndExpiredChains) {
    issue("old", "", -300, -100, "authority");
    issue("fake", "", -300, -100, "authority", "old");  // the same name, another key
    issue("genuine", "old", -200, 100);
    // Its issuer's name is that of "old", so a search by name alone would find the trusted
    // certificate. The signature was made with the key of "fake" and doesn't fit.
    issue("forged", "fake", -200, 100);
    folder("old-authority", {"old"});
    const auto check = [&](const char* signer, std::optional<FileTime> when, bool chainModel = false) {
        return CVerifyMsg::CheckSignDetached(sign(signer), text("some text"),
                                             {.checks = CVerifyMsg::integrity | CVerifyMsg::chain,
                                              .when = when,
                                              .chainModel = chainModel,
                                              .caFile = file("old.pem"),
                                              .caFolder = file("old-authority")});
    };
    // Lies between the start of "genuine", 200 days ago, and the end of "old", 100 days ago, so
    // both were valid then. Today "old" has expired. This fails the ordinary check, but not the
    // chain model, because "old" was valid when "genuine" began.
    const auto longAgo = platform::toFileTime(time(nullptr) - 150 * 86400);
    EXPECT_EQ(check("genuine", longAgo), 0);
    EXPECT_EQ(check("genuine", {}), periods);
    EXPECT_EQ(check("genuine", {}, true), 0) << "its authority was valid when it issued";
    // "forged" has the wrong key above it, "fake" is a root that isn't in the folder, and "rsa"
    // belongs to the lab's own hierarchy. With no chain to judge, the time makes no difference.
    for (const char* bad : {"forged", "fake", "rsa"})
        for (const auto when : {std::optional(longAgo), std::optional<FileTime>()})
            EXPECT_EQ(check(bad, when), noChain) << bad;
}

// Both certificates of an authority stay in the folder when it was renewed with its old key.
TEST_F(Trust, RenewedAuthority) {
    // "older" ran from 50 to 9 days ago and "newer" runs from 20 days ago on. "early" was issued
    // 30 days ago. Today's check can therefore use just "newer", while the chain model needs
    // "older", since "newer" didn't exist yet at that time.
    issue("older", "root", -50, -9, "authority", "renewing");
    issue("early", "older", -30, 9);
    certify("newer", "older", "root", -20, 90, "authority");
    const std::string authorities = folder("renewals", {"root", "older", "newer"});
    // Creates the links named by hash through which OpenSSL finds certificates and lists in a
    // folder.
    openssl({"rehash", authorities});
    expectTrusted("early", authorities);
    // Its number tells which one had issued a signer, whose key may write out its curve.
    std::ofstream(file("openssl.cnf"), std::ios::app)
        << "[numbered]\nkeyUsage = digitalSignature\nauthorityKeyIdentifier = issuer:always\n";
    // With issuer:always the signer records the number of "older". Under the ordinary rule it must
    // still be accepted through "newer", which has the same key but another number.
    issue("numbered", "older", -30, 9, "numbered");
    expectTrusted("numbered", authorities);
    request("explicit", "explicit", "explicit");
    certify("explicit", "explicit", "older", -30, 9, "signer");
    expectTrusted("explicit", authorities);
    const Bytes signer = m_lab.der("early");
    // The same question with two dates: "newer" is the issuer valid today, "older" the one valid
    // 30 days ago.
    for (const auto& [daysAgo, name] : {std::pair{0, "newer"}, {30, "older"}}) {
        Bytes issuer(cordelapi_room::certificate);
        unsigned char* room = issuer.data();
        uint32_t length = 0;
        sslCERT_getNextChainCertAt(signer.data(), uint32_t(signer.size()), time(nullptr) - daysAgo * 86400,
                                   &room, &length, authorities.c_str());
        issuer.resize(length);
        EXPECT_EQ(issuer, m_lab.der(name));
    }
}

// A root that was renewed, and certified by another one whose time is over. The authority below it was also
// certified by a root that isn't here, and by another key of the one that is.
TEST_F(Trust, RootsWithSeveralCertificates) {
    // "ended" expired 100 days ago. "crossed" holds the key of "z-first" but leads up to "ended",
    // so it is a dead end today. It also starts 150 days ago, too late to have issued "middle" 250
    // days ago.
    issue("ended", "", -300, -100, "authority");
    issue("z-first", "", -280, 100, "authority", "several");
    certify("crossed", "z-first", "ended", -150, 100, "authority");
    issue("middle", "z-first", -250, 100, "authority");
    // The renewed root is valid today but began 200 days ago, after "middle" was issued. The chain
    // model therefore has to choose "z-first", while the ordinary check can use either. The file
    // names put one of them first and the other last in alphabetical order.
    certify("a-second", "z-first", "", -200, 200, "authority");
    issue("absent", "", -300, 100, "authority");
    // This certificate for "middle" has an issuer that isn't put in the folder, so the search has
    // to give it up and try another.
    certify("astray", "middle", "absent", -240, 100, "authority");
    // Shares the name "several" with the root but not its key. "adrift" thus seems to come from a
    // root in the folder, until its signature is checked.
    issue("rekeyed", "", -300, 100, "authority", "several");
    certify("adrift", "middle", "rekeyed", -230, 100, "authority");
    issue("below", "middle", -30, 9);
    const std::string authorities =
        folder("several", {"ended", "z-first", "crossed", "middle", "a-second", "astray", "adrift"});
    openssl({"rehash", authorities});
    expectTrusted("below", authorities);
}

TEST_F(Trust, ListsRevokeTheirOwnCertificatesOnly) {
    // Another authority revokes the number that "rsa" has with its own.
    issue("stranger", "", -30, 100, "authority");
    const std::string serial =
        lab::run({"openssl", "x509", "-noout", "-serial", "-in", file("rsa.pem")}).text;
    // Skips the 7 characters of "serial=" and stops at the end of the line.
    const std::string number = serial.substr(7, serial.find('\n') - 7);
    // A line of the database that openssl ca keeps, its parts separated by tabs: state, expiry,
    // time of revocation, number, file and subject. Dates have two-digit years there, so substr(2)
    // drops the century.
    lab::writeFile(file("stranger.txt"),
                   text("R\t" + daysFromNow(100).substr(2) + "\t" + daysFromNow(-9).substr(2) + "\t" +
                        number + "\tunknown\t/CN=x\n"));
    lab::writeFile(
        file("stranger.cnf"),
        text("[ca]\ndefault_ca=s\n[s]\ndefault_md=sha256\ndatabase=" + file("stranger.txt") + "\n"));
    // Both folders receive both lists, one in DER with a capital extension and the other in PEM
    // with links by hash. So the two sources can be put to the same questions.
    const std::string lists = folder("lists"), trusted = folder("trusted", {"root", "ca", "stranger"});
    openssl({"ca", "-config", file("stranger.cnf"), "-gencrl", "-crldays", "9", "-cert", file("stranger.pem"),
             "-keyfile", file("stranger.key"), "-out", lists + "/a.crl"});
    fs::copy(file("ca.crl"), lists + "/b.CRL");
    fs::copy(lists + "/a.crl", trusted + "/a.crl");
    openssl({"crl", "-inform", "DER", "-in", file("ca.crl"), "-out", trusted + "/b.crl"});
    openssl({"rehash", trusted});

    const auto check = [&](const char* signer, uint32_t source, std::optional<FileTime> when = {}) {
        return CVerifyMsg::CheckSignDetached(sign(signer), text("some text"),
                                             {.checks = CVerifyMsg::integrity | CVerifyMsg::revocation,
                                              .sources = source,
                                              .location = lists,
                                              .when = when,
                                              .caFile = file("root.pem"),
                                              .caFolder = trusted});
    };
    for (const auto source : {CVerifyMsg::storedLists, CVerifyMsg::listFolder}) {
        // The stranger's list contains the number of "rsa", but it comes from another issuer.
        // Matching by number alone would report a revocation here.
        EXPECT_EQ(check("rsa", source), 0);
        EXPECT_EQ(check("revoked", source), revoked);
        // Twenty days ago the certificate hadn't been revoked yet, so a signature judged for that
        // time still counts.
        EXPECT_EQ(check("revoked", source, platform::toFileTime(time(nullptr) - 20 * 86400)), 0) << "later";
    }

    const Bytes signer = m_lab.der("rsa");
    uint32_t length = 0;
    // Without a buffer the call just stores the size of the list, which the second call then fills
    // in.
    const auto getList = [&](unsigned char** list, const std::string& from) {
        return sslCRL_getCRL(signer.data(), uint32_t(signer.size()), list, &length, from.c_str());
    };
    ASSERT_EQ(getList(nullptr, trusted), 0);
    Bytes list(length);
    unsigned char* room = list.data();
    ASSERT_EQ(getList(&room, trusted), 0);
    // The folder holds this list as PEM, yet the result equals the DER file byte for byte.
    EXPECT_EQ(list, lab::readFile(file("ca.crl")));
    length = 0;  // of a buffer that has the usual room
    EXPECT_EQ(getList(&room, trusted), 0);
    EXPECT_EQ(getList(nullptr, folder("nothing")), int(0x80000080));

    // Lists and authorities count under any name, and when their file is overwritten.
    const std::string plain = folder("plain", {"root", "ca"});
    fs::copy(file("ca.crl"), plain + "/list of today.crl");
    const auto put = [&](const std::string& authority) {
        fs::copy(file(authority), plain + "/ca.pem", fs::copy_options::overwrite_existing);
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // files are looked at once a second
    };
    // Now ca.pem holds another authority, so nothing vouches for the list any more and it isn't
    // returned. Putting the right certificate back makes it count again.
    put("stranger.pem");
    EXPECT_NE(getList(nullptr, plain), 0);
    put("ca.pem");
    EXPECT_EQ(getList(nullptr, plain), 0);

    openssl({"crl", "-in", lists + "/a.crl", "-outform", "DER", "-out", file("a.der")});
    int64_t time = 0;
    // Called directly, the search goes by number and doesn't ask whether the list comes from the
    // certificate's issuer. A caller has to make sure of that.
    EXPECT_EQ(CordelCryptoSSL::CCrlSSL::FindCertInCrl(signer, lab::readFile(file("a.der")), time), 1)
        << "whoever chose this list knows why";
}

TEST_F(Trust, Responders) {
    const Bytes ca = m_lab.der("ca");
    // The time of revocation must be set exactly when the result is `revoked` and stay 0
    // otherwise.
    const auto ask = [&](const std::string& name, const std::string& url) {
        const Bytes certificate = m_lab.der(name);
        int64_t time = 0;
        const int result =
            sslCRL_CheckOCSP(url.c_str(), certificate.data(), uint32_t(certificate.size()), ca.data(),
                             uint32_t(ca.size()), nullptr, nullptr, &time, nullptr, nullptr);
        EXPECT_EQ(time != 0, result == revoked);
        return result;
    };
    request("unlisted", "unlisted");
    // Issued with openssl x509, which doesn't enter it in the authority's database. The responder
    // therefore knows nothing of it, and the answer is neither good nor revoked.
    openssl({"x509", "-req", "-in", file("unlisted.csr"), "-CA", file("ca.pem"), "-CAkey", file("ca.key"),
             "-out", file("unlisted.pem")});
    EXPECT_EQ(ask("rsa", m_lab.ocspUrl()), 0);
    EXPECT_EQ(ask("revoked", m_lab.ocspUrl()), revoked);
    EXPECT_EQ(ask("unlisted", m_lab.ocspUrl()), unknown);
    // An address that is empty or lacks a host is told apart from a responder that doesn't answer.
    for (const char* nobody : {"", "http://"}) EXPECT_EQ(ask("rsa", nobody), int(0x80080000));
    // The reply is well-formed but holds a status and no statement about the certificate, so it
    // counts as a wrong answer and not as none.
    m_lab.server.on("/unauthorized",
                    [](const lab::Request&) { return lab::Response{std::string("\x30\x03\x0A\x01\x06")}; });
    EXPECT_EQ(ask("rsa", m_lab.server.url("/unauthorized")), wrongAnswer);

    // A responder below another authority counts when that one is trusted.
    issue("others", "", -30, 100, "authority");
    issue("outsider", "others", -30, 100, "responder");
    // Answers from the real database, but signs with a certificate that "ca" never issued. What is
    // said is right, so the verdict depends solely on whether the signer of the answer is trusted.
    m_lab.server.on("/outsider", [&](const lab::Request& query) {
        EXPECT_NE(query.body.find("\x04\x12\x04\x10"), std::string::npos) << "a nonce for strict responders";
        lab::writeFile(file("query.der"), text(query.body));
        openssl({"ocsp", "-index", file("ca.db/index.txt"), "-CA", file("ca.pem"), "-rsigner",
                 file("outsider.pem"), "-rkey", file("outsider.key"), "-ndays", "1", "-reqin",
                 file("query.der"), "-respout", file("answer.der")});
        const Bytes answer = lab::readFile(file("answer.der"));
        return lab::Response{{answer.begin(), answer.end()}};
    });
    // The first question must meet an empty store; adding "others" is then the one change that
    // makes the same answer acceptable.
    sslCleanUpCAStore();
    EXPECT_EQ(ask("rsa", m_lab.server.url("/outsider")), wrongAnswer);
    sslInitCAStore(folder("others-authority", {"others"}).c_str());
    EXPECT_EQ(ask("rsa", m_lab.server.url("/outsider")), 0);
    EXPECT_EQ(ask("revoked", m_lab.server.url("/outsider")), revoked);
    sslCleanUpCAStore();

    // The same questions as part of a check.
    const std::string trusted = folder("trusted", {"root", "ca"});
    openssl({"rehash", trusted});
    const auto check = [&](const char* signer, const std::string& url) {
        return CVerifyMsg::CheckSignDetached(sign(signer), text("some text"),
                                             {.checks = CVerifyMsg::revocation,
                                              .sources = CVerifyMsg::ocsp,
                                              .location = url,
                                              .caFile = file("root.pem"),
                                              .caFolder = trusted});
    };
    EXPECT_EQ(check("rsa", ""), 0) << "the one that the certificate names";
    EXPECT_EQ(check("revoked", ""), revoked);
    // This certificate was issued without extensions and names no responder, so without a location
    // there is nobody to ask. Given an address, the responder says that it doesn't know the
    // certificate.
    EXPECT_EQ(check("unlisted", ""), int(0x80080000));
    EXPECT_EQ(check("unlisted", m_lab.ocspUrl()), unknown);
    // The store has been emptied and the folder lacks "others", so the answer can't be accepted.
    // Within a check this is reported as no answer, whereas a direct question gives `wrongAnswer`.
    EXPECT_EQ(check("rsa", m_lab.server.url("/outsider")), noAnswer);

    // Through a proxy that only connects.
    ConnectProxy proxy(m_lab.server.port());
    // The host in the next question can't be resolved, so success proves that its name was handed
    // to the proxy, which connects to the lab whatever it is asked for.
    SetProxySSL(true, proxy.address().c_str(), "J\xF6rg", "a:b", "Agent 7", 0);
    EXPECT_EQ(ask("rsa", "http://responder.invalid/ocsp"), 0);
    // The leading and trailing line breaks make sure that whole header lines are compared. Port 80
    // is added although the address doesn't give one.
    for (const char* line :
         {"CONNECT responder.invalid:80 HTTP/1", "\r\nHost: responder.invalid:80\r\n",
          "\r\nProxy-Authorization: Basic SvZyZzphOmI=\r\n", "\r\nUser-Agent: Agent 7\r\n"})
        EXPECT_NE(proxy.request.find(line), std::string::npos) << proxy.request;
    // The responder could be reached directly, yet the refusal of the proxy ends the request:
    // there is no way round a proxy that has been set.
    ConnectProxy unwilling(m_lab.server.port(), "HTTP/1.1 407 Proxy Authentication Required");
    SetProxySSL(true, unwilling.address().c_str(), "", "", "", 0);
    EXPECT_EQ(ask("rsa", m_lab.ocspUrl()), noAnswer);
    ResetProxySSL();

    // One that says nothing.
    platform::TcpListener silent;
    // Port 0 lets the system choose a free one. The system completes the connection for a
    // listening socket, but nobody ever reads or replies, so just the timeout can end the call.
    silent.listen(0);
    CRL_SetTimeOutSSL(200);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ask("rsa", "http://127.0.0.1:" + std::to_string(silent.port())), noAnswer);
    // The limit is far above the timeout, so a slow machine doesn't fail the test, while a call
    // that ignored the setting would.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    CRL_SetTimeOutSSL(0);
}

}
