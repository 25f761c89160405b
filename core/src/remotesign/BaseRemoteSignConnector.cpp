#include "core/src/remotesign/BaseRemoteSignConnector.h"

#include <algorithm>

#include "apiext/src/Text.h"
#include "apiext/src/XMLWriter.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Http.h"
#include "platform/Log.h"
#include "platform/Net.h"

namespace text = cordelapi::text;
using platform::NetError;

namespace {

const platform::Logger logger("Quillmark.RemoteSignConnector");

constexpr std::chrono::seconds timeout{180};
constexpr const char* defaultHost = "localhost";
constexpr int defaultPort = 1121;

}

int CBaseRemoteSignConnector::Initialize(IEngineHost* core) {
    m_core = core;
    const auto config = core->GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    SetGatewayConfig({settings->GetHost(), settings->GetPort()});
    SetLogin({settings->GetUser(), {}, settings->GetPassword(), {}, {}});
    return EngineSuccess;
}

void CBaseRemoteSignConnector::Log(event::Module module, const wxString& message) {
    m_core->LogEvent(event::Info, module, message);
}

void CBaseRemoteSignConnector::Log(event::Module module, unsigned key) {
    if (key) Log(module, CMsg::Text(key));
}

// The same request will never do better, so it counts as answered.
int CBaseRemoteSignConnector::Unknown(CRemoteSignResult& result) {
    m_errorCode = Failed;
    m_errorMessage = CMsg::Text(msg::SocketInvalidOperation);
    result = {};
    result.isAnswer = true;
    result.errorcode = m_errorCode;
    result.errormessage = m_errorMessage;
    return EngineUnsupported;
}

bool CBaseRemoteSignConnector::Fail(event::Severity severity, const wxString& message) {
    m_errorCode = Failed;
    m_errorMessage = message;
    LogFailure(severity, event::BaseApplication, message);
    return false;
}

void CBaseRemoteSignConnector::LogFailure(event::Severity severity, event::Module module,
                                          const wxString& message) {
    if (!platform::areRequestsOver()) m_core->LogEvent(severity, module, message);
}

bool CBaseRemoteSignConnector::Exchange(const std::string& request, size_t documents, GatewayReply& reply) {
    const wxString host = m_gateway.host.empty() ? wxString(defaultHost) : m_gateway.host;
    const int port = m_gateway.port == 0 ? defaultPort : m_gateway.port;
    if (m_gateway.host.empty() || m_gateway.port == 0) Log(event::SignatureSession, msg::GatewayDefaultsUsed);
    Log(event::BaseApplication, CMsg::Format(msg::GatewaySending, host, port));

    platform::TcpStream gateway;
    const auto failed = [this](NetError error) {
        if (error == NetError::none) return false;
        LogFailure(event::Fatal, event::SignatureSession, CMsg::Text(msg::SocketNoError + unsigned(error)));
        return true;
    };
    if (const NetError error = gateway.connect(text::utf8(host), port, timeout); error != NetError::none) {
        logger.warn("the gateway isn't reached: ",
                    text::utf8(CMsg::Text(msg::SocketNoError + unsigned(error))));
        return Fail(event::Error, CMsg::Text(msg::GatewayNotConnected));
    }
    if (const NetError error = gateway.writeAll(request, timeout); failed(error))
        return Fail(event::Fatal, CMsg::Format(msg::GatewayWriteError, int(error)));
    std::string answer;
    if (const NetError error = gateway.readToEnd(answer, timeout, LargestGatewayReply(documents));
        failed(error))
        return Fail(event::Fatal, CMsg::Format(msg::GatewayReadError, int(error)));
    m_core->LogEvent(event::Success, event::BaseApplication, CMsg::Text(msg::GatewayReceiving));
    if (answer.empty()) return Fail(event::Fatal, CMsg::Text(msg::GatewayReplyEmpty));
    if (!ReadGatewayReply(answer, m_dialect.replyRoot, m_dialect.words, documents, reply))
        return Fail(event::Fatal, CMsg::Text(msg::GatewayReplyUnreadable));
    return true;
}

void CBaseRemoteSignConnector::ResetLastError() {
    m_errorCode = NoError;
    m_errorMessage.clear();
}

GatewayReply CBaseRemoteSignConnector::Request(const Operation& operation,
                                               const cordelapi::core::CXMLWriter& request, size_t documents) {
    Log(operation.module, operation.started);
    GatewayReply reply;
    const bool answered = Exchange(request.encodedXML(), documents, reply);
    reply.isAnswer = answered;
    if (answered) {
        const auto known = m_dialect.errors.find(reply.errorcode);
        m_errorCode = reply.errorcode;
        m_errorMessage = known == m_dialect.errors.end() ? reply.errormessage : CMsg::Text(known->second);
        if (!reply.errorMinor.empty()) reply.errormessage += " @ " + reply.errorMinor;
    }
    const bool fits = std::ranges::any_of(
        operation.resultTypes, [&](const char* type) { return reply.resultType.IsSameAs(type, false); });
    if (answered && reply.success && fits) {
        Log(operation.module, operation.succeeded);
        return reply;
    }

    const bool unexpected = answered && reply.success;
    if (unexpected) m_errorMessage = CMsg::Format(m_dialect.unexpected, reply.resultType);
    if (m_errorCode == NoError) m_errorCode = Failed;
    LogFailure(event::Error, operation.module,
               unexpected ? m_errorMessage : CMsg::Format(m_dialect.failed, m_errorMessage, m_errorCode));
    // Nothing else of it may be used.
    GatewayReply refused;
    refused.isAnswer = answered;
    refused.errorcode = m_errorCode;
    refused.errormessage = reply.errormessage.empty() ? m_errorMessage : reply.errormessage;
    refused.information = reply.information;
    return refused;
}
