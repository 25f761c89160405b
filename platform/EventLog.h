#pragma once
// The system's event log (syslog).

#include <cstdint>
#include <string>

#include "platform/Descriptor.h"

namespace platform {

enum class EventType { error = 1, warning = 2, information = 4 };

class EventLog {
public:
    explicit EventLog(std::string source, std::string socket = "/dev/log");

    // False when nobody takes it within a second; syslog() would wait for ever.
    bool report(EventType type, int category, int id, int64_t time);

private:
    bool connect();

    const std::string source_, address_;
    Descriptor socket_;
};

}
