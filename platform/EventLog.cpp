#include "platform/EventLog.h"

#include <syslog.h>

namespace platform {

EventLog::EventLog(std::string source) : source_(std::move(source)) {
    ::openlog(source_.c_str(), LOG_PID, LOG_DAEMON);
}

EventLog::~EventLog() {
    ::closelog();
}

void EventLog::report(EventType type, int category, int id, const std::vector<std::string>& texts) {
    int priority = type == EventType::error ? LOG_ERR : type == EventType::warning ? LOG_WARNING : LOG_INFO;
    std::string line = "event " + std::to_string(id) + ", category " + std::to_string(category);
    for (const auto& text : texts) line += ": " + text;
    ::syslog(priority, "%s", line.c_str());
}

}
