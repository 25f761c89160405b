#pragma once

#include <optional>

#include "core/src/remotesign/RemoteSignBatch.h"
#include "core/src/remotesign/SignParams.h"
#include "platform/TargetFile.h"

// What the next steps of a remote signature need, in a sealed note beside the prepared copy of the document.
// What isn't about the same state of the document, and the same .pam file, doesn't count: then the copy is no
// longer prepared.
struct RemoteDialogue {
    static constexpr size_t largestNote = 1 << 20;

    platform::Bytes digest;  // of the prepared copy, which the service signs
    CSignParams room;        // for the signature
    platform::Bytes signer;  // the certificate that the service has named: later answers may bring another
    CRemoteSignTaskDescriptor next;  // for engines that keep nothing between the steps; else the first step
    bool hasFailed = false;          // then there is none

    static std::optional<RemoteDialogue> Read(const platform::Path& note,
                                              const TaskDocumentDescriptor& document);
    bool Write(const platform::Path& note, const TaskDocumentDescriptor& document) const;
    static void Forget(const platform::Path& note);

    // The prepared copy, if it is still what the service was asked to sign.
    std::optional<platform::Bytes> ReadPrepared(const platform::TargetFile& copy) const;
};
