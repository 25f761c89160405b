/*
 * Signs through the C interface with simulated cards in simulated readers, and checks results,
 * error codes and the commands that reach the card. The suite shares one set of readers, while the
 * fixture inserts a new card for each test. Most tests open a session with a PIN, sign a small
 * file and then look at what is left: the output, the log or the card's tries.
 */
#include <gtest/gtest.h>

#include <memory>

#include "api-ssl/cordelapissl.h"
#include "tests/lab/CardReader.h"
#include "tests/lab/Lab.h"
#include "tests/lab/ScriptedReader.h"

// Documents signed with a key on a card, through the system's card service.

namespace {

using lab::get;
using lab::SignatureCard;
using Certificate = std::unique_ptr<void, decltype(&FreeCertX509)>;
using Session = std::unique_ptr<unsigned long, decltype(&CloseSignSessionSSL)>;

// Reader 0 holds the card; this second one stays without.
constexpr int emptyReader = 1;

// The readers live as long as the suite, but each test begins with a fresh card, a caller marked
// as a service and logging at level 9. The destructor sets the log level back to 0.
class Cards : public testing::Test {
protected:
    static void SetUpTestSuite() { readers = std::make_unique<lab::CardReader>(); }
    static void TearDownTestSuite() { readers.reset(); }

    Cards() {
        readers->insert(card);
        SC_SetCallerIsService(true);
        SC_InitLogging(log.c_str(), 9);
        lab::writeFile(input, platform::bytesOf("letter"));
    }
    ~Cards() override { SC_SetLogLevel(0); }

    // The deleter closes the session at the end of the scope; a refused one is null, and
    // unique_ptr then calls nothing. The reason arrives in `error`.
    Session open(const char* pin, int& error, int in = 0) {
        return {OpenSignSessionSSL(in, 0, "0", nullptr, nullptr, pin, nullptr, 1, &error),
                CloseSignSessionSSL};
    }
    int sign(const Certificate& certificate, const Session& session, int hash = 1) {
        return SignDocumentDetachedSSL2008(input.c_str(), output.c_str(), certificate.get(), session.get(),
                                           hash, nullptr, 0);
    }

    const std::string input = get().file("letter"), output = get().file("letter.p7s"),
                      log = get().file("md.log");
    const std::shared_ptr<SignatureCard> card = std::make_shared<SignatureCard>();
    static inline std::unique_ptr<lab::CardReader> readers;
};

TEST_F(Cards, SignOnceForAPin) {
    EXPECT_EQ(GetNumReadersSSL(), 2);
    ASSERT_EQ(GetNumCertSSL(0), 1);
    char id[1024];
    const Certificate certificate(GetCertX509(0, 0, id), FreeCertX509);
    ASSERT_TRUE(certificate);
    EXPECT_STREQ(id, "0");
    EXPECT_EQ(GetCertX509(0, 1, id), nullptr);

    int error = -1;
    // Each hash gets a session of its own, since the first signature uses a session up.
    for (const int hash : {1, 3}) {
        const Session session = open(SignatureCard::pin, error);
        ASSERT_EQ(error, 0);
        ASSERT_EQ(sign(certificate, session, hash), 0);
        EXPECT_TRUE(lab::cmsVerifies(output, input, {"-cades"}));
        std::filesystem::remove(output);
        // The second signature with the same PIN entry must fail, and must not leave a file
        // behind.
        EXPECT_EQ(sign(certificate, session, hash), -24);
        EXPECT_FALSE(std::filesystem::exists(output));
    }

    const platform::Bytes written = lab::readFile(log);
    const std::string_view text = platform::textOf(written);
    // Shows that the log does record the PIN command (20 is VERIFY in ISO 7816-4); without this,
    // the absence of the PIN below would prove nothing.
    EXPECT_NE(text.find("00:20:00:87"), text.npos);
    // The same digits as text, as octets with colons, and as octets without: the character "9" is
    // 39.
    for (const char* pin : {"987654", "39:38:37:36:35:34", "393837363534"})
        EXPECT_EQ(text.find(pin), text.npos) << pin;
}

// Else the card would forget the PIN.
TEST_F(Cards, InUseAreNotReadByOthers) {
    int error = -1;
    const Session session = open(SignatureCard::pin, error);
    ASSERT_TRUE(session);
    card->forget();
    FSmartCardInfos infos;
    EXPECT_TRUE(SC_LoadSmartCardInfos(0, &infos));
    EXPECT_EQ(GetNumCertSSL(0), 1);
    const Certificate certificate(GetCertX509(0, 0, nullptr), FreeCertX509);
    // None of the three queries above may send a command while the session is open. The signature
    // that follows shows that the PIN still counts.
    EXPECT_TRUE(card->commands().empty());
    EXPECT_EQ(sign(certificate, session), 0);

    readers->remove();
    EXPECT_EQ(GetNumCertSSL(0), 0);
    readers->insert(card);
    EXPECT_EQ(GetNumCertSSL(0), 1);
    // It is the same card object, but once removed and inserted again it must be read anew.
    EXPECT_FALSE(card->commands().empty());
}

TEST_F(Cards, AreRefusedWithTheirReason) {
    int error = 0;
    EXPECT_FALSE(open("000000", error));
    EXPECT_EQ(error, -1417);
    EXPECT_EQ(card->triesLeft(), 2);
    EXPECT_FALSE(open(nullptr, error));  // nobody is there to type it
    EXPECT_EQ(error, -1417);
    // Still two tries: the missing PIN was refused without costing one, unlike the wrong PIN
    // before it.
    EXPECT_EQ(card->triesLeft(), 2);
    // An empty reader and an impossible reader number have codes of their own, apart from the one
    // for the PIN.
    EXPECT_FALSE(open(SignatureCard::pin, error, emptyReader));
    EXPECT_EQ(error, -1418);
    EXPECT_FALSE(open(SignatureCard::pin, error, -1));
    EXPECT_EQ(error, -1415);

    // Without its card a key signs nothing.
    const Certificate certificate(GetCertX509(0, 0, nullptr), FreeCertX509);
    const Session session = open(SignatureCard::pin, error);
    ASSERT_TRUE(session);
    readers->remove();
    // The session was opened while the card was there, so the failure comes from signing and has
    // the same code as a used-up session.
    EXPECT_EQ(sign(certificate, session), -24);
}

TEST_F(Cards, AreDescribed) {
    FSmartCardInfos infos;
    ASSERT_TRUE(SC_LoadSmartCardInfos(0, &infos));
    EXPECT_TRUE(infos.present);
    EXPECT_EQ(infos.profileType, 82);
    // The full description and the single query must agree.
    EXPECT_EQ(infos.profileType, SC_GetSmartCardProfileType(0));
    EXPECT_STREQ(infos.serialNumber, "0102030405060708");
    EXPECT_STREQ(infos.readerName, GetReaderNameSSL(0));
    EXPECT_FALSE(infos.hasPinPad);
    EXPECT_EQ(infos.pacePinLength, 6);
    EXPECT_TRUE(SC_IsSmartCardHashAlgoSupported(0, 1));

    // Even a failed call fills in the structure: the reader's name is there and `present` is
    // false, not left over from the card before.
    EXPECT_FALSE(SC_LoadSmartCardInfos(emptyReader, &infos));
    EXPECT_FALSE(infos.present);
    EXPECT_STREQ(infos.readerName, GetReaderNameSSL(emptyReader));
    EXPECT_EQ(SC_GetSmartCardProfileType(emptyReader), -1);
    EXPECT_FALSE(SC_LoadSmartCardInfos(-1, &infos));
}

// A reader that could agree on keys itself matters only to cards that want it.
TEST_F(Cards, TakePaceOnlyWhenTheyHaveIt) {
    const auto reader = std::make_shared<lab::ScriptedReader>(card);
    // The reader gives this answer in both halves of the test. Only the card is exchanged, so the
    // change of paceType from 0 to 2 comes from the card.
    reader->control = [](uint32_t, platform::ByteView) { return lab::fromHex("20 04 42 33 00 20"); };
    CordelCryptoSSL::setCardService(reader);
    FSmartCardInfos infos;
    EXPECT_TRUE(SC_LoadSmartCardInfos(0, &infos));
    EXPECT_EQ(infos.paceType, 0);
    EXPECT_FALSE(infos.takesPacePin);
    reader->card =
        std::make_shared<SignatureCard>("3B D2 18 00 81 31 FE 58 CB 01 16", "D-TRUST Card 5.1 Std. RSA");
    EXPECT_TRUE(SC_LoadSmartCardInfos(0, &infos));
    EXPECT_EQ(infos.paceType, 2);
    EXPECT_TRUE(infos.takesPacePin);
    // The service was set for the whole class, not for this test's object, so it is taken back
    // before other tests run.
    CordelCryptoSSL::setCardService(nullptr);
}

// On some the key for logging in comes first, with a PIN of its own.
TEST_F(Cards, ChangeThePinOfTheSignatureKey) {
    // Hides the fixture's card of the same name and takes its place in the reader.
    const auto card = std::make_shared<lab::VirtualCard>("3BD818FF81B1FE451F038064041AB403810561");
    card->files["3F002F02"] = lab::fromHex("5A 0A 92 76 00 32 10 40 00 00 00 01");
    for (const char* folder : {"3F000FFF0001", "3F0006040001"}) card->files[folder] = {};
    // Commands that begin with 0024, which change a PIN, are answered with 9000, the status for
    // success.
    card->answers["0024"] = "9000";
    readers->insert(card);
    SC_SetCallerIsService(false);
    EXPECT_EQ(SC_ChangePIN(0, "123456", "654321"), 0);
    // After the header 00 24 00 81 comes the length 10, hexadecimal for 16: two blocks of eight
    // octets, old PIN first. In each, 2 is the format and 6 the number of digits, and F fills the
    // rest. The 81 is the reference that picks the PIN.
    EXPECT_EQ(card->commands().back(), "002400811026123456FFFFFFFF26654321FFFFFFFF");
}

}
