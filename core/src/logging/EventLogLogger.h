#pragma once

#include "core/src/logging/QueuedLogTarget.h"
#include "platform/EventLog.h"

// Reports to the system's event log that there was an event, with its severity and module; its text stays
// here.
class EventLogLogger : public QueuedLogTarget {
public:
    ~EventLogLogger() override { Close(); }

    void Initialize(IEngineHost*) override { Open(); }

private:
    bool Write(const Entry& entry) override;

    platform::EventLog m_log{"Quillmark"};
    bool m_isAway = false;
};
