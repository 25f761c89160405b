/*
 * Signs one named document at a time on the caller's thread and leaves the outcome in the folder
 * where the document lies. Initialize accepts the configuration only when the folders it needs
 * exist. Sign holds one mutex from its state check to the end, finds the document below the input
 * folder, fills a task with it, makes a backup if that is wanted, and passes the task to the base
 * class for local or remote signing. What comes back is then turned into the answer and error code
 * for the console.
 */
#include "core/src/engines/network/NetworkConnectorEngine.h"

#include <unistd.h>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/filing/Filing.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Log.h"

namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.NetworkConnectorEngine");

}

wxString NetworkConnectorEngine::GetEngineName() {
    return CMsg::Text(msg::NetworkName);
}

int NetworkConnectorEngine::Initialize(IEngineHost* core) {
    const int result = CBaseEngine::Initialize(core);
    // A missing folder outweighs the result of the base class, even a good one.
    if (CheckPaths()) return result;
    core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::BadFolders));
    return EngineMisconfigured;
}

bool NetworkConnectorEngine::CheckPaths() {
    const auto* settings = GetConfig()->GetNetworkConnectorEngineProperties();
    const auto exists = [this](const wxString& folder, unsigned complaint) {
        std::error_code error;
        // With the error code, a folder that can't be looked at counts as missing instead of
        // throwing.
        if (std::filesystem::is_directory(text::path(folder), error)) return true;
        logger.error("no folder: \"", text::path(folder), "\"");  // the message doesn't name it
        GetCore()->LogEvent(event::Error, event::Configuration, CMsg::Text(complaint));
        AwaitFolder(text::path(folder));
        return false;
    };
    // Both checks run before the results are combined, so that two missing folders are both
    // reported.
    const bool input = exists(settings->GetInputdir(), msg::NoInputFolder);
    const bool backup =
        !settings->IsBackupDocuments() || exists(settings->GetBackupdir(), msg::NoBackupFolder);
    return input && backup;
}

int NetworkConnectorEngine::Sign(const wxString& file, SignResultDescriptor* result) {
    const auto refuse = [result](int answer, const char* reason) {
        result->result = LeftInPlace;
        result->errorCode = -1;
        result->message = reason;
        return answer;
    };
    // Taken before the state is read: a request that has waited here for a long signature must see
    // the state as it is now.
    const std::lock_guard lock(m_documents);
    if (GetState() != EngineRunning) return refuse(EngineNotRunning, "CRYPTO SESSION INVALID");

    const auto* settings = GetConfig()->GetNetworkConnectorEngineProperties();
    const wxString input = text::fromPath(platform::normalPath(text::path(settings->GetInputdir())).native());
    const auto unavailable = [&](unsigned message) {
        const wxString path = text::fromPath(platform::joinPath(text::path(input), text::path(file)));
        GetCore()->LogEvent(event::Error, event::Signature, path, CMsg::Text(message));
        return refuse(EngineFatal, "FILE DOES NOT EXIST");
    };
    // Always relative, also with a separator in front.
    const auto path = platform::pathBelow(text::path(input), "./" + text::path(file));
    if (!path) return unavailable(msg::DocumentMissing);
    // Has to precede processFile, which would otherwise not find a document that is put back here.
    platform::putBackIfMissing(filing::PlaceOf(input, *path).path());

    CTaskDescriptor task;
    TaskDocumentDescriptor& document = task.document;
    document.setSourcedir(input);
    document.setDestdir(input);
    document.setErrordir(input);
    document.setBackupdir(settings->GetBackupdir());
    document.setDetachedSigfileExt(settings->GetPKCS7Ext());
    document.setEnvelopedSigfileExt(settings->GetPKCS7Ext());
    document.processFile(*path);
    if (!document.getSource()) return unavailable(msg::DocumentMissing);
    // Refused before the backup, so that no half-written content is copied.
    if (document.getSource().writer() == platform::Writer::some) return unavailable(msg::DocumentLocked);

    if (settings->IsBackupDocuments()) filing::Backup(*GetCore(), document);
    int answer = IsRemoteSigning() ? SignRemote(&task, result) : Sign(&task, result);
    // A failed end outweighs a successful signature: the answer becomes EngineNoSession, and below
    // an error code of 0 becomes -1.
    if (!EndConversion(task, *result)) answer = EngineNoSession;
    // The operator hears of it, and may ask the signer again.
    if (IsRemoteSigning() && result->result == Failed) RemoteSigner::EndDialogue(task);
    // The session ended before this document's turn came.
    if (answer == EngineNotRunning && result->result == LeftInPlace)
        return refuse(answer, "CRYPTO SESSION INVALID");
    if (result->result == AwaitsSigner) {
        result->message = "THE SIGNER HAS NOT CONFIRMED YET, PLEASE REPEAT THE COMMAND LATER";
        return EngineNotRunning;
    }
    // A code that signing has set itself is kept.
    if (answer != EngineSuccess && answer != EngineSkipped && result->errorCode == 0) result->errorCode = -1;
    return answer;
}
