#include "core/src/vocabulary/EventWords.h"

#include "core/src/vocabulary/Msg.h"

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
    return "UNKNOWN";
}

wxString ModuleWord(Module module) {
    switch (module) {
        case Signature:
            return CMsg::Text(msg::ModuleSignature);
        case SignatureSession:
            return CMsg::Text(msg::ModuleSession);
        case Verification:
            return CMsg::Text(msg::ModuleVerification);
        case Configuration:
            return CMsg::Text(msg::ModuleConfiguration);
        case Preprocessing:
            return CMsg::Text(msg::ModulePreprocessing);
        case Postprocessing:
            return CMsg::Text(msg::ModulePostprocessing);
        case BaseApplication:
            return CMsg::Text(msg::ModuleApplication);
        case SoapConnector:
            return CMsg::Text(msg::ModuleQueue);
        case Kofax:
            return CMsg::Text(msg::ModuleKofax);
        case RemoteConnector:
            return CMsg::Text(msg::ModuleRemoteConnector);
        case Timestamp:
            return CMsg::Text(msg::ModuleTimestamp);
        case TimestampSession:
            return CMsg::Text(msg::ModuleTimestampSession);
        case Kcp:
            return CMsg::Text(msg::ModuleKodak);
        case XmlCapture:
            return CMsg::Text(msg::ModuleCaptureXml);
    }
    return "UNKNOWN";
}

std::string LocalTime(const char* format, int64_t time) {
    const std::tm fields = platform::localTime(time);
    char buffer[32];
    return {buffer, std::strftime(buffer, sizeof buffer, format, &fields)};
}

wxString OneLine(wxString text) {
    for (const char* lineEnd : {"\r\n", "\r", "\n"}) text.Replace(lineEnd, " ");
    return text;
}

}
