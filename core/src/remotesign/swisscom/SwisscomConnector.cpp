#include "core/src/remotesign/swisscom/SwisscomConnector.h"

#include "apiext/src/XMLWriter.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/Msg.h"

using cordelapi::core::CXMLWriter;

namespace {

// What a request takes from its input besides signer and token.
enum Fields { Hash = 1, Process = 2 };

CXMLWriter RequestOf(const char* action, const CRemoteSignInput& input, int fields) {
    const auto only = [fields](int field, const wxString& text) {
        return fields & field ? text : wxString();
    };
    const auto signer = input.signer.value_or(Quillmark::Configuration::CSwisscomSignSettings());
    const platform::Bytes hash = fields & Hash ? input.hashvalue : platform::Bytes();

    CXMLWriter xml;
    xml.addOpenTag("swisscomrequest");
    xml.addStrTag("action", action);
    xml.addStrTag("requestid", only(Hash, input.requestid));
    xml.addStrTag("claimedidentity", signer.getClaimedidentity());
    xml.addStrTag("distinguishedname", signer.getDistinguishedname());
    xml.addStrTag("signprocessid", only(Process, input.signprocessid));
    xml.addOpenTag("phone");
    xml.addStrTag("msisdn", signer.getPhoneMsisdn());
    xml.addStrTag("message", signer.getPhoneMessage());
    xml.addStrTag("language", signer.getPhoneLanguage());
    xml.addStrTag("serialnumber", signer.getPhoneSerialnumber());
    xml.addCloseTag("phone");
    xml.addOpenTag("hash");
    xml.addB64Tag("value", hash.data(), int(hash.size()));
    xml.addStrTag("algo", only(Hash, input.hashalgo));
    xml.addCloseTag("hash");
    xml.addStrTag("tasktoken", input.taskToken);
    xml.addCloseTag("swisscomrequest");
    return xml;
}

CRemoteSignCertInfo SignerOf(const CRemoteSignInput& input, const GatewayReply& service) {
    CRemoteSignCertInfo signer;
    signer.certType = CRemoteSignCertType::Base;
    signer.serialnum = "1";
    signer.issuer = "swisscom";
    signer.issuerCountry = "ch";
    signer.signingTimeOffsetSeconds = service.signingTimeOffset;
    signer.validfrom = wxDateTime::Now() - wxTimeSpan::Day();
    signer.validto = wxDateTime::Now() + wxTimeSpan::Day();
    if (input.signer) {
        signer.subject = input.signer->getCommonname();
        signer.subjectCountry = input.signer->getCountry();
    } else if (!service.onDemandCertificate && !service.staticSubject.empty()) {
        signer.subject = service.staticSubject;
        signer.subjectCountry = service.staticCountry;
        signer.subjectEmail = service.staticEmail;
    } else {
        signer.subject = "Vorlund";
        signer.subjectCountry = "de";
    }
    return signer;
}

}

CSwisscomConnector::CSwisscomConnector()
    : CBaseRemoteSignConnector({"Swisscomresponse",
                                swisscomWords,
                                msg::SwisscomError,
                                msg::SwisscomBadResult,
                                {{0, msg::SwisscomOk},
                                 {-300, msg::SwisscomInvalidRequest},
                                 {-301, msg::SwisscomNoAction},
                                 {-302, msg::SwisscomInvalidMode},
                                 {-304, msg::SwisscomNoHash},
                                 {-305, msg::SwisscomInvalidHash},
                                 {-306, msg::SwisscomInvalidAlgorithm},
                                 {-309, msg::SwisscomNoProcess},
                                 {-400, msg::SwisscomNotSigned}}}) {}

int CSwisscomConnector::Ask(const Operation& operation, const CRemoteSignInput& input, int fields,
                            CRemoteSignResult& result) {
    result = Request(operation, RequestOf(operation.action, input, fields));
    return result.success ? EngineSuccess : EngineUnsupported;
}

wxString CSwisscomConnector::GetDisplayName() const {
    return CMsg::Text(msg::SwisscomName);
}

int CSwisscomConnector::GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const int answer = Ask({"VERSION", {"VERSION"}, event::BaseApplication}, input, 0, result);
    if (answer == EngineSuccess)
        Log(event::BaseApplication, CMsg::Format(msg::SwisscomVersion, result.information));
    return answer;
}

int CSwisscomConnector::GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) {
    Log(event::SignatureSession, msg::SwisscomRequestingCertificates);
    return DescribeSigner(input, {}, result);
}

// The service's clock may differ from ours. When it doesn't tell, the signature itself will.
int CSwisscomConnector::GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const GatewayReply service =
        Request({"VERSION", {"VERSION"}, event::Signature}, RequestOf("VERSION", input, 0));
    Log(event::Signature, msg::SwisscomSignerReceived);
    return DescribeSigner(input, service, result);
}

int CSwisscomConnector::DescribeSigner(const CRemoteSignInput& input, const GatewayReply& service,
                                       CRemoteSignResult& result) {
    ResetLastError();
    result = {};
    result.success = true;
    result.signcert = SignerOf(input, service);
    result.certificates = {*result.signcert};
    Log(event::SignatureSession, msg::SwisscomCertificatesReceived);
    Log(event::SignatureSession, CMsg::Format(msg::SwisscomCertificateCount, 1));
    return EngineSuccess;
}

int CSwisscomConnector::Sign(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"SIGN_HASH",
                {"SIGNDATA", "PROCESSSTATE", "PROCESSID"},
                event::Signature,
                msg::SwisscomSigning,
                msg::SwisscomSigned},
               input, Hash, result);
}

int CSwisscomConnector::GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const int answer = Ask({"GET_STATE",
                            {"SIGNDATA", "PROCESSSTATE"},
                            event::Signature,
                            msg::SwisscomRequestingStatus,
                            msg::SwisscomStatusReceived},
                           input, Process, result);
    if (!result.signdata.empty()) Log(event::Signature, msg::SwisscomDataReceived);
    return answer;
}

int CSwisscomConnector::GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"GET_SIGNEDDATA",
                {"SIGNDATA", "PROCESSSTATE"},
                event::Signature,
                msg::SwisscomRequestingData,
                msg::SwisscomDataReceived},
               input, Process, result);
}
