#pragma once

#include <string>

#include "core/src/logging/QueuedLogTarget.h"

// Sends each event as a mail, where the configuration has a complete account: server, recipient and reply-to
// address.
class CEmailLogger : public QueuedLogTarget {
public:
    ~CEmailLogger() override { Close(); }

    void Initialize(IEngineHost* core) override;

private:
    bool Write(const Entry& entry) override;

    IEngineHost* m_core = nullptr;
    wxString m_name;
};
