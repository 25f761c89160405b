/*
 * Asks the lab's responder and some made-up ones about certificates, and checks how the client
 * sorts the answers: good is 0, and the rest are revoked, no responder, no answer or a wrong
 * answer. openssl makes the odd answers, partly under a shifted clock. The tests share the lab
 * with its files and its store, so what one of them puts there can change the result of another.
 */
#include <gtest/gtest.h>

#include "crypto/OCSPClient.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;
using std::chrono::seconds;

namespace {

TEST(Ocsp, GoodRevokedUnknown) {
    auto& lab = lab::get();
    const auto ca = lab.der("ca");
    COCSPClient client(lab.ocspUrl(), seconds(5));
    EXPECT_EQ(client.Check(lab.der("rsa"), ca), 0);
    EXPECT_EQ(client.getResponderCertificate(), lab.der("ocsp"));
    EXPECT_EQ(client.getRevocationTime(), 0);

    EXPECT_EQ(client.Check(lab.der("revoked"), ca), COCSPClient::revoked);
    // Ten days are 864000 seconds. The expected time is counted back from this moment, so ten
    // minutes either way are allowed.
    EXPECT_NEAR(static_cast<double>(client.getRevocationTime()),
                static_cast<double>(time(nullptr) - 10 * 86400), 600);

    // The root's own certificate is none of this authority's.
    EXPECT_NE(client.Check(lab.der("root"), ca), 0);
}

TEST(Ocsp, AnswersThatDontCount) {
    auto& lab = lab::get();
    const auto signer = lab.der("rsa"), ca = lab.der("ca");
    // Only who names no responder may do without one.
    lab.server.on("/away", [](const lab::Request&) {
        return lab::Response{"", 302, {"Location: ftp://127.0.0.1/ocsp"}};
    });
    // A well-formed response that has a status and nothing else: 3, which is tryLater in OCSP.
    lab.server.on("/busy", [](const lab::Request&) { return lab::Response{"\x30\x03\x0A\x01\x03"}; });
    for (const std::string& url :
         {lab.server.url("/nowhere"), lab.server.url("/away"), lab.server.url("/busy"),
          "htps" + lab.ocspUrl().substr(4), "http;" + lab.ocspUrl().substr(5)})
        EXPECT_EQ(COCSPClient(url, seconds(5)).Check(signer, ca), COCSPClient::noAnswer) << url;
    for (const char* url : {"", "http://"})
        EXPECT_EQ(COCSPClient(url, seconds(5)).Check(signer, ca), COCSPClient::noResponder);

    // Signed by a certificate of the same authority that is not for answering.
    lab.server.on("/impostor", [&](const lab::Request& request) {
        lab::writeFile(lab.file("query.der"),
                       {reinterpret_cast<const uint8_t*>(request.body.data()), request.body.size()});
        // openssl answers the very query that came in, so only the signer is wrong.
        lab::run({"openssl", "ocsp", "-index", lab.file("ca.db/index.txt"), "-CA", lab.file("ca.pem"),
                  "-rsigner", lab.file("p256.pem"), "-rkey", lab.file("p256.key"), "-ndays", "1", "-reqin",
                  lab.file("query.der"), "-respout", lab.file("answer.der")});
        auto answer = lab::readFile(lab.file("answer.der"));
        return lab::Response{{answer.begin(), answer.end()}};
    });
    EXPECT_EQ(COCSPClient(lab.server.url("/impostor"), seconds(5)).Check(signer, ca),
              COCSPClient::wrongAnswer);

    // An old answer, played again.
    lab.server.on("/replay", [&](const lab::Request&) {
        // Read once, at the first request, so old.der has to be written before a client asks here.
        static const auto old = lab::readFile(lab.file("old.der"));
        return lab::Response{{old.begin(), old.end()}};
    });
    COCSPClient client(lab.ocspUrl(), seconds(5));
    ASSERT_EQ(client.Check(signer, ca), 0);
    lab::writeFile(lab.file("old.der"), client.getResponse());
    EXPECT_EQ(COCSPClient(lab.server.url("/replay"), seconds(5)).Check(signer, ca), COCSPClient::wrongAnswer);

    // One that names neither its end nor the question counts for a day.
    for (const auto& [age, result] : {std::pair{"-20h", 0}, {"-30h", COCSPClient::wrongAnswer}}) {
        // faketime sets openssl's clock back, and without -ndays the answer has no next update. At
        // a limit of 24 hours, 20 pass and 30 don't.
        lab::run({"faketime",
                  "-f",
                  age,
                  "openssl",
                  "ocsp",
                  "-index",
                  lab.file("ca.db/index.txt"),
                  "-CA",
                  lab.file("ca.pem"),
                  "-rsigner",
                  lab.file("ocsp.pem"),
                  "-rkey",
                  lab.file("ocsp.key"),
                  "-issuer",
                  lab.file("ca.pem"),
                  "-cert",
                  lab.file("rsa.pem"),
                  "-no_nonce",
                  "-respout",
                  lab.file("age.der")});
        const auto answer = lab::readFile(lab.file("age.der"));
        // The handler refers to answer, which lives for one round, so the client has to ask within
        // it.
        lab.server.on("/aged", [&](const lab::Request&) {
            return lab::Response{{answer.begin(), answer.end()}};
        });
        EXPECT_EQ(COCSPClient(lab.server.url("/aged"), seconds(5)).Check(signer, ca), result) << age;
    }
}

// Whoever stole its key could answer for ever.
TEST(Ocsp, ARevokedResponderClearsNobody) {
    auto& lab = lab::get();
    // The revocation is made in a copy of the authority's database, so the original still knows
    // the responder as good. With -e, bash stops at the first command that fails, and the code
    // shows it.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
cp -r ca.db taken.db; sed 's/ca.db/taken.db/' openssl.cnf > taken.cnf
openssl ca -config taken.cnf -name ca -revoke ocsp.pem
openssl ca -config taken.cnf -name ca -gencrl -out store/CA/taken.crl)"});
    ASSERT_EQ(made.code, 0) << made.text;
    COCSPClient client(lab.ocspUrl(), seconds(5));
    EXPECT_EQ(client.Check(lab.der("rsa"), lab.der("ca")), COCSPClient::wrongAnswer);
    // Bad news from such a responder still counts. The question is about 20 days ago, before the
    // revocation 10 days ago, yet the result is revoked, because the date rests on the responder's
    // word.
    EXPECT_EQ(
        client.Check(lab.der("revoked"), lab.der("ca"), platform::toFileTime(time(nullptr) - 20 * 86400)),
        COCSPClient::revoked)
        << "since when isn't known";
    // The store is shared: with this list left in it, the responder would stay revoked for later
    // checks.
    std::filesystem::remove(lab.store() / "CA" / "taken.crl");
    EXPECT_EQ(client.Check(lab.der("rsa"), lab.der("ca")), 0);
}

}
