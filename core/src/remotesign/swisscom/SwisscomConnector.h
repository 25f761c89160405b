/*
 * Declares the connector for a remote signing service by overriding what the base class leaves to
 * it: the calls that fill a `CRemoteSignResult` from a `CRemoteSignInput`, and the flags that tell
 * a caller what to prepare. The flags are constants, so they can be asked before any call has been
 * made. They ask for sign settings, but for no separate signature process, TAN or second factor.
 */
#pragma once

#include "core/src/remotesign/BaseRemoteSignConnector.h"

// Swisscom: no account. Each document says who signs it, and that person confirms on a phone.
class CSwisscomConnector : public CBaseRemoteSignConnector {
public:
    CSwisscomConnector();

    int GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    // The service makes the certificate while it signs. These describe the signer.
    int GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int Sign(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) override;

    bool NeedsCreateUpdateSignatureProcess() const override { return false; }
    bool NeedsSignSettings() const override { return true; }
    bool NeedsTANTransmition() const override { return false; }
    // The parameter has no name because the answer is the same for whatever input comes.
    bool Needs2FaktorAuthentication(const CRemoteSignInput&) const override { return false; }
    bool CheckSignatureSigningTime() const override { return true; }
    bool IsBatchSigningSupported() const override { return false; }
    wxString GetConnectorTypeStr() const override { return "SWISSCOM"; }
    wxString GetDisplayName() const override;

private:
    int Ask(const Operation& operation, const CRemoteSignInput& input, int fields, CRemoteSignResult& result);
    int DescribeSigner(const CRemoteSignInput& input, const GatewayReply& service, CRemoteSignResult& result);
};
