#pragma once

#include "core/src/engines/BaseEngine.h"

// Signs the documents that operators name on the remote console, each in its own place. It has no worker: a
// document is signed on the thread of the connection that asks for it.
class NetworkConnectorEngine : public CBaseEngine {
public:
    int Initialize(IEngineHost* core) override;
    wxString GetEngineName() override;

    using CBaseEngine::Sign;
    // By its name below the input folder.
    int Sign(const wxString& file, SignResultDescriptor* result) override;
    bool AcceptsConsoleDocuments() override { return true; }

private:
    bool CheckPaths();

    // One document after the other, from opening it to its end: else two operators who sign the same one
    // would both begin with its old content, and one signature be lost.
    std::mutex m_documents;
};
