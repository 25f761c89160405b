/*
 * Puts the parts of an event into words for the log targets: fixed English words for severities,
 * catalogue texts for modules, formatted local time, and text reduced to one line.
 */
#include "core/src/logging/EventWords.h"

#include <algorithm>

#include "core/src/core/Msg.h"

namespace event {

const char* SeverityWord(Severity severity) {
    switch (severity) {
        case Success:
            return "SUCCESS";
        case Info:
            return "INFO";
        case Warning:
            return "WARNING";
        case Error:
            return "ERROR";
        case Fatal:
            return "FATAL";
    }
    // Reached only by a number outside the enumeration. The switch has no default, so compilers
    // can warn about a severity without a case.
    return "UNKNOWN";
}

wxString ModuleWord(Module module) {
    switch (module) {
        case Signature:
            return CMsg::Text(10154);
        case SignatureSession:
            return CMsg::Text(10155);
        case Verification:
            return CMsg::Text(10159);
        case Configuration:
            return CMsg::Text(10145);
        case Preprocessing:
            return CMsg::Text(10152);
        case Postprocessing:
            return CMsg::Text(10151);
        case BaseApplication:
            return CMsg::Text(10147);
        case SoapConnector:
            return CMsg::Text(10156);
        case Kofax:
            return CMsg::Text(10150);
        case RemoteConnector:
            return CMsg::Text(10153);
        case Timestamp:
            return CMsg::Text(10387);
        case TimestampSession:
            return CMsg::Text(10158);
        case Kcp:
            return CMsg::Text(11013);
        case XmlCapture:
            return CMsg::Text(10395);
    }
    return "UNKNOWN";
}

std::string LocalTime(const char* format, int64_t time) {
    const std::tm fields = platform::localTime(time);
    // The result and its terminator must fit in here, otherwise strftime returns 0 and the string
    // is empty. "%d.%m.%Y %H:%M:%S" takes 19 characters.
    char buffer[32];
    return {buffer, std::strftime(buffer, sizeof buffer, format, &fields)};
}

// Works byte by byte, which can't hit part of a longer UTF-8 character. Each break becomes its own
// blank, so CR LF leaves two.
std::string OneLine(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

}
