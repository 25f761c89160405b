#pragma once

#include <wx/dialog.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

// Tells that the PIN is to be typed on the reader's own keys, and shows a star for each.
class CMyDialog : public wxDialog {
public:
    explicit CMyDialog(const wxString& readerName);
    void UpdateText(const wxString& prompt);
    void ShowKey(bool isDigit);  // else the entry was cleared

private:
    void Repaint();

    wxStaticText *m_prompt, *m_keys;
};

// Takes a PIN from the keyboard.
class CInputBox : public wxDialog {
public:
    static constexpr int longestPin = 15;

    CInputBox(const wxString& prompt, const wxString& ok, const wxString& cancel);
    wxString GetText() const { return m_pin->GetValue(); }

private:
    wxTextCtrl* m_pin;
};

// What a reader roughly looks like.
wxBitmap ReaderPicture(const wxString& readerName);
