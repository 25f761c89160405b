#include "pinwindow/PinWindow.h"

#include <openssl/crypto.h>
#include <wx/app.h>
#include <wx/msgdlg.h>

#include <future>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/ModuleTexts.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "pinwindow/PinDialogs.h"

using Params = CordelCryptoSSL::FPINDialogCallBackParams;

namespace {

wxString moduleText(int id) {
    return wxString::FromUTF8(CordelCryptoSSL::GetModuleText(id));
}

CMyDialog* prompt = nullptr;  // while a reader takes a PIN; one at a time

bool enterPin(Params& params) {
    CInputBox box(wxString::FromUTF8(params.text), moduleText(10), moduleText(11));
    if (box.ShowModal() != wxID_OK) return false;
    params.pin = box.GetText().ToStdString(wxConvISO8859_1);  // cards take an octet for each character
    return true;
}

bool showError(const Params& params) {
    const bool asks = params.errorKind == Params::wrongPin;
    wxMessageDialog box(nullptr, asks ? "Falscher PIN. Neu eingegeb?" : wxString::FromUTF8(params.text),
                        moduleText(300),
                        wxSTAY_ON_TOP | (asks ? wxYES_NO | wxICON_QUESTION : wxOK | wxICON_ERROR));
    if (asks) box.SetYesNoLabels("Wiederholen", moduleText(11));
    return box.ShowModal() == wxID_YES;
}

bool handle(Params& params) {
    switch (params.action) {
        case Params::show:
        case Params::askAgain:
            if (!params.isPinPad) return enterPin(params);
            if (!prompt) prompt = new CMyDialog(wxString::FromUTF8(params.readerName));
            prompt->UpdateText(wxString::FromUTF8(params.text));
            return true;
        case Params::newText:
            if (prompt) prompt->UpdateText(wxString::FromUTF8(params.text));
            return true;
        case Params::key:
            if (prompt) prompt->ShowKey(params.keyEvent == Params::digitEntered);
            return true;
        case Params::close:
            if (prompt) prompt->Destroy();
            prompt = nullptr;
            return true;
        case Params::error:
            return showError(params);
    }
    return false;
}

// What only tells something waits for nobody: the reader takes a PIN meanwhile, and the main thread may wait
// for the card.
bool wantsAnswer(const Params& params) {
    return params.action == Params::error || !params.isPinPad;
}

bool isRunning() {
    return wxTheApp && wxTheApp->IsMainLoopRunning();
}

// Windows belong to the main thread, so others hand over and wait. The application may end meanwhile, and
// then nobody answers: what is handed over must outlive that.
bool show(Params* params) {
    if (!isRunning()) return false;
    if (wxIsMainThread()) return handle(*params);
    struct Request {
        Params params;
        std::promise<bool> answer;
        ~Request() { OPENSSL_cleanse(params.pin.data(), params.pin.size()); }
    };
    const auto request = std::make_shared<Request>();
    request->params = *params;
    std::future<bool> answer = request->answer.get_future();
    wxTheApp->CallAfter([request] { request->answer.set_value(handle(request->params)); });
    if (!wantsAnswer(*params)) return true;
    while (answer.wait_for(std::chrono::milliseconds(200)) != std::future_status::ready)
        if (!isRunning()) return false;
    params->pin = request->params.pin;
    return answer.get();
}

}

void RegisterPinWindow() {
    CordelCryptoSSL::config().pinWindow = show;
}
