#include "platform/Chain.h"

#include <cstdlib>

#include "platform/Certificates.h"
#include "platform/Files.h"
#include "tests/lab/Lab.h"

using namespace platform;

namespace {

constexpr int64_t day = 24 * 3600;
FileTime daysAgo(int64_t days) {
    return toFileTime(toSeconds(fileTimeNow()) - days * day);
}

}

TEST(Chain, JudgesTimeAndRevocationAtAMoment) {
    lab::Lab& lab = lab::get();
    std::vector<Bytes> lists = {readFile(lab.file("ca.crl")).value(), readFile(lab.file("root.crl")).value()};
    Bytes good = lab.der("rsa"), expired = lab.der("expired"), revoked = lab.der("revoked");
    EXPECT_EQ(chainStatus(good, daysAgo(0), lists), 0u);
    EXPECT_EQ(chainStatus(good, daysAgo(0)), chainRevocationUnknown);
    EXPECT_EQ(chainStatus(good, daysAgo(40), lists), chainNotTimeValid);
    EXPECT_EQ(chainStatus(expired, daysAgo(0), lists), chainNotTimeValid);
    EXPECT_EQ(chainStatus(expired, daysAgo(6), lists), 0u);
    EXPECT_EQ(chainStatus(revoked, daysAgo(9), lists), chainRevoked);
    EXPECT_EQ(chainStatus(revoked, daysAgo(11), lists), 0u);
    EXPECT_FALSE(chainStatus(bytesOf("nothing"), daysAgo(0)));

    // One flipped bit, and the list says nothing about anybody.
    lists[0].back() ^= 1;
    EXPECT_EQ(chainStatus(revoked, daysAgo(9), lists), chainRevocationUnknown);
}

TEST(Chain, DependsOnTheStores) {
    lab::Lab& lab = lab::get();
    Path store = lab.file("stores");
    makeFolders(store / "CA");
    makeFolders(store / "ROOT");
    setenv("QUILLMARK_STORE", store.c_str(), 1);
    Bytes signer = lab.der("p256");
    unsigned unknown = chainRevocationUnknown;
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), chainPartial);
    copyFile(lab.file("ca.pem"), store / "CA" / "ca.pem");
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown | chainPartial);
    copyFile(lab.file("root.pem"), store / "CA" / "root.pem");
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown | chainUntrustedRoot);
    copyFile(lab.file("root.pem"), store / "ROOT" / "root.pem");
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown);
    copyFile(lab.file("ca.crl"), store / "CA" / "ca.crl");
    copyFile(lab.file("root.crl"), store / "CA" / "root.crl");
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), 0u);

    // Somebody else's authority of the same name.
    lab::run({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
              "-subj", "/C=DE/O=Test Lab/CN=Test Ca", "-keyout", lab.file("false.key"), "-out",
              store / "CA" / "ca.pem"});
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unsigned{chainBadSignature} | chainUntrustedRoot);
    setenv("QUILLMARK_STORE", lab.store().c_str(), 1);
}
