/*
 * Builds the two windows for a PIN: one accompanies typing on the reader, the other has a password
 * field. The first shows itself when constructed and doesn't block; its caller then sends prompts
 * and key events, and each change is painted at once. The second is only laid out here, and its
 * caller runs it modally and reads the text afterwards.
 */
#include "pinwindow/PinDialogs.h"

#include <wx/app.h>
#include <wx/button.h>
#include <wx/dcmemory.h>
#include <wx/sizer.h>
#include <wx/statbmp.h>

namespace {

const wxColour background(99, 126, 196);

// The parent owns the control. Without automatic resizing, a new label keeps the space that the
// sizer gave it, and stays centred there.
wxStaticText* addText(wxWindow* parent, const wxString& text = {}) {
    auto* control = new wxStaticText(parent, wxID_ANY, text, wxDefaultPosition, wxDefaultSize,
                                     wxALIGN_CENTRE_HORIZONTAL | wxST_NO_AUTORESIZE);
    control->SetForegroundColour(*wxWHITE);
    return control;
}

}

wxBitmap ReaderPicture(const wxString& readerName) {
    // A keyboard with a slot, a reader with a wide display, any other with keys.
    struct Shape {
        wxRect body, display;
        int columns, rows;
    };
    const Shape shape =
        readerName.Contains("Cherry SmartBoard") ? Shape{{5, 80, 230, 90}, {150, 88, 75, 12}, 12, 4}
        : readerName.Contains("KAAN Advanced")   ? Shape{{35, 20, 170, 200}, {50, 35, 140, 50}, 4, 4}
                                                 : Shape{{60, 20, 120, 200}, {75, 35, 90, 30}, 3, 4};
    constexpr int side = 240, margin = 15;
    wxBitmap bitmap(side, side, 24);
    wxMemoryDC dc(bitmap);
    dc.SetBackground(wxBrush(background));
    dc.Clear();
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(wxBrush(wxColour(230, 233, 240)));
    dc.DrawRoundedRectangle(shape.body, 8);
    dc.SetBrush(wxBrush(wxColour(70, 80, 100)));
    dc.DrawRectangle(shape.display);
    // For the last shape the keys begin at 64 + 15 = 79 and end at 219 - 7 = 212, which makes
    // cells of 35 x 33 pixels. Key 4 is in column 1 of row 1, so its corner is at 104, 114.
    const int top = shape.display.GetBottom() + margin, bottom = shape.body.GetBottom() - margin / 2;
    const int width = (shape.body.width - margin) / shape.columns, height = (bottom - top) / shape.rows;
    for (int key = 0; key < shape.columns * shape.rows; ++key)
        dc.DrawRoundedRectangle(shape.body.x + margin / 2 + key % shape.columns * width + 2,
                                top + key / shape.columns * height + 2, width - 4, height - 4, 2);
    return bitmap;
}

CMyDialog::CMyDialog(const wxString& readerName)
    : wxDialog(nullptr, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, wxCAPTION | wxSTAY_ON_TOP) {
    SetBackgroundColour(background);
    m_prompt = addText(this);
    // The dialog is fitted while both texts are still empty, so these sizes reserve the room for
    // what comes later.
    m_prompt->SetMinSize({380, 90});
    m_prompt->SetFont(GetFont().Scale(1.4f));
    m_keys = addText(this);
    m_keys->SetMinSize({130, -1});
    auto* row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(new wxStaticBitmap(this, wxID_ANY, ReaderPicture(readerName)), wxSizerFlags().Border());
    row->Add(m_keys, wxSizerFlags().CentreVertical().Border());
    auto* rows = new wxBoxSizer(wxVERTICAL);
    rows->Add(m_prompt, wxSizerFlags().Expand().Border());
    rows->Add(row);
    SetSizerAndFit(rows);
    Centre();
    Show();
}

void CMyDialog::UpdateText(const wxString& prompt) {
    m_prompt->SetLabel(prompt);
    // Wrapping puts line breaks into the label, so it has to be done again after each new text.
    m_prompt->Wrap(380);
    Repaint();
}

void CMyDialog::ShowKey(bool isDigit) {
    constexpr size_t mostStars = 31;
    const wxString stars = m_keys->GetLabel();
    // The label itself is the count: three stars become four, 31 stay 31, and a cleared entry
    // starts again from none.
    m_keys->SetLabel(isDigit ? (stars + "*").Left(mostStars) : wxString());
    Repaint();
}

// While the main thread itself waits for the reader, nobody else paints.
void CMyDialog::Repaint() {
    // This only marks the window as out of date; the yield lets the paint event through, while
    // user input stays queued.
    Refresh();
    wxTheApp->SafeYieldFor(this, wxEVT_CATEGORY_UI);
}

CInputBox::CInputBox(const wxString& prompt, const wxString& okLabel, const wxString& cancelLabel)
    : wxDialog(nullptr, wxID_ANY, "", wxDefaultPosition, wxDefaultSize,
               wxDEFAULT_DIALOG_STYLE | wxSTAY_ON_TOP) {
    SetBackgroundColour(background);
    m_pin = new wxTextCtrl(this, wxID_ANY, "", wxDefaultPosition, {160, -1}, wxTE_PASSWORD);
    m_pin->SetMaxLength(longestPin);
    // With the standard identifiers the dialog ends its modal loop without handlers of its own,
    // and Enter presses the default button.
    auto* ok = new wxButton(this, wxID_OK, okLabel);
    ok->SetDefault();
    auto* buttons = new wxBoxSizer(wxHORIZONTAL);
    buttons->Add(ok, wxSizerFlags().Border());
    buttons->AddStretchSpacer();
    buttons->Add(new wxButton(this, wxID_CANCEL, cancelLabel), wxSizerFlags().Border());
    auto* rows = new wxBoxSizer(wxVERTICAL);
    rows->Add(addText(this, prompt), wxSizerFlags().Expand().Border());
    rows->Add(m_pin, wxSizerFlags().Centre().Border());
    rows->Add(buttons, wxSizerFlags().Expand());
    SetSizerAndFit(rows);
    Centre();
    m_pin->SetFocus();
}
