/*
 * Asks certificates whether they were revoked and compares the result codes and the kept answers
 * with what the lab's authority has on record. record() loads a certificate of the lab, naming()
 * has openssl issue a new one that names chosen places, and check() runs the query by one method
 * with an optional fallback. The answer stays in the certificate, where getRevokation() finds it.
 * The tests work on the lab that lab::get() returns, on its files, server pages and certificate
 * store, so a test that alters the store has to put it back.
 */
#include <gtest/gtest.h>

#include "apiext/src/CertRaw.h"
#include "apiext/src/RevokationCache.h"
#include "tests/crypto/Directory.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

// Each source has a bit of its own. The tests pass one value at a time, as method or as fallback;
// 0 as method asks nowhere and gives 0, and 0 as fallback means that there is none.
enum Method { STORED = 1, NAMED = 2, AT_URL = 4, OCSP = 8 };

// The certificate is built anew from the lab's file on each call, so no answer of an earlier check
// can hang on it.
CCertRaw record(const std::string& name) {
    return CCertRaw(lab::get().der(name), CCertRaw::CERT, CCertRaw::Source());
}

// The cast makes the result comparable with literals such as 0x80000004, which are unsigned
// because they do not fit a signed 32-bit integer.
uint32_t check(CCertRaw& cert, int method, const std::string& url = "", int fallback = 0) {
    return uint32_t(cert.CheckRevocation({.method = method, .url = url, .fallbackMethod = fallback}));
}

// The port comes from lab::freePort() and no test starts a server on it, so a download from here
// is expected to fail and the next place has its turn.
std::string silentUrl() {
    return "http://127.0.0.1:" + std::to_string(lab::freePort());
}

// A certificate that names these places for its revocation.
CCertRaw naming(const std::string& name, const std::vector<std::string>& extensions) {
    auto& lab = lab::get();
    std::string all = "authorityKeyIdentifier=keyid";
    // Each extension goes on a line of its own below the key identifier. One that brings a section
    // along, such as [place], has to come last, since openssl counts the lines after a section
    // header to that section.
    for (const auto& extension : extensions) all += "\n" + extension;
    lab::writeFile(lab.file(name + ".ext"), platform::bytesOf(all));
    // The request is that of the rsa key, and the serial number is 77 for whatever name is asked.
    // Signing with "x509 -req" does not enter the certificate in the database that "openssl ca"
    // keeps.
    const auto made = lab::run({"bash", "-ec",
                                "cd " + lab.file("").string() +
                                    "; openssl x509 -req -in rsa.csr -CA ca.pem -CAkey ca.key "
                                    "-set_serial 77 -extfile " +
                                    name + ".ext -out " + name + ".pem"});
    // An ASSERT cannot stand here, because it returns without a value and this function has to
    // return a certificate.
    EXPECT_EQ(made.code, 0) << made.text;
    return record(name);
}

}

TEST(Revocation, RespondersAndListsAgree) {
    auto& lab = lab::get();
    const Directory directory;
    // The download itself succeeds but brings HTML, so these rows test an answer that cannot be
    // read, not a server that is missing.
    lab.server.on("/page", [](const lab::Request&) { return lab::Response{"<html>not here</html>"}; });
    const std::string ldap = "ldap://" + directory.host + "/cn=Test%20CA,dc=test";
    // A url takes the place of what the certificate names: p256 passes with OCSP and an empty url,
    // but fails with 0x80000200 when the page is given as responder. The fallback is tried after a
    // failure. With AT_URL as fallback the same page fails a second time as a list, and the result
    // 0x80000280 holds the bits of both failures, 0x80000200 and 0x80000080.
    const struct {
        const char* certificate;
        int method;
        std::string url;
        int fallback;
        uint32_t result;
    } cases[] = {
        {"p256", OCSP, "", 0, 0},
        {"revoked", OCSP, "", 0, 0x80000004},
        {"p256", NAMED, "", 0, 0},
        {"revoked", NAMED, "", 0, 0x80000004},
        {"revoked", AT_URL, lab.crlUrl(), 0, 0x80000004},
        {"p256", AT_URL, ldap, 0, 0},
        {"revoked", AT_URL, ldap, 0, 0x80000004},
        {"p256", AT_URL, lab.server.url("/page"), 0, 0x80000080},
        {"p256", AT_URL, lab.server.url("/root.crl"), 0, 0x80000080},  // of another authority
        {"p256", AT_URL, "https://127.0.0.1:1/ca.crl", 0, 0x80000080},
        {"p256", OCSP, lab.server.url("/page"), 0, 0x80000200},
        {"revoked", OCSP, lab.server.url("/page"), NAMED, 0x80000004},
        {"p256", OCSP, lab.server.url("/page"), AT_URL, 0x80000280},
        {"revoked", OCSP, "http://", NAMED, 0x80000004},
        {"tsa", OCSP, "", 0, 0x80080000},
        {"tsa", OCSP, "", NAMED, 0x80000080},  // neither a responder nor a list anywhere
        {"revoked", STORED, "", 0, 0},         // no list is no objection
        {"revoked", 0, "", 0, 0},
    };
    for (const auto& row : cases) {
        CCertRaw cert = record(row.certificate);
        const uint32_t result = check(cert, row.method, row.url, row.fallback);
        EXPECT_EQ(result, row.result) << row.certificate << " " << row.method << " " << row.url;
        // A result of 0 does not prove that somebody answered: method 0 and STORED also give it
        // when there was nothing to look at. With the other methods, 0 and 0x80000004 both rest on
        // a list or a responder's reply, and then the certificate must hold it; after an error it
        // must hold none.
        const bool isAnswered =
            row.method != 0 && row.method != STORED && (result == 0 || result == 0x80000004);
        EXPECT_EQ(cert.getRevokation() != nullptr, isAnswered);
        if (isAnswered) {
            EXPECT_GT(cert.getRevokation()->getResponseLength(), 0u);
        }
    }
}

TEST(Revocation, AnswersStayWithTheCertificate) {
    CCertRaw cert = record("revoked");
    wxDateTime time;
    // The second argument receives the time of the revocation, which the lab puts about ten days
    // back: 240 hours, with two hours of tolerance.
    EXPECT_EQ(uint32_t(cert.CheckRevocation({.method = OCSP}, &time)), 0x80000004);
    EXPECT_NEAR(double((wxDateTime::Now() - time).GetHours()), 240, 2);
    // The copy is made after the check, so whatever it knows about the revocation came over from
    // the original without a second query.
    const CCertRaw copy(cert);
    // The reference points to the answer that the copy holds, so the copy has to live as long as
    // it is used.
    const CRevokation& found = *copy.getRevokation();
    EXPECT_EQ(found.getStatus(), CRevokation::REVOKED);
    EXPECT_EQ(found.getSource(), CRevokation::OCSPSTORE);
    EXPECT_EQ(found.getDate(), time);
    EXPECT_EQ(found.getResponseBlob(), cert.getRevokation()->getResponseBlob());  // shared
    ASSERT_NE(found.getResponseCert(), nullptr);
    EXPECT_EQ(found.getResponseCert()->getDisplayname(), "Test Ocsp");

    auto& lab = lab::get();
    // The stored octets must be the complete reply of the responder. That is tested by writing
    // them to a file and letting openssl judge them instead of the library.
    lab::writeFile(lab.file("answer.der"), {found.getResponseBlob(), found.getResponseLength()});
    // With -respin openssl reads the reply from the file and does not ask a server. It still
    // builds a request from the certificate and its issuer, and a nonce made for that could not
    // match the stored reply, hence -no_nonce.
    const auto read =
        lab::run({"openssl", "ocsp", "-no_nonce", "-respin", lab.file("answer.der"), "-CAfile",
                  lab.file("trust.pem"), "-issuer", lab.file("ca.pem"), "-cert", lab.file("revoked.pem")});
    // openssl prints the path of the certificate before the status, so the end of the path and the
    // status are searched for within the text.
    EXPECT_NE(read.text.find("revoked.pem: revoked"), std::string::npos) << read.text;
}

TEST(Revocation, TheNextNamedListHelps) {
    auto& lab = lab::get();
    // The first address should not answer and the second has a scheme that is not fetched,
    // although a good list of the right authority lies there. For the responder, the caIssuers
    // entry comes first and must not be mistaken for it.
    CCertRaw cert =
        naming("twolists", {"crlDistributionPoints=URI:" + silentUrl() + "/a.crl,URI:file://" +
                                lab.file("ca.crl").string() + ",URI:" + lab.crlUrl(),
                            "authorityInfoAccess=caIssuers;URI:http://a/ca.pem,OCSP;URI:" + lab.ocspUrl()});
    // Places count whether they can be used or not. The index starts at 0, so 2 is the last of the
    // three, and 3 gives an empty text instead of an error.
    EXPECT_EQ(cert.GetCrlNum(), 3);
    EXPECT_EQ(cert.GetCrlUri(2), lab.crlUrl());
    EXPECT_EQ(cert.GetCrlUri(3), "");
    EXPECT_EQ(cert.GetOcspUri(), lab.ocspUrl());
    EXPECT_EQ(check(cert, NAMED), 0u);
    // A result of 0 could come from any of the places; the address kept with the answer shows that
    // it was the third.
    EXPECT_EQ(cert.getRevokation()->getUrl(), lab.crlUrl());
    EXPECT_EQ(check(cert, OCSP), 0x80000800);  // the authority has never heard of it
}

TEST(Revocation, AnOldListClearsNobodyWhoSignedLater) {
    auto& lab = lab::get();
    // The list was issued nine days ago and ran out two days ago. at() turns such an offset into
    // the UTC form that openssl takes, with a year of four digits. The entries come from the
    // authority's present database, so the revoked certificate is on the list in spite of its age.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
        at() { date -u -d "$1" +%Y%m%d%H%M%SZ; }
        openssl ca -config openssl.cnf -name ca -gencrl -crl_lastupdate $(at '-9 days') \
            -crl_nextupdate $(at '-2 days') | openssl crl -outform DER -out old.crl)"});
    ASSERT_EQ(made.code, 0) << made.text;
    lab.server.on("/old.crl", [&](const lab::Request&) {
        const auto list = lab::readFile(lab.file("old.crl"));
        return lab::Response{std::string(list.begin(), list.end())};
    });
    const std::string old = lab.server.url("/old.crl");
    const wxDateTime now = wxDateTime::Now();
    // A signature made three days ago falls before the end of the list, so the list can clear its
    // certificate. One made now is two days too late and gets 0x80000080. A revocation counts even
    // from the outdated list: "revoked" gives 0x80000004 for a signature made now.
    const struct {
        const char* certificate;
        wxDateTime signedAt;
        uint32_t result;
    } cases[] = {
        {"p256", now, 0x80000080},
        {"p256", now - wxDateSpan::Days(3), 0},
        {"revoked", now, 0x80000004},
    };
    for (const auto& row : cases) {
        CCertRaw cert = record(row.certificate);
        // This has to come before the check, which measures the age of the list against the time
        // of the signature.
        cert.setSignatureTime(row.signedAt);
        EXPECT_EQ(check(cert, AT_URL, old), row.result)
            << row.certificate << " " << row.signedAt.FormatISODate();
    }
    // Here the old list is read first and cannot clear a signature made now, so the search must go
    // on to the next place instead of ending with an error. The kept address proves that it did.
    CCertRaw cert = naming("oldfirst", {"crlDistributionPoints=URI:" + old + ",URI:" + lab.crlUrl()});
    cert.setSignatureTime(now);
    EXPECT_EQ(check(cert, NAMED), 0u);
    EXPECT_EQ(cert.getRevokation()->getUrl(), lab.crlUrl());
}

// An authority that has changed its key may keep one list for all its certificates, signed with the new one.
TEST(Revocation, ListsByAnotherKeyOfTheAuthority) {
    auto& lab = lab::get();
    // new() makes a key and passes its further arguments on to openssl. authority() uses it for a
    // second certificate named "Test Ca", signed as the remaining arguments say, and lets that key
    // sign a list from the database of the real authority. The folder gets root.pem and ca.pem
    // too, and "rehash" adds the links by which OpenSSL finds certificates and lists. The three
    // differ in who vouches for the new key: the root, an authority that the folder does not hold,
    // or nobody but the key itself. Since mkdir fails on an existing folder, the script needs a
    // fresh lab.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
        new() { openssl req -config /dev/null -new -nodes -subj "/C=DE/O=Test Lab/CN=$2" -newkey ec \
            -pkeyopt ec_paramgen_curve:P-256 -keyout $1.key "${@:3}"; }
        new unknown Unknown -x509 -out unknown.pem
        printf 'basicConstraints=CA:true\nkeyUsage=cRLSign\n' > lists.ext
        authority() {  # FOLDER ISSUER...
            mkdir $1
            new $1 'Test Ca' -out $1.csr
            openssl x509 -req -in $1.csr -extfile lists.ext -out $1/other.pem "${@:2}"
            openssl ca -config openssl.cnf -name ca -gencrl -cert $1/other.pem -keyfile $1.key -out $1/list.crl
            cp root.pem ca.pem $1
            openssl rehash $1
        }
        authority of-root -CA root.pem -CAkey root.key
        authority of-unknown -CA unknown.pem -CAkey unknown.key
        authority of-itself -signkey of-itself.key)"});
    ASSERT_EQ(made.code, 0) << made.text;
    // Only the list whose signer descends from the root counts. The others are passed over, which
    // shows in two ways: a stored list that does not count is like no list and gives 0 even for
    // "revoked", while a fetched one leaves the question open and gives 0x80000080.
    const struct {
        const char* folder;
        const char* certificate;
        uint32_t stored, named;
    } cases[] = {
        {"of-root", "p256", 0, 0},
        {"of-root", "revoked", 0x80000004, 0x80000004},
        {"of-unknown", "p256", 0, 0x80000080},
        {"of-unknown", "revoked", 0, 0x80000080},
        {"of-itself", "revoked", 0, 0x80000080},
    };
    for (const auto& row : cases) {
        const auto folder = lab.file(row.folder);
        // The handler refers to this round's folder, so the page may be requested only until the
        // round ends; the next round registers its own.
        lab.server.on("/list", [&](const lab::Request&) {
            const auto list = lab::readFile(folder / "list.crl");
            return lab::Response{std::string(list.begin(), list.end())};
        });
        // The files go to the store as well as the folder, so that both ways of looking for a list
        // meet them. copy_file throws if the target exists, which is why the end of each round has
        // to remove them.
        for (const char* name : {"list.crl", "other.pem"})
            copy_file(folder / name, lab.store() / "CA" / name);
        // The result must not depend on this flag, so both values are tried with the same
        // expectations.
        for (const bool ssl : {false, true}) {
            CCertRaw cert(lab.der(row.certificate), CCertRaw::CERT, ssl, folder.string());
            EXPECT_EQ(check(cert, STORED), row.stored) << row.folder << row.certificate << ssl;
            EXPECT_EQ(check(cert, AT_URL, lab.server.url("/list")), row.named)
                << row.folder << row.certificate << ssl;
        }
        for (const char* name : {"list.crl", "other.pem"}) std::filesystem::remove(lab.store() / "CA" / name);
    }
}

// An authority with a list for each of its keys, and an address that hands out the wrong one.
TEST(Revocation, TheOwnStoredListIsBetterThanOneOfAnotherKey) {
    auto& lab = lab::get();
    // The second key of "Test Ca" is vouched for by the root, so its list is valid in itself, but
    // it is made from an empty database and names nobody. The authority's real list is converted
    // to PEM and put in the folder as own.crl.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
        mkdir each-key
        printf 'basicConstraints=CA:true\nkeyUsage=cRLSign\n' > each-key.ext
        openssl req -config /dev/null -new -nodes -subj "/C=DE/O=Test Lab/CN=Test Ca" -newkey ec \
            -pkeyopt ec_paramgen_curve:P-256 -keyout each-key.key -out each-key.csr
        openssl x509 -req -in each-key.csr -extfile each-key.ext -out each-key/other.pem -CA root.pem -CAkey root.key
        : > each-key.txt
        printf '[ca]\ndefault_ca=s\n[s]\ndefault_md=sha256\ndatabase=each-key.txt\n' > each-key.cnf
        openssl ca -config each-key.cnf -gencrl -crldays 9 -cert each-key/other.pem -keyfile each-key.key \
            -out each-key.crl
        cp root.pem ca.pem each-key
        openssl crl -inform DER -in ca.crl -out each-key/own.crl
        openssl rehash each-key)"});
    ASSERT_EQ(made.code, 0) << made.text;
    const auto folder = lab.file("each-key");
    lab.server.on("/other", [&](const lab::Request&) {
        const auto list = lab::readFile(lab.file("each-key.crl"));
        return lab::Response{std::string(list.begin(), list.end())};
    });
    for (const char* name : {"own.crl", "other.pem"}) copy_file(folder / name, lab.store() / "CA" / name);
    // Believing the fetched list would clear "revoked" with 0. The expected 0x80000004 can come
    // only from the stored list, which therefore has to win over the one from the address.
    for (const auto& [name, result] : {std::pair{"p256", 0u}, {"revoked", 0x80000004}})
        for (const bool ssl : {false, true}) {
            CCertRaw cert(lab.der(name), CCertRaw::CERT, ssl, folder.string());
            EXPECT_EQ(check(cert, AT_URL, lab.server.url("/other")), result) << name << ssl;
        }
    for (const char* name : {"own.crl", "other.pem"}) std::filesystem::remove(lab.store() / "CA" / name);
}

// With a proxy the certificate store is asked for lists, whose authority may be known to the folder only.
TEST(Revocation, StoredListsOfAuthoritiesInAFolder) {
    auto& lab = lab::get();
    const auto folder = lab.file("behind-proxy"), store = lab.store() / "CA";
    create_directory(folder);
    for (const char* name : {"root.pem", "ca.pem"}) copy_file(lab.file(name), folder / name);
    // With ca.pem gone from the store, the issuer of the list can be found only in the folder. The
    // list itself goes to the store and not to the folder.
    std::filesystem::remove(store / "ca.pem");
    copy_file(lab.file("ca.crl"), store / "ca.crl");
    // The row for p256 would also pass if no list were found, since STORED then gives 0. It is
    // "revoked" that proves the list was found and its signature accepted.
    for (const auto& [name, result] : {std::pair{"p256", 0u}, {"revoked", 0x80000004}}) {
        CCertRaw cert(lab.der(name), CCertRaw::CERT, true, folder.string());
        EXPECT_EQ(uint32_t(cert.CheckRevocation({.method = STORED, .noOpenSSL = true})), result) << name;
    }
    // Puts the store back as it was. The checks above are EXPECT and not ASSERT, so a failure does
    // not skip this.
    std::filesystem::remove(store / "ca.crl");
    copy_file(lab.file("ca.pem"), store / "ca.pem");
}

TEST(Revocation, OneAnswerDoesForEarlierSignatures) {
    auto& lab = lab::get();
    // The certificate gets a pointer to the cache, so the cache is declared first and is destroyed
    // last.
    CRevokationCache cache;
    CCertRaw cert = record("p256");
    cert.setRevocationList(&cache);
    // Returns how many requests the server received during one check. The answer must be there in
    // each case, also when it came from the cache and the count is 0.
    const auto requests = [&](int method, const wxDateTime& signedAt) {
        const int before = lab.server.requests();
        cert.setSignatureTime(signedAt);
        EXPECT_EQ(check(cert, method, method == AT_URL ? lab.crlUrl() : ""), 0u);
        EXPECT_GT(cert.getRevokation()->getResponseLength(), 0u);
        return lab.server.requests() - before;
    };
    const wxDateTime earlier = wxDateTime::Now() - wxTimeSpan::Minutes(1);
    const wxDateTime later = wxDateTime::Now() + wxTimeSpan::Minutes(1);
    // The first check has to ask, the second finds the answer in the cache. A signature that is
    // dated after that answer was given needs a new one, so the third asks again. The answer for
    // OCSP does not serve NAMED, whose first check asks once more.
    for (const int method : {OCSP, NAMED}) {
        EXPECT_EQ(requests(method, earlier), 1);
        EXPECT_EQ(requests(method, earlier), 0);
        EXPECT_EQ(requests(method, later), 1);
    }
    for (int i = 0; i < 2; i++) EXPECT_EQ(requests(AT_URL, earlier), 1) << "always the newest list";
    // Before this call the same check was served from the cache with 0 requests. With -10 the
    // stored answer no longer counts and the server is asked again.
    cache.setValitidy(-10);
    EXPECT_EQ(requests(OCSP, earlier), 1);
}

// A directory that a certificate names must not collect the login of the own one.
TEST(Revocation, TheLoginIsForTheConfiguredDirectory) {
    const Directory directory;
    const std::string url = "ldap://" + directory.host + "/cn=Test%20CA,dc=test";
    // The password is wrong on purpose: a failure then shows that the login was sent, and a
    // success that it was not. Here the caller names the address, so the login goes along and the
    // directory refuses it.
    const CCertRaw::RevocationCheck wrongLogin{.method = AT_URL,
                                               .url = url,
                                               .user = "cn=admin,dc=test",
                                               .password = "wrong",
                                               .domain = directory.host};
    CCertRaw cert = record("p256");
    EXPECT_EQ(uint32_t(cert.CheckRevocation(wrongLogin)), 0x80000080);

    auto named = wrongLogin;
    named.method = NAMED;
    // The address stands in a section of its own because it contains a comma, which would separate
    // two entries in a value on one line. The host is the same as the configured one, yet a login
    // must not be sent to an address that comes from the certificate.
    CCertRaw foreign = naming("ldap", {"crlDistributionPoints=@place\n[place]\nURI=" + url});
    EXPECT_EQ(uint32_t(foreign.CheckRevocation(named)), 0u);  // anonymous
    // An address without a host leads to the configured directory, so the login is used: it fails
    // with the wrong password and succeeds with the right one below.
    CCertRaw own =
        naming("ownldap", {"crlDistributionPoints=@place\n[place]\nURI=ldap:///cn=Test%20CA\\,dc=test"});
    EXPECT_EQ(uint32_t(own.CheckRevocation(named)), 0x80000080);
    named.password = "secret";
    EXPECT_EQ(uint32_t(own.CheckRevocation(named)), 0u);
}
