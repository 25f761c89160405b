// For operators who prepare TCOS 3.0 cards: writes the public half of the terminal's key onto them.
#include <wx/app.h>

#include "cardkeytool/KeyToolDlg.h"

class CKeyToolApp : public wxApp {
public:
    int OnRun() override {
        CKeyToolDlg dialog;
        return dialog.ShowModal() == CKeyToolDlg::Quit;
    }
};

wxIMPLEMENT_APP(CKeyToolApp);
