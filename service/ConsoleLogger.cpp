/*
 * Writes each event as one line: severity, module in brackets, message and, if there is one, the
 * file in parentheses. Events of modules other than RemoteConnector call m_onWork first.
 */
#include "service/ConsoleLogger.h"

#include <cstdlib>
#include <iostream>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/EventWords.h"
#include "platform/Log.h"

ConsoleLogger::ConsoleLogger(std::function<void()> onWork)
    : m_onWork(std::move(onWork)), m_journal(std::getenv("JOURNAL_STREAM") != nullptr) {}

void ConsoleLogger::LogEvent(event::Severity severity, event::Module module, const wxString& file,
                             const wxString& message) {
    using cordelapi::text::utf8;
    if (module != event::RemoteConnector) m_onWork();
    // Indexed by severity, so the order must match the enumeration; systemd takes "<3>" as an
    // error.
    static constexpr const char* priorities[] = {"<6>", "<6>", "<4>", "<3>", "<2>"};
    std::string line = m_journal ? priorities[severity] : "";
    line += std::string(event::SeverityWord(severity)) + " [" + utf8(event::ModuleWord(module)) + "] ";
    line += utf8(message);
    if (!file.empty()) line += " (" + utf8(file) + ")";
    std::cout << platform::oneLine(line) + "\n" << std::flush;
}
