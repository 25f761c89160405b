#pragma once

#include <memory>

#include "core/src/remotesign/RemoteSignRecords.h"

class IEngineHost;

// The way to one remote signing service. Requests answer EngineSuccess or EngineUnsupported, fill the result
// and leave their error behind. Used by one thread at a time.
class IRemoteSignConnector {
public:
    enum Error { NoError = 0, Failed = -500 };  // others are the service's

    virtual ~IRemoteSignConnector() = default;
    // Takes gateway and account from the configuration.
    virtual int Initialize(IEngineHost* core) = 0;
    virtual void SetLogin(const CRemoteSignLogin& login) = 0;
    virtual void SetGatewayConfig(const CRemoteSignConfig& gateway) = 0;

    virtual int GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int TestLogin(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    // A signature is begun with Sign or, where NeedsCreateUpdateSignatureProcess, with the other two.
    virtual int Sign(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int CreateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int UpdateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int SendTAN(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int RequestTAN(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;

    virtual int GetLastErrorCode() const = 0;
    virtual wxString GetLastErrorMessage() const = 0;

    virtual bool NeedsCreateUpdateSignatureProcess() const = 0;
    virtual bool NeedsSignSettings() const = 0;    // each document brings its signer along
    virtual bool NeedsTANTransmition() const = 0;  // a front end asks the signer for a TAN
    virtual bool Needs2FaktorAuthentication(const CRemoteSignInput& input) const = 0;
    virtual bool CheckSignatureSigningTime() const = 0;  // checks of its signatures look at their time, too
    virtual bool IsBatchSigningSupported() const = 0;
    virtual wxString GetConnectorTypeStr() const = 0;  // "SIGNME", "SWISSCOM"
    virtual wxString GetDisplayName() const = 0;
};

class CRemoteSignFactory {
public:
    // For a CRemoteSignDescriptor::ConnectorType; none for a service that has no connector.
    static std::unique_ptr<IRemoteSignConnector> GetConnector(int type);
};
