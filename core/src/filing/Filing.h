#pragma once

#include <wx/string.h>

#include <vector>

#include "core/src/filing/StagedDocument.h"
#include "platform/SourceFile.h"
#include "platform/TargetFile.h"

class IEventLog;
class TaskDocumentDescriptor;

// Where documents go after signing, the same for all engines. A source is deleted only when its document
// stands whole in another folder; nothing is ever deleted from a target folder but what this run wrote there;
// and where source and target are the same file, it stays. Failures are events, and leave the source where it
// is.
namespace filing {

// A folder as configured, without a separator at its end.
platform::Path FolderOf(const wxString& setting);
bool IsWritableFolder(const platform::Path& folder);
// For documents of this size and their signatures.
bool HasRoom(const platform::Path& folder, uint64_t size);
// So that files in one of these folders take room from the other.
bool AreOnOneDisk(const platform::Path& folder, const platform::Path& other);

// "name (2).pdf"
platform::Path Numbered(platform::Path file, int number);

// Whether a file of this size could be written there now: free space doesn't tell of inodes, quotas and
// access rights. For after a failure, since it writes one.
bool CanWrite(const platform::TargetFile& place, uint64_t size);
// Whether this reason of a failure is a lack of room.
bool IsFull(int error);

// A place below a folder as configured, safe from links that others put there. To be opened for each step.
platform::TargetFile PlaceOf(const wxString& folder, const platform::Path& file);

// Makes the folders of a path offset ("/a/b/") that are missing below base. False, with an event, also when
// one of them is a link.
bool CreatePath(IEventLog& events, const wxString& base, const wxString& offset);

// Copies the source to its backup file before it is signed.
bool Backup(IEventLog& events, const TaskDocumentDescriptor& document);

// Whether a signature file was handed in as a document, so that it has got one itself ("a.txt.p7s.p7s").
bool HasSignature(const platform::Path& file);

// For a signature that will stand beside its document, under the name `signature`: stages a copy of the
// document. Nothing, with an event, when that is not possible; errno says why.
StagedDocument StageCopy(IEventLog& events, const TaskDocumentDescriptor& document,
                         const wxString& signature);

// Moves the source of a document that could not be signed to its error file. Another document of that name
// that still lies there gets a number.
bool Reject(IEventLog& events, const TaskDocumentDescriptor& document);

// For companions (index, meta and settings files), and documents that go on unsigned. What was copied or
// moved belongs to the server, with the access rights of its new folder: who delivered it can't change it any
// more.
bool Copy(const platform::SourceFile& from, const platform::Path& to);
bool Move(const platform::SourceFile& from, const platform::Path& to);
// Another file that has the name already keeps it; this one becomes "name (2).xml".
bool MoveBeside(const platform::SourceFile& from, platform::Path to);

// What a run has written to target folders, in case it has to be undone.
class Outputs {
public:
    // Of the target folder `root`.
    void Add(const platform::Path& root, const platform::Path& file);
    // Leaves alone what somebody has replaced since, also by a link to another folder.
    void Remove();

private:
    struct Output {
        platform::Path root, file;
        platform::FileFacts written;
    };
    std::vector<Output> m_files;
};

}
