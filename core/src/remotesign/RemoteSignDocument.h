#pragma once

#include "apiext/src/SignatureDescriptor.h"
#include "core/src/filing/StagedDocument.h"
#include "core/src/remotesign/RemoteDialogue.h"

// A document on its way to a remote signing service and back. Its prepared copy waits beside it under a
// hidden name, with a note (RemoteDialogue), for as long as the document is there. So whoever takes signed
// documents away, hidden files too, has no part in it.
struct RemoteSignDocument {
    explicit RemoteSignDocument(const CTaskDescriptor& task);

    const CTaskDescriptor& task;
    platform::TargetFile Open() const;  // the place of the prepared copy

    // For the first step
    wxString content{};  // leads to what is signed, whatever the document's name leads to by now
    cordelapi::core::CSignatureDescriptor settings{};

    // As its first step has noted it; nothing while the document isn't prepared, or no longer.
    std::optional<RemoteDialogue> dialogue{};
    void ReadDialogue();
    bool WriteDialogue() const;
    // For engines that keep nothing between the steps: with what the next one needs.
    bool KeepNextStep(const SignResultDescriptor& result);
    // For the same: there is no next one, and nobody is asked again while the document is still there.
    void KeepFailure();

    // What came of it. The prepared copy stays as it was, so that all this can be done once more when the
    // server ends before the document is in its place.
    StagedDocument signedCopy{};
    int errorCode = 0;
    wxString errorDescr{};

    // Forgets a dialogue that is over: the document has its place, or never will.
    void Discard() const;
    // The same for all documents that were taken out of this folder meanwhile.
    static void DiscardWithdrawn(const platform::Path& folder);

    // Whether the first step finds room, there and in the private temporary folder, where one document is
    // prepared after the other: `size` is that of all that are signed together. errno says why not.
    static bool HasRoom(const platform::TargetFile& place, uint64_t size, uint64_t largest);

private:
    void TakeFromOldPlace(const platform::Path& copy, const platform::Path& note) const;

    const std::string m_name;  // what the hidden names begin with
};
