#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include "core/src/vocabulary/EngineResult.h"

class CTaskDescriptor;
class IEngineHost;
class SignResultDescriptor;
namespace cordelapi::core {
class CSignatureDescriptor;
}

// The one active source of documents, as the core drives it.
class ISignatureEngine {
public:
    virtual ~ISignatureEngine() = default;

    virtual int Initialize(IEngineHost* core) = 0;

    // silent: nobody is asked, and pin is the card's PIN. Counters start at 0.
    virtual int Start(bool silent, const wxString& pin) = 0;
    int Start(bool silent = false) { return Start(silent, {}); }
    virtual int Pause() = 0;
    virtual int Resume() = 0;
    // May be called by the engine's own worker, from inside Sign.
    virtual int Stop() = 0;
    virtual int Cleanup() = 0;

    virtual int Sign(CTaskDescriptor* task, cordelapi::core::CSignatureDescriptor* settings,
                     SignResultDescriptor* result) = 0;
    // Picks the settings by the kind of document.
    virtual int Sign(CTaskDescriptor* task, SignResultDescriptor* result) = 0;
    // Signs a document that the remote console names, where AcceptsConsoleDocuments().
    virtual int Sign(const wxString& path, SignResultDescriptor* result) = 0;
    virtual bool AcceptsConsoleDocuments() = 0;

    virtual wxString GetEngineName() = 0;
    virtual int GetState() = 0;
    virtual int GetTotalProcessed() = 0;
    virtual int GetTotalSuccess() = 0;
    virtual int GetTotalFailed() = 0;
    // Invalid while no session is open.
    virtual wxDateTime GetSessionStart() = 0;
};
