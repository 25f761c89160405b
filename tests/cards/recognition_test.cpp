// Every kind of card is known by its answer to reset, and its certificates, keys and PINs by its files.
#include <gtest/gtest.h>

#include <sstream>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Reader.h"
#include "tests/lab/Lab.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;
using lab::fromHex, lab::toHex, lab::VirtualCard;

namespace {

// Tag, length and content
Bytes element(uint8_t tag, const Bytes& content) {
    // The length takes a single byte, so the content must stay below 128 bytes, where DER changes
    // to a longer form. For example, element(0x04, {7}) gives 04 01 07.
    Bytes result{tag, static_cast<uint8_t>(content.size())};
    result.insert(result.end(), content.begin(), content.end());
    return result;
}
Bytes text(uint8_t tag, const std::string& content) {
    return element(tag, Bytes(content.begin(), content.end()));
}
// Puts elements side by side, as the members of a sequence. An empty part adds nothing, which is
// how optional members are left out.
Bytes joined(std::initializer_list<Bytes> parts) {
    Bytes result;
    for (const Bytes& part : parts) result.insert(result.end(), part.begin(), part.end());
    return result;
}

// Fourteen bytes: 30 0C around 30 0A and ten bytes of filler. The lengths are right, so it can be
// read from a card like a certificate, but it holds no name and no key. The key sizes that the
// cases expect can't come from it.
const Bytes certificate = element(0x30, element(0x30, Bytes(10, 0x05)));

// Builds what PKCS #15 cards say about themselves: version, serial number, maker if there is one,
// label and flags. Several cases share an answer to reset and differ in the label, so its exact
// text decides what is expected.
Bytes tokenInfo(const std::string& label, const std::string& maker = "",
                const std::string& serial = "01 02") {
    return element(0x30, joined({element(0x02, {0}), element(0x04, fromHex(serial)),
                                 maker.empty() ? Bytes() : text(0x0C, maker), text(0x80, label),
                                 element(0x03, {4, 0x10})}));
}

// One card and what should be found on it. The test builds the card from atr, certificates and
// more, then compares type, cardSubType and entries. In "SigG Cert 8184 2048 once", 81 is the PIN
// reference, 84 the key reference and 2048 the key size.
struct Case {
    const char *what, *atr;
    CardType type;
    std::vector<std::string> certificates;  // their files
    std::function<void(VirtualCard&)> more;
    int cardSubType;
    // For each key or certificate "label pinRef keyRef bits", with "once" when its PIN is good for one
    // signature
    std::vector<std::string> entries;
};

// GoogleTest finds this by the namespace of Case, so it has to stay in the same one. Without it, a
// failing case would be shown as raw bytes.
void PrintTo(const Case& card, std::ostream* out) {
    *out << card.what;
}

std::string describe(const FCardKeyEntry& entry) {
    std::ostringstream text;
    text << entry.label << ' ' << toHex(Bytes{entry.pinRef, entry.keyRef}) << ' ' << entry.keyBits
         << (entry.singleSign ? " once" : "");
    return text.str();
}

// Puts the card into a new reader, which replaces the one before, and reads it. The reader stays
// in place afterwards, so tests can go on to ask CReader about the same card. A null card gives an
// empty reader.
std::shared_ptr<CSC_Profile> probe(std::shared_ptr<VirtualCard> card) {
    setCardService(std::make_shared<lab::ScriptedReader>(std::move(card)));
    return CReader().GetSCProfile(0);
}

class Recognition : public testing::TestWithParam<Case> {
protected:
    void SetUp() override {
        config().logFile = lab::get().file("md.log");
        config().language = ConfigSC::English;
    }
    void TearDown() override { setCardService(nullptr); }
};

TEST_P(Recognition, FindsWhatIsOnTheCard) {
    const Case& expected = GetParam();
    const auto card = std::make_shared<VirtualCard>(expected.atr);
    card->oldStyle = expected.type == CardType::TCOS20 || expected.type == CardType::Micardo21 ||
                     expected.type == CardType::SetCos441;
    card->answers["00CA0181"] = "0000000000000000 0102030405060708 9000";
    for (const std::string& path : expected.certificates) card->files[path] = certificate;
    // This runs last so that a case can replace what was set above, as the Micardo case does with
    // one of its certificates.
    if (expected.more) expected.more(*card);

    const auto found = probe(card);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->card().GetCardType(), expected.type);
    EXPECT_EQ(found->cardSubType, expected.cardSubType);
    std::vector<std::string> entries;
    for (size_t i = 0; i < found->entries.size(); ++i) {
        const FCardKeyEntry& entry = found->entries[i];
        entries.push_back(describe(entry));
        EXPECT_TRUE(found->readCert(static_cast<int>(i))) << entry.label;
        // Each entry with a key needs a PIN object that matches its path and reference, or nobody
        // could use the key. Certificates of authorities have no key and are excused.
        const bool hasPin = found->FindPinObject(entry.pinPath, entry.pinRef);
        EXPECT_TRUE(hasPin || entry.keyRef == FCardKeyEntry::noKey) << entry.label;
    }
    EXPECT_EQ(entries, expected.entries);
}

// Records are appended, so their order gives their number. The StarCOS 3.0 case therefore puts two
// records of 00 in front to make the one that matters the third. The path and the bytes are copied
// into the result, which runs only when the test does.
const auto record = [](const char* path, std::vector<const char*> hex) {
    return [=](VirtualCard& card) {
        for (const char* one : hex) card.records[path].push_back(fromHex(one));
    };
};
const auto token = [](const char* path, const char* label, const char* maker = "") {
    return [=](VirtualCard& card) { card.files[path] = tokenInfo(label, maker); };
};

// The five TCOS 2.0 cases share one answer to reset, and their files alone lead to different
// values of cardSubType. The first two TCOS 3.0 cases share one too. Their record starts with 00
// for many signatures and 01 for one, and the second has a file 3F00DF02C500 that must not become
// an entry in its layout.
INSTANTIATE_TEST_SUITE_P(
    Tcos, Recognition,
    testing::Values(Case{"TCOS 2.0 SignTrust",
                         "3BBA96008131865D00640577020331809000AA",
                         CardType::TCOS20,
                         {"3F008000DF01C000", "3F00800082008220"},
                         {},
                         6,
                         {"Qualified Cert 8181 1024", "Auth Cert 8180 1024"}},
                    Case{"TCOS 2.0 Medisign of another authority",
                         "3BBA96008131865D00640577020331809000AA",
                         CardType::TCOS20,
                         {"3F008200C000", "3F008300C000", "3F00DF01C000"},
                         [](VirtualCard& card) { card.files["3F00DF01C00E"] = lab::get().der("ca"); },
                         10,
                         {"SigG Cert 0081 1024", "SigG CA Cert FFFF 1024", "Auth Cert 0081 1024",
                          "Cipher Cert 0081 1024"}},
                    Case{"TCOS 2.0 DATEV",
                         "3BBA96008131865D00640577020331809000AA",
                         CardType::TCOS20,
                         {"3F00DF01C000", "3F003000C500"},
                         {},
                         7,
                         {"SigG Cert 8181 1024", "Auth Cert 0182 1024"}},
                    Case{"TCOS 2.0 QuoVadis",
                         "3BBA96008131865D00640577020331809000AA",
                         CardType::TCOS20,
                         {"3F00DF064331", "3F00DF014371"},
                         {},
                         15,
                         {"Qualified Cert 8181 1024", "Advanced Cert 0082 1024"}},
                    Case{"TCOS 2.0 Telesec",
                         "3BBA96008131865D00640577020331809000AA",
                         CardType::TCOS20,
                         {"3F00DF01C000", "3F00DF064331"},
                         {},
                         1,
                         {"Qualified Cert 8181 1024", "Qualified Cert 8180 1024"}},
                    Case{"TCOS 3.0 for many signatures, with a cipher key",
                         "3BBF96008131FE5D00640411030131C073F701D00090007D",
                         CardType::TCOS30,
                         {"3F00DF01C000", "3F00DF02C000", "3F00DF02C200", "3F00DF02C500"},
                         record("3F00DF015349", {"00 00 00 00 00 00 00 00 00 00 00 00 00 00"}),
                         4,
                         {"SigG Cert 8181 2048", "Signature Cert 0080 2048", "Encoding Cert 0081 2048",
                          "Auth Cert 0082 2048"}},
                    Case{"TCOS 3.0 for one signature, of the other layout",
                         "3BBF96008131FE5D00640411030131C073F701D00090007D",
                         CardType::TCOS30,
                         {"3F00DF01C000", "3F00DF024331", "3F00DF0243B1", "3F00DF02C500"},
                         record("3F00DF015349", {"01 00 00 00 00 00 00 00 00 00 00 00 00 00"}),
                         3,
                         {"SigG Cert 8181 2048 once", "Signature Cert 0080 2048", "Encoding Cert 0081 2048"}},
                    Case{"TCOS 3.0 V2",
                         "3B9F968131FE9D006405A0030431C073F701D000900028",
                         CardType::TCOS30V2,
                         {"3F00DF01C001", "3F00DF02C000"},
                         {},
                         75,
                         {"QES Cert 8184 256 once", "ADS Cert 0380 256 once"}},
                    Case{"TCOS 3.0 V3 for many signatures",
                         "3B9F978131FE5D0064042001C231F873F401E0009000A7",
                         CardType::TCOS30V3,
                         {"3F00DF01C001"},
                         [](VirtualCard& card) {
                             // An application template with an identifier, whose last five bytes
                             // spell ESIGN, and a label. Besides the certificate it is all that
                             // this case puts on the card.
                             card.files["3F002F00"] =
                                 element(0x61, joined({element(0x4F, fromHex("A000000167455349474E")),
                                                       text(0x50, "ESIGN-M")}));
                         },
                         101,
                         {"QES Cert 8184 256"}}));

// Both StarCOS 3.2 cases have the same answer to reset and differ in where their certificates lie,
// which gives cardSubType 11 or 30. Where a record ends in 9F 22 01 01, as in the second of them
// and in the 3.0 case, the signature key is expected to be good for one signature.
INSTANTIATE_TEST_SUITE_P(
    StarCos, Recognition,
    testing::Values(
        Case{"StarCOS 3.0 for one signature",
             "3BBB1800C01031FE4580670412B00304001081052B",
             CardType::StarCos30,
             {"3F003F01C000", "3F003F01C008", "3F003F01C200"},
             record("3F003F010013", {"00", "00", "83 01 84 9F 22 01 01"}),
             6,
             {"SigG Cert 8184 2048 once", "SigG CA Cert FFFF 2048", "Decipher Cert 0193 2048"}},
        Case{"StarCOS 3.2",
             "3B9F9681B1FE451F070064051EB2FF31B0739621FFFF9000FF",
             CardType::StarCos32,
             {"3F003F04C000", "3F003F02C200", "3F003F02C500"},
             {},
             11,
             {"Qualified Cert 8184 2048", "Auth Cert 0182 2048", "Decipher Cert 0183 2048"}},
        Case{"StarCOS 3.2 of the other layout",
             "3B9F9681B1FE451F070064051EB2FF31B0739621FFFF9000FF",
             CardType::StarCos32,
             {"3F003F04C000", "3F003F01C200", "3F003F01C208"},
             record("3F003F040015", {"9F 22 01 01"}),
             30,
             {"Qualified Cert 8184 2048 once", "Decipher Cert 0193 2048"}},
        Case{"StarCOS 3.4, known by its number",
             "3BD818FF81B1FE451F038064041AB403810561",
             CardType::StarCos34,
             {"3F001501C100", "3F001501C101", "3F001501C102", "3F001501C103", "3F001501C104", "3F001501C105"},
             [](VirtualCard& card) {
                 // Tag 5A, length 0A and ten bytes with the number of the card.
                 card.files["3F002F02"] = fromHex("5A 0A 92 76 00 32 10 40 00 00 00 01");
             },
             62,
             {"Auth Cert 0181 2048", "Auth Cert CA FFFF 2048", "Auth Cert CA FFFF 2048",
              "Qualified Cert 8184 2048", "Qualified Cert CA FFFF 2048 once",
              "Qualified Root CA FFFF 2048 once"}},
        Case{"StarCOS 3.5",
             "3BD996FF8131FE458031B8738601E0810522",
             CardType::StarCos35,
             {"3F000604C001", "3F000608C003"},
             {},
             74,
             {"Signing Cert 8184 2048", "Auth Cert 0682 2048"}},
        Case{"StarCOS 3.5 of the other layout",
             "3BD596FF8131FE4580510000000000000000000000000000",
             CardType::StarCos35,
             {"3F000604C000", "3F000608C200"},
             [](VirtualCard& card) { card.answers["A0CA9F67"] = "00 00 00 0C 00 9000"; },
             76,
             {"Signing Cert 8184 2048", "Enc Cert 0682 2048"}},
        Case{"StarCOS 3.7 DGN",
             "3BD396FF81B1FE451F078081052D",
             CardType::StarCos37DGN,
             {"3F000001C006", "3F000002C506"},
             [](VirtualCard& card) {
                 // Maps the identifier of each application to its folder. The two certificates lie
                 // in different folders, so both applications are needed.
                 card.applications = {{"D27600006601", "3F000001"}, {"A000000167455349474E", "3F000002"}};
             },
             89,
             {"Signing Cert 8186 2048", "Auth Cert 0186 2048"}},
        Case{"StarCOS 3.7 D-Trust",
             "3BDA96FF81B1FE451F0780584454522056312E31E2",
             CardType::StarCos37DTrust,
             {"3F0001030201", "3F0001030204"},
             [](VirtualCard& card) {
                 card.applications = {{"D27600006601", "3F000101"}, {"A000000167455349474E", "3F000102"}};
                 // Both certificate files exist, but with this label only the first is expected as
                 // an entry, and with 3072 bits.
                 card.files["3F0001045032"] = tokenInfo("D-TRUST Card 6.4 Std. RSA 3072 e");
             },
             98,
             {"Qualified Cert 8111 3072 once"}}));

// The two 4.3b cases have the same answer to reset, so the label tells them apart: 29 for the
// D-TRUST card and 27 for QSign. The CardOS 5.4 case has two certificate files but one entry,
// while a 5.4 card with another label has two in keys_test.cpp.
INSTANTIATE_TEST_SUITE_P(
    CardOS, Recognition,
    testing::Values(
        Case{"CardOS 4.3b D-Trust",
             "3BF2180002C10A31FE58C80874",
             CardType::CardOS43b,
             {"3F005015430443F1", "3F0050154304C008"},
             [](VirtualCard& card) {
                 // The directory file exists, but a single zero byte can't name any object. So the
                 // entries have to be found without it.
                 card.files["3F0050155031"] = {0};
                 card.files["3F0050155032"] = tokenInfo("D-TRUST card 2.4 2ce", "Siemens");
             },
             29,
             {"Qualified Cert 8102 2048 once", "DS CA Cert FFFF 2048"}},
        Case{"CardOS 4.3b QSign",
             "3BF2180002C10A31FE58C80874",
             CardType::CardOS43b,
             {"3F001003C008"},
             [](VirtualCard& card) {
                 card.files["3F0050155031"] = {0};
                 card.files["3F0050155032"] = tokenInfo("TC QSign", "Siemens");
             },
             27,
             {"Qualified Cert 8101 2048 once"}},
        Case{"CardOS 4.4, old layout",
             "3BD21802C10A31FE58C80D51",
             CardType::CardOS44,
             {"3F0020002001002A", "3F00200020010010"},
             [](VirtualCard& card) { card.files["3F00200020010001"] = {0}; },
             50,
             {"Qualified Cert 8101 2048 once", "Auth Cert 8101 2048"}},
        Case{"CardOS 5.0",
             "3BD218008131FE58C90114",
             CardType::CardOS50,
             {"3F001FFEC001", "3F001FFEC101"},
             [](VirtualCard& card) {
                 card.files["3F0050155031"] = {0};
                 card.files["3F0050155032"] = tokenInfo("D-TRUST Card V3.1 batch100");
             },
             78,
             {"Qualified Cert 8181 2048", "Auth Cert 1112 2048"}},
        Case{"CardOS 5.4 with one key",
             "3BD218008131FE58C90411",
             CardType::CardOS54,
             {"3F0001030201", "3F0001030204"},
             token("3F0001045032", "D-TRUST Card 4.4 Multi ECC"),
             86,
             {"Qualified Cert 8702 2048"}},
        Case{"CardOS 6.0",
             "3BD218008131FE58CB0116",
             CardType::CardOS60,
             {"3F0001030201", "3F0001030204"},
             [](VirtualCard& card) {
                 card.applications = {{"D27600006601", "3F000101"}, {"A000000167455349474E", "3F000102"}};
                 card.files["3F0001045032"] = tokenInfo("D-TRUST Card 5.1 Std. RSA");
             },
             90,
             {"Qualified Cert 8702 2048 once", "Auth Cert 9103 2048 once"}}));

// The two SECCOS cases differ only in the answer about the chip. With a known one the keys have
// 1976 and 1728 bits, otherwise 1536 is expected for both.
INSTANTIATE_TEST_SUITE_P(
    Others, Recognition,
    testing::Values(
        Case{"Micardo 2.1",
             "3B6F00FF0068D276000028FF051E3180009000",
             CardType::Micardo21,
             {"3F004016C000", "3F004016C500"},
             [](VirtualCard& card) {  // wrapped in an attribute
                 // The content is an object identifier of five bytes and then the certificate, so
                 // a reader has to step over the identifier to reach the inner sequence. This
                 // replaces the plain certificate that the test stored under the same path.
                 card.files["3F004016C500"] = element(0x30, joined({fromHex("06 03 55 04 24"), certificate}));
             },
             2,
             {"Qualified Cert 8250 1024 once", "Advanced Cert 0151 1024"}},
        Case{"SECCOS of an unknown chip",
             "3BFF0000FF8131FE4565630000000000000000000000000000",
             CardType::SecCos5,
             {"3F00AB00C000", "3F00AB00C500"},
             {},
             0,
             {"SigG Cert 8101 1536", "Auth Cert 0382 1536"}},
        Case{"SECCOS of a known chip",
             "3BFF0000FF8131FE4565630000000000000000000000000000",
             CardType::SecCos5,
             {"3F00AB00C000", "3F00AB00C500"},
             [](VirtualCard& card) {
                 const std::string chip = "SSI3P3M6E._ 1   ";
                 // The name of the chip has 16 characters, with its blanks, and follows 112 bytes
                 // of zeros. Shortening either part would move it or cut it off.
                 card.answers["00CADF20"] =
                     toHex(Bytes(112, 0)) + toHex(Bytes(chip.begin(), chip.end())) + "9000";
             },
             0,
             {"SigG Cert 8101 1976", "Auth Cert 0382 1728"}}));

// The directories of a card: a certificate, its key and the PIN that guards it, and an authority.
void addDirectories(VirtualCard& card, const std::string& folder, const char* pinPath, const char* keyPath) {
    const auto path = [](const std::string& hex) { return element(0x30, element(0x04, fromHex(hex))); };
    const auto common = [](const char* label, const Bytes& pin) {
        return element(0x30, joined({text(0x0C, label), element(0x03, {6, 0x40}), pin}));
    };
    // These numbers tie the entries together. The key names the PIN by 7, and the certificate
    // carries the same 45 as the key. From the certificate a reader thus gets to the key and on to
    // its PIN.
    const Bytes pinId = element(0x04, {7}), keyId = element(0x04, {0x45});
    const auto certificateEntry = [&](const char* label, const char* file) {
        return element(0x30, joined({common(label, {}), element(0x30, keyId),
                                     element(0xA1, element(0x30, path(file)))}));
    };
    // The first file to be read. It tells where the lists are: private keys in 4400, certificates
    // in 4401, further certificates in 4402 and PINs in 4403. The tags say which is which.
    card.files[folder + "5031"] = joined({element(0xA0, path("4400")), element(0xA4, path("4401")),
                                          element(0xA6, path("4402")), element(0xA8, path("4403"))});
    // The last number is 08 00, which makes 2048 bits, and the 3 becomes the key reference.
    // Together with the PIN reference 83 from the list of PINs, this gives "8303 2048" in the test
    // below.
    card.files[folder + "4400"] =
        element(0x30, joined({common("Key", pinId),
                              element(0x30, joined({keyId, element(0x03, {5, 0x20}), element(0x02, {3})})),
                              element(0xA1, element(0x30, joined({path(keyPath), element(0x02, {8, 0})})))}));
    card.files[folder + "4401"] = certificateEntry("Signer", "4301");
    // This entry carries the same key number as the signer's. Only the list it stands in marks it
    // as an authority's certificate, which must not be given the key.
    card.files[folder + "4402"] = certificateEntry("Authority", "4302");
    card.files[folder + "4403"] = joined(
        {element(0x30,
                 joined({common("Signature PIN", {}), element(0x30, pinId),
                         element(0xA1, element(0x30, joined({element(0x03, {2, 0x0C}), element(0x0A, {1}),
                                                             element(0x02, {6}), element(0x02, {8}),
                                                             element(0x80, {0x83}), path(pinPath)})))})),
         Bytes(20, 0)});  // unused
    card.files[folder + "4301"] = card.files[folder + "4302"] = certificate;
}

TEST_F(Recognition, ReadsTheDirectoriesOfCardsThatHaveSome) {
    const auto signCard = std::make_shared<VirtualCard>("3BF2180002C10A31FE58C80874");
    // The PIN and the key have full paths here, while the lists and certificates are named
    // relative to 3F005015. So 4301 means 3F0050154301.
    addDirectories(*signCard, "3F005015", "3F001FFF", "3F001FFF");
    signCard->files["3F0050155032"] = tokenInfo("SignCard single", "Siemens");
    auto found = probe(signCard);
    ASSERT_EQ(found->entries.size(), 2u);
    const FCardKeyEntry& entry = found->entries[0];
    EXPECT_EQ(describe(entry), "Signer 8303 2048 once");
    EXPECT_EQ(describe(found->entries[1]), "Authority FFFF 1024");  // no PIN is tried for it
    EXPECT_EQ(entry.keyPath, "3F001FFF0101");
    // The directory says "Signature PIN", and the last word is dropped from the name.
    EXPECT_EQ(entry.pinName, "Signature");
    EXPECT_TRUE(found->FindPinObject(entry.pinPath, entry.pinRef));
    EXPECT_TRUE(found->readCert(0) && found->readCert(1));
    EXPECT_EQ(found->GetCardLabel(), "SignCard single");
    signCard->files["3F0050154401"] = Bytes(20, 0);  // no signer's certificate yet
    // Probing again with a new reader makes sure that the changed file is read. A key without a
    // certificate gives no entry, so only the authority is left.
    found = probe(signCard);
    ASSERT_EQ(found->entries.size(), 1u);
    EXPECT_EQ(found->entries[0].label, "Authority");

    // Its application lies in the master file itself.
    const auto setCos = std::make_shared<VirtualCard>("3B9F00801FC30068104405014649534531C800900000");
    setCos->oldStyle = true;
    // The paths are short here, so they have to be completed with the folder of the application:
    // 5016 becomes 3F005016.
    addDirectories(*setCos, "3F00", "0080", "5016");
    setCos->files["3F005032"] = tokenInfo("IDENTITETSKORT");
    found = probe(setCos);
    EXPECT_EQ(found->cardSubType, 9);
    ASSERT_EQ(found->entries.size(), 2u);
    EXPECT_EQ(found->entries[0].keyPath, "3F005016");
    // The directory describes one PIN, so the others of the four don't come from it.
    EXPECT_EQ(found->pins.size(), 4u);
}

TEST_F(Recognition, KnowsWhichDigestsAKeyTakes) {
    struct {
        CSC_Profile::SignAlgo algorithm;
        int cardSubType, digest;
        bool isSupported;
    } const cases[] = {{CSC_Profile::RSASSA_PSS, 78, 2, false}, {CSC_Profile::RSASSA_PSS, 82, 2, true},
                       {CSC_Profile::RSASSA_PSS, 82, 4, false}, {CSC_Profile::ECDSA, 84, 3, false},
                       {CSC_Profile::ECDSA, 91, 0, true},       {CSC_Profile::RSA, 6, 5, true}};
    // This card has no files, but its type is known and so there is a profile. That is enough,
    // since both fields that matter are overwritten for each row. They show that the card decides
    // as well as the algorithm: with RSASSA_PSS, digest 2 is refused for 78 and taken for 82.
    const auto card = probe(std::make_shared<VirtualCard>("3BD218008131FE58C90411"));
    for (const auto& [algorithm, cardSubType, digest, isSupported] : cases) {
        card->signAlgo = algorithm;
        card->cardSubType = cardSubType;
        EXPECT_EQ(card->IsHashAlgoSupported(digest), isSupported) << cardSubType << ' ' << digest;
    }
}

TEST_F(Recognition, KnowsNoOtherCards) {
    struct {
        const char* atr;
        CardType type;
    } const cases[] = {
        {"3BF29800FFC11031FE55C81234", CardType::CardOS401a},  // known, but not supported
        {"3BF2180002C10A31FE58C80875", CardType::none},        // one digit differs
        {"3BF2180002C10A31FE58C808", CardType::none},          // one octet is missing
    };
    for (const auto& [atr, type] : cases) {
        // Without a profile the type can still be known, as in the first row. The other two differ
        // from the CardOS 4.3b answer, which ends in 74, by one digit and by the missing last
        // byte, so nearly the same is not enough for that card.
        EXPECT_FALSE(probe(std::make_shared<VirtualCard>(atr))) << atr;
        EXPECT_EQ(CReader().GetCardType(0), type) << atr;
    }
    // From here on the reader is there but empty. The answer to reset is then shown as dashes, and
    // a reader that doesn't exist has an empty name.
    EXPECT_FALSE(probe(nullptr));
    EXPECT_EQ(CReader().GetATRString(0), "---");
    EXPECT_EQ(CReader().GetReaderName(1), "");
}

}
