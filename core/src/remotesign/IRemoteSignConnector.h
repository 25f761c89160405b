#pragma once

#include <memory>

#include "core/src/remotesign/RemoteSignRecords.h"

class QuillmarkCore;

// The way to one remote signing service. Requests fill the result and leave their error behind.
class IRemoteSignConnector {
public:
    virtual ~IRemoteSignConnector() = default;
    virtual int Initialize(QuillmarkCore* core) = 0;
    virtual void SetGatewayConfig(const CRemoteSignConfig& config) = 0;
    virtual void SetLogin(const CRemoteSignLogin& login) = 0;

    virtual int GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) = 0;
    virtual int GetLastErrorCode() const = 0;  // 0: none
};

class CRemoteSignFactory {
public:
    // None for a service that has no connector; there is none yet.
    static std::unique_ptr<IRemoteSignConnector> GetConnector(int) { return nullptr; }
};
