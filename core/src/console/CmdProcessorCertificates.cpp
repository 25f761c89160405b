// Commands that show and choose the certificate of the signing session.
#include "apiext/src/CertRaw.h"
#include "core/src/config/Configuration.h"
#include "core/src/console/CmdProcessor.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/core/RemoteSignAccount.h"
#include "core/src/vocabulary/Msg.h"

using cordelapi::core::CCertRaw;

namespace {

constexpr const char* serviceFailed = "ERROR ON GET CERTIFICATES FROM REMOTESIGN API";

wxString TimeText(const wxDateTime& time) {
    return time.IsValid() ? time.Format("%Y.%m.%d %H:%M:%S") : wxString();
}

wxString LineOf(std::initializer_list<wxString> fields) {
    wxString line;
    for (const wxString& field : fields) line += "|" + field;
    return line.Mid(1) + "\r\n";
}

wxString FormatRemoteCertificate(const CRemoteSignCertInfo& info) {
    const wxString fingerprint = info.fingerprintSha1.Upper();
    if (info.certdata.empty())
        return LineOf({info.serialnum, fingerprint, info.issuer, info.issuer, info.subject, info.subject,
                       info.usage, TimeText(info.validfrom), TimeText(info.validto)});
    const CCertRaw cert(info.certdata, CCertRaw::CERT, CCertRaw::Source());
    return LineOf({info.serialnum, fingerprint, cert.getSignerCN(), cert.getDisplayname(), cert.getSubject(),
                   cert.getIssuerCN(), wxString() << cert.getKeyUsageRaw(), TimeText(cert.getValidFrom()),
                   TimeText(cert.getValidTo())});
}

// Shown where nobody selects a certificate.
wxString BuildRequestedCertificate(const CRemoteSignDescriptor& settings) {
    const wxString service = settings.GetConnectorTypeStr();
    const wxString type = settings.GetConnectorType() == CRemoteSignDescriptor::SWISSCOM
                              ? wxString("REQUESTED")
                              : CRemoteSignCertType::encode(settings.GetSignatureType());
    CRemoteSignCertInfo info;
    info.serialnum = "1";
    info.fingerprintSha1 = wxString('F', 32);
    // Clients look for the signer's text in the field of the issuer, and the other way round.
    info.issuer = CMsg::Format(msg::RemoteSubject, type, service);
    info.subject = CMsg::Format(msg::RemoteIssuer, service);
    info.validfrom = wxDateTime::Now() - wxTimeSpan::Hours(12);
    info.validto = wxDateTime::Now() + wxTimeSpan::Hours(12);
    info.usage = "64";
    return FormatRemoteCertificate(info);
}

}

// The configuration says which form its clients expect.
wxString CmdProcessor::FormatCertificate(const CCertRaw& cert) const {
    const int type = m_core.GetConfig()->GetRemoteConnDescriptor()->GetInterfaceType();
    wxString signer = cert.getSignerCN();
    if (type == 1)
        signer = CMsg::Format(cert.isQualified() ? msg::QualifiedSigner : msg::AdvancedSigner, signer,
                              cert.getIssuerCN());
    wxString line = LineOf({cert.getSerialNum(), cert.getHashSHA1(), signer, cert.getDisplayname(),
                            cert.getSubject(), cert.getIssuerCN(), wxString() << cert.getKeyUsageRaw(),
                            TimeText(cert.getValidFrom()), TimeText(cert.getValidTo())});
    if (type == 2) line.insert(line.size() - 2, cert.isQualified() ? "|1" : "|0");
    return line;
}

bool CmdProcessor::HasCertificate() const {
    return m_core.GetCertificate() || m_core.GetRemoteSignCertInfo() ||
           remotesign::IsSignerNamedByTask(*m_core.GetConfig());
}

CmdProcessor::Reply CmdProcessor::HandleSignerCert(const wxString&) {
    const auto config = m_core.GetConfig();
    if (remotesign::IsSignerNamedByTask(*config))
        return {Success, BuildRequestedCertificate(*config->GetRemoteSignDescriptor())};
    if (const auto remote = m_core.GetRemoteSignCertInfo())
        return {Success, FormatRemoteCertificate(*remote)};
    if (const auto cert = m_core.GetCertificate()) return {Success, FormatCertificate(*cert)};
    return {LifecycleError, noCertificate};
}

CmdProcessor::Reply CmdProcessor::HandleGetCerts(const wxString&) {
    if (!IsStopped()) return {LifecycleError, running};
    const auto config = m_core.GetConfig();
    if (config->GetRemoteSignDescriptor()->IsActivated()) return GetRemoteCerts();
    std::vector<wxString> lines;
    for (const auto& cert : m_core.GetCertificates())
        if (cert->isQualified() || !config->IsDisplayQualifiedCertsOnly())
            lines.push_back(FormatCertificate(*cert));
    return ListCertificates(lines, {});
}

CmdProcessor::Reply CmdProcessor::ListCertificates(const std::vector<wxString>& lines,
                                                   const wxString& reasonForNone) {
    if (lines.empty()) return {NoCertificates, reasonForNone};
    wxString text = wxString::Format("%d CERTIFICATES AVAILABLE\r\n", int(lines.size()));
    for (const wxString& line : lines) text += line;
    return {Success, text + " CERTIFICATE-LIST-END"};
}

CmdProcessor::Reply CmdProcessor::GetRemoteCerts() {
    const auto config = m_core.GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    const bool anyone = remotesign::IsSignerNamedByTask(*config);
    const auto login = anyone ? CRemoteSignLogin() : remotesign::ConfiguredLogin(*settings);
    if (!login) return {Error, serviceFailed};
    const auto offer = remotesign::AskService(m_core, *login, !anyone);
    if (!offer) return {NoCertificates, serviceFailed};
    if (!offer->available) return {NoCertificates, offer->error};
    std::vector<wxString> lines;
    if (anyone) lines.push_back(BuildRequestedCertificate(*settings));
    for (const CRemoteSignCertInfo& cert : offer->certificates)
        lines.push_back(FormatRemoteCertificate(cert));
    return ListCertificates(lines, serviceFailed);
}

CmdProcessor::Reply CmdProcessor::HandleSelectCert(const wxString& line) {
    if (!IsStopped()) return {LifecycleError, running};
    const wxString fingerprint = GetArgument(line, 1);
    if (fingerprint.empty()) return {SyntaxWrong, "A CERTIFICATE FINGERPRINT MUST BE GIVEN"};
    if (m_core.GetConfig()->GetRemoteSignDescriptor()->IsActivated()) return SelectRemoteCert(fingerprint);
    std::shared_ptr<const CCertRaw> found;
    for (auto& cert : m_core.GetCertificates())
        if (cert->getHashSHA1().IsSameAs(fingerprint, false)) found = std::move(cert);
    if (!found) return {Unrecognized, "CERTIFICATE NOT FOUND"};
    m_core.SelectCertificate(found);
    return {Success, "SELECTED " + found->getHashSHA1()};
}

CmdProcessor::Reply CmdProcessor::SelectRemoteCert(const wxString& fingerprint) {
    const auto config = m_core.GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    m_core.SetRemoteSignCertInfo(nullptr);
    m_core.SetRemoteSignLogin(nullptr);
    const bool anyone = remotesign::IsSignerNamedByTask(*config);
    const auto login = anyone ? CRemoteSignLogin() : remotesign::ConfiguredLogin(*settings);
    if (!login) return {Error, serviceFailed};
    const auto offer = remotesign::AskService(m_core, *login, !anyone);
    const auto select = [&](const CRemoteSignCertInfo& cert) {
        m_core.SetRemoteSignCertInfo(std::make_shared<CRemoteSignCertInfo>(cert));
        m_core.SetRemoteSignLogin(std::make_shared<CRemoteSignLogin>(*login));
    };
    if (offer && offer->available && anyone) {
        select(remotesign::AnyCertificate(*settings));
        return {Success, "THERE IS NO CERTIFICATE SELECTION NECESSARY"};
    }
    if (offer)
        for (const CRemoteSignCertInfo& cert : offer->certificates) {
            if (!cert.fingerprintSha1.IsSameAs(fingerprint, false)) continue;
            select(cert);
            return {Success, "SELECTED " + cert.fingerprintSha1};
        }
    return {Unrecognized, "CERTIFICATE NOT FOUND"};
}
