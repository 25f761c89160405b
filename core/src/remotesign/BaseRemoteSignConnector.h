#pragma once

#include <map>
#include <string>
#include <vector>

#include "core/src/remotesign/GatewayReply.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/vocabulary/Event.h"

namespace cordelapi::core {
class CXMLWriter;
}

// What the connectors have in common: the account, the exchange with the gateway and the judgement on its
// reply. For one exchange there is one connection, which carries one XML document in each direction; the
// gateway knows the end of a request by its last element and closes after its reply.
class CBaseRemoteSignConnector : public IRemoteSignConnector {
public:
    int Initialize(IEngineHost* core) override;
    void SetLogin(const CRemoteSignLogin& login) override { m_login = login; }
    void SetGatewayConfig(const CRemoteSignConfig& gateway) override { m_gateway = gateway; }

    // What a service doesn't know.
    int TestLogin(const CRemoteSignInput&, CRemoteSignResult& r) override { return Unknown(r); }
    int CreateSignProcess(const CRemoteSignInput&, CRemoteSignResult& r) override { return Unknown(r); }
    int UpdateSignProcess(const CRemoteSignInput&, CRemoteSignResult& r) override { return Unknown(r); }
    int SendTAN(const CRemoteSignInput&, CRemoteSignResult& r) override { return Unknown(r); }
    int RequestTAN(const CRemoteSignInput&, CRemoteSignResult& r) override { return Unknown(r); }

    int GetLastErrorCode() const override { return m_errorCode; }
    wxString GetLastErrorMessage() const override { return m_errorMessage; }

protected:
    // The language of one service.
    struct Dialect {
        const char* replyRoot;
        const GatewayWords& words;
        unsigned failed, unexpected;     // events
        std::map<int, unsigned> errors;  // texts of the service's error codes
    };
    struct Operation {
        const char* action;
        std::vector<const char*> resultTypes;  // that fit the action
        event::Module module;
        unsigned started = 0, succeeded = 0;  // events; 0 for none
    };

    explicit CBaseRemoteSignConnector(Dialect dialect) : m_dialect(std::move(dialect)) {}

    // The reply, or what is wrong when it is none or doesn't fit: then it is no success.
    GatewayReply Request(const Operation& operation, const cordelapi::core::CXMLWriter& request,
                         size_t documents = 1);
    void ResetLastError();
    void Log(event::Module module, const wxString& message);
    void Log(event::Module module, unsigned key);
    const CRemoteSignLogin& GetLogin() const { return m_login; }

private:
    int Unknown(CRemoteSignResult& result);
    bool Fail(event::Severity severity, const wxString& message);
    // Not what comes of our own end.
    void LogFailure(event::Severity severity, event::Module module, const wxString& message);
    bool Exchange(const std::string& request, size_t documents, GatewayReply& reply);

    const Dialect m_dialect;
    IEngineHost* m_core = nullptr;
    CRemoteSignConfig m_gateway;
    CRemoteSignLogin m_login;
    int m_errorCode = NoError;
    wxString m_errorMessage;
};
