// Cards with several keys and PINs, which other threads and programs use as well.
#include <gtest/gtest.h>

#include <future>

#include "crypto-ssl/SignMessageSSLM.h"
#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/SCUtils.h"
#include "crypto-ssl/cards/ScmInterface.h"
#include "platform/Certificates.h"
#include "tests/lab/Lab.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::fromHex;

namespace {

// CardOS 5.4 with two keys for many signatures, each in a folder of its own. Signs with the key of the
// selected folder, where also the PINs are looked up.
class TwoKeyCard : public lab::SignatureCard {
public:
    TwoKeyCard() : SignatureCard("3B D2 18 00 81 31 FE 58 C9 04 11", "D-TRUST Card 4.1 M100 ECC") {
        files["3F0001030201"] = lab::get().der("p256");
        files["3F0001030204"] = lab::get().der("p384");
        files["3F0001020001"] = {};
    }
    static constexpr const char* otherPin = "456789";
    // As another program does it.
    void selectOtherKey() {
        // The first command returns to the master file, because the second looks for 0102 below
        // the folder that is selected. Together they lead to 3F000102 from wherever the card was
        // left.
        answer(fromHex("00A4000400"));
        answer(fromHex("00A4010402010200"));
    }

    // PIN by folder. The second key signs in 3F000102 but is opened with otherPin, which is listed
    // for 3F00, so a PIN must be sent in the right folder and not just be right somewhere. Looking
    // up a folder that is not listed adds an empty PIN for it.
    std::map<std::string, std::string> pins = {{"3F000101", pin}, {"3F000102", pin}, {"3F00", otherPin}};
    bool forgetsPins = false;  // when another folder is selected

protected:
    std::optional<Bytes> handle(const Command& command) override {
        switch (command.header()) {
            case 0x2000:
                // A wrong PIN also ends an earlier verification. The flag belongs to the whole
                // card and not to a folder, so a PIN accepted in 3F00 still counts after 3F000102
                // is selected, unless forgetsPins is set.
                m_isVerified = platform::textOf(command.data) == pins[m_folder];
                return status(m_isVerified ? 0x9000 : 0x6300);
            case 0x2400:
                // The data is the old PIN followed directly by the new one, so dropping six
                // characters leaves the new PIN. This needs an old PIN of exactly six characters,
                // which is not compared here.
                pins[m_folder] = platform::textOf(command.data).substr(6);
                return status(0x9000);
            case 0x2A9E:
                return sign(command.data);
            default:
                if (command.ins == 0xA4 && forgetsPins) m_isVerified = false;
                return SignatureCard::handle(command);
        }
    }

private:
    Bytes sign(const Bytes& digest) const {
        if (!m_isVerified) return status(0x6982);
        // Folder 3F000102 signs with P-384 and every other folder with P-256. Signing in the wrong
        // folder therefore gives a good signature of the wrong key and no error, which sign() of
        // the fixture reports as wrongKey.
        const auto key = platform::CertStore::open("MY")->key(m_folder == "3F000102" ? lab::p384 : lab::p256);
        return status(0x9000, *key->sign(platform::Pad::ecdsa, platform::HashAlg::sha256, digest));
    }

    bool m_isVerified = false;
};

class SharedCard : public testing::Test {
protected:
    SharedCard() {
        config().logFile = lab::get().file("md.log");
        setCardService(reader);
    }
    // The card service outlives the test, so the reader is taken out of it before the members go.
    ~SharedCard() override { setCardService(nullptr); }

    // 0, or why there is no signature.
    static int sign(unsigned long* key, const char* signer) {
        const Bytes digest(32, 7);
        Bytes value;
        const int error = CSignMessage::SignBlobSSLRaw(digest, true, 1, key, value);
        if (error) return error;
        return platform::verify(lab::get().der(signer), platform::Pad::ecdsa, platform::HashAlg::sha256,
                                digest, value)
                   ? 0
                   : wrongKey;
    }
    static constexpr int wrongKey = 1;

    const std::shared_ptr<TwoKeyCard> card = std::make_shared<TwoKeyCard>();
    const std::shared_ptr<lab::ScriptedReader> reader = std::make_shared<lab::ScriptedReader>(card);
};

TEST_F(SharedCard, NeverSignsWithAnotherKey) {
    int error = -1;
    unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error);
    ASSERT_EQ(error, 0);
    EXPECT_EQ(sign(key, "p256"), 0);
    // The open key must select its own folder again before it signs. If 3F000102 stayed selected,
    // the P-384 key would sign and the check against p256 would fail.
    card->selectOtherKey();
    EXPECT_EQ(sign(key, "p256"), 0);
    card->forgetsPins = true;
    card->selectOtherKey();
    // The data bytes 39 38 37 36 35 34 are the digits 987654, sent as the PIN in folder 3F000102.
    // Going back to 3F000101 clears the verification, so the next signature must fail with
    // notByCard. Signing without that select would use the other key.
    card->answer(fromHex("002000870639383736 3534"));  // which signs for the other program
    EXPECT_EQ(sign(key, "p256"), CSignMessage::notByCard);
    CSignMessage::CloseSSLKey(key);
}

// Selecting the folder anew would help none of these, and the card would forget the PIN.
TEST_F(SharedCard, KeepsThePinWhenItCantDoSomething) {
    card->forgetsPins = true;
    int error = -1;
    unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error);
    ASSERT_EQ(error, 0);
    Bytes result;
    // The signature after this refusal succeeds without a new PIN. That shows that no select was
    // sent in between, since with forgetsPins it would have cleared the verification.
    EXPECT_EQ(CSignMessage::SignBlobSSLRaw(Bytes(20), true, 1, key, result), CSignMessage::notByCard);
    EXPECT_EQ(sign(key, "p256"), 0);
    EXPECT_EQ(CSignMessage::RSADecryptBlobSSL(Bytes(256), key, result), CSignMessage::notByCard);
    EXPECT_EQ(sign(key, "p256"), 0);
    CSignMessage::CloseSSLKey(key);
}

TEST_F(SharedCard, ChangesThePinOfItsKey) {
    CSCM_Interface object(CReader().GetSCProfile(0), 0);
    ASSERT_TRUE(object.VerifyPIN(TwoKeyCard::pin));
    card->selectOtherKey();
    EXPECT_TRUE(object.ChangePIN(TwoKeyCard::pin, "123456"));
    EXPECT_EQ(card->pins["3F000101"], "123456");
    EXPECT_EQ(card->pins["3F000102"], TwoKeyCard::pin);
}

// While somebody types a PIN, another thread opens the other key.
TEST_F(SharedCard, ServesOneThreadAfterTheOther) {
    // With this, otherPin fails in the folder of the second key, so the other thread succeeds only
    // if it sends the PIN in 3F00.
    card->pins["3F000102"] = "";
    static std::future<int> other;
    config().usePINDialogCallback = true;
    config().pinDialogCallback = [](FPINDialogCallBackParams* asked) {
        if (asked->action != FPINDialogCallBackParams::show) return false;
        other = std::async(std::launch::async, [] {
            int error = -1;
            unsigned long* const key = CSignMessage::OpenSSLKey(0, 1, TwoKeyCard::otherPin, "", error);
            if (!error) error = sign(key, "p384");
            CSignMessage::CloseSSLKey(key);
            return error;
        });
        // The wait has a limit because the opening thread may keep the card to itself while it
        // asks. Then the other thread can't finish before this callback returns, and an endless
        // wait would block both.
        other.wait_for(std::chrono::milliseconds(300));
        asked->pin = TwoKeyCard::pin;
        return true;
    };
    int error = -1;
    unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, "", "", error);
    EXPECT_EQ(error, 0);
    // This waits until the other thread is done, which must happen before the fixture takes its
    // reader away. The result is 0 only after a valid P-384 signature.
    EXPECT_EQ(other.get(), 0);
    EXPECT_EQ(sign(key, "p256"), 0);
    CSignMessage::CloseSSLKey(key);
    config().usePINDialogCallback = false;
    config().pinDialogCallback = nullptr;
}

TEST_F(SharedCard, ShowsApplicationsWhatIsOnIt) {
    EXPECT_EQ(CSCUtils::GetNumReaders(), 1);
    EXPECT_EQ(CSCUtils::GetReaderName(0), reader->name);
    CSCUtils utils;
    EXPECT_EQ(utils.GetCertIDs(), 0);
    // No reader has been set in utils yet, so even the right PIN is refused.
    EXPECT_EQ(utils.VerifyPIN(0, TwoKeyCard::pin), CSCUtils::refused);
    utils.setReader(1);
    EXPECT_EQ(utils.VerifyPIN(0, TwoKeyCard::pin), CSCUtils::noCard);
    utils.setReader(0);
    for (const int noKey : {-1, 2}) EXPECT_EQ(utils.VerifyPIN(noKey, TwoKeyCard::pin), CSCUtils::noKey);
    EXPECT_EQ(utils.VerifyPIN(0, "000000"), CSCUtils::refused);
    EXPECT_EQ(utils.VerifyPIN(0, TwoKeyCard::pin), CSCUtils::accepted);
    EXPECT_EQ(utils.VerifyPIN(1, TwoKeyCard::otherPin), CSCUtils::accepted);

    EXPECT_EQ(utils.GetNumCerts(), 2);
    EXPECT_EQ(utils.GetX509(1), lab::get().der("p384"));
    EXPECT_EQ(utils.GetCertID(1), "1");
    EXPECT_EQ(utils.GetCertIDs(), 2);
    ASSERT_EQ(utils.GetCerts().size(), 2u);
    EXPECT_EQ(utils.GetCerts().at(0).label, "Qualified Cert");
    EXPECT_EQ(utils.GetCerts().at(0).data, lab::get().der("p256"));
    EXPECT_EQ(utils.GetCertID(2), "");
}

TEST_F(SharedCard, HasRefusedNothingWhenItIsGone) {
    int error = 0;
    card->answers["00A4010402010100"] = "";  // the PIN's folder: pulled out before it got the PIN
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error));
    EXPECT_EQ(error, CSignMessage::noCard);
    card->answers.clear();
    card->answers["0020"] = "";  // while it looks at it
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error));
    // A PIN that got no answer, or 6F00, is reported as notSigned and not as noPIN, because the
    // card never said that the PIN was wrong. Only 6300 below counts as that.
    EXPECT_EQ(error, CSignMessage::notSigned);
    card->answers["0020"] = "6F00";  // it broke down
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error));
    EXPECT_EQ(error, CSignMessage::notSigned);
    card->answers["0020"] = "6300";
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error));
    EXPECT_EQ(error, CSignMessage::noPIN);
}

// Nobody could say later which keys it has.
TEST_F(SharedCard, IsReadAgainWhenItDidNotAnswer) {
    struct RestlessCard : TwoKeyCard {
        std::optional<Bytes> handle(const Command& command) override {
            // The order of the conditions matters, as each counts only when those before it hold.
            // With readsBeforeSilence 2 and silences 1, two reads are answered, the third gets
            // nothing, and the fourth is answered again because silences is then 0.
            if (command.ins == 0xB0 && --readsBeforeSilence < 0 && silences-- > 0) return Bytes();
            return TwoKeyCard::handle(command);
        }
        int readsBeforeSilence = 0, silences = 0;
    };
    const auto card = std::make_shared<RestlessCard>();
    reader->card = card;
    int error = -1;
    for (int reads = 0; reads < 6; ++reads) {
        card->readsBeforeSilence = reads;
        card->silences = 1;
        unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error);
        EXPECT_EQ(error, 0) << reads;
        EXPECT_EQ(sign(key, "p256"), 0) << reads;
        CSignMessage::CloseSSLKey(key);
    }
    card->readsBeforeSilence = 0;
    card->silences = 1000;  // it is gone
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, TwoKeyCard::pin, "", error));
    EXPECT_EQ(error, CSignMessage::noCard);
}

// People take their time, and other programs reset the card meanwhile.
TEST_F(SharedCard, GetsThePinThatSomebodyTypedBeforeAReset) {
    static std::function<void()> meanwhile;
    config().usePINDialogCallback = true;
    config().pinDialogCallback = [](FPINDialogCallBackParams* asked) {
        if (asked->action != FPINDialogCallBackParams::show) return false;
        meanwhile();
        asked->pin = TwoKeyCard::pin;
        return true;
    };
    int error = -1;
    // A reset alone must not cost the typed PIN: the same card is still there, so opening goes on
    // and the key can sign.
    meanwhile = [&] { ++reader->resets; };
    unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, "", "", error);
    EXPECT_EQ(error, 0);
    EXPECT_EQ(sign(key, "p256"), 0);
    CSignMessage::CloseSSLKey(key);

    const auto other = std::make_shared<TwoKeyCard>();
    // This card has the same answer to reset and the same label as the first one, and differs only
    // in the certificate of its first key. That must be enough to notice the exchange and to keep
    // the typed PIN from it.
    other->files["3F0001030201"] = lab::get().der("p384");
    meanwhile = [&] {
        ++reader->resets;
        reader->card = other;
    };
    EXPECT_FALSE(CSignMessage::OpenSSLKey(0, 0, "", "", error));
    EXPECT_EQ(error, CSignMessage::noCard);
    for (const std::string& command : other->commands()) EXPECT_FALSE(command.starts_with("0020"));
    config().usePINDialogCallback = false;
    config().pinDialogCallback = nullptr;
}

}
