#pragma once

#include "core/src/remotesign/BaseRemoteSignConnector.h"

// sign-me: an account with certificates, and signers who confirm with a TAN or in an app.
class CSignMeConnector : public CBaseRemoteSignConnector {
public:
    CSignMeConnector();

    int GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int TestLogin(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int Sign(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int CreateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int UpdateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int SendTAN(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int RequestTAN(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) override;
    int GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) override;

    bool NeedsCreateUpdateSignatureProcess() const override { return true; }
    bool NeedsSignSettings() const override { return false; }
    bool NeedsTANTransmition() const override { return true; }
    bool Needs2FaktorAuthentication(const CRemoteSignInput& input) const override {
        return input.signmode == CRemoteSignCertType::Qualified;
    }
    bool CheckSignatureSigningTime() const override { return false; }
    // Until the service says otherwise.
    bool IsBatchSigningSupported() const override { return m_batchSigning; }
    wxString GetConnectorTypeStr() const override { return "SIGNME"; }
    wxString GetDisplayName() const override;

private:
    int Ask(const Operation& operation, const CRemoteSignInput& input, int fields, CRemoteSignResult& result);
    int AskForCertificates(const Operation& operation, const CRemoteSignInput& input, int fields,
                           CRemoteSignResult& result);

    bool m_batchSigning = true;
};
