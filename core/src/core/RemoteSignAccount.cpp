/*
 * Settles how to log on to the remote signing service, and asks it what it offers. AutostartRemote
 * first learns from IsSignerNamedByTask and ConfiguredLogin whether an account is needed and
 * known, then lets AskService make the requests, and takes AnyCertificate where nobody selects
 * one. AskService also writes the abilities of the service into the core.
 */
#include "core/src/core/RemoteSignAccount.h"

#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "platform/Http.h"

using Quillmark::Configuration::CConfiguration;

bool remotesign::IsSignerNamedByTask(const CConfiguration& config) {
    const auto* settings = config.GetRemoteSignDescriptor();
    return settings->IsActivated() && settings->IsNoCertSelection() &&
           config.GetOperationMode() == CConfiguration::SOAP;
}

CRemoteSignCertInfo remotesign::AnyCertificate(const CRemoteSignDescriptor& settings) {
    const int type = settings.GetSignatureType();
    CRemoteSignCertInfo any;
    // CERTSELECTED is no type of certificate, so Qualified takes its place. Other values pass
    // unchanged.
    any.certType = type == CRemoteSignDescriptor::CERTSELECTED ? int(CRemoteSignCertType::Qualified) : type;
    return any;
}

std::optional<CRemoteSignLogin> remotesign::ConfiguredLogin(const CRemoteSignDescriptor& settings) {
    // User and password must both be set; one alone counts as no account.
    if (settings.GetUser().empty() || settings.GetPassword().empty() || settings.IsShowLoginDlg()) return {};
    return CRemoteSignLogin{settings.GetUser(), settings.GetUser(), settings.GetPassword(), {}, {}};
}

std::optional<remotesign::Offer> remotesign::AskService(QuillmarkCore& core, const CRemoteSignLogin& login,
                                                        bool forCertificates) {
    const auto config = core.GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    const auto connector = CRemoteSignFactory::GetConnector(settings->GetConnectorType());
    if (!connector) return {};
    // Nobody waits for a silent service any more when the server was started, stopped or ended meanwhile.
    const platform::EndRequestsWhen overtaken(
        [&core, turn = core.GetTurn()] { return core.GetTurn() != turn; });
    connector->Initialize(&core);
    connector->SetLogin(login);

    CRemoteSignResult service, account;
    connector->GetVersion({}, service);
    bool isAway = !service.isAnswer;
    // The certificates are requested only if the version request went well, so the first error is
    // the one reported.
    if (connector->GetLastErrorCode() == 0) {
        core.SetRemoteSignSynchronRequest(service.synchronRequest);
        core.SetRemoteSignBatchSigningSupported(service.batchSigningSupported);
        CRemoteSignInput input;
        input.signmode = settings->GetSignatureType();
        if (forCertificates && input.signmode != CRemoteSignDescriptor::CERTSELECTED)
            connector->GetSignCertificate(input, account);
        else if (forCertificates)
            connector->GetCertificates(input, account);
        // Matters only if an error follows: a successful offer keeps its default of false, even
        // when no certificates were requested.
        isAway = !account.isAnswer;
    }
    if (connector->GetLastErrorCode() != 0) return Offer{false, connector->GetLastErrorMessage(), {}, isAway};
    return Offer{true, {}, std::move(account.certificates)};
}
