#pragma once

#include <wx/dialog.h>
#include <wx/listctrl.h>
#include <wx/textctrl.h>

// Lists the readers with their cards, and writes the terminal's key onto the selected one.
class CKeyToolDlg : public wxDialog {
public:
    enum { Write = 1000, Readers = 1004, Update = 1005, Quit = 1006, About = 16 };

    CKeyToolDlg();

private:
    void FillList();
    void OnWrite();
    void OnAbout();
    void WriteTo(const wxString& serialNumber);

    wxListCtrl* m_readers;
};

class CPinDialog : public wxDialog {
public:
    enum { Pin = 1010 };

    CPinDialog(wxWindow* parent, const wxString& tries);
    wxString GetPin() const { return m_pin->GetValue(); }

private:
    wxTextCtrl* m_pin;
};
