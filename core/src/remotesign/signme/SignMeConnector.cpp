#include "core/src/remotesign/signme/SignMeConnector.h"

#include "apiext/src/XMLWriter.h"
#include "core/src/core/Msg.h"
#include "core/src/engines/ISignatureEngine.h"

using cordelapi::core::CXMLWriter;

namespace {

// In place of a session's salt: the signer confirms in the app.
constexpr const char* confirmsInApp = "userUse2FA";

// What a request takes from its input besides the token.
enum Fields {
    SignMode = 1,
    Document = 2,  // with its hash, or those of a batch
    ProcessMode = 4,
    Process = 8,
    Session = 16,
    TAN = 32,
};

CXMLWriter RequestOf(const char* action, const CRemoteSignInput& input, int fields,
                     const CRemoteSignLogin& login, bool batchSigning) {
    const auto only = [fields](int field, const wxString& text) {
        return fields & field ? text : wxString();
    };
    const auto addBytes = [](CXMLWriter& xml, const char* name, const platform::Bytes& bytes) {
        xml.addB64Tag(name, bytes.data(), int(bytes.size()));
    };
    const bool inApp = fields & Session && input.usersessionsalt.IsSameAs(confirmsInApp, false);
    const bool document = fields & Document;

    CXMLWriter xml;
    xml.addOpenTag("signmerequest");
    xml.addStrTag("action", action);
    xml.addStrTag("signmode", CRemoteSignSignMode::encode(fields & SignMode ? input.signmode : 0));
    xml.addStrTag("signtan", only(TAN, input.signtan));
    xml.addStrTag("signtansalt", only(TAN, input.signtansalt));
    xml.addStrTag("signcerti", {});
    xml.addStrTag("signprocessid", only(Process, input.signprocessid));
    xml.addStrTag("signprocessmode",
                  only(ProcessMode, CRemoteSignProcessMode::encode(input.signprocessmode)));
    xml.addStrTag("usersessionsalt", inApp ? wxString() : only(Session, input.usersessionsalt));
    xml.addStrTag("usersessioncontent", only(Session, input.usersessioncontent));
    xml.addBoolTag("use2faapp", inApp);

    xml.addOpenTag("login");
    xml.addStrTag("username", login.username);
    xml.addStrTag("useremail", login.useremail);
    xml.addStrTag("pwdata", login.password.empty() ? login.passwordData : login.password);
    xml.addStrTag("pwsalt", login.password.empty() ? login.passwordSalt : wxString());
    xml.addCloseTag("login");

    xml.addOpenTag("hash");
    addBytes(xml, "value", document ? input.hashvalue : platform::Bytes());
    xml.addStrTag("algo", only(Document, input.hashalgo));
    xml.addCloseTag("hash");

    if (document && batchSigning && !input.batchItems.empty()) {
        xml.addOpenTag("batch");
        for (const CRemoteSignInpItem& item : input.batchItems) {
            xml.addOpenTag("item");
            xml.addStrTag("itemid", item.requestid);
            addBytes(xml, "hashvalue", item.hashvalue);
            xml.addStrTag("hashalgo", input.hashalgo);
            xml.addStrTag("documentname", item.documentname);
            addBytes(xml, "documentdata", item.documentdata);
            xml.addStrTag("documentpath", item.documentpath);
            xml.addStrTag("documentreason", item.documentreason);
            xml.addStrTag("documentlocation", item.documentlocation);
            xml.addStrTag("tasktoken", item.taskToken);
            xml.addCloseTag("item");
        }
        xml.addCloseTag("batch");
    } else {
        xml.addOpenTag("document");
        xml.addStrTag("name", only(Document, input.documentname));
        addBytes(xml, "data", document ? input.documentdata : platform::Bytes());
        xml.addStrTag("path", only(Document, input.documentpath));
        xml.addStrTag("reason", only(Document, input.documentreason));
        xml.addStrTag("location", only(Document, input.documentlocation));
        xml.addCloseTag("document");
    }
    xml.addStrTag("tasktoken", input.taskToken);
    xml.addCloseTag("signmerequest");
    return xml;
}

}

CSignMeConnector::CSignMeConnector()
    : CBaseRemoteSignConnector({"signmeresponse",
                                signMeWords,
                                10428,
                                10429,
                                {{0, 13150},
                                 {-300, 13151},
                                 {-301, 13152},
                                 {-302, 13153},
                                 {-303, 13154},
                                 {-304, 13155},
                                 {-305, 13156},
                                 {-306, 13157},
                                 {-307, 13158},
                                 {-308, 13159},
                                 {-309, 13160},
                                 {-400, 13161}}}) {}

int CSignMeConnector::Ask(const Operation& operation, const CRemoteSignInput& input, int fields,
                          CRemoteSignResult& result) {
    result = Request(operation, RequestOf(operation.action, input, fields, GetLogin(), m_batchSigning));
    if (result.use2fapp) result.userSessionSalt = confirmsInApp;
    return result.success ? EngineSuccess : EngineUnsupported;
}

int CSignMeConnector::AskForCertificates(const Operation& operation, const CRemoteSignInput& input,
                                         int fields, CRemoteSignResult& result) {
    const int answer = Ask(operation, input, fields, result);
    if (answer == EngineSuccess) Log(operation.module, CMsg::Format(10437, int(result.certificates.size())));
    return answer;
}

wxString CSignMeConnector::GetDisplayName() const {
    return CMsg::Text(12771);
}

int CSignMeConnector::GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const int answer = Ask({"VERSION", {"VERSION"}, event::BaseApplication}, input, 0, result);
    if (answer != EngineSuccess) return answer;
    m_batchSigning = result.batchSigningSupported;
    Log(event::BaseApplication, CMsg::Format(10435, result.information));
    Log(event::BaseApplication, m_batchSigning ? 10442 : 10443);
    return answer;
}

int CSignMeConnector::TestLogin(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"TEST_LOGIN", {"LOGINTEST"}, event::Configuration, 0, 10436}, input, 0, result);
}

int CSignMeConnector::GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates({"GET_CERTS", {"CERTINFOS"}, event::SignatureSession, 10458, 10441}, input, 0,
                              result);
}

int CSignMeConnector::GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates({"GET_SIGNCERT", {"CERTINFOS"}, event::Signature, 10457, 10440}, input,
                              SignMode, result);
}

// The hash, or the document itself where there is none.
int CSignMeConnector::Sign(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const bool hash = !input.hashvalue.empty();
    return Ask({hash ? "SIGN_HASH" : "SIGN_DOCU",
                {hash ? "SIGNDATA" : "SIGNFILE", "PROCESSID"},
                event::Signature,
                10450,
                10430},
               input, SignMode | Document, result);
}

int CSignMeConnector::CreateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates(
        {"CREATE_SIGN_PROCESS", {"CERTINFOS", "PROCESSID"}, event::Signature, 10456, 10439}, input,
        SignMode | ProcessMode, result);
}

int CSignMeConnector::UpdateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"UPDATE_SIGN_PROCESS", {"PROCESSID"}, event::Signature, 10455, 10438}, input,
               SignMode | ProcessMode | Process | Document, result);
}

int CSignMeConnector::SendTAN(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"SEND_TAN", {"PROCESSSTATE"}, event::Signature, 10451, 10431}, input, TAN | Process | Session,
               result);
}

int CSignMeConnector::RequestTAN(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"REQUEST_TAN", {"PROCESSSTATE"}, event::Signature, 10452, 10432}, input, Process | Session,
               result);
}

int CSignMeConnector::GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"GET_STATE", {"PROCESSSTATE", "SIGNDATA", "SIGNFILE"}, event::Signature, 10453, 10433}, input,
               ProcessMode | Process | Session, result);
}

int CSignMeConnector::GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"GET_SIGNEDDATA", {"SIGNDATA", "SIGNFILE"}, event::Signature, 10454, 10434}, input,
               ProcessMode | Process | Session, result);
}
