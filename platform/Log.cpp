/*
 * Connects `Logger` to log4cxx. Until `configureLogging` has set `configured`, log4cxx isn't
 * touched: `enabled` lets warnings and worse pass, and `write` sends them to stderr. Afterwards
 * each logger fetches its log4cxx counterpart at first use and keeps the pointer.
 */
#include "platform/Log.h"

#include <log4cxx/basicconfigurator.h>
#include <log4cxx/logger.h>
#include <log4cxx/propertyconfigurator.h>

#include <algorithm>
#include <filesystem>
#include <iostream>

namespace platform {

namespace {

std::atomic<bool> configured{false};

log4cxx::LevelPtr levelOf(LogLevel level) {
    switch (level) {
        case LogLevel::trace:
            return log4cxx::Level::getTrace();
        case LogLevel::debug:
            return log4cxx::Level::getDebug();
        case LogLevel::info:
            return log4cxx::Level::getInfo();
        case LogLevel::warn:
            return log4cxx::Level::getWarn();
        case LogLevel::error:
            return log4cxx::Level::getError();
        case LogLevel::fatal:
            break;
    }
    return log4cxx::Level::getFatal();
}

}

std::string oneLine(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

// The backend is never released: loggers are used until the last static object is gone.
void* Logger::backend() const {
    // Two threads may both find null and create an object. The exchange lets one of them win; the
    // other deletes its own and goes on with the winner's, which the failed exchange has put into
    // `backend`.
    void* backend = backend_.load(std::memory_order_acquire);
    if (!backend) {
        auto* fresh = new log4cxx::LoggerPtr(log4cxx::Logger::getLogger(name_));
        if (backend_.compare_exchange_strong(backend, fresh))
            backend = fresh;
        else
            delete fresh;
    }
    return backend;
}

bool Logger::enabled(LogLevel level) const {
    // Relies on the order of the enumerators, from `trace` up to `fatal`.
    if (!configured.load(std::memory_order_relaxed)) return level >= LogLevel::warn;
    return (*static_cast<log4cxx::LoggerPtr*>(backend()))->isEnabledFor(levelOf(level));
}

void Logger::write(LogLevel level, std::string line) const {
    line = oneLine(std::move(line));
    if (!configured) {
        std::cerr << name_ << ": " + line + "\n";
        return;
    }
    (*static_cast<log4cxx::LoggerPtr*>(backend()))
        ->forcedLog(levelOf(level), line, log4cxx::spi::LocationInfo::getLocationUnavailable());
}

void configureLogging(const std::string& propertiesFile) {
    if (std::filesystem::exists(propertiesFile)) {
        log4cxx::PropertyConfigurator::configure(propertiesFile);
    } else {
        log4cxx::BasicConfigurator::configure();
        log4cxx::Logger::getRootLogger()->setLevel(log4cxx::Level::getInfo());
    }
    // Comes last, so that other threads keep to stderr until log4cxx is set up.
    configured = true;
}

}
