/*
 * Encrypts a raw block with CRsa's public key and lets openssl decrypt it, then does the same with
 * CRsa's private key. Keys must be set first; without them both operations return -1.
 */
#include "crypto-ssl/Rsa.h"

#include "der/TokHelp.h"
#include "platform/Settings.h"
#include "tests/lab/Lab.h"

using CordelCryptoSSL::CRsa;
using platform::Bytes;

TEST(Rsa, TurnsABlockIntoWhatOpensslTurnsBack) {
    const auto file = [](const char* name) { return lab::get().file(name).string(); };
    const auto openssl = [](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "openssl");
        return lab::run(arguments).text;
    };
    openssl({"genrsa", "-out", file("block.key"), "1024"});
    // Skips the 8 characters of "Modulus=" and takes 256 hexadecimal digits, which are 1024 bits.
    const std::string modulus =
        openssl({"rsa", "-in", file("block.key"), "-noout", "-modulus"}).substr(8, 256);
    // The blob has 7 + 128 + 6 = 141 bytes, so the 140 bytes tried below are one too few.
    const auto blob = CTokHelp::hexToBin(std::string(14, '0') + modulus + "020400010001");
    Bytes block(128, 0x5A), output;
    // Without padding the block must be a smaller number than the modulus, which a leading zero
    // byte ensures.
    block[0] = 0;

    CRsa rsa;
    EXPECT_EQ(rsa.PublicKeyEncrypt(block, output), -1);
    EXPECT_EQ(rsa.PrivateKeyDecrypt(block, output), -1);
    EXPECT_EQ(rsa.SetPublicKey(platform::ByteView(blob).first(140)), -1);
    ASSERT_EQ(rsa.SetPublicKey(blob), 0);
    EXPECT_EQ(rsa.PublicKeyEncrypt(platform::ByteView(block).first(64), output), -1);
    EXPECT_TRUE(output.empty());
    ASSERT_EQ(rsa.PublicKeyEncrypt(block, output), 0);
    lab::writeFile(file("block"), output);
    openssl({"pkeyutl", "-decrypt", "-inkey", file("block.key"), "-pkeyopt", "rsa_padding_mode:none", "-in",
             file("block"), "-out", file("back")});
    EXPECT_EQ(lab::readFile(file("back")), block);

    platform::setHiveFile(platform::Hive::machine, file("settings"));
    // Fails because the settings file that names the key doesn't exist yet.
    EXPECT_EQ(rsa.SetPrivateKey(), -1);
    lab::writeFile(file("settings"),
                   platform::bytesOf("[rsa]\nprivatekey = \"" + file("block.key") + "\"\n"));
    ASSERT_EQ(rsa.SetPrivateKey(), 0);
    const CRsa copy = rsa;
    Bytes back;
    ASSERT_EQ(copy.RsaDP(output, back), 0);
    EXPECT_EQ(back, block);
}
