#pragma once

#include <functional>
#include <memory>

#include "core/src/remotesign/RemoteSignProcessor.h"
#include "core/src/signing/DocumentSigner.h"

// Has documents signed by a remote service, in one step or, when the signer has to confirm, in several.
class RemoteSigner {
public:
    RemoteSigner(IEngineHost& core, std::shared_ptr<Quillmark::Configuration::CConfiguration> config,
                 EngineProgress& progress, DocumentSigner& documents);

    IRemoteSignConnector* GetConnector() const;  // null unless the server signs remotely

    // One step for a document, or for a batch in one request.
    SigningOutcome Sign(CTaskDescriptor& task, CRemoteSignTaskDescriptor& remoteTask,
                        SignResultDescriptor& result);
    SigningOutcome SignBatch(CRemoteSignBatch& batch, SignResultDescriptor& result);

    // For engines that keep nothing between the steps: finds out which one is next, has `sign` do it, and
    // keeps what the one after it needs. Whose signer was asked in vain fails from then on, until
    // EndDialogue.
    using Step = std::function<int(CRemoteSignTaskDescriptor&)>;
    int DoNextStep(const CTaskDescriptor& task, SignResultDescriptor& result, const Step& sign);

    // Drops what a remote signature has left beside its document, when it needs no further step.
    static void EndDialogue(const CTaskDescriptor& task);

private:
    RemoteSignDocument PrepareDocument(const CTaskDescriptor& task, bool isFirst);
    SigningOutcome Fail(const wxString& source, SignResultDescriptor& result);
    SigningOutcome Place(CTaskDescriptor& task, RemoteSignDocument& document, SignResultDescriptor& result,
                         int elapsed);
    SigningOutcome PlaceItem(CRemoteSignBatchItem& item, RemoteSignDocument& document, bool isAnswered,
                             int elapsed);

    IEngineHost& m_core;
    const std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    EngineProgress& m_progress;
    DocumentSigner& m_documents;
    std::unique_ptr<CRemoteSignProcessor> m_processor;
};
