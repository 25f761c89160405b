#pragma once

#include "core/src/remotesign/RemoteSignBatch.h"
#include "platform/SourceFile.h"

// What a dialogue with a remote signing service needs for its next step, in a file beside the prepared copy
// of the document. It counts only as long as the document has not changed.
class RemoteDialogue {
public:
    RemoteDialogue(const platform::Path& prepared, const platform::SourceFile& document);

    CRemoteSignTaskDescriptor NextStep() const;  // the first one when there is no dialogue
    bool Keep(const SignResultDescriptor& result) const;
    void Forget() const;

private:
    const platform::Path m_file;
    wxString m_document;  // tells one state of a file from another
};
