#pragma once

#include <wx/string.h>

namespace cordelapi::core {

// What a program shows while a long check runs. Called on the thread of the check.
class IProgressMonitor {
public:
    virtual ~IProgressMonitor() = default;
    virtual void setStepCount(int count) = 0;
    virtual void onStart() = 0;
    virtual void onFinish() = 0;
    virtual void setStepText(int step, const wxString& text) = 0;
    virtual void setStep(int step) = 0;
    virtual void stepDone() = 0;  // the document is open, or one more of its signatures is read
};

}
