// The windows in which people enter PINs, asked by the smart-card module from a thread of its own.
#include "pinwindow/PinWindow.h"

#include <gtest/gtest.h>
#include <wx/app.h>
#include <wx/modalhook.h>
#include <wx/msgdlg.h>

#include <thread>

#include "crypto-ssl/SignMessageSSLM.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "crypto-ssl/cards/PinPad.h"
#include "pinwindow/PinDialogs.h"
#include "tests/lab/ScriptedReader.h"

using namespace CordelCryptoSSL;

namespace {

// Stands in for the person at the screen. wx calls Enter before it shows a modal dialog, and a
// result other than wxID_NONE becomes the answer without the dialog being shown. The hook works
// from construction to destruction.
struct Operator : wxModalDialogHook {
    std::vector<wxString> read;
    int answer = wxID_OK;
    wxString typed = "123456";

    Operator() { Register(); }
    ~Operator() override { Unregister(); }
    int Enter(wxDialog* dialog) override {
        if (const auto* message = dynamic_cast<wxMessageDialogBase*>(dialog)) {
            read.push_back(message->GetMessage());
            return wxID_YES;
        }
        for (wxWindow* child : dialog->GetChildren())
            if (auto* field = dynamic_cast<wxTextCtrl*>(child)) field->SetValue(typed);
        return answer;
    }
};

// Runs the work beside a running application.
struct Application : wxApp {
    std::function<void()> work;

    static Application& start() {
        static int argc = 1;
        static char name[] = "test", *argv[] = {name, nullptr};
        // wxEntryCleanup() deletes this object, so the reference that start() gives is dead after
        // it.
        auto* application = new Application;
        wxApp::SetInstance(application);
        EXPECT_TRUE(wxEntryStart(argc, argv));
        // Otherwise wx ends the main loop with the last top-level window, while work may still be
        // running.
        application->SetExitOnFrameDelete(false);  // it has no window of its own
        return *application;
    }

    int OnRun() override {
        std::thread worker;
        // Queued so that the worker starts only once the main loop runs. Its last step queues the
        // exit for the main thread, behind the calls that work has queued, so these still run
        // before the loop ends.
        CallAfter([&] {
            worker = std::thread([this] {
                work();
                CallAfter([this] { ExitMainLoop(); });
            });
        });
        const int result = wxApp::OnRun();
        worker.join();
        return result;
    }
};

wxString shownText() {
    wxString text;
    for (const wxWindow* window : wxTopLevelWindows)
        for (const wxWindow* child : window->GetChildren())
            if (const auto* label = dynamic_cast<const wxStaticText*>(child)) text += label->GetLabel() + "|";
    return text;
}

TEST(PinWindow, TakesAPinOnlyWhileTheApplicationRuns) {
    lab::ScriptedReader reader(std::make_shared<lab::VirtualCard>("3B00"));
    const CSC_Profile_Base card(CardType::CardOS54, reader.connect(reader.name));
    const auto ask = [&] { return CPIN_Interface(card, CPIN_Interface::keyboard).AskPIN("PIN?"); };
    RegisterPinWindow();
    // The window is registered, but no main loop runs to show it, so the call must return without
    // a PIN instead of waiting.
    EXPECT_FALSE(ask());

    Application& application = Application::start();
    Operator person;
    wxString typing, cleared;
    application.work = [&] {
        EXPECT_EQ(ask(), "123456");
        person.answer = wxID_CANCEL;
        EXPECT_FALSE(ask());

        CPIN_Interface pad(card, CPIN_Interface::pinPad);
        pad.ShowPrompt("On the reader");
        pad.OnKey(PinPad::digit);
        pad.OnKey(PinPad::digit);
        // Queued between the keys, this snapshot sees two stars and the next one none. Windows may
        // be looked at only on the main thread.
        application.CallAfter([&] { typing = shownText(); });
        pad.OnKey(PinPad::clear);
        application.CallAfter([&] { cleared = shownText(); });
        using Params = FPINDialogCallBackParams;
        EXPECT_TRUE(pad.ShowError(Params::wrongPin, "PIN is wrong."));
        // Operator answers yes to this box too, but a blocked PIN must not lead to another try.
        EXPECT_FALSE(pad.ShowError(Params::blockedPin, "Blocked"));
    };
    application.OnRun();
    EXPECT_EQ(typing, "On the reader|**|");
    EXPECT_EQ(cleared, "On the reader||");
    EXPECT_EQ(person.read, (std::vector<wxString>{"Falscher PIN. Neu eingegeb?", "Blocked"}));
    wxEntryCleanup();
}

// The windows belong to the main thread, which may need the card itself.
class PinWindows : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(OnTheReader, PinWindows, testing::Bool());

TEST_P(PinWindows, NobodyStandsStillWhileAPinIsTyped) {
    const auto card = std::make_shared<lab::SignatureCard>();
    const auto reader = std::make_shared<lab::ScriptedReader>(card);
    if (GetParam())
        reader->control = [&](uint32_t code, ByteView) -> std::optional<Bytes> {
            constexpr uint32_t verify = 0x42330006;
            if (code != verify) return lab::fromHex("06 04 42 33 00 06");
            // Longer than the 300 ms below, so the main thread wants the card while the PIN is
            // still being entered here.
            std::this_thread::sleep_for(std::chrono::milliseconds(600));
            return card->answer(lab::fromHex("00 20 00 87 06 39 38 37 36 35 34"));
        };
    setCardService(reader);
    RegisterPinWindow();
    Application& application = Application::start();
    Operator person;
    person.typed = lab::SignatureCard::pin;
    const auto sign = [](const char* pin) {
        int error = 0;
        // An empty PIN makes the module ask for it. The key is closed after a failure too, and
        // signing is tried only if opening gave no error.
        unsigned long* const key = CSignMessage::OpenSSLKey(0, 0, pin, "", error);
        Bytes value;
        if (!error) error = CSignMessage::SignBlobSSLRaw(Bytes(32, 7), true, 1, key, value);
        CSignMessage::CloseSSLKey(key);
        return error;
    };
    int mine = -1, others = -1;
    application.work = [&] {
        // The main thread sleeps and signs within one event, so it serves no window meanwhile. If
        // the worker held the card while waiting for its window, both would wait forever.
        application.CallAfter([&] {
            std::this_thread::sleep_for(
                std::chrono::milliseconds(300));  // the other one waits for its window
            mine = sign(lab::SignatureCard::pin);
        });
        others = sign("");
    };
    application.OnRun();
    // The card signs once, however often it got its PIN before: who signs first may take that from the other.
    constexpr int tooLate = CSignMessage::notByCard;
    // Both may succeed, or either one may come too late, but not both.
    EXPECT_TRUE(mine == 0 || (mine == tooLate && others == 0)) << mine << " " << others;
    EXPECT_TRUE(others == 0 || others == tooLate) << others;
    wxEntryCleanup();
    // The reader's control function refers to a local of this test, so the reader must not stay in
    // service after it.
    setCardService(nullptr);
}

}
