// What goes to a card and its reader, octet by octet, and what the log shows of it.
#include <gtest/gtest.h>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/PinPad.h"
#include "crypto-ssl/cards/ProfileBase.h"
#include "tests/lab/Lab.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::fromHex, lab::toHex, lab::VirtualCard;

namespace {

// In the short form the data's length is one octet before them and the expected length one octet
// behind them: 03, then 112233, then 00, where 0 asks for as much as the card has. With
// extendedLengths the first takes three octets, 000003, and the second two, 0100.
TEST(Apdu, HasItsLengthsWhereCardsExpectThem) {
    const Bytes data = fromHex("11 22 33");
    const struct {
        Apdu apdu;
        const char* octets;
    } cases[] = {
        {{0x00, 0x22, 0xF3, 0x19}, "0022F319"},
        {{0x00, 0xCA, 0x01, 0x81, {}, 0}, "00CA018100"},
        {{0x00, 0x20, 0x00, 0x81, data}, "0020008103112233"},
        {{0x00, 0x2A, 0x9E, 0x9A, data, 0}, "002A9E9A0311223300"},
        {{0x00, 0x2A, 0x9E, 0x9A, data, 0x100, Apdu::extendedLengths}, "002A9E9A0000031122330100"},
        {{0x00, 0x2A, 0x9E, 0x9A, Bytes(256)}, ""},
    };
    // The last case has 256 octets of data, one more than a length of one octet can tell. Without
    // extendedLengths encode() then gives nothing, instead of a command with a wrong length.
    for (const auto& [apdu, octets] : cases) EXPECT_EQ(toHex(apdu.encode()), octets);
}

class Card : public testing::Test {
protected:
    // The configuration is shared by the whole process and log() reads the whole file, so lines of
    // an earlier test must be gone before a new one starts.
    void SetUp() override {
        config().logFile = lab::get().file("md.log");
        std::filesystem::remove(config().logFile);
    }
    // A connected card of this kind.
    std::unique_ptr<CSC_Profile_Base> open(CardType type) {
        // The reader's name is read at this moment: a test that wants another reader changes it
        // before it calls open().
        return std::make_unique<CSC_Profile_Base>(type, reader.connect(reader.name));
    }
    std::string log() const { return std::string(platform::textOf(lab::readFile(config().logFile))); }

    // Declared before the reader, which is initialized with it.
    std::shared_ptr<VirtualCard> card = std::make_shared<VirtualCard>("3B00");
    lab::ScriptedReader reader{card};
};

TEST_F(Card, SelectsOnlyWhatIsNotSelectedYet) {
    // Both files lie in the same folder, so that going from one to the other needs the last part
    // of the path only.
    card->files["3F00DF01C000"] = card->files["3F00DF01C001"] = Bytes(600, 7);
    const auto starCos = open(CardType::StarCos30);
    using Commands = std::vector<std::string>;
    // Forgets what was sent before, so that the result holds just the commands of this one
    // selection.
    const auto told = [&](const char* path, unsigned how = 0) {
        card->forget();
        EXPECT_TRUE(starCos->SelectPath(path, how)) << path;
        return card->commands();
    };
    // Nothing is selected yet, so each part of the path takes a command. The third octet says what
    // is selected: 00 for the root 3F00, 01 for the folder DF01, 02 for the file C000.
    EXPECT_EQ(told("3F00/DF01/C000"), (Commands{"00A40004023F0000", "00A4010402DF0100", "00A4020402C00000"}));
    // DF01 is still current, so only the file is selected, and small letters and missing slashes
    // make no difference to the comparison.
    EXPECT_EQ(told("3f00df01c001"), Commands{"00A4020402C00100"});
    EXPECT_EQ(told("3F00DF01C001"), Commands{});
    // With reselect the last part goes out again, though it is current, but not the folders above
    // it.
    EXPECT_EQ(told("3F00DF01C001", CSC_Profile_Base::reselect), Commands{"00A4020402C00100"});
    // The path is kept in small letters and without slashes, however it was given.
    EXPECT_EQ(starCos->GetCurrFilePath(), "3f00df01c001");
    EXPECT_FALSE(starCos->SelectPath("3F00DF02C000"));

    // Selected before forget(), so that only the reading is recorded below.
    ASSERT_TRUE(starCos->SelectPath("3F00DF01C000"));
    card->forget();
    EXPECT_EQ(starCos->ReadFile(), Bytes(600, 7));
    // 600 octets are read as 240 + 240 + 120, or F0, F0 and 78. The offset stands in the third and
    // fourth octets: 0, 240 (00F0), 480 (01E0).
    EXPECT_EQ(card->commands(), (Commands{"00B00000F0", "00B000F0F0", "00B001E078"}));
}

TEST_F(Card, TakesAFileAsAWholeOrSaysSo) {
    const auto starCos = open(CardType::StarCos30);
    const Bytes content(300, 7);
    const struct {
        const char* answerToTheRest;
        bool isWritten;
    } cases[] = {{"9000", true}, {"6282", false}, {"6982", false}};  // 6282: the file has ended before
    for (const auto& [answer, isWritten] : cases) {
        // 300 octets go out as 240 at offset 0 and 60 (3C) at offset 240 (00F0). The first part
        // succeeds in each case, so the answer to the second decides.
        card->answers = {{"00D60000F0", "9000"}, {"00D600F03C", answer}};
        EXPECT_EQ(starCos->UpdateFile(content), isWritten) << answer;
    }
    card->forget();
    // Offsets have 15 bits and end at 7FFF, so 0x8001 octets are one too many. That must be found
    // before the first command, or the file would be left half written.
    EXPECT_FALSE(starCos->UpdateFile(Bytes(0x8001)));
    EXPECT_TRUE(card->commands().empty());
}

TEST_F(Card, FetchesWhatOldCardsKeepBack) {
    // 6108 says that eight octets are waiting, and the command 00C0000008 fetches them.
    card->answers = {{"0084", "6108"}, {"00C0000008", "01 02 03 04 05 06 07 08 9000"}};
    reader.isT0 = true;
    EXPECT_EQ(open(CardType::StarCos30)->GetChallange(8), fromHex("01 02 03 04 05 06 07 08"));
    // Without T=0 nothing is fetched, and 6108 counts as a failure.
    reader.isT0 = false;
    EXPECT_FALSE(open(CardType::StarCos30)->GetChallange(8));

    const auto unplugged = open(CardType::StarCos30);
    // The card is pulled after the connection was made, so the failure must come out of SelectPath
    // itself.
    reader.card = nullptr;
    EXPECT_FALSE(unplugged->SelectPath("3F00"));
}

TEST_F(Card, KeepsSecretsOutOfTheLog) {
    const auto cardOS = open(CardType::CardOS54);
    const Bytes pin{'2', '7', '1', '8'};
    // The data of these three commands are PINs. This one would show in the log as 32:37:31:38.
    for (const uint8_t ins : {0x20, 0x24, 0x2C}) cardOS->SendToCard({0x00, ins, 0x00, 0x87, pin});
    reader.control = [&](uint32_t, ByteView) { return fromHex("9000"); };
    cardOS->TransmitControl(1, pin, true);
    // Here the secret is in the card's answer and not in the command, so answers must be hidden as
    // well.
    card->answers["002A8086"] = "32 37 31 38 9000";  // decrypted
    cardOS->SendToCard({0x00, 0x2A, 0x80, 0x86, {1}, 0});
    // A command without a secret has to be logged in full. Without it, an empty log would also
    // pass the check for the PIN.
    cardOS->SendToCard({0x00, 0x22, 0xF3, 0x19});

    EXPECT_NE(log().find("[data sent to card]: 00:20:00:87:**"), std::string::npos) << log();
    EXPECT_NE(log().find("00:22:f3:19"), std::string::npos) << log();
    EXPECT_EQ(log().find("32:37:31:38"), std::string::npos) << log();

    // The old file has to go first, since only then does its absence show that level 0 writes
    // nothing.
    std::filesystem::remove(config().logFile);
    config().logLevel = 0;
    cardOS->SendToCard({0x00, 0x22, 0xF3, 0x19});
    // Set back because later tests share this configuration.
    config().logLevel = 9;
    EXPECT_FALSE(std::filesystem::exists(config().logFile));
}

// The request that a reader gets to ask for a PIN, behind the fields that all have in common.
TEST_F(Card, TellsTheReaderHowACardWantsItsPin) {
    const std::string start = "1E1E", kaan = "KOBIL Systems KAAN Advanced 00 00";
    // The card's kind decides how the PIN is laid out. StarCos30 pads it to 8 octets, so its
    // command has 5 + 8 = 13 octets (0D), while CardOS54 starts from the bare header of 4. The
    // reader matters too: for the KAAN the positions of the old and the new PIN in a change move
    // from 00 and 08 to 01 and 09.
    const struct {
        CardType type;
        const char* pinPath;
        std::string reader, verify, modify;
    } cases[] = {
        {CardType::CardOS54, "3F000101", "Any", "0200000C0602010000000000000400000000200087",
         "02000000000C0603020300000001020000000400000000240087"},
        {CardType::StarCos30, "3F003F01C000", "Any",
         "894704080602010000000000000D000000002000870820FFFFFFFFFFFFFF",
         "8947040008080503020300000001020000001500000000240087102FFFFFFFFFFFFFFF2FFFFFFFFFFFFFFF"},
        {CardType::StarCos30, "3F003F01C000", kaan,
         "894704080602010000000000000D000000002000870820FFFFFFFFFFFFFF",
         "8947040109080503020300000001020000001500000000240087102FFFFFFFFFFFFFFF2FFFFFFFFFFFFFFF"},
        {CardType::SecCos5, "3F00AB00C500", "Any", "0200000C0602010000000000000400000000200087",
         "02000000000C0603020300000001020000000400000000240087"},
        {CardType::StarCos37DTrust, "D27600006601", "Any", "0200040C060201000000000000050000000020008700",
         "02000000000C0503020300000001020000000400000000240087"},
        {CardType::TCOS30V2, "D2760000030102", "Any",
         "0200040F05"
         "0201000000000000"
         "0400000000200087",
         "0200000000080403020300000001020000000400000000240087"},
        {CardType::SetCos442, "3F0050164B02", "Any",
         "020800080602010000000000000D0000000020008708" + std::string(16, '0'),
         "020800000808060302030000000102000000150000000024008710" + std::string(32, '0')},
        {CardType::Micardo21, "3F0040160013", "Any", "020000080602010000000000000400000000200087",
         "02000000080806030203000000010200000015000000002400871000000000000000000000000000000000"},
    };
    // These are the codes that the reader hands out itself in its answer to 0x42000D48: 0B is 11,
    // 0C is 12, 0D is 13 and 0F is 15. PinPad has to take them from there.
    constexpr uint32_t verifyStart = 11, finish = 12, modifyStart = 13, keys = 15;
    for (const auto& [type, pinPath, name, verify, modify] : cases) {
        std::vector<std::string> requests;
        // Each question for a key takes one octet from the front. Verifying must stop at the first
        // 0D and leave the rest untouched, so that 2B2B0D is all that onKey hears of.
        std::string typed = "2B2B0D2B0D2B0D";  // two digits, then the others of a change
        reader.name = name;
        reader.control = [&](uint32_t code, ByteView input) -> std::optional<Bytes> {
            if (code == 0x42000D48)
                return fromHex("01040000000B 02040000000C 03040000000D 04040000000C 05040000000F");
            if (code == keys) {
                const Bytes key = fromHex(typed.substr(0, 2));
                typed.erase(0, 2);
                return key;
            }
            // The card's refusal of a wrong PIN, with two attempts left. It must reach the caller
            // unchanged.
            if (code == finish) return fromHex("63C2");
            // Verifying comes first and changing second, hence requests[0] and requests[1] below.
            if (code == verifyStart || code == modifyStart) requests.push_back(toHex(input));
            return Bytes();
        };
        const auto card = open(type);
        PinPad pad(*card);
        std::string pressed;
        const auto onKey = [&](uint8_t key) { pressed += toHex(Bytes{key}); };
        const auto answer = pad.verify(pinPath, 0x87, onKey);
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->status, 0x63C2);
        EXPECT_EQ(pressed, "2B2B0D");
        typed = "2B0D2B0D2B0D";
        ASSERT_TRUE(pad.modify(pinPath, 0x87));
        // All three entries were asked for: the old PIN, the new one and its repetition.
        EXPECT_EQ(typed, "");
        EXPECT_EQ(requests[0], start + verify);
        EXPECT_EQ(requests[1], start + modify);
    }
}

TEST_F(Card, KnowsWhatTheReaderCanDo) {
    // Three entries, each made of a tag, the length 04 and a code of four octets. Tags 06 and 07
    // make a PIN pad, and 20 is the one for PACE.
    Bytes features = fromHex("06 04 42 33 00 06 07 04 42 33 00 07 20 04 42 33 00 20");
    reader.control = [&](uint32_t, ByteView) { return features; };
    const auto cardOS = open(CardType::CardOS60);
    EXPECT_TRUE(cardOS->readerFeatures().hasPinPad());
    EXPECT_EQ(cardOS->readerFeatures().executePace, 0x42330020u);
    // The last entry is now one octet short, which discards the whole list, though 06 and 07 are
    // still intact. The same card object sees the change, so the reader is asked each time.
    features.pop_back();
    EXPECT_FALSE(cardOS->readerFeatures().hasPinPad());
}

}
