#include <gtest/gtest.h>

#include "crypto/CertInfo.h"
#include "tests/lab/Lab.h"

using namespace CordelCrypto;

namespace {

TEST(CertChain, LeadsThroughTheStoresToTheRoot) {
    auto& lab = lab::get();
    auto signer = lab.der("rsa"), ca = lab.der("ca"), root = lab.der("root");
    EXPECT_EQ(CCertInfo::GetNextChainCert(signer), ca);
    EXPECT_EQ(CCertInfo::GetNextChainCert(ca), root);
    EXPECT_EQ(CCertInfo::GetNextChainCert(root), std::nullopt);
    EXPECT_EQ(CCertInfo::GetNextChainCert({}), std::nullopt);
    EXPECT_EQ(CCertInfo::GetChainSize(signer), 2);
    EXPECT_EQ(CCertInfo::GetChainSize(root), 0);

    EXPECT_TRUE(CCertInfo::CheckCertSignature(signer, ca));
    EXPECT_FALSE(CCertInfo::CheckCertSignature(signer, root));
}

TEST(CertChain, AllTrustedCertificatesAreHandedOver) {
    lab::get();
    int seen = 0;
    auto countAll = [&](platform::ByteView) { return ++seen > 0; };
    int taken = CCertInfo::AddCertStoreCertsToSSLStore(platform::CertStore::Place::user, countAll);
    EXPECT_GE(taken, 2);
    EXPECT_EQ(taken, seen);
    EXPECT_EQ(CCertInfo::AddCertStoreCertsToSSLStore(platform::CertStore::Place::user,
                                                     [](platform::ByteView) { return false; }),
              0);
}

}
