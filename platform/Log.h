#pragma once
// One logger per class, each a file-level constant:
//
//     const platform::Logger logger("CordelPDF.CPdf");
//     logger.error("cannot open ", path, ": ", code);
//
// The parts of a line are joined only when its level is on.

#include <atomic>
#include <sstream>
#include <string>
#include <string_view>

namespace platform {

enum class LogLevel { trace, debug, info, warn, error, fatal };

// Without its line breaks: names and answers of others must not look like lines of their own in a log.
std::string oneLine(std::string text);

class Logger {
public:
    constexpr explicit Logger(const char* name) : name_(name) {}

    bool enabled(LogLevel level) const;
    void write(LogLevel level, std::string line) const;

    template <class... Parts>
    void trace(const Parts&... parts) const {
        log(LogLevel::trace, parts...);
    }
    template <class... Parts>
    void debug(const Parts&... parts) const {
        log(LogLevel::debug, parts...);
    }
    template <class... Parts>
    void info(const Parts&... parts) const {
        log(LogLevel::info, parts...);
    }
    template <class... Parts>
    void warn(const Parts&... parts) const {
        log(LogLevel::warn, parts...);
    }
    template <class... Parts>
    void error(const Parts&... parts) const {
        log(LogLevel::error, parts...);
    }
    template <class... Parts>
    void fatal(const Parts&... parts) const {
        log(LogLevel::fatal, parts...);
    }

    template <class... Parts>
    void log(LogLevel level, const Parts&... parts) const noexcept {
        try {
            if (!enabled(level)) return;
            std::ostringstream line;
            (line << ... << parts);
            write(level, line.str());
        } catch (...) {  // no work fails because its log line can't be written
        }
    }

private:
    void* backend() const;

    const char* name_;
    mutable std::atomic<void*> backend_{nullptr};
};

// Logs "entering NAME" and "leaving NAME", with the result if one was told. Costs one test when off.
//
//     platform::LogScope scope(logger, "CPdfSign::SignPDFFile");
//     return scope.result(code);
class LogScope {
public:
    LogScope(const Logger& logger, const char* name, LogLevel level = LogLevel::debug)
        : logger_(logger.enabled(level) ? &logger : nullptr), name_(name), level_(level) {
        if (logger_) logger_->log(level_, "entering ", name_);
    }
    ~LogScope() {
        if (logger_) logger_->log(level_, "leaving ", name_, result_);
    }
    LogScope(const LogScope&) = delete;
    LogScope& operator=(const LogScope&) = delete;

    template <class T>
    T result(T value) {
        if (logger_) {
            std::ostringstream text;
            text << ", result = " << value;
            result_ = text.str();
        }
        return value;
    }

private:
    const Logger* logger_;
    const char* name_;
    LogLevel level_;
    std::string result_;
};

// Reads the given log4cxx properties file, or logs INFO and above to the console when it is missing.
// A process that never calls this (a test, a tool) gets warnings and errors on stderr.
void configureLogging(const std::string& propertiesFile);

}
