/*
 * Checks that HashBlob with algorithm number 1 returns the same raw SHA-256 bytes that the openssl
 * command writes for a file.
 */
#include "crypto-ssl/HashSSL.h"
#include "tests/lab/Lab.h"

TEST(HashSSL, BlobsAreHashedAsOpensslDoes) {
    const auto file = lab::get().file("blob"), digest = lab::get().file("blob.sha256");
    lab::writeFile(file, platform::bytesOf("abc"));
    lab::run({"openssl", "dgst", "-sha256", "-binary", "-out", digest, file});
    EXPECT_EQ(CordelCryptoSSL::CHashSSL::HashBlob(lab::readFile(file), 1), lab::readFile(digest));
}
