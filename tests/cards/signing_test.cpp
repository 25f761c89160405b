// What each kind of card is told when it signs and deciphers.
#include <gtest/gtest.h>

#include <regex>

#include "crypto-ssl/cards/CardPin.h"
#include "crypto-ssl/cards/CardSigning.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::toHex, lab::VirtualCard;
using platform::HashAlg;

namespace {

constexpr auto sha1 = HashAlg::sha1, sha256 = HashAlg::sha256, sha384 = HashAlg::sha384,
               sha512 = HashAlg::sha512;

using Commands = std::vector<std::string>;

// Agrees to everything.
struct PatientCard {
    explicit PatientCard(CardType type, int cardSubType = 0) {
        // One data octet, AA, followed by the status 9000. This is why a signature that succeeds
        // reads AA in the tests below.
        virtualCard->answers[""] = "AA 90 00";
        card.emplace(type, reader.connect(reader.name));
        card->cardSubType = cardSubType;
    }
    Commands commands() const { return commands(false); }
    Commands selections() const { return commands(true); }
    // Characters 2 and 3 of the hex text are the instruction octet, and A4 there is a selection.
    // In 002241A4... the instruction is 22 and A4 only a parameter, so that one counts as an
    // ordinary command.
    Commands commands(bool areSelections) const {
        Commands result;
        for (const std::string& command : virtualCard->commands())
            if ((command.substr(2, 2) == "A4") == areSelections) result.push_back(command);
        return result;
    }

    // The order of these members matters: the reader is built from the virtual card, and the
    // constructor's body then connects through the reader. Destruction runs the other way, so the
    // card goes before the reader it was connected through.
    const std::shared_ptr<VirtualCard> virtualCard = std::make_shared<VirtualCard>("3B00");
    lab::ScriptedReader reader{virtualCard};
    std::optional<CSC_Profile_Base> card;
};

std::string repeated(const std::string& text, size_t count) {
    std::string result;
    while (count--) result += text;
    return result;
}

// HASH, INFO and BLOCK stand for the digest, its DigestInfo and that in a padded block of 256 octets.
Commands filledIn(Commands commands, HashAlg hash, size_t length) {
    const std::string digest = repeated("DD", length);
    // Any digest but SHA-1 gets the SHA-256 prefix, so INFO and BLOCK may stand only in rows with
    // one of these two; rows for SHA-384 and SHA-512 use HASH. The lengths are 15 + 20 = 35 octets
    // (23 in hex) and 19 + 32 = 51 (33 in hex).
    const std::string info =
        (hash == sha1 ? "3021300906052B0E03021A05000414" : "3031300D060960864801650304020105000420") + digest;
    // info is hex text, so half its size is its length in octets. With SHA-256 that makes 253 - 51
    // = 202 octets of FF, and 2 + 202 + 1 + 51 = 256 in all. Rows for 1024-bit keys spell out
    // their shorter block themselves: 2 + 90 + 1 + 35 = 128.
    const std::string block = "0001" + repeated("FF", 253 - info.size() / 2) + "00" + info;
    for (std::string& command : commands) {
        // The spaces only make the table readable; the commands recorded by the virtual card have
        // none.
        std::erase(command, ' ');
        command = std::regex_replace(command, std::regex("HASH"), digest);
        command = std::regex_replace(command, std::regex("INFO"), info);
        command = std::regex_replace(command, std::regex("BLOCK"), block);
    }
    return commands;
}

TEST(CardSigning, EachSystemHasItsCommands) {
    struct {
        CardType type;
        // The subtype is set on the card and the profile number on the key, and the two may
        // differ, as in the CardOS50 rows with 77 and 15.
        int cardSubType, profileNumber;
        // The path can decide the command as well as the folder. On CardOS43b with subtype 23,
        // 3F001FFF0102 signs with 2A9E9A and a DigestInfo, while 3F001FFF with the same key
        // reference gets a whole padded block through 2A8086. The SetCos cards are also told the
        // last file of the path, such as 5B05.
        const char* keyPath;
        // Some systems get this octet as it is, others split: StarCos30 is told 80 04 for 0x84. It
        // can also choose the command: under the same TCOS30V2 path 0x80 signs with 2A9E9A and
        // 0x83 with 2A8086.
        uint8_t keyRef;
        // The size shows in the expected answer length at the end of a command. On CardOS50, 2048
        // bits ask for 01 00, which is 256 octets, and 3072 bits for 00 00.
        int keyBits;
        // Where an environment is chosen by number, the digest takes part in the choice: a
        // 2048-bit key on CardOS54 gets 22F319 for SHA-1 and 22F31A for SHA-384.
        HashAlg hash;
        // Empty when the card cannot sign this way. The call must then fail without sending
        // anything but selections, and leave the signature empty.
        Commands expected;
    } const rows[] = {
        // clang-format off
        {CardType::TCOS20, 1, 1, "3F00DF06", 0x81, 2048, sha256, {"00 2A 9E 9A 33 INFO 00"}},
        {CardType::TCOS20, 1, 1, "3F00DF02", 0x81, 1024, sha1, {"00 22 C1 B8 06 80 01 10 84 01 81",
            "00 2A 80 84 80 0001" + repeated("FF", 90) + "00 INFO 00"}},
        {CardType::TCOS30, 3, 3, "3f00df025344", 0x80, 2048, sha256, {"00 2A 9E 9A 00 00 33 INFO 00 00"}},
        {CardType::TCOS30, 3, 3, "3F00DF025344", 0x82, 2048, sha256, {"00 22 41 B8 06 80 01 0A 84 01 82",
            "00 2A 80 86 00 01 01 00 BLOCK 00 00"}},
        {CardType::TCOS30V2, 75, 75, "D2760000030102", 0x80, 256, sha256, {"00 22 41 B6 03 84 01 80",
            "00 2A 9E 9A 00 00 20 HASH 00 00"}},
        {CardType::TCOS30V2, 75, 75, "A000000167455349474E", 0x84, 256, sha256, {
            "00 2A 9E 9A 00 00 20 HASH 00 00"}},
        {CardType::TCOS30V2, 75, 75, "D2760000030102", 0x83, 256, sha256, {"00 2A 80 86 00 00 20 HASH 00 00"}},
        {CardType::TCOS30V2, 75, 75, "D2760000030102", 0x80, 256, sha384, {}},
        {CardType::TCOS30V3, 100, 100, "A000000167455349474E", 0x84, 256, sha384, {
            "00 2A 9E 9A 00 00 30 HASH 00 00"}},
        {CardType::CardOS43b, 23, 23, "3F001FFF0102", 0x02, 2048, sha256, {"00 22 01 B6 03 84 01 02",
            "00 2A 9E 9A 33 INFO 00"}},
        {CardType::CardOS43b, 23, 23, "3F001FFF", 0x02, 2048, sha256, {"00 22 01 B6 03 84 01 02",
            "00 2A 80 86 00 01 01 00 BLOCK 01 00"}},
        {CardType::CardOS43b, 26, 26, "3F00501550724B01", 0x01, 2048, sha256, {"00 22 03 01",
            "00 22 01 B8 03 84 01 01", "00 2A 80 86 00 01 01 00 BLOCK 01 00"}},
        {CardType::CardOS43b, 30, 30, "3F001FFF0102", 0x02, 2048, sha256, {}},
        {CardType::CardOS44, 51, 51, "3F0050", 0x01, 2048, sha256, {"00 22 01 B8 03 83 01 01",
            "00 2A 80 86 00 01 01 00 BLOCK 01 00"}},
        {CardType::CardOS50, 77, 15, "3F001FFF", 0x81, 3072, sha256, {"00 22 F3 09",
            "00 2A 9E 9A 00 00 20 HASH 00 00"}},
        {CardType::CardOS50, 77, 15, "3F001FFF", 0x81, 2048, sha256, {"00 22 F3 09",
            "00 2A 9E 9A 00 00 20 HASH 01 00"}},
        {CardType::CardOS54, 82, 16, "3F000101", 0x02, 2048, sha384, {"00 22 F3 1A",
            "00 2A 9E 9A 00 00 30 HASH 00 00"}},
        {CardType::CardOS54, 82, 16, "3F000101", 0x02, 2048, sha1, {"00 22 F3 19",
            "00 2A 9E 9A 00 00 14 HASH 00 00"}},
        {CardType::CardOS54, 84, 16, "3F000101", 0x02, 256, sha384, {"00 22 F3 21",
            "00 2A 9E 9A 00 00 30 HASH 00 00"}},
        {CardType::CardOS60, 90, 20, "3F000101", 0x02, 2048, sha512, {"00 22 F3 1B",
            "00 2A 9E 9A 00 00 40 HASH 00 00"}},
        {CardType::SetCos441, 9, 9, "3F0050155B005B05", 0x01, 1024, sha1, {
            "00 22 41 B6 07 80 01 00 81 02 5B 05", "00 2A 9E 9A 80 0001" + repeated("FF", 90) + "00 INFO"}},
        {CardType::SetCos442, 0, 0, "3F004B01", 0x01, 2048, sha256, {"00 22 41 B6 07 80 01 00 81 02 4B 01",
            "00 2A 9E 9A 33 INFO"}},
        {CardType::SecCos5, 8, 8, "3F00AB00C500", 0x82, 1536, sha1, {"00 22 41 A4 06 84 01 82 80 01 05",
            "00 88 00 82 23 INFO 00"}},
        {CardType::SecCos5, 8, 8, "3F00AB00C000", 0x01, 1976, sha256, {"00 22 41 AA 04 89 02 14 30",
            "00 22 41 B6 05 89 03 13 23 30", "00 2A 90 A0 22 90 20 HASH 00", "00 2A 9E 9A 00"}},
        {CardType::StarCos30, 6, 6, "3F003F01C000", 0x84, 2048, sha256, {"00 22 41 B6 05 84 03 80 04 00",
            "00 22 41 AA 04 89 02 14 30", "00 22 41 B6 05 89 03 13 23 30", "00 2A 90 A0 22 90 20 HASH",
            "00 2A 9E 9A 00"}},
        {CardType::StarCos30, 6, 6, "3F003F01C000", 0x84, 2048, sha512, {"00 22 41 B6 05 84 03 80 04 00",
            "00 22 41 AA 04 84 03 80 04", "00 22 41 B6 05 84 03 80 04 00", "00 2A 90 A0 42 90 40 HASH",
            "00 2A 9E 9A 00"}},
        {CardType::StarCos30, 6, 6, "3F003F02C500", 0x86, 2048, sha256, {"00 22 41 A4 05 84 03 80 06 00",
            "00 88 00 00 33 INFO 00"}},
        {CardType::StarCos32, 11, 11, "3F003F02C200", 0x85, 2048, sha256, {"00 22 F3 01",
            "00 22 41 A4 06 84 01 85 80 01 05", "00 88 00 00 33 INFO 00"}},
        {CardType::StarCos34, 61, 61, "3F003F04", 0x84, 2048, sha256, {"00 22 41 B6 07 84 01 84 89 02 13 23",
            "00 2A 9E 9A 33 INFO 00"}},
        {CardType::StarCos35, 74, 74, "3F000604C001", 0x84, 2048, sha256, {
            "00 22 41 B6 07 84 01 84 89 02 13 23", "00 2A 9E 9A 33 INFO 00"}},
        {CardType::StarCos37DGN, 89, 89, "D27600006601", 0x86, 2048, sha256, {
            "00 22 41 B6 06 84 01 86 80 01 00", "00 2A 9E 9A 20 HASH 00"}},
        {CardType::StarCos37DTrust, 96, 96, "D27600006601", 0x25, 256, sha1, {
            "00 22 41 B6 0A 84 03 80 25 00 89 03 13 35 10", "00 2A 9E 9A 14 HASH 00"}},
        {CardType::StarCos37DTrust, 95, 95, "D27600006601", 0x11, 2048, sha512, {
            "00 22 41 B6 0A 84 03 80 11 00 89 03 13 33 50", "00 2A 9E 9A 00 00 40 HASH 00 00"}},
        {CardType::Micardo21, 2, 2, "3F0040160050", 0x50, 1024, sha1, {"00 22 41 B6 05 83 03 80 50 00",
            "00 2A 9E 9A 23 INFO"}},
        // clang-format on
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(cardTypeName(row.type)) + " " + row.keyPath);
        // A new card for each row, so that nothing remembered from the row before can save a
        // command that is expected here.
        PatientCard patient(row.type, row.cardSubType);
        FCardKeyEntry key;
        key.profileNumber = row.profileNumber;
        key.keyPath = row.keyPath;
        key.keyRef = row.keyRef;
        key.keyBits = row.keyBits;
        const size_t length = platform::digestSize(row.hash);
        Bytes signature;
        const auto result =
            CardSigning(*patient.card, key).SCSignData(row.hash, Bytes(length, 0xDD), true, signature);
        // Selections are left out here, since the next test checks them by themselves.
        EXPECT_EQ(patient.commands(), filledIn(row.expected, row.hash, length));
        EXPECT_EQ(result, row.expected.empty() ? SC_CMD_FAILED : SC_OK);
        EXPECT_EQ(toHex(signature), row.expected.empty() ? "" : "AA");
    }
}

// Selecting a folder anew makes a card forget its PIN; without its folder selected, it signs with another
// key.
TEST(CardSigning, AKeyIsSelectedOnlyWhenItMustBe) {
    const struct {
        CardType type;
        int profileNumber;
        // In the first three rows the PIN and the key share a path. In the TCOS20 row they are
        // different files, 4331 and 5331, in the same folder DF06.
        const char *keyPath, *pinPath;
        // After the PIN, nothing or just the key's own file needs selecting. After a move to the
        // master file, the whole path is walked again: for TCOS20 that is 3F00, DF06 and 5331 in
        // turn.
        Commands afterPin, afterAnotherKey;
    } rows[] = {
        {CardType::CardOS50, 15, "3F001FFF", "3F001FFF", {}, {"00A4000400", "00A40104021FFF00"}},
        {CardType::CardOS54, 16, "3F000101", "3F000101", {}, {"00A4000400", "00A4010402010100"}},
        {CardType::CardOS60, 20, "D27600006601", "D27600006601", {}, {"00A4040406D2760000660100"}},
        {CardType::TCOS20,
         15,
         "3F00DF065331",
         "3F00DF064331",
         {"00A40200025331FF"},
         {"00A40000023F00FF", "00A4010002DF06FF", "00A40200025331FF"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(cardTypeName(row.type));
        PatientCard patient(row.type);
        FCardKeyEntry key;
        key.profileNumber = row.profileNumber;
        key.keyPath = row.keyPath;
        key.pinPath = row.pinPath;
        // The record is cleared first, so the result holds only the selections of this one
        // signature and not those made for the PIN or by SCSelectMF.
        const auto selectionsToSign = [&] {
            patient.virtualCard->forget();
            Bytes signature;
            CardSigning(*patient.card, key).SCSignData(sha256, Bytes(32), false, signature);
            return patient.selections();
        };
        patient.card->isProtectedByReader = true;
        // Verifying leaves the card in the PIN's folder, which is where the first signature has to
        // carry on from.
        CardPin(*patient.card, row.pinPath, 0x81, "", 0).Verify("123456", false);
        EXPECT_EQ(selectionsToSign(), row.afterPin);
        // Takes the card out of the key's folder, as work with a key elsewhere would.
        patient.card->SCSelectMF();
        EXPECT_EQ(selectionsToSign(), row.afterAnotherKey);
    }
}

// The card remembers what it was told, until a signature fails or another digest or key is wanted.
TEST(CardSigning, AnEnvironmentIsSetAgainOnlyWhenItMustBe) {
    PatientCard patient(CardType::StarCos35);
    FCardKeyEntry key;
    key.keyPath = "3F000604C001";
    key.keyRef = 0x84;
    key.keyBits = 2048;
    CardSigning signing(*patient.card, key);
    // Changed only after the first CardSigning was built. The checks below count on the two using
    // different keys, 0x84 and 0x82, on the same card.
    key.keyRef = 0x82;
    CardSigning other(*patient.card, key);
    const auto commandsFor = [&](HashAlg hash, CardSigning* with = nullptr) {
        patient.virtualCard->forget();
        Bytes signature;
        (with ? *with : signing).SCSignData(hash, Bytes(platform::digestSize(hash)), false, signature);
        Commands starts;
        // The first eight hex digits are the command's header. They tell setting an environment
        // from signing, whatever digest or key reference follows.
        for (const std::string& command : patient.commands()) starts.push_back(command.substr(0, 8));
        return starts;
    };
    const Commands both{"002241B6", "002A9E9A"}, one{"002A9E9A"};
    EXPECT_EQ(commandsFor(sha256), both);
    EXPECT_EQ(commandsFor(sha256), one);
    EXPECT_EQ(commandsFor(sha512), both);
    EXPECT_EQ(commandsFor(sha512, &other), both);
    // The same CardSigning already set this environment two steps ago, but the other key has
    // replaced it on the card since. What is remembered must therefore belong to the card and not
    // to each CardSigning.
    EXPECT_EQ(commandsFor(sha512), both);
    patient.card->startAnew();  // another program may have set one
    EXPECT_EQ(commandsFor(sha512), both);
    patient.virtualCard->answers[""] = "6985";
    // The environment still counts as set when this signature starts, so only the signing command
    // goes out, and it is not repeated after the refusal. The failure shows in the next call,
    // which has to set the environment again.
    EXPECT_EQ(commandsFor(sha512), one);
    patient.virtualCard->answers[""] = "AA9000";
    EXPECT_EQ(commandsFor(sha512), both);
}

TEST(CardSigning, EachSystemDeciphersInItsOwnWay) {
    // The block is 01 02 ... ; UP stands for it, DOWN for its octets in reverse.
    struct {
        CardType type;
        size_t length;
        // The length octets show whether an extra octet leads the block. TCOS20 sends 80, the bare
        // 128 octets; SetCos441 sends 81, which is 129 with a leading 00; CardOS54 sends 01 01,
        // which is 257 with a leading 81. The last row is empty because that system is sent no
        // command at all.
        Commands expected;
    } const rows[] = {
        // clang-format off
        {CardType::TCOS20, 128, {"00 22 C1 B8 06 80 01 10 84 01 81", "00 2A 80 84 80 DOWN 00"}},
        {CardType::TCOS30, 256, {"00 22 41 B8 06 80 01 0A 84 01 81", "00 2A 80 86 00 01 01 00 DOWN 00 00"}},
        {CardType::CardOS43b, 256, {"00 22 41 B8 03 83 01 81", "00 2A 80 86 00 01 01 00 UP 00 00"}},
        {CardType::CardOS44, 256, {"00 22 41 B8 03 83 01 81", "00 2A 80 86 00 01 01 00 DOWN 01 01"}},
        {CardType::CardOS54, 256, {"00 22 F3 04", "00 22 41 B8 03 83 01 81", "00 2A 80 86 00 01 01 81 UP 00 00"}},
        {CardType::SetCos441, 128, {"00 22 41 B8 07 80 01 00 81 02 5B 05", "00 2A 80 86 81 00 DOWN"}},
        {CardType::SecCos5, 192, {"00 22 41 B8 06 84 01 81 80 01 1A", "00 2A 80 86 C1 81 DOWN 00"}},
        {CardType::StarCos34, 256, {"00 22 41 B8 03 84 01 81", "00 2A 80 86 00 01 01 81 DOWN 00 00"}},
        {CardType::StarCos37DTrust, 256, {"00 22 41 B8 03 84 01 81", "00 2A 80 86 00 01 01 81 UP 00 00"}},
        {CardType::Micardo21, 128, {"00 22 41 AA 05 83 03 80 81 00", "00 2A 80 86 81 00 DOWN"}},
        {CardType::TCOS30V2, 256, {}},
        // clang-format on
    };
    FCardKeyEntry key;
    // The last file, 5B05, is what SetCos441 is expected to be told; the other rows name the key
    // by keyRef or not at all.
    key.keyPath = "3F005B05";
    key.keyRef = 0x81;
    const auto decipher = [&](CardType type, size_t length) {
        PatientCard patient(type);
        Bytes block(length), plain;
        // The octets rise so that a reversed block differs from the original. The cast wraps at
        // the end of a long block: in 256 octets the last two are FF and 00.
        for (size_t i = 0; i < length; ++i) block[i] = static_cast<uint8_t>(i + 1);
        CardSigning(*patient.card, key).SCDecipher(block, plain);
        return std::pair(patient.commands(), block);
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(cardTypeName(row.type));
        const auto [commands, block] = decipher(row.type, row.length);
        Commands expected = row.expected;
        for (std::string& command : expected) {
            std::erase(command, ' ');
            command =
                std::regex_replace(command, std::regex("DOWN"), toHex(Bytes(block.rbegin(), block.rend())));
            command = std::regex_replace(command, std::regex("UP"), toHex(block));
        }
        EXPECT_EQ(commands, expected);
    }

    // With its leading octet the block has 257 octets, more than the 255 a short command can
    // carry, so this card gets it in two parts after the environment.
    const Commands chained = decipher(CardType::StarCos30, 256).first;
    // The lines below index into the list, so a wrong count has to end the test here.
    ASSERT_EQ(chained.size(), 3u);
    // Class 10 announces that more follows. F9 is 249 octets: the leading 00 and the first 248 of
    // the reversed block, which starts with the 00 from its end.
    EXPECT_EQ(chained[1].substr(0, 14), "102A8086F90000");  // the block ends with 00
    // The remaining 256 - 248 = 8 octets, under the plain class 00 that closes the chain. No
    // leading octet is repeated, and the final 00 asks for the answer.
    EXPECT_EQ(chained[2],
              "002A808608"
              "0807060504030201"
              "00");
}

}
