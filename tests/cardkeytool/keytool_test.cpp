// The windows of the key tool, with a card that remembers what it was told.
#include "cardkeytool/KeyToolDlg.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <wx/app.h>
#include <wx/modalhook.h>
#include <wx/msgdlg.h>

#include "platform/Settings.h"
#include "platform/TerminalKey.h"
#include "tests/lab/CardReader.h"
#include "tests/lab/Lab.h"

using lab::Bytes, lab::fromHex, lab::toHex;
using testing::ElementsAre, testing::IsEmpty;

namespace {

class TcosCard : public lab::VirtualCard {
public:
    static constexpr const char* pin = "123456";
    int triesLeft = 3;
    bool refusesKey = false;

    TcosCard() : VirtualCard("3B BF 96 00 81 31 FE 5D 00 64 04 11 03 01 31 C0 73 F7 01 D0 00 90 00 7D") {
        files["3F002F02"] = fromHex("5A 0A 89 49 01 72 00 00 12 34 56 78");
        files["3F00DF01C000"] = {};
        records["3F004500"] = std::vector<Bytes>(5, Bytes(128));
    }

protected:
    std::optional<Bytes> handle(const Command& command) override {
        if (command.ins == 0x22) return status(refusesKey ? 0x6982 : 0x9000);
        if (command.ins != 0x20) return {};
        if (!triesLeft) return status(0x6983);
        if (!command.data.empty()) {
            if (platform::textOf(command.data) == pin) return status(0x9000);
            --triesLeft;
        }
        return status(static_cast<uint16_t>(0x63C0 + triesLeft));
    }
};

// Answers what would wait for a person.
struct Operator : wxModalDialogHook {
    std::vector<std::string> pins;  // to be entered one after the other; then the operator gives up
    std::vector<wxString> read;

    Operator() { Register(); }
    ~Operator() override { Unregister(); }

    int Enter(wxDialog* dialog) override {
        if (const auto* message = dynamic_cast<wxMessageDialogBase*>(dialog)) {
            read.push_back(message->GetMessage());
            return wxID_OK;
        }
        if (pins.empty()) return wxID_CANCEL;
        auto* field = dynamic_cast<wxTextCtrl*>(dialog->FindWindow(CPinDialog::Pin));
        field->SetValue(pins.front());
        pins.erase(pins.begin());
        return wxID_OK;
    }
};

class KeyTool : public testing::Test {
protected:
    static void SetUpTestSuite() {
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        wxApp::SetInstance(new wxApp);
        ASSERT_TRUE(wxEntryStart(argc, argv));
        reader = std::make_unique<lab::CardReader>();
    }
    static void TearDownTestSuite() {
        reader.reset();
        wxEntryCleanup();
    }

    void SetUp() override {
        const std::string key = lab::get().file("terminal.pem").string();
        ASSERT_EQ(lab::run({"openssl", "genpkey", "-algorithm", "RSA", "-pkeyopt", "rsa_keygen_bits:1024",
                            "-out", key})
                      .code,
                  0);
        platform::setHiveFile(platform::Hive::user, lab::get().file("settings"));
        ASSERT_TRUE(platform::writeText("Software\\Vorlund\\Minidriver", "TerminalKey", key));
    }

    static void press(CKeyToolDlg& window, int button) {
        wxCommandEvent pressed(wxEVT_BUTTON, button);
        window.ProcessWindowEvent(pressed);
    }
    static wxListCtrl& readers(CKeyToolDlg& window) {
        return *dynamic_cast<wxListCtrl*>(window.FindWindow(CKeyToolDlg::Readers));
    }
    void write(CKeyToolDlg& window) {
        readers(window).SetItemState(1, wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);  // the first reader
        card->forget();
        press(window, CKeyToolDlg::Write);
    }

    static inline std::unique_ptr<lab::CardReader> reader;
    std::shared_ptr<TcosCard> card = std::make_shared<TcosCard>();
    Operator person;
};

TEST_F(KeyTool, WritesTheKeyAfterTheRightPin) {
    reader->insert(card);
    CKeyToolDlg window;
    ASSERT_EQ(readers(window).GetItemCount(), 2);
    const auto column = [&](int number) { return readers(window).GetItemText(1, number); };
    EXPECT_EQ(column(1), "T-COS 3.0");
    EXPECT_EQ(column(2), "8949017200001234567");
    EXPECT_EQ(column(3), "false");
    EXPECT_EQ(readers(window).GetItemText(0, 1), "unknown card");

    const Bytes modulus = platform::terminalModulus();
    card->records["3F004500"][4] = modulus;  // as the card has it afterwards
    person.pins = {"000000", TcosCard::pin};
    write(window);
    EXPECT_THAT(person.read, ElementsAre("Falsche Pin!", "Vorlund Key erfolgreich geschrieben!"));
    EXPECT_EQ(column(3), "true");
    auto commands = card->commands();
    const std::string verify = "0020000006313233343536", master = "00A40000023F00FF";
    const auto verified = std::ranges::find(commands, verify);
    ASSERT_GT(commands.end() - verified, 1);
    EXPECT_EQ(verified[1], "002281A48F8301777F498189818180" + toHex(modulus) + "8203010001");
    commands.resize(8);
    EXPECT_THAT(commands, ElementsAre(master, "00A40204022F02FF", "00B0000080", master, "00A40204022F02FF",
                                      "00200000", master, "00A4010402DF01FF"));
}

TEST_F(KeyTool, SaysWhyNothingWasWritten) {
    reader->insert(card);
    CKeyToolDlg window;
    press(window, CKeyToolDlg::Write);
    write(window);  // the operator gives up
    card->refusesKey = true;
    person.pins = {TcosCard::pin};
    write(window);
    card->triesLeft = 1;
    person.pins = {"000000"};
    write(window);
    EXPECT_THAT(person.read,
                ElementsAre(L"Kein Kartenleser ausgewählt!",
                            L"Vorlund Key konnte nicht erfolgreich geschrieben werden!", "Falsche Pin!",
                            "PIN1 ist blockiert!", "Vorlund Key wurde nicht geschrieben!"));

    person.read.clear();
    reader->remove();
    press(window, CKeyToolDlg::Update);
    write(window);
    EXPECT_THAT(person.read, ElementsAre(L"Momentan nur mit TCOS-3 Karten möglich!"));
    EXPECT_THAT(card->commands(), IsEmpty());
}

}
