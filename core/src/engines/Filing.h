#pragma once

#include <wx/string.h>

class QuillmarkCore;
class TaskDocumentDescriptor;

// Where documents go after signing, the same for all engines. A source is deleted only when its document
// stands whole in another folder; nothing is ever deleted from a target folder; and where source and target
// are the same file, it stays. Failures are events, and leave the source where it is.
namespace filing {

// Makes the folders of a path offset ("/a/b/") that are missing below base.
bool CreatePath(QuillmarkCore& core, const wxString& base, const wxString& offset);

// Copies the source to its backup file before it is signed.
bool Backup(QuillmarkCore& core, const TaskDocumentDescriptor& document);

// After signing, when signedFile is there: brings the source to its destination file where the signature
// stands beside it (processingMode says so), else deletes it. When that is not possible, the source is filed
// as by Reject, and the answer is false.
bool Store(QuillmarkCore& core, const TaskDocumentDescriptor& document, const wxString& signedFile,
           int processingMode);

// Moves the source of a document that could not be signed to its error file. Another document of that name
// that still lies there gets a number.
bool Reject(QuillmarkCore& core, const TaskDocumentDescriptor& document);

}
