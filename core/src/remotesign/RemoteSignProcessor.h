#pragma once

#include <memory>
#include <vector>

#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/remotesign/RemoteSignDocument.h"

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
    // been asked for anything. EngineFatal: the signature has no place to go, since the target folder takes
    // nothing now or a client has taken a copy, and can't be fetched later. The document isn't to blame.
    int Sign(std::vector<RemoteSignDocument>& documents, bool isBatch, const CTaskDescriptor& task,
             CRemoteSignTaskDescriptor& remoteTask, SignResultDescriptor& result);
    // A service that signs at once keeps no process that could be asked again.
    bool CanFetchLater(const wxString& processId) const;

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
        int folderProblem = 0;  // why a signed document can't be written
        // Taken by clients who fetch hidden files, too.
        bool hasLostPrepared = false, hasLostSigned = false;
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
    bool Complete(Step& step, const CRemoteSignResItem& signature, RemoteSignDocument& document);

    IEngineHost* m_core = nullptr;
    std::unique_ptr<IRemoteSignConnector> m_connector;
    unsigned m_toldProblem = 0;  // the message that was given
};
