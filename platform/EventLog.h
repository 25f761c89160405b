#pragma once
// The system's event log (syslog).

#include <string>
#include <vector>

namespace platform {

enum class EventType { error = 1, warning = 2, information = 4 };

class EventLog {
public:
    explicit EventLog(std::string source);
    ~EventLog();
    EventLog(const EventLog&) = delete;
    EventLog& operator=(const EventLog&) = delete;

    void report(EventType type, int category, int id, const std::vector<std::string>& texts = {});

private:
    std::string source_;  // syslog keeps the pointer
};

}
