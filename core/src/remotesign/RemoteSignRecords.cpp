#include "core/src/remotesign/RemoteSignRecords.h"

#include "core/src/config/Keywords.h"

using Quillmark::Configuration::Keywords;

namespace {

// "QUALFIED" is how the gateways write it.
const Keywords certTypes{{{CRemoteSignCertType::Unknown, "?"},
                          {CRemoteSignCertType::Base, "BASE"},
                          {CRemoteSignCertType::Advanced, "ADVANCED"},
                          {CRemoteSignCertType::Qualified, "QUALFIED"}},
                         CRemoteSignCertType::Unknown,
                         ""};
const Keywords signModes{{{CRemoteSignSignMode::Unknown, "?"},
                          {0, "DEFAULT"},
                          {CRemoteSignCertType::Base, "BASE"},
                          {CRemoteSignCertType::Advanced, "ADVANCED"},
                          {CRemoteSignCertType::Qualified, "QUALIFIED"}},
                         CRemoteSignSignMode::Unknown,
                         ""};
const Keywords processModes{
    {{CRemoteSignProcessMode::Document, "DOCU"}, {CRemoteSignProcessMode::Hash, "HASH"}},
    CRemoteSignProcessMode::Unknown,
    ""};
const Keywords processStates{{{CRemoteSignProcessState::Unknown, "UNKNOWN"},
                              {CRemoteSignProcessState::Waiting, "WAITING"},
                              {CRemoteSignProcessState::Finished, "FINISHED"},
                              {CRemoteSignProcessState::Cancelled, "CANCELLED"},
                              {CRemoteSignProcessState::SendTAN, "SEND_TAN"},
                              {CRemoteSignProcessState::WrongTAN, "WRONG_TAN"}},
                             CRemoteSignProcessState::Unknown,
                             ""};

}

wxString CRemoteSignCertType::encode(int code) {
    return certTypes.encode(code);
}
int CRemoteSignCertType::decode(const wxString& keyword) {
    return certTypes.decode(keyword);
}
wxString CRemoteSignSignMode::encode(int code) {
    return signModes.encode(code);
}
int CRemoteSignSignMode::decode(const wxString& keyword) {
    return signModes.decode(keyword);
}
wxString CRemoteSignProcessMode::encode(int code) {
    return processModes.encode(code);
}
int CRemoteSignProcessMode::decode(const wxString& keyword) {
    return processModes.decode(keyword);
}
wxString CRemoteSignProcessState::encode(int code) {
    return processStates.encode(code);
}
int CRemoteSignProcessState::decode(const wxString& keyword) {
    return processStates.decode(keyword);
}

cordelapi::core::CRemoteSignCertificate CRemoteSignCertInfo::buildRemoteSignCertificate() const {
    cordelapi::core::CRemoteSignCertificate certificate;
    certificate.setDisplayName(subject);
    certificate.setCommonName(subject);
    certificate.setEmail(subjectEmail);
    certificate.setCountry(subjectCountry);
    certificate.setOrganization(subjectOrganisation);
    certificate.setIssuerName(issuer);
    certificate.setSerialNumber(serialnum);
    certificate.setFingerPrint(fingerprintSha1);
    certificate.setValidFrom(validfrom);
    certificate.setValidTo(validto);
    certificate.setCertRaw(certdata, 0);
    certificate.setSigningTimeOffsetSecs(signingTimeOffsetSeconds);
    return certificate;
}
