// PINs: how cards want them, what their answers mean, and who is asked how often.
#include <gtest/gtest.h>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/PinCommands.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/ScmInterface.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::fromHex, lab::VirtualCard;

namespace {

// Sends the commands of one card type to a virtual card that gives the same answer to everything,
// as the empty key in answers fits each command. The type is passed in and not recognized, so the
// answer to reset doesn't matter. The reader is declared after virtualCard because it is built
// from it.
struct Card {
    explicit Card(CardType type, const std::string& answer = "90 00") {
        virtualCard->answers[""] = answer;
        profile.emplace(type, reader.connect(reader.name));
    }
    std::string command() const {
        const auto all = virtualCard->commands();
        return all.empty() ? "" : all.back();
    }

    const std::shared_ptr<VirtualCard> virtualCard = std::make_shared<VirtualCard>("3B00");
    lab::ScriptedReader reader{virtualCard};
    std::optional<CSC_Profile_Base> profile;
};

std::string withoutBlanks(std::string text) {
    std::erase(text, ' ');
    return text;
}

// PINs are sent as text or packed into eight bytes: a nibble 2, a nibble for the length, the
// digits, then F up to the end. So 12345 becomes 25 12 34 5F FF FF FF FF, while TCOS gets 1234 as
// 31 32 33 34. The packed form has room for 14 digits, so 15 are refused. A letter doesn't fit
// either, though the same card takes it as text when unblocking.
TEST(PinCommands, EachSystemWantsPinsInItsForm) {
    struct {
        CardType type;
        uint8_t reference;
        const char *oldPin, *newPin, *verify, *change, *unblock;  // empty: refused without a command
    } const rows[] = {
        // clang-format off
        {CardType::TCOS20, 0x81, "1234", "4321", "00 20 00 81 04 31323334", "00 24 00 81 08 31323334 34333231",
            "00 2C 00 81 08 31323334 34333231"},
        {CardType::TCOS20, 0x81, "1234", "123", "00 20 00 81 04 31323334", "", ""},
        {CardType::TCOS20, 0x81, "1234", "123456789", "00 20 00 81 04 31323334", "", ""},
        {CardType::SetCos442, 0x01, "123456", "654321", "00 20 00 01 08 313233343536 0000",
            "00 24 00 01 10 313233343536 0000 363534333231 0000", "00 2C 00 01 0C 313233343536 363534333231"},
        {CardType::SecCos5, 0x81, "123456", "654321", "00 20 00 81 08 26123456FFFFFFFF",
            "00 24 00 81 10 26123456FFFFFFFF 26654321FFFFFFFF", "00 2C 00 81 0C 313233343536 363534333231"},
        {CardType::SecCos5, 0x82, "123456", "654321", "00 20 00 82 06 313233343536",
            "00 24 00 82 0C 313233343536 363534333231", "00 2C 00 82 0C 313233343536 363534333231"},
        {CardType::StarCos30, 0x81, "1234", "123456", "00 20 00 81 08 241234FFFFFFFFFF",
            "00 24 00 81 10 241234FFFFFFFFFF 26123456FFFFFFFF", "00 2C 00 81 0A 31323334 313233343536"},
        {CardType::StarCos30, 0x81, "12345", "54321", "00 20 00 81 08 2512345FFFFFFFFF",
            "00 24 00 81 10 2512345FFFFFFFFF 2554321FFFFFFFFF", ""},
        {CardType::StarCos30, 0x81, "12345", "4321", "00 20 00 81 08 2512345FFFFFFFFF", "", ""},
        {CardType::StarCos34, 0x81, "123456", "654321", "00 20 00 81 08 26123456FFFFFFFF",
            "00 24 00 81 10 26123456FFFFFFFF 26654321FFFFFFFF", "00 2C 00 81 10 26123456FFFFFFFF 26654321FFFFFFFF"},
        {CardType::StarCos37DTrust, 0x81, "123456", "654321", "00 20 00 81 06 313233343536",
            "00 24 00 81 0C 313233343536 363534333231", "00 2C 00 81 10 26123456FFFFFFFF 26654321FFFFFFFF"},
        // None of these can be a PIN, so no try is lost.
        {CardType::StarCos30, 0x81, "12a456", "654321", "", "", "00 2C 00 81 0C 313261343536 363534333231"},
        {CardType::StarCos35, 0x81, "123456789012345", "654321", "", "", ""},
        {CardType::CardOS54, 0x87, "12345678901234567", "654321", "", "", ""},
        {CardType::CardOS54, 0x87, "", "654321", "", "", ""},
        // clang-format on
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(cardTypeName(row.type)) + " " + row.oldPin + " " + row.newPin);
        // Each command gets a card of its own, so command() can't show one left from the step
        // before. The card answers 9000 to everything, so a failure can only come from a check
        // made before sending, and command() is then empty.
        const auto expect = [&](const char* command, auto send) {
            Card card(row.type);
            EXPECT_EQ(send(*card.profile), *command ? SC_OK : SC_CMD_FAILED);
            EXPECT_EQ(card.command(), withoutBlanks(command));
        };
        expect(row.verify, [&](auto& card) { return SCVerify(card, row.reference, row.oldPin); });
        expect(row.change,
               [&](auto& card) { return SCChangeRef(card, row.reference, row.oldPin, row.newPin); });
        expect(row.unblock,
               [&](auto& card) { return SCUnblockPin(card, row.reference, row.oldPin, row.newPin); });
    }
    Card plain(CardType::CardOS54), packed(CardType::StarCos34);
    EXPECT_EQ(SCUnblockPin2(*plain.profile, 0x87, "1234"), SC_OK);
    EXPECT_EQ(plain.command(), "002C00870431323334");
    // The first parameter differs as well as the form of the PIN: 00 with plain text for CardOS,
    // 01 with the packed form for StarCOS. The 28 in front of the digits stands for eight of them.
    EXPECT_EQ(SCUnblockPin2(*packed.profile, 0x81, "12345678"), SC_OK);
    EXPECT_EQ(packed.command(), "002C0181082812345678FFFFFF");
}

TEST(PinCommands, AnswersHaveTheirMeaning) {
    struct {
        uint16_t status;
        CardResult tcos, cardOS, starCos32, starCos34;
    } const rows[] = {
        {0x9000, SC_OK, SC_OK, SC_OK, SC_OK},
        {0x6300, SC_PIN_NOT_USABLE, SC_CMD_AUTH_FAILED, SC_CMD_FAILED, SC_CMD_FAILED},
        {0x63C2, SC_CMD_FAILED, SC_CMD_FAILED, SC_CMD_FAILED, SC_CMD_FAILED},
        {0x6402, SC_CMD_FAILED, SC_PINS_DIFFER, SC_CMD_FAILED, SC_CMD_FAILED},
        {0x6982, SC_CMD_FAILED, SC_CMD_FAILED, SC_CMD_FAILED, SC_NOT_ALLOWED},
        {0x6983, SC_CMD_COUNTERFAILED, SC_CMD_COUNTERFAILED, SC_CMD_COUNTERFAILED, SC_CMD_COUNTERFAILED},
        {0x6984, SC_PIN_NOT_USABLE, SC_CMD_FAILED, SC_PIN_NOT_USABLE, SC_PIN_NOT_USABLE},
        {0x6985, SC_INITIAL_PIN, SC_CMD_FAILED, SC_INITIAL_PIN, SC_INITIAL_PIN},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.status);
        // The profile has no connection, so the meaning has to follow from the card type and the
        // status alone.
        const auto meaning = [&](CardType type) {
            return returnResult(CSC_Profile_Base(type, nullptr), row.status);
        };
        EXPECT_EQ(meaning(CardType::TCOS20), row.tcos);
        EXPECT_EQ(meaning(CardType::CardOS44), row.cardOS);
        EXPECT_EQ(meaning(CardType::StarCos32), row.starCos32);
        EXPECT_EQ(meaning(CardType::StarCos34), row.starCos34);
    }
    for (const CardType type : {CardType::StarCos30, CardType::SecCos5})
        EXPECT_EQ(changeResult(CSC_Profile_Base(type, nullptr), 0x6300), SC_CMD_FAILED);
}

// The card of the laboratory, and an application that answers for people.
class CardObject : public testing::Test {
protected:
    using Params = FPINDialogCallBackParams;

    CardObject() {
        setCardService(reader);
        config().usePINDialogCallback = true;
        // Plays the person at the dialog. For an error it says whether to try again, which uses up
        // one of retries. Otherwise it types the PIN, and an empty one means that the person
        // cancelled, except on a PIN pad, where the PIN never passes through here.
        config().pinDialogCallback = [](Params* asked) {
            actions.push_back(asked->action);
            if (asked->action == Params::error) return retries-- > 0;
            if (!asked->isPinPad) asked->pin = typed;
            return !typed.empty() || asked->isPinPad;
        };
        actions.clear();
        typed.clear();
        retries = 0;
    }
    ~CardObject() override {
        // config() is shared by all tests, and one of them switches isService on.
        config().usePINDialogCallback = config().isService = false;
        config().pinDialogCallback = nullptr;
        setCardService(nullptr);
    }
    std::unique_ptr<CSCM_Interface> open() {
        return std::make_unique<CSCM_Interface>(CReader().GetSCProfile(0), 0);
    }

    const std::shared_ptr<lab::SignatureCard> card = std::make_shared<lab::SignatureCard>();
    const std::shared_ptr<lab::ScriptedReader> reader = std::make_shared<lab::ScriptedReader>(card);
    // These are static because the callback captures nothing. They keep their values from test to
    // test, so the constructor resets them.
    static inline std::vector<Params::Action> actions;
    static inline std::string typed;
    static inline int retries;
};

TEST_F(CardObject, AGivenPinIsTriedOnce) {
    retries = 5;
    // A PIN passed by the caller costs one try of three and opens no dialog, not even the one for
    // errors, though retries would allow five more attempts.
    EXPECT_FALSE(open()->VerifyPIN("000000"));
    EXPECT_EQ(card->triesLeft(), 2);
    EXPECT_TRUE(actions.empty());
    EXPECT_TRUE(open()->VerifyPIN(lab::SignatureCard::pin));
}

TEST_F(CardObject, WhoTypesAWrongPinMayTryAgain) {
    typed = "000000";
    retries = 1;
    // The first wrong PIN brings up the error dialog, which agrees to one more try and lowers
    // retries to 0. After the second it declines, so two of three tries are gone. The right PIN
    // below sets the count back to three.
    EXPECT_FALSE(open()->VerifyPIN(""));
    EXPECT_EQ(card->triesLeft(), 1);
    typed = lab::SignatureCard::pin;
    EXPECT_TRUE(open()->VerifyPIN(""));

    typed.clear();  // cancelled
    const size_t before = card->commands().size();
    EXPECT_FALSE(open()->VerifyPIN(""));
    EXPECT_EQ(card->triesLeft(), 3);
    // The card still got commands although the dialog was cancelled, but none of them cost a try.
    EXPECT_GT(card->commands().size(), before);

    config().isService = true;
    actions.clear();
    EXPECT_FALSE(open()->VerifyPIN(""));
    // A service has nobody to ask. Changing the PIN fails there even though both PINs are given.
    EXPECT_FALSE(open()->ChangePIN("123456", "654321"));
    EXPECT_TRUE(actions.empty());
}

TEST_F(CardObject, APinIsGoodForOneSignature) {
    const auto object = open();
    const Bytes digest(32, 1);
    const auto sign = [&](ByteView what) {
        Bytes signature;
        return object->SignData(platform::HashAlg::sha256, what, false, signature);
    };
    EXPECT_EQ(sign(digest), SC_CMD_FAILED);
    ASSERT_TRUE(object->VerifyPIN(lab::SignatureCard::pin));
    // Twenty bytes don't fit SHA-256, which has 32. This refusal must not use up the PIN, as the
    // next signature needs it.
    EXPECT_EQ(sign(ByteView(digest).first(20)), SC_CMD_FAILED);
    EXPECT_EQ(sign(digest), SC_OK);
    card->forget();
    // forget() empties the list of commands, and it stays empty. So the object itself knows that
    // the PIN is used up and refuses without asking the card.
    EXPECT_EQ(sign(digest), SC_CMD_FAILED);
    EXPECT_TRUE(card->commands().empty());
}

TEST_F(CardObject, ACardMayForgetThePin) {
    reader->card =
        std::make_shared<lab::SignatureCard>("3B D2 18 00 81 31 FE 58 C9 04 11", "D-TRUST Card 4.1 M100 ECC");
    const auto object = open();
    ASSERT_TRUE(object->VerifyPIN(lab::SignatureCard::pin));
    EXPECT_FALSE(object->NeedsPIN());
    reader->card->answers["002A"] = "6982";
    Bytes signature;
    EXPECT_EQ(object->SignData(platform::HashAlg::sha256, Bytes(32), false, signature), SC_NOT_ALLOWED);
    // After 6982 the object must drop its belief that the PIN is verified, or callers would go on
    // signing without asking for it.
    EXPECT_TRUE(object->NeedsPIN());
}

}
