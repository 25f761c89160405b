/*
 * Carries out one step of a remote signature, for a single document or a batch. Sign gathers
 * documents, request, reply and signs of trouble in a Step, which the other methods share, and Do
 * chooses the request. The first step prepares a copy of each document and has its digest signed;
 * later ones ask for the state or deal with the TAN, and Finish puts the signatures into the
 * documents. Initialize must come first, as it sets host and connector. What the next step needs
 * leaves through the result and comes back in the remote task.
 */
#include "core/src/remotesign/RemoteSignProcessor.h"

#include <unistd.h>

#include <map>

#include "apiext/src/FileHash.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/FileSignSettings.h"
#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/EngineResult.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "crypto/PKCS7.h"
#include "platform/Activity.h"
#include "platform/Algorithms.h"
#include "platform/Http.h"

namespace text = cordelapi::text;
using cordelapi::core::CDSSCertItemList;
using cordelapi::core::CSignatureStatus;
using Connector = IRemoteSignConnector;
using State = CRemoteSignProcessState;

namespace {

// Services sign with these only.
platform::HashAlg HashFor(const cordelapi::core::CSignatureDescriptor& settings) {
    // Numbers 1 to 3 pass, while others, such as 0 or 4, become 1. Prepare and AddHash both ask
    // here, so the algorithm named to the service is the one that made the digest.
    const int number = settings.getSignatureHashAlgo();
    return platform::HashAlg(number >= 1 && number <= 3 ? number : 1);
}

// Some network shares refuse access rights.
bool WriteForUs(const platform::Path& file, platform::ByteView data) {
    // Only EPERM leads to a second try, with the rights that folders get; after another error
    // errno still tells the first reason.
    return platform::writeFile(file, data, 0600) ||
           (errno == EPERM && platform::writeFile(file, data, platform::folderMode));
}

// The service answers for a batch in the order of its request. When some of those documents are gone by now,
// each of the others gets the signature over its own digest.
std::vector<CRemoteSignResItem> AnswersFor(const std::vector<RemoteSignDocument>& documents,
                                           const std::vector<CRemoteSignResItem>& answers) {
    // As many answers as documents means that none is gone, and the order can be relied on.
    if (answers.size() == documents.size()) return answers;
    std::map<platform::Bytes, const CRemoteSignResItem*> signatures;
    for (const CRemoteSignResItem& answer : answers)
        if (const auto digest = CordelCrypto::CPKCS7::GetHash(answer.signdata); !digest.empty())
            signatures[digest] = &answer;
    // One entry for each document, in their order, because Finish uses the same index for both. If
    // B of A, B and C is gone, A and C find their own answers by digest.
    std::vector<CRemoteSignResItem> own;
    for (const RemoteSignDocument& document : documents) {
        // A document without a dialogue looks for an empty digest. That isn't among the keys,
        // since empty ones were left out above, so it gets an empty answer.
        const auto found = signatures.find(document.dialogue ? document.dialogue->digest : platform::Bytes());
        own.push_back(found == signatures.end() ? CRemoteSignResItem() : *found->second);
    }
    return own;
}

CRemoteSignLogin AccountFor(const CRemoteSignDescriptor& settings, const CRemoteSignTaskDescriptor& task) {
    // A task's own login brings password data and salt and leaves the plain password empty; the
    // configured account does the reverse. So the two are not mixed.
    if (!task.login.empty()) return {task.login, task.email, {}, task.passwordData, task.passwordSalt};
    return {settings.GetUser(), settings.GetEmail(), settings.GetPassword(), {}, {}};
}

wxString RequestName(const CTaskDescriptor& task) {
    // "contract.pdf" gives "remotesign_contract". BeforeLast is empty for ".pdf" and for a name
    // without a dot, and then the whole name is used; without a name the time stands in.
    const wxString& name = task.document.getFilename();
    return "remotesign_" + (name.empty()                   ? wxDateTime::Now().FormatISOCombined()
                            : name.BeforeLast('.').empty() ? name
                                                           : name.BeforeLast('.'));
}

// Later answers needn't repeat what an earlier one said.
void Keep(wxString& known, const wxString& told) {
    if (!told.empty()) known = told;
}

// The page shows who was named.
bool IsSignedByNamed(const RemoteSignDocument& document, const CRemoteSignResult& reply,
                     const platform::Bytes& signature) {
    // The certificate noted at preparation goes before the one in this reply. Only if neither is
    // known is there nothing to compare. The dialogue must be there, as it is once Complete has
    // inserted a signature.
    platform::Bytes named = document.dialogue->signer;
    if (named.empty() && reply.signcert) named = reply.signcert->certdata;
    return named.empty() || CordelCrypto::CPKCS7::GetSignerCertEx(signature, 0) == named;
}

// While its folder is there.
bool IsGone(const platform::TargetFile& file) {
    // errno belongs to fileFacts and must be read right after it. Errors other than ENOENT don't
    // prove that the file is gone.
    return file && !platform::fileFacts(file.path()) && errno == ENOENT;
}

// How to prove the certificate when its authority is gone, where the service tells.
CDSSCertItemList ValidationData(const CRemoteSignResult& reply) {
    CDSSCertItemList items;
    // An empty list tells Complete to leave the signed file as it is.
    if (!reply.IsAddDSSInformation()) return items;
    for (const auto* cert : {&reply.signcert, &reply.signerTSCertificate, &reply.signerOCSPCertificate}) {
        if (!*cert) continue;
        auto& item = items.emplace_back();
        item.SetCertdata((*cert)->certdata);
        item.SetOCSPRespdata((*cert)->ocspRespdata);
        item.SetX509CRLdata((*cert)->x509CRLdata);
    }
    return items;
}

}

int CRemoteSignProcessor::Initialize(IEngineHost* core) {
    m_core = core;
    m_connector =
        CRemoteSignFactory::GetConnector(core->GetConfig()->GetRemoteSignDescriptor()->GetConnectorType());
    // Without a connector the processor can still be called: Sign checks again, and there the
    // result gets a message.
    return m_connector ? m_connector->Initialize(core) : int(EngineUnsupported);
}

int CRemoteSignProcessor::Sign(std::vector<RemoteSignDocument>& documents, bool isBatch,
                               const CTaskDescriptor& task, CRemoteSignTaskDescriptor& remoteTask,
                               SignResultDescriptor& result) {
    const auto config = m_core->GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    // Stands unless a later step of the work sets another state, as goOn does in Do.
    result.remoteState = RemoteComplete;
    if (!m_connector) {
        result.errorCode = Connector::Failed;
        result.message = CMsg::Format(msg::NoRemoteConnector, settings->GetConnectorTypeStr());
        return EngineUnsupported;
    }
    // Set anew for each call, since each task may bring an account of its own.
    m_connector->SetLogin(AccountFor(*settings, remoteTask));

    Step step{documents, isBatch, remoteTask, result, InputFor(task, remoteTask), {}};
    step.input.documents = documents.size();
    const int answer = Do(step);
    // Requests have ended before the service answered or the signer was asked, so this failure
    // says nothing about the document. A first step drops its copies and can begin again; a later
    // one keeps them, as its process is still open.
    if (answer != EngineSuccess && !step.reply.isAnswer && !step.asksSigner && platform::areRequestsOver()) {
        if (remoteTask.IsFirst())
            for (const RemoteSignDocument& document : documents) document.Discard();
        return EngineNotRunning;
    }
    // Without an answer a later step is merely put off, and its dialogue stays. A failed first
    // step, or a failure that the service has answered, ends the dialogue.
    if (answer != EngineSuccess && !remoteTask.IsFirst() && !step.reply.isAnswer)
        result.remoteState = RemoteWaiting;
    else if (answer != EngineSuccess)
        for (const RemoteSignDocument& document : documents) document.Discard();
    // Taken from the input, not the reply: Ask and KeepSession add what is new there, so a value
    // that the last answer left out isn't lost.
    result.processId = step.input.signprocessid;
    result.processMode = step.input.signprocessmode;
    if (remoteTask.IsFirst()) result.processUrl = step.reply.signProcessURL;
    result.userSessionSalt = step.input.usersessionsalt;
    result.userSessionContent = step.input.usersessioncontent;
    return answer;
}

bool CRemoteSignProcessor::CanFetchLater(const wxString& processId) const {
    // Fetching later takes a process to ask for and a host that doesn't wait for the signature
    // within the same call.
    return !processId.empty() && !m_core->IsRemoteSignSynchronRequest();
}

CRemoteSignInput CRemoteSignProcessor::InputFor(const CTaskDescriptor& task,
                                                const CRemoteSignTaskDescriptor& remoteTask) const {
    CRemoteSignInput input;
    input.requestid = RequestName(task);
    input.taskToken = task.token;
    // A first step sends nothing of an earlier process, even if the task still holds its values.
    if (!remoteTask.IsFirst()) {
        input.signprocessid = remoteTask.processId;
        input.signprocessmode = remoteTask.processMode;
        input.usersessionsalt = remoteTask.userSessionSalt;
        input.usersessioncontent = remoteTask.userSessionContent;
    }
    Quillmark::Configuration::CFileSignSettings own;
    // The file is read only for connectors that need it. If it can't be read or lacks these
    // settings, the signer stays as it was made, and the step goes on.
    if (m_connector->NeedsSignSettings() && !task.parameterFile.empty() &&
        ReadFileSignSettings(task.parameterFile, own) && own.getSwisscomSettings())
        input.signer = *own.getSwisscomSettings();
    return input;
}

int CRemoteSignProcessor::Do(Step& step) {
    // A reference, because each request below changes the reply; a copy would keep the state from
    // before the first one.
    const auto& state = step.reply.signProcessState;
    // Success here means only that the step went well: the remote state tells the caller that
    // there is no signature yet.
    const auto goOn = [&step](int remoteState) {
        step.result.remoteState = remoteState;
        return int(EngineSuccess);
    };
    switch (step.remoteTask.step) {
        case CRemoteSignTaskDescriptor::PROCESS_SIGN:
            if (!RequestSignature(step)) return EngineUnsupported;
            // Signers who are awaited go on with their session only in the app.
            if (state != State::Waiting || step.reply.use2fapp) KeepSession(step);
            if (state == State::SendTAN) return goOn(TanAwaited);
            // Any other state goes to Finish, as the answer may hold the signature already, or say
            // Finished, and then Finish fetches it.
            return state == State::Waiting ? goOn(RemoteWaiting) : Finish(step);
        case CRemoteSignTaskDescriptor::TAN_RECIEVED:
            if (!SendTan(step)) return EngineUnsupported;
            break;
        case CRemoteSignTaskDescriptor::WAITING_SIGN:
            if (!Ask(step, &Connector::GetProcessState)) return EngineUnsupported;
            // A server may have ended before it could ask the signer.
            if (state != State::SendTAN) break;
            KeepSession(step);
            // One that was sent, without an answer that we know of, has not arrived.
            if (step.remoteTask.tan.empty()) return goOn(TanAwaited);
            // The state in the reply is then that of the answer to the TAN, so the checks below
            // the switch may go straight on to Finish or report a wrong TAN.
            if (!SendTan(step)) return EngineUnsupported;
            break;
        case CRemoteSignTaskDescriptor::REQUEST_TAN:
            if (!Ask(step, &Connector::RequestTAN)) return EngineUnsupported;
            KeepSession(step);
            return goOn(TanAwaited);
        default:
            return EngineUnsupported;
    }
    // Reached after a TAN was sent or the state was asked. A state that isn't named here counts as
    // waiting, so that an unfamiliar one doesn't end the dialogue.
    if (state == State::Finished) return Finish(step);
    if (state == State::WrongTAN) return goOn(WrongTan);
    if (state != State::Cancelled) return goOn(RemoteWaiting);
    step.result.errorCode = Connector::Failed;
    step.result.message = CMsg::Text(msg::RemoteCancelled);
    return EngineUnsupported;
}

bool CRemoteSignProcessor::SendTan(Step& step) {
    // The TAN enters the input only here, so requests made before it go without one.
    step.input.signtan = step.remoteTask.tan;
    step.input.signtansalt = step.remoteTask.tanSalt;
    return Ask(step, &Connector::SendTAN);
}

// Not part of Ask, because whether the session is taken over depends on the state, which Do looks
// at first.
void CRemoteSignProcessor::KeepSession(Step& step) {
    Keep(step.input.usersessionsalt, step.reply.userSessionSalt);
    Keep(step.input.usersessioncontent, step.reply.userSessionContent);
}

// Every request goes through here. The result takes over error and message each time, so a later
// success replaces an earlier error. The process ID is kept even after a failure, for Sign to hand
// on. Success takes both: the connector's return value and an error code of 0.
bool CRemoteSignProcessor::Ask(Step& step, Request request) {
    const int answer = (*m_connector.*request)(step.input, step.reply);
    step.result.errorCode = step.reply.errorcode;
    step.result.message = step.reply.errormessage;
    Keep(step.input.signprocessid, step.reply.signProcessID);
    return answer == EngineSuccess && step.reply.errorcode == 0;
}

bool CRemoteSignProcessor::RequestSignature(Step& step) {
    const auto selected = m_core->GetRemoteSignCertInfo();
    const int type = m_core->GetConfig()->GetRemoteSignDescriptor()->GetSignatureType();
    // A configured type other than CERTSELECTED is itself the mode. Otherwise the selected
    // certificate decides, and without one, or with type 0, it is Base.
    step.input.signmode = type != CRemoteSignDescriptor::CERTSELECTED ? type
                          : selected && selected->certType            ? selected->certType
                                                                      : int(CRemoteSignCertType::Base);
    step.input.signprocessmode = CRemoteSignProcessMode::Hash;
    const bool hasProcess = m_connector->NeedsCreateUpdateSignatureProcess();
    // The certificate has to come first, since it goes into the preparation, and there must be
    // exactly one, as Prepare takes the first. all_of stops at the first document that fails, and
    // then the whole request fails and Sign discards all copies.
    const bool prepared =
        Ask(step, hasProcess ? &Connector::CreateSignProcess : &Connector::GetSignCertificate) &&
        step.reply.certificates.size() == 1 &&
        std::ranges::all_of(step.documents,
                            [&](RemoteSignDocument& document) { return Prepare(step, document); });
    if (!prepared) return false;
    // The last chance to stop before the signer is troubled. The reply is emptied so that Sign
    // doesn't take the certificate's arrival for an answer about the signature.
    if (platform::areRequestsOver()) {
        step.reply = {};
        return false;
    }
    // From here on the signer is asked, and would be asked again if we didn't wait for the answer.
    const platform::EndRequestsWhen never(nullptr);
    // Set before the request: from now on Sign reports a failure as such, even without an answer,
    // instead of letting the step begin again.
    step.asksSigner = true;
    if (hasProcess) return Ask(step, &Connector::UpdateSignProcess);
    const platform::Activity confirming(platform::Activity::person);  // the answer comes when he has
    return Ask(step, &Connector::Sign);
}

bool CRemoteSignProcessor::Prepare(Step& step, RemoteSignDocument& document) {
    document.Discard();  // of an earlier attempt
    auto* provider = m_core->GetSignatureProvider();
    const wxString& source = document.task.document.getSourcefile();
    // Others may write beside the document. So the service gets the digest of what they never had in hand.
    const platform::Path folder = platform::privateTempFolder(), file = StagingPath(folder);
    if (folder.empty()) return false;
    DropAbandoned(folder, std::chrono::hours(1));  // of servers that were killed
    const unsigned long room = provider->GetDefReservedSignContentSize();
    // Filled in by the provider. With the reserved size it goes into the parameter file, from
    // which Complete learns where the signature belongs.
    uint32_t position = 0;
    const CRemoteSignCertInfo& signer = step.reply.certificates[0];
    const CSignatureStatus status = provider->SignDocumentRemotePrepare(
        document.content, text::fromBytes(file.native()), document.settings,
        signer.buildRemoteSignCertificate(), room, position);
    // Read and removed before the status is looked at, so that no way out leaves the file behind.
    // Digest and waiting copy both come from these bytes in memory.
    const auto prepared = platform::readFile(file);
    ::unlink(file.c_str());
    step.result.errorCode = document.errorCode = status.getErrorCode();
    step.result.message = document.errorDescr = status.getErrorDescription();
    if (!status.wasSuccesful() || !prepared) return false;
    document.dialogue = {platform::digest(HashFor(document.settings), *prepared),
                         CSignParams(position, room),
                         signer.certdata,
                         {}};
    // The parameter file comes first: DiscardWithdrawn removes hidden files that have none beside
    // them, and a note can't be read without it. The note comes last, when the copy it speaks of
    // is there.
    if (!document.dialogue->room.saveToFile(source + CSignParams::getFileExtension()) ||
        !WriteForUs(document.Open().path(), *prepared) || !document.WriteDialogue())
        return false;
    m_core->LogEvent(event::Success, event::Signature, source, CMsg::Text(msg::RemotePrepared));
    AddHash(step, document);
    return true;
}

void CRemoteSignProcessor::AddHash(Step& step, const RemoteSignDocument& document) {
    const auto& algorithm = platform::digestFacts(HashFor(document.settings));
    const platform::Bytes& digest = document.dialogue->digest;
    const wxString& shown = document.task.displayName;
    const CRemoteSignInpItem item{digest, shown.empty() ? document.task.document.getFilename() : shown,
                                  document.settings.getReason(), document.settings.getLocation()};
    // The request names one algorithm for all its documents, so those of a batch need the same
    // one.
    step.input.hashalgo = algorithm.name;
    if (step.isBatch) {
        // Added in the order of the documents, on which AnswersFor relies when the counts match.
        step.input.batchItems.push_back(item);
        return;
    }
    step.input.hashvalue = item.hashvalue;
    step.input.documentname = item.documentname;
    step.input.documentreason = item.documentreason;
    step.input.documentlocation = item.documentlocation;
    step.remoteTask.hashAlgorithm = algorithm.name;
    // Two characters for each byte: a digest of 32 bytes gives 64.
    step.remoteTask.hashValue = cordelapi::hash::CFileHash().bin2Hex(digest.data(), int(digest.size()));
}

int CRemoteSignProcessor::Finish(Step& step) {
    const CRemoteSignResult& reply = step.reply;
    // Some answers bring the signatures at once; then no further request is made.
    const bool hasSignatures = step.isBatch ? reply.HasItemsSigndata() : !reply.signdata.empty();
    if (!hasSignatures && reply.signProcessState == State::Finished) {
        // A copy, because `reply` refers to step.reply, which the next request fills anew.
        const CRemoteSignResult finished = reply;
        if (!Ask(step, &Connector::GetSignedData)) {
            // A refusal is final. If no answer came, the step counts as a success to be fetched
            // later, so that Sign doesn't discard the prepared copies.
            if (reply.isAnswer) return EngineUnsupported;
            step.result.FetchLater();
            return EngineSuccess;
        }
        // Either answer may bring the certificates.
        for (const auto certificate : {&CRemoteSignResult::signcert, &CRemoteSignResult::signerTSCertificate,
                                       &CRemoteSignResult::signerOCSPCertificate})
            if (!(reply.*certificate)) step.reply.*certificate = finished.*certificate;
    }

    // Outside a batch there is one document, so one answer is enough.
    std::vector<CRemoteSignResItem> answers(1);
    if (step.isBatch)
        answers = AnswersFor(step.documents, reply.batchItems);
    else
        answers[0].signdata = reply.signdata;
    bool anyComplete = false;
    // Unlike ||, |= calls Complete even after a success, so each document gets its turn.
    for (size_t i = 0; i < step.documents.size(); ++i)
        anyComplete |= Complete(step, answers[i], step.documents[i]);
    if (step.folderProblem) {
        const unsigned message = filing::IsFull(step.folderProblem) ? msg::DiskFull : msg::OutputPathNotMade;
        // Logged only when the message changes, since waiting documents come by again and again.
        // Two steps with a full disk and one with a missing folder make two entries; a step
        // without trouble starts afresh.
        if (std::exchange(m_toldProblem, message) != message)
            m_core->LogEvent(event::Error, event::Signature,
                             step.documents.front().task.document.getDestdir(), CMsg::Text(message));
    } else {
        m_toldProblem = 0;
    }
    const bool canFetchLater = CanFetchLater(step.input.signprocessid);
    // The signatures can be asked for once more, so nothing is final yet. Returning success keeps
    // the prepared copies for that, even if other documents of the batch are complete.
    if (canFetchLater && (step.folderProblem || step.hasLostSigned)) {
        step.result.FetchLater();
        return EngineSuccess;
    }
    // In a batch the others have their signatures.
    if (step.folderProblem || (!step.isBatch && (step.hasLostSigned || step.hasLostPrepared)))
        return EngineFatal;
    // One signed document is enough for the batch; those that failed carry their own error. If
    // none was signed, the first document's error speaks for all.
    if (anyComplete) return EngineSuccess;
    step.result.errorCode = step.documents.front().errorCode;
    step.result.message = step.documents.front().errorDescr;
    return EngineNoSession;
}

// Works on a staged copy: the prepared bytes go there, then the signature, then the proof. Only a
// copy that has passed every step is handed to the document; the prepared one is just read, which
// allows another try.
bool CRemoteSignProcessor::Complete(Step& step, const CRemoteSignResItem& signature,
                                    RemoteSignDocument& document) {
    const CRemoteSignResult& reply = step.reply;
    auto* provider = m_core->GetSignatureProvider();
    const wxString& source = document.task.document.getSourcefile();
    const auto log = [&](unsigned key) {
        m_core->LogEvent(event::Success, event::Signature, source, CMsg::Text(key));
    };
    const TaskDocumentDescriptor& files = document.task.document;
    StagedDocument copy(files, files.getDestfile());
    // Its folder may have been away until now.
    if (!document.dialogue) document.ReadDialogue();
    if (!copy.IsCurrent()) copy = StagedDocument(files, files.getDestfile());
    const platform::TargetFile place = copy.Open();
    const wxString file = text::fromBytes(place.path().native());
    // ReadPrepared compares the digest, so a copy that was changed meanwhile counts as missing and
    // gets no signature.
    const auto prepared = document.dialogue ? document.dialogue->ReadPrepared(document.Open()) : std::nullopt;
    const bool isWritten =
        signature.errorcode == 0 && prepared && platform::writeFile(place.path(), *prepared);
    // Stands if the copy was written but the answer brought no signature. The service's own error
    // goes first, then a missing copy, for which only the text changes and the code stays Failed.
    CSignatureStatus status(Connector::Failed, CMsg::Text(msg::RemoteWithoutSignature), 0);
    if (signature.errorcode != 0)
        status = {signature.errorcode, signature.errormessage, 0};
    else if (!isWritten)
        status.setErrorDescription(CMsg::Text(msg::RemoteNoLongerPrepared));
    else if (!signature.signdata.empty())
        status = provider->SignDocumentRemoteComplete(file, signature.signdata,
                                                      document.dialogue->room.getPdfSignContentSize(),
                                                      document.dialogue->room.getPdfSignPosition());
    if (status.wasSuccesful() && !IsSignedByNamed(document, reply, signature.signdata))
        status = {Connector::Failed, CMsg::Text(msg::RemoteOtherSigner), 0};
    if (status.wasSuccesful()) {
        log(msg::RemoteInserted);
        if (const CDSSCertItemList proof = ValidationData(reply); !proof.empty()) {
            // Its status replaces that of the signature, so a document whose proof can't be added
            // counts as failed.
            status = provider->AppendDSSInformationToPDF(file, file, proof);
            if (status.wasSuccesful()) log(msg::ProofAdded);
        }
    }
    document.errorCode = status.getErrorCode();
    document.errorDescr = status.getErrorDescription();
    if (status.wasSuccesful()) {
        // Ownership passes to the document here; on the other way out the copy is dropped.
        document.signedCopy = std::move(copy);
        return true;
    }
    if (!signature.signdata.empty()) {
        // They leave this file, and a dialogue that has ended doesn't: its document may be signed.
        const bool isBegun = CSignParams::isParamFile(text::path(source + CSignParams::getFileExtension()));
        // Collected over all documents, as Finish decides only after the last. The loss counts
        // only with a signature at hand, for without one there was nothing to insert.
        step.hasLostPrepared |= isBegun && !prepared && IsGone(document.Open());
        step.hasLostSigned |= isWritten && IsGone(place);
    }
    // Only after IsGone has looked at the place, which could otherwise take our own clearing up
    // for a loss.
    copy.Drop();
    // While the share is away, the prepared copy can't be read either.
    if (!signature.signdata.empty() && !filing::CanWrite(place, prepared ? prepared->size() : 0))
        step.folderProblem = errno;
    return false;
}
