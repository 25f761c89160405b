/*
 * Moves documents between their source, backup, destination and error folders and tells the
 * operator through core events how that went. Backup copies the source and leaves it in place;
 * Store brings a signed document to its destination or, when that fails, hands it to Reject, which
 * moves it to the error folder. Folders below the backup and error directories are made on demand
 * by CreatePath. Failures come back as false, never as exceptions of their own, and no state is
 * kept between calls.
 */
#include "core/src/engines/Filing.h"

#include <unistd.h>

#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/TaskDescriptor.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("Quillmark.Filing");

platform::Path PathOf(const wxString& path) {
    return cordelapi::text::path(path);
}

// Of a link the document itself arrives: from another folder a link may lead nowhere.
bool Move(const platform::Path& from, const platform::Path& to) {
    std::error_code error;
    // The link is removed only after its content has been copied, so a failed copy leaves it where
    // it was. If the removal fails, the copy stays and the move counts as failed.
    const bool moved = std::filesystem::is_symlink(from, error)
                           ? platform::copyFile(from, to) && ::unlink(from.c_str()) == 0
                           : platform::moveFile(from, to);
    if (!moved) logger.error(from.native(), " can't be moved to ", to.native(), ": ", std::strerror(errno));
    return moved;
}

// Somebody hands in "a.txt" and "a.txt.p7s": the second must not replace the signature that the first has
// got.
bool IsSignatureOfAnother(const platform::Path& target, const platform::Path& signedFile) {
    platform::Path other = target;
    // With a target "a.txt.p7s" and a signed file "a.txt.p7s.p7s" the extensions match; if the
    // target exists and "a.txt" lies beside it, the target is taken for the signature of "a.txt".
    if (target.extension() != signedFile.extension() || !platform::fileFacts(target) ||
        !platform::fileFacts(other.replace_extension()))
        return false;
    logger.error(target.native(), " is the signature of another document and stays");
    return true;
}

// The error folder holds the only copy of a document: one that stands in the way becomes "name (2).pdf". The
// same document, tried once more, is simply replaced.
bool KeepOlder(const platform::Path& newer, const platform::Path& older) {
    std::error_code error;
    const auto facts = platform::fileFacts(newer), known = platform::fileFacts(older);
    // Nothing has to be kept if either file is missing, if a folder or the like has the name, or
    // if both paths lead to one file, which renaming would take away from under its new name.
    if (!facts || !known || !std::filesystem::is_regular_file(older, error) ||
        platform::isSameFile(newer, older))
        return true;
    // Sizes are compared first, so that contents are read only when they can be equal.
    if (facts->size == known->size && platform::readFile(newer) == platform::readFile(older)) return true;
    for (int number = 2;; ++number) {
        platform::Path free = older;
        free.replace_filename(older.stem().native() + " (" + std::to_string(number) + ")" +
                              older.extension().native());
        if (platform::moveNoReplace(older, free)) return true;
        // Only a taken number leads to the next one; any other error would repeat for each number
        // and never end the loop.
        if (errno != EEXIST) return false;
    }
}

}

bool filing::CreatePath(QuillmarkCore& core, const wxString& base, const wxString& offset) {
    if (platform::fileFacts(PathOf(base + offset))) return true;
    // One level at a time: the operator sees an event for each new folder.
    for (size_t end = offset.find('/', 1); end != wxString::npos; end = offset.find('/', end + 1)) {
        const wxString folder = base + offset.Left(end);
        if (platform::fileFacts(PathOf(folder))) continue;
        if (!platform::makeFolders(PathOf(folder))) {
            core.LogEvent(event::Error, event::BaseApplication, folder, CMsg::Text(10113));
            return false;
        }
        core.LogEvent(event::Success, event::BaseApplication, folder, CMsg::Text(10114));
    }
    return true;
}

bool filing::Backup(QuillmarkCore& core, const TaskDocumentDescriptor& document) {
    const wxString& source = document.getSourcefile();
    if (!CreatePath(core, document.getBackupdir(), document.getPathoffset())) {
        core.LogEvent(event::Error, event::Preprocessing, source, CMsg::Text(10087));
        return false;
    }
    const bool copied = platform::copyFile(PathOf(source), PathOf(document.getBackupfile()));
    core.LogEvent(copied ? event::Success : event::Error, event::Preprocessing, source,
                  CMsg::Text(copied ? 10164 : 10163));
    return copied;
}

bool filing::Store(QuillmarkCore& core, const TaskDocumentDescriptor& document, const wxString& signedFile,
                   int processingMode) {
    const platform::Path source = PathOf(document.getSourcefile()), target = PathOf(document.getDestfile());
    const bool signedApart = processingMode == SignedDetached || processingMode == TimestampedApart;
    // A name alone doesn't count as signed: the file must exist, since the source is deleted or
    // moved on the strength of it.
    const bool isSigned = !signedFile.empty() && platform::fileFacts(PathOf(signedFile));
    // Must come before the next step, whose unlink would delete the document at its own
    // destination.
    if (isSigned && platform::isSameFile(source, target)) return true;
    if (isSigned && (signedApart ? !IsSignatureOfAnother(target, PathOf(signedFile)) && Move(source, target)
                                 : ::unlink(source.c_str()) == 0))
        return true;
    core.LogEvent(event::Error, event::Postprocessing, document.getSourcefile(), CMsg::Text(10137));
    // A signature without its document is of no use, and beside an older one it would be wrong.
    if (isSigned && signedApart && (platform::fileFacts(source) || !platform::fileFacts(target)))
        ::unlink(PathOf(signedFile).c_str());
    Reject(core, document);
    return false;
}

bool filing::Reject(QuillmarkCore& core, const TaskDocumentDescriptor& document) {
    const wxString& source = document.getSourcefile();
    unsigned problem = 0;
    if (!CreatePath(core, document.getErrordir(), document.getPathoffset()))
        problem = 10139;
    else if (!KeepOlder(PathOf(source), PathOf(document.getErrorfile())) ||
             !Move(PathOf(source), PathOf(document.getErrorfile())))
        problem = 10134;
    if (problem) core.LogEvent(event::Error, event::Postprocessing, source, CMsg::Text(problem));
    return !problem;
}
