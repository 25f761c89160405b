// Cards that talk only through a protected channel, or only to terminals that they know.
#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/rsa.h>

#include <cstdlib>

#include "crypto-ssl/SignMessageSSLM.h"
#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/DeviceAuthentication.h"
#include "crypto-ssl/cards/Pace.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/SCUtils.h"
#include "crypto-ssl/cards/ScmInterface.h"
#include "platform/Settings.h"
#include "platform/TerminalKey.h"
#include "tests/lab/Lab.h"
#include "tests/lab/PaceCard.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::fromHex, lab::toHex, platform::joined;

namespace {

class Pace : public testing::Test {
protected:
    Pace() {
        config().logFile = lab::get().file("md.log");
        setCardService(reader);
    }
    ~Pace() override { setCardService(nullptr); }
    CSCM_Interface open() { return {CReader().GetSCProfile(0), 0}; }

    const std::shared_ptr<PaceCard> card = std::make_shared<PaceCard>();
    const std::shared_ptr<lab::ScriptedReader> reader = std::make_shared<lab::ScriptedReader>(card);
};

TEST_F(Pace, PinAndSignatureAreProtected) {
    const Bytes digest(32, 7);
    Bytes signature;
    CSCM_Interface object = open();
    EXPECT_FALSE(object.InitPACE("123456"));
    EXPECT_FALSE(object.VerifyPIN(PaceCard::pin));
    EXPECT_EQ(card->triesLeft(), 3);

    ASSERT_TRUE(object.InitPACE(PaceCard::can));
    ASSERT_TRUE(object.VerifyPIN(PaceCard::pin));
    ASSERT_EQ(object.SignData(platform::HashAlg::sha256, digest, false, signature), SC_OK);
    EXPECT_TRUE(platform::PublicKey(lab::get().der("rsa"))
                    .verify(platform::Pad::pss, platform::HashAlg::sha256, digest, signature));
    for (const std::string& command : card->commands()) {
        EXPECT_EQ(command.find(toHex(platform::bytesOf(PaceCard::pin))), command.npos) << command;
    }

    ASSERT_TRUE(object.VerifyPIN(PaceCard::pin));
    card->hasWrongChecksums = true;
    EXPECT_NE(object.SignData(platform::HashAlg::sha256, digest, false, signature), SC_OK);
}

TEST_F(Pace, PinsAreNeverChangedInTheClear) {
    struct ChangingCard : PaceCard {
        std::optional<Bytes> handle(const Command& command) override {
            if (command.cla == 0x0C || command.ins != 0x24) return PaceCard::handle(command);
            changes.push_back(m_folder + " " + std::string(platform::textOf(command.data)));
            return status(0x9000);
        }
        std::vector<std::string> changes;
    };
    const auto card = std::make_shared<ChangingCard>();
    reader->card = card;
    CSCM_Interface object = open();
    card->forget();
    EXPECT_FALSE(object.ChangePIN(PaceCard::pin, "123456"));
    EXPECT_TRUE(card->commands().empty());
    ASSERT_TRUE(object.InitPACE(PaceCard::can));
    EXPECT_TRUE(object.ChangePIN(PaceCard::pin, "123456"));
    EXPECT_EQ(card->changes, std::vector<std::string>{"3F000101 987654123456"});
    for (const std::string& command : card->commands()) EXPECT_FALSE(command.starts_with("0024"));
}

// The PIN that they typed couldn't be used.
TEST_F(Pace, NobodyIsAskedWithoutAChannel) {
    static int questions;
    questions = 0;
    const auto count = [](FPINDialogCallBackParams* asked) {
        asked->pin = PaceCard::pin;
        const bool isQuestion = asked->action == FPINDialogCallBackParams::show;
        questions += isQuestion;
        return isQuestion;
    };
    config().pinWindow = count;
    int error = 0;
    EXPECT_EQ(CSCUtils(0).ChangePIN(0, "", ""), CSCUtils::refused);
    EXPECT_EQ(CSCUtils(0).VerifyPIN(0, ""), CSCUtils::refused);
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, "", "", error));
    EXPECT_EQ(error, CSignMessage::noPACE);
    EXPECT_EQ(questions, 0);
    config().pinWindow = nullptr;
}

TEST_F(Pace, ReadersMayDoIt) {
    constexpr uint32_t execute = 0x42330020;
    std::string asked, result = "00000000 0000";
    reader->control = [&](uint32_t code, ByteView input) -> std::optional<Bytes> {
        if (code != execute) return fromHex("20 04 42 33 00 20");
        asked = toHex(input);
        return fromHex(result);
    };
    const struct {
        const char *can, *request;
    } cases[] = {{"271828", "020B0002000632373138323800 00"},
                 {"", "0205000200000000"},
                 {"12345678", "0205000200000000"}};
    for (const auto& [can, request] : cases) {
        EXPECT_TRUE(open().InitPACE(can));
        EXPECT_EQ(asked, toHex(fromHex(request)));
    }
    result = "016300E0 0000";
    EXPECT_FALSE(open().InitPACE("271828"));

    const auto isKnown = [&](const char* name) {
        reader->name = name;
        return IsPACEReader(CReader().GetSCProfile(0)->card(), true);
    };
    EXPECT_TRUE(isKnown("REINER SCT cyberJack RFID standard 00 00"));
    EXPECT_FALSE(isKnown("Other 00 00"));
}

TEST_F(Pace, KnownCardsNeedNoNumber) {
    ::setenv("PACE_CANCACHE", "01 = 111111, 0102030405060708 =  271828 ,03=\t3", 1);
    EXPECT_EQ(GetCachedCAN("01"), "111111");
    EXPECT_EQ(GetCachedCAN("03"), "\t3");
    EXPECT_EQ(GetCachedCAN("02"), "");
    CSCM_Interface object = open();
    EXPECT_TRUE(object.InitPACE(""));
    EXPECT_TRUE(object.VerifyPIN(PaceCard::pin));
    ::unsetenv("PACE_CANCACHE");
    EXPECT_TRUE(object.InitPACE(""));
    EXPECT_FALSE(object.VerifyPIN(PaceCard::pin));
}

// Knows the terminal's public key, and signs only in answer to protected commands.
class TerminalCard : public lab::VirtualCard {
public:
    TerminalCard() : VirtualCard("3B00"), m_key(EVP_RSA_gen(1024)) {}

    std::vector<uint16_t> refusals;  // of the first attempts
    bool lies = false;
    const Bytes signature = Bytes(256, 0x5A), serial = fromHex("00 00 00 12 34 56 78 90");

    static Bytes mac(ByteView key, Bytes data) {
        data.push_back(0x80);
        while (data.size() % 8) data.push_back(0);
        const ByteView first = key.first(8), second = key.subspan(8, 8);
        Bytes value(8);
        for (size_t at = 0; at < data.size(); at += 8) {
            for (size_t i = 0; i < 8; ++i) value[i] ^= data[at + i];
            value = des(first, value, true);
        }
        return des(first, des(second, value, false), true);
    }

    Bytes number(const char* name) const {
        BIGNUM* value = nullptr;
        EVP_PKEY_get_bn_param(m_key.get(), name, &value);
        Bytes bytes(BN_num_bytes(value));
        BN_bn2bin(value, bytes.data());
        BN_free(value);
        return bytes;
    }

protected:
    std::optional<Bytes> handle(const Command& command) override {
        switch (command.header()) {
            case 0x8800:
                return internalAuthenticate(command.data);
            case 0x8400:
                m_challenge = fromHex("01 02 03 04 05 06 07 08");
                return status(0x9000, m_challenge);
            case 0x8200:
                return externalAuthenticate(command.data);
            case 0x2A9E:
                return command.cla == 0x0C ? sign(command) : status(0x6982);
            default:
                return {};
        }
    }

private:
    using Cipher = platform::ssl::Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

    static Bytes raw(EVP_PKEY* key, bool isPrivate, const Bytes& input) {
        const platform::ssl::KeyContext context(EVP_PKEY_CTX_new(key, nullptr));
        Bytes output(128);
        size_t length = output.size();
        (isPrivate ? EVP_PKEY_decrypt_init : EVP_PKEY_encrypt_init)(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_NO_PADDING);
        const auto work = isPrivate ? EVP_PKEY_decrypt : EVP_PKEY_encrypt;
        return work(context.get(), output.data(), &length, input.data(), input.size()) > 0 ? output : Bytes();
    }
    static Bytes sha1(const Bytes& data) { return platform::digest(platform::HashAlg::sha1, data); }

    static Bytes des(ByteView key, const Bytes& input, bool encrypt) {
        const Cipher context(EVP_CIPHER_CTX_new());
        const Bytes twice = key.size() == 8 ? joined({key, key}) : Bytes(key.begin(), key.end());
        Bytes output(input.size() + 8);
        int length = 0;
        EVP_CipherInit_ex2(context.get(), key.size() == 8 ? EVP_des_ede_ecb() : EVP_des_ede_cbc(),
                           twice.data(), Bytes(8).data(), encrypt, nullptr);
        EVP_CIPHER_CTX_set_padding(context.get(), 0);
        EVP_CipherUpdate(context.get(), output.data(), &length, input.data(), static_cast<int>(input.size()));
        output.resize(static_cast<size_t>(length));
        return output;
    }
    Bytes mac(const Bytes& data) const { return mac(m_macKey, data); }

    Bytes internalAuthenticate(const Bytes& terminal) {
        if (!refusals.empty()) {
            const uint16_t word = refusals.back();
            refusals.pop_back();
            return status(word);
        }
        m_terminal = terminal;
        const auto key = platform::terminalKey();
        Bytes answer;
        for (uint8_t draw = 0; answer.empty(); ++draw) {
            const Bytes random(74, draw);
            m_seed = Bytes(32, 0xC1);
            Bytes hash = sha1(joined({random, m_seed, terminal}));
            if (lies) hash[0] ^= 1;
            answer = raw(m_key.get(), true, joined({Bytes{0x6A}, random, m_seed, hash, Bytes{0xBC}}));
            answer = raw(key.get(), false, answer);
        }
        return status(0x9000, answer);
    }

    Bytes externalAuthenticate(const Bytes& message) {
        const Bytes block = raw(platform::terminalKey().get(), false, raw(m_key.get(), true, message));
        if (block.empty() || block.front() != 0x6A || block.back() != 0xBC) return status(0x6985);
        const Bytes seeds(block.begin() + 1, block.begin() + 107), hash(block.begin() + 107, block.end() - 1);
        if (sha1(joined({seeds, m_challenge, serial})) != hash) return status(0x6985);
        for (size_t i = 0; i < 32; ++i) m_seed[i] ^= seeds[74 + i];
        m_encryptionKey = sha1(joined({m_seed, Bytes{0, 0, 0, 1}}));
        m_macKey = sha1(joined({m_seed, Bytes{0, 0, 0, 2}}));
        m_encryptionKey.resize(16);
        m_counter = joined({ByteView(m_challenge).last(4), ByteView(m_terminal).subspan(4, 4)});
        return status(0x9000);
    }

    Bytes sign(const Command& command) {
        ++m_counter.back();
        const ByteView data = command.data;
        const Bytes sum(data.end() - 8, data.end()), covered(data.begin(), data.end() - 10);
        const Bytes header = fromHex("0C 2A 9E 9A 80 00 00 00");
        if (mac(joined({m_counter, header, covered})) != sum) return status(0x6988);
        ++m_counter.back();
        const Bytes content = des(m_encryptionKey, joined({signature, fromHex("8000000000000000")}), true);
        const Bytes objects =
            joined({CASN1::encodeElement(0x87, {Bytes{0x01}, content}), fromHex("99029000")});
        return status(0x9000,
                      joined({objects, CASN1::encodeElement(0x8E, {mac(joined({m_counter, objects}))})}));
    }

    const platform::ssl::Key m_key;
    Bytes m_terminal, m_challenge, m_seed, m_encryptionKey, m_macKey, m_counter;
};

// The worked example of ICAO 9303-11, D.4.
TEST(DeviceAuthentication, ChecksumsAreThoseOfTheStandard) {
    EXPECT_EQ(toHex(TerminalCard::mac(fromHex("F1CB1F1FB5ADF208806B89DC579DC1F8"),
                                      fromHex("887022120C06C227 0CA4020C80000000 8709016375432908C044F6"))),
              "BF8B92D635FF24F8");
}

TEST(DeviceAuthentication, OnlyKnownTerminalsGetSignatures) {
    const auto card = std::make_shared<TerminalCard>();
    card->files["3F002F02"] = joined({fromHex("5A08"), card->serial});
    lab::ScriptedReader reader{card};
    const auto open = [&] {
        auto opened = std::make_unique<CSC_Profile_Base>(CardType::TCOS30, reader.connect(reader.name));
        opened->authenticationKey = {card->number("n"), card->number("e")};
        opened->GetCardNum();
        card->forget();
        return opened;
    };
    platform::setHiveFile(platform::Hive::user, lab::get().file("terminal-settings"));
    EXPECT_FALSE(InitSM(*open(), "3F00DF01C000"));  // there is no key
    EXPECT_TRUE(InitSM(*open(), "3F00DF025344"));   // none is needed
    EXPECT_TRUE(card->commands().empty());

    const std::string key = lab::get().file("terminal.pem");
    ASSERT_EQ(
        lab::run({"openssl", "genpkey", "-algorithm", "RSA", "-pkeyopt", "rsa_keygen_bits:1024", "-out", key})
            .code,
        0);
    platform::writeText("Software\\Vorlund\\Minidriver", "TerminalKey", key);

    card->refusals.assign(11, 0x6985);
    const auto known = open();
    ASSERT_TRUE(InitSM(*known, "3f00df01c000"));
    const Bytes info = joined({fromHex("3031300D060960864801650304020105000420"), Bytes(32, 9)});
    for (int i = 0; i < 2; ++i) {
        const auto answer = known->SendProtected({0x00, 0x2A, 0x9E, 0x9A, info, 0, Apdu::extendedLengths});
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->data, card->signature);
    }
    const std::string command = card->commands().back();
    EXPECT_TRUE(command.starts_with("0C2A9E9A0000438133" + toHex(info) + "970200008E08")) << command;
    card->forget();
    known->SendProtected({0x00, 0x20, 0x00, 0x00});
    EXPECT_EQ(card->commands().back(), "00200000");

    card->refusals.assign(12, 0x6985);
    EXPECT_FALSE(InitSM(*open(), "3F00DF015344"));
    EXPECT_TRUE(card->refusals.empty());
    card->lies = true;
    EXPECT_FALSE(InitSM(*open(), "3F00DF015344"));
}

}
