#pragma once

#include <memory>
#include <vector>

#include "apiext/src/SignatureDescriptor.h"
#include "core/src/filing/Filing.h"
#include "core/src/filing/StagedDocument.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/remotesign/RemoteDialogue.h"

// A document on its way to the service and back.
struct RemoteSignDocument {
    const CTaskDescriptor& task;
    platform::Path prepared;  // the copy that waits for the signature, beside the final place
    platform::TargetFile Open() const { return filing::PlaceOf(task.document.getDestdir(), prepared); }

    // For the first step
    wxString content{};  // leads to what is signed, whatever the document's name leads to by now
    cordelapi::core::CSignatureDescriptor settings{};

    // As its first step has noted it; nothing while the document isn't prepared, or no longer.
    std::optional<RemoteDialogue> dialogue{};
    void ReadDialogue();
    bool WriteDialogue() const;
    // For engines that keep nothing between the steps: with what the next one needs.
    bool KeepNextStep(const SignResultDescriptor& result);

    // What came of it. The prepared copy stays as it was, so that all this can be done once more when the
    // server ends before the document is in its place.
    StagedDocument signedCopy{};
    int errorCode = 0;
    wxString errorDescr{};

    // Forgets a dialogue that is over: the document has its place, or never will.
    void Discard() const;
    // Signers may take longer than what counts as abandoned.
    void StayAlive() const;

private:
    platform::Path NoteFile(const platform::TargetFile& place) const;
};

// Leads signatures through the steps that a remote signing service needs. What must last between two steps is
// in the remote task, the prepared copies and the notes beside them, so that another process can do the next
// one.
class CRemoteSignProcessor {
public:
    int Initialize(IEngineHost* core);
    IRemoteSignConnector* GetConnector() const { return m_connector.get(); }

    // Does the step that the remote task names, for one document or a batch. `task` speaks for all of them.
    // The documents have their signatures when the answer is EngineSuccess and the state RemoteComplete; in a
    // batch some may carry an error instead. Then the caller ends the dialogue with Discard. A step that
    // fails with the state RemoteWaiting can be repeated. EngineNotRunning: the engine stops, and nobody has
    // been asked for anything.
    int Sign(std::vector<RemoteSignDocument>& documents, bool isBatch, const CTaskDescriptor& task,
             CRemoteSignTaskDescriptor& remoteTask, SignResultDescriptor& result);

private:
    // One call of Sign.
    struct Step {
        std::vector<RemoteSignDocument>& documents;
        const bool isBatch;
        CRemoteSignTaskDescriptor& remoteTask;
        SignResultDescriptor& result;
        CRemoteSignInput input;
        CRemoteSignResult reply;
        bool asksSigner = false;
    };
    using Request = int (IRemoteSignConnector::*)(const CRemoteSignInput&, CRemoteSignResult&);

    CRemoteSignInput InputFor(const CTaskDescriptor& task, const CRemoteSignTaskDescriptor& remoteTask) const;
    int Do(Step& step);
    bool Ask(Step& step, Request request);
    bool SendTan(Step& step);
    static void KeepSession(Step& step);  // for the next steps
    bool RequestSignature(Step& step);
    bool Prepare(Step& step, RemoteSignDocument& document);
    static void AddHash(Step& step, const RemoteSignDocument& document);
    int Finish(Step& step);
    bool Complete(const CRemoteSignResult& reply, const CRemoteSignResItem& signature,
                  RemoteSignDocument& document);

    IEngineHost* m_core = nullptr;
    std::unique_ptr<IRemoteSignConnector> m_connector;
};
