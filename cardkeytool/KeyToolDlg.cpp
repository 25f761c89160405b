/*
 * Shows the card readers in a list and writes the terminal's public key onto a chosen TCOS 3.0
 * card. The list is the only store between the steps: FillList puts card type and serial number
 * into its columns, and OnWrite reads them back from there. WriteTo then looks the card up again
 * by its serial number, asks for the PIN through CPinDialog until it is right or the attempt ends,
 * and has CSmartCard write the key. A CSmartCard lives just for one look at a reader or one write,
 * so no connection stays open while the list waits for a click.
 */
#include "cardkeytool/KeyToolDlg.h"

#include <openssl/crypto.h>
#include <wx/artprov.h>
#include <wx/button.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/stattext.h>

#include "cardkeytool/SmartCard.h"

namespace {

constexpr const char* title = "Vorlund Public-Key Writer";
// Has to equal the name of the TCOS30 row in SmartCard.cpp, as OnWrite compares it with the text
// in the list.
constexpr const char* writable = "T-COS 3.0";

void Say(wxWindow* parent, const wchar_t* text, const wxString& caption = title) {
    wxMessageBox(text, caption, wxOK, parent);
}

}

CKeyToolDlg::CKeyToolDlg()
    : wxDialog(nullptr, wxID_ANY, title, wxDefaultPosition, wxDefaultSize,
               wxDEFAULT_DIALOG_STYLE | wxMINIMIZE_BOX) {
    SetIcon(wxArtProvider::GetIcon(wxART_EXECUTABLE_FILE));
    m_readers = new wxListCtrl(this, Readers, wxDefaultPosition, {480, 130}, wxLC_REPORT | wxLC_SINGLE_SEL);
    const std::pair<const char*, int> columns[] = {
        {"Kartenleser", 150}, {"Kartentyp", 90}, {"Seriennummer", 130}, {"Vorlund Key", 90}};
    for (const auto& [name, width] : columns) m_readers->AppendColumn(name, wxLIST_FORMAT_CENTRE, width);

    auto* buttons = new wxBoxSizer(wxHORIZONTAL);
    const auto add = [&](int id, const wchar_t* label, auto&& action) {
        buttons->Add(new wxButton(this, id, label), wxSizerFlags().Border(wxRIGHT));
        Bind(
            wxEVT_BUTTON, [action](wxCommandEvent&) { action(); }, id);
    };
    add(Write, L"Vorlund Public-Key auf die ausgewählte Karte schreiben", [this] { OnWrite(); });
    add(Update, L"Update", [this] { FillList(); });
    add(About, L"&Info über Write_Vorlund_PublicKey...", [this] { OnAbout(); });
    // CKeyToolApp::OnRun compares the result with this code, so this button gives exit code 1,
    // while Esc and the close box give 0.
    add(Quit, L"Beenden", [this] { EndModal(Quit); });

    auto* rows = new wxBoxSizer(wxVERTICAL);
    rows->Add(m_readers, wxSizerFlags(1).Expand().Border());
    rows->Add(buttons, wxSizerFlags().Border());
    SetSizerAndFit(rows);
    SetEscapeId(wxID_CANCEL);  // for the close box; there is no such button that Esc could press
    // Keys other than Esc have to be skipped, or they wouldn't reach the list and the buttons.
    Bind(wxEVT_CHAR_HOOK, [this](wxKeyEvent& key) {
        if (key.GetKeyCode() == WXK_ESCAPE)
            EndModal(wxID_CANCEL);
        else
            key.Skip();
    });
    FillList();
}

void CKeyToolDlg::FillList() {
    m_readers->DeleteAllItems();
    for (const std::string& reader : ListReaders()) {
        CSmartCard card(reader);
        const bool hasKey = card.GetType() == CSmartCard::TCOS30 && card.IsTerminalKeyPresent();
        // Each row goes in at the top, so row 0 is the one to fill and the last reader ends up
        // first.
        m_readers->InsertItem(0, wxString::FromUTF8(reader));
        m_readers->SetItem(0, 1, card.GetCardTypeName());
        m_readers->SetItem(0, 2, card.GetSerialNumber());
        m_readers->SetItem(0, 3, hasKey ? "true" : "false");
    }
}

void CKeyToolDlg::OnAbout() {
    Say(this,
        L"Write_Vorlund_PublicKey Version 1.0\nSchreibt den Schlüssel dieses Servers auf Signaturkarten.",
        L"Info über Write_Vorlund_PublicKey");
}

void CKeyToolDlg::OnWrite() {
    // The search starts before the first row with -1, and -1 also comes back when nothing is
    // selected.
    const long row = m_readers->GetNextItem(-1, wxLIST_NEXT_ALL, wxLIST_STATE_SELECTED);
    if (row < 0) return Say(this, L"Kein Kartenleser ausgewählt!");
    if (m_readers->GetItemText(row, 1) == writable)
        WriteTo(m_readers->GetItemText(row, 2));
    else
        Say(this, L"Momentan nur mit TCOS-3 Karten möglich!");
    // Reads all cards anew, whatever WriteTo did, so the key column shows what is on them now.
    FillList();
}

// The card may be in another reader by now.
void CKeyToolDlg::WriteTo(const wxString& serialNumber) {
    constexpr const wchar_t* notWritten = L"Vorlund Key wurde nicht geschrieben!";
    const auto fail = [this](const wchar_t* text) { Say(this, text, "Fehler"); };

    const auto readers = ListReaders();
    if (readers.empty()) return Say(this, L"Keine angeschlossenen Kartenleser gefunden!");
    for (const std::string& reader : readers) {
        CSmartCard card(reader);
        if (card.GetType() != CSmartCard::TCOS30 || card.GetSerialNumber() != serialNumber) continue;
        // Each round asks the card anew, so wrong PINs end the loop by themselves: an answer of
        // 63C1 shows one try left, and 63C0 after the next miss means blocked and leads out
        // through notWritten.
        while (true) {
            const auto [state, tries] = card.GetPinState();
            if (state == CSmartCard::PinState::Initial) fail(L"NULL-PIN - erst entsperren!");
            if (state == CSmartCard::PinState::Blocked) fail(L"PIN1 ist blockiert!");
            // NoAnswer has no message of its own and shows just this one; Initial and Blocked show
            // theirs first.
            if (state != CSmartCard::PinState::Usable) return fail(notWritten);

            CPinDialog dialog(this, tries ? wxString::Format("noch %d Versuche", *tries) : wxString());
            if (dialog.ShowModal() != wxID_OK) return;
            std::string pin(dialog.GetPin().ToStdString(wxConvISO8859_1));
            if (pin.empty()) return fail(notWritten);
            const bool isRight = card.VerifyPin(pin);
            // Overwrites the characters before the result is looked at, so right and wrong PINs
            // both pass here; a plain fill could be dropped by the optimiser.
            OPENSSL_cleanse(pin.data(), pin.size());
            if (isRight) break;
            fail(L"Falsche Pin!");
        }
        if (!card.WriteTerminalKey())
            return fail(L"Vorlund Key konnte nicht erfolgreich geschrieben werden!");
        return Say(this, L"Vorlund Key erfolgreich geschrieben!", "Hinweis");
    }
    Say(this, L"No mathching TCOS-3.0 card found!");
}

CPinDialog::CPinDialog(wxWindow* parent, const wxString& tries) : wxDialog(parent, wxID_ANY, "PIN Eingabe") {
    auto* rows = new wxBoxSizer(wxVERTICAL);
    const auto centred = wxSizerFlags().Centre().Border();
    rows->Add(new wxStaticText(this, wxID_ANY, "Bitte geben Sie Ihre Karten-Pin ein!"), centred);
    rows->Add(new wxStaticText(this, wxID_ANY, tries), centred);
    m_pin = new wxTextCtrl(this, Pin, "", wxDefaultPosition, {160, -1}, wxTE_PASSWORD | wxTE_CENTRE);
    rows->Add(m_pin, centred);
    auto* buttons = new wxBoxSizer(wxHORIZONTAL);
    auto* ok = new wxButton(this, wxID_OK, "OK");
    // Enter in the PIN field then presses OK; the two standard ids end ShowModal without handlers
    // of their own.
    ok->SetDefault();
    buttons->Add(ok, centred);
    buttons->Add(new wxButton(this, wxID_CANCEL, "Abbrechen"), centred);
    rows->Add(buttons, wxSizerFlags().Centre());
    SetSizerAndFit(rows);
    m_pin->SetFocus();
}
