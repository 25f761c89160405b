/*
 * Tests the way from a certificate to its root, the handing over of trusted certificates, the
 * display by the desktop and the checks on a single certificate. The lab's chain is short: "rsa"
 * is issued by "ca", and "ca" by "root". The display test changes PATH for the whole process and
 * sets it back after each attempt.
 */
#include <gtest/gtest.h>

#include "crypto/CertInfo.h"
#include "tests/lab/Lab.h"

#include <cstdlib>
#include <filesystem>

using namespace CordelCrypto;

namespace {

TEST(CertChain, LeadsThroughTheStoresToTheRoot) {
    auto& lab = lab::get();
    auto signer = lab.der("rsa"), ca = lab.der("ca"), root = lab.der("root");
    EXPECT_EQ(CCertInfo::GetNextChainCert(signer), ca);
    EXPECT_EQ(CCertInfo::GetNextChainCert(ca), root);
    EXPECT_EQ(CCertInfo::GetNextChainCert(root), std::nullopt);
    EXPECT_EQ(CCertInfo::GetNextChainCert({}), std::nullopt);
    // The size counts the certificates above the given one: ca and root make 2, and a root has 0.
    EXPECT_EQ(CCertInfo::GetChainSize(signer), 2);
    EXPECT_EQ(CCertInfo::GetChainSize(root), 0);

    EXPECT_TRUE(CCertInfo::CheckCertSignature(signer, ca));
    EXPECT_FALSE(CCertInfo::CheckCertSignature(signer, root));
}

TEST(CertChain, AllTrustedCertificatesAreHandedOver) {
    lab::get();
    int seen = 0;
    // The callback's answer says whether it took the certificate. This one takes each, so both
    // counts must agree.
    auto countAll = [&](platform::ByteView) { return ++seen > 0; };
    int taken = CCertInfo::AddCertStoreCertsToSSLStore(platform::CertStore::Place::user, countAll);
    EXPECT_GE(taken, 2);
    EXPECT_EQ(taken, seen);
    EXPECT_EQ(CCertInfo::AddCertStoreCertsToSSLStore(platform::CertStore::Place::user,
                                                     [](platform::ByteView) { return false; }),
              0);
}

TEST(CertChain, ShownByTheDesktop) {
    auto& lab = lab::get();
    const auto certificate = lab.der("rsa");
    // Copied into a string, because setenv may invalidate what getenv returned.
    const std::string path = getenv("PATH");
    setenv("PATH", lab.file("bin").c_str(), 1);
    const bool shown = CCertInfo::DisplayCert(certificate);

    // Set back before the check, so that a failure leaves PATH as it was.
    setenv("PATH", path.c_str(), 1);
    EXPECT_FALSE(shown) << "without a desktop";

    std::filesystem::create_directories(lab.file("bin"));
    lab::writeFile(lab.file("bin/xdg-open"),
                   platform::bytesOf("#!/bin/sh\ncp \"$1\" '" + lab.file("shown.cer").string() + "'\n"));
    std::filesystem::permissions(lab.file("bin/xdg-open"), std::filesystem::perms::owner_all);
    setenv("PATH", (lab.file("bin").string() + ":" + path).c_str(), 1);
    EXPECT_TRUE(CCertInfo::DisplayCert(certificate));
    setenv("PATH", path.c_str(), 1);
    EXPECT_EQ(lab::readFile(lab.file("shown.cer")), certificate);
}

TEST(CertChain, OneCertificateAlone) {
    auto& lab = lab::get();
    EXPECT_TRUE(CCertInfo::isSelfsigned(lab.der("root")));
    EXPECT_FALSE(CCertInfo::isSelfsigned(lab.der("ca")));
    const auto begin = CCertInfo::getNotBefore(lab.der("rsa"));
    EXPECT_TRUE(CCertInfo::isTimeNested(lab.der("rsa"), platform::toFileTime(begin)));
    // The first second of the validity counts as inside, the one before it does not.
    EXPECT_FALSE(CCertInfo::isTimeNested(lab.der("rsa"), platform::toFileTime(begin - 1)));
}

}
