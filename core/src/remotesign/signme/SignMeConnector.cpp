#include "core/src/remotesign/signme/SignMeConnector.h"

#include "apiext/src/XMLWriter.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/Msg.h"

using cordelapi::core::CXMLWriter;

namespace {

// In place of a session's salt: the signer confirms in the app.
constexpr const char* confirmsInApp = "userUse2FA";

// What a request takes from its input besides the token.
enum Fields {
    SignMode = 1,
    Document = 2,  // with its hash
    ProcessMode = 4,
    Process = 8,
    Session = 16,
    TAN = 32,
    App = 64,     // whether the signer confirms there
    Batch = 128,  // in place of one document
};

CXMLWriter RequestOf(const char* action, const CRemoteSignInput& input, int fields,
                     const CRemoteSignLogin& login) {
    const auto only = [fields](int field, const wxString& text) {
        return fields & field ? text : wxString();
    };
    const auto addBytes = [](CXMLWriter& xml, const char* name, const platform::Bytes& bytes) {
        xml.addB64Tag(name, bytes.data(), int(bytes.size()));
    };
    const bool inApp = fields & App && input.usersessionsalt.IsSameAs(confirmsInApp, false);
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

    if (fields & Batch && !input.batchItems.empty()) {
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
                                msg::SignMeError,
                                msg::SignMeBadResult,
                                {{0, msg::SignMeOk},
                                 {-300, msg::SignMeInvalidRequest},
                                 {-301, msg::SignMeNoAction},
                                 {-302, msg::SignMeInvalidMode},
                                 {-303, msg::SignMeInvalidLogin},
                                 {-304, msg::SignMeNoHash},
                                 {-305, msg::SignMeInvalidHash},
                                 {-306, msg::SignMeInvalidAlgorithm},
                                 {-307, msg::SignMeNoDocument},
                                 {-308, msg::SignMeInvalidPath},
                                 {-309, msg::SignMeNoProcess},
                                 {-400, msg::SignMeNotSigned}}}) {}

int CSignMeConnector::Ask(const Operation& operation, const CRemoteSignInput& input, int fields,
                          CRemoteSignResult& result) {
    result = Request(operation, RequestOf(operation.action, input, fields, GetLogin()), input.documents);
    if (result.use2fapp) result.userSessionSalt = confirmsInApp;
    return result.success ? EngineSuccess : EngineUnsupported;
}

int CSignMeConnector::AskForCertificates(const Operation& operation, const CRemoteSignInput& input,
                                         int fields, CRemoteSignResult& result) {
    const int answer = Ask(operation, input, fields, result);
    if (answer == EngineSuccess)
        Log(operation.module, CMsg::Format(msg::SignMeCertificateCount, int(result.certificates.size())));
    return answer;
}

wxString CSignMeConnector::GetDisplayName() const {
    return CMsg::Text(msg::SignMeName);
}

int CSignMeConnector::GetVersion(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const int answer = Ask({"VERSION", {"VERSION"}, event::BaseApplication}, input, 0, result);
    if (answer != EngineSuccess) return answer;
    m_batchSigning = result.batchSigningSupported;
    Log(event::BaseApplication, CMsg::Format(msg::SignMeVersion, result.information));
    Log(event::BaseApplication, m_batchSigning ? msg::SignMeTakesBatches : msg::SignMeTakesNoBatches);
    return answer;
}

int CSignMeConnector::TestLogin(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"TEST_LOGIN", {"LOGINTEST"}, event::Configuration, 0, msg::SignMeLoggedIn}, input, 0, result);
}

int CSignMeConnector::GetCertificates(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates({"GET_CERTS",
                               {"CERTINFOS"},
                               event::SignatureSession,
                               msg::SignMeRequestingCertificates,
                               msg::SignMeCertificatesReceived},
                              input, 0, result);
}

int CSignMeConnector::GetSignCertificate(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates({"GET_SIGNCERT",
                               {"CERTINFOS"},
                               event::Signature,
                               msg::SignMeRequestingSigner,
                               msg::SignMeSignerReceived},
                              input, SignMode, result);
}

// The hash, or the document itself where there is none.
int CSignMeConnector::Sign(const CRemoteSignInput& input, CRemoteSignResult& result) {
    const bool hash = !input.hashvalue.empty();
    return Ask({hash ? "SIGN_HASH" : "SIGN_DOCU",
                {hash ? "SIGNDATA" : "SIGNFILE", "PROCESSID"},
                event::Signature,
                msg::SignMeSigning,
                msg::SignMeSigned},
               input, SignMode | Document, result);
}

int CSignMeConnector::CreateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return AskForCertificates({"CREATE_SIGN_PROCESS",
                               {"CERTINFOS", "PROCESSID"},
                               event::Signature,
                               msg::SignMeCreatingProcess,
                               msg::SignMeProcessCreated},
                              input, SignMode | ProcessMode, result);
}

int CSignMeConnector::UpdateSignProcess(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"UPDATE_SIGN_PROCESS",
                {"PROCESSID"},
                event::Signature,
                msg::SignMeUpdatingProcess,
                msg::SignMeProcessUpdated},
               input, SignMode | ProcessMode | Process | Document | (m_batchSigning ? Batch : 0), result);
}

int CSignMeConnector::SendTAN(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"SEND_TAN", {"PROCESSSTATE"}, event::Signature, msg::SignMeSendingTan, msg::SignMeTanSent},
               input, TAN | Process | Session, result);
}

int CSignMeConnector::RequestTAN(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"REQUEST_TAN",
                {"PROCESSSTATE"},
                event::Signature,
                msg::SignMeRequestingTan,
                msg::SignMeTanRequested},
               input, Process | Session, result);
}

int CSignMeConnector::GetProcessState(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"GET_STATE",
                {"PROCESSSTATE", "SIGNDATA", "SIGNFILE"},
                event::Signature,
                msg::SignMeRequestingStatus,
                msg::SignMeStatusReceived},
               input, ProcessMode | Process | Session | App, result);
}

int CSignMeConnector::GetSignedData(const CRemoteSignInput& input, CRemoteSignResult& result) {
    return Ask({"GET_SIGNEDDATA",
                {"SIGNDATA", "SIGNFILE"},
                event::Signature,
                msg::SignMeRequestingData,
                msg::SignMeDataReceived},
               input, ProcessMode | Process | Session | App, result);
}
