#include "core/src/filing/Filing.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/IEventLog.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("Quillmark.Filing");

constexpr uint64_t signatures = 1 << 20;  // the most that they take beside a document

platform::Path PathOf(const wxString& path) {
    return cordelapi::text::path(path);
}

bool Moved(bool done, const TaskDocumentDescriptor& document, const wxString& to) {
    if (done) return true;
    const int problem = errno;
    logger.error(document.getSourcePath().native(), " can't be brought to ", PathOf(to).native(), ": ",
                 std::strerror(problem));
    errno = problem;
    return false;
}

// Somebody hands in "a.txt" and "a.txt.p7s": the second must not replace the signature that the first has
// got.
bool IsSignatureOfAnother(const platform::Path& target, const platform::Path& signedFile) {
    platform::Path other = target;
    return target.extension() == signedFile.extension() && platform::fileFacts(target) &&
           platform::fileFacts(other.replace_extension());
}

// Whether it holds the same: a file that was moved before, only that its source stayed.
bool IsCopyOf(const platform::SourceFile& source, const platform::Path& file) {
    const auto facts = source.facts(), known = platform::fileFacts(file);
    return facts && known && facts->size == known->size &&
           platform::commonStart(source.content(), file) == facts->size;
}

// The error folder holds the only copy of a document: one that stands in the way becomes "name (2).pdf". The
// same document, tried once more, is simply replaced.
bool KeepOlder(const platform::SourceFile& newer, const platform::Path& older) {
    std::error_code error;
    const auto facts = newer.facts(), known = platform::fileFacts(older);
    if (!facts || !known || !std::filesystem::is_regular_file(older, error) || facts->isSameFile(*known))
        return true;
    if (IsCopyOf(newer, older)) return true;
    for (int number = 2;; ++number) {
        if (platform::moveNoReplace(older, filing::Numbered(older, number))) return true;
        if (errno != EEXIST) return false;
    }
}

// Whether the two are one file, which then must stay. A link in its place is nothing but a name.
bool IsSame(const platform::SourceFile& source, const platform::Path& file) {
    const auto facts = source.facts(), other = platform::fileFacts(file);
    return facts && other && facts->isSameFile(*other) && !std::filesystem::is_symlink(file);
}

}

platform::Path filing::FolderOf(const wxString& setting) {
    const platform::Path folder = platform::withSlashes(PathOf(setting).native());
    return folder.has_filename() ? folder : folder.parent_path();
}

bool filing::IsWritableFolder(const platform::Path& folder) {
    std::error_code error;
    return std::filesystem::is_directory(folder, error) && ::access(folder.c_str(), W_OK) == 0;
}

bool filing::HasRoom(const platform::Path& folder, uint64_t size) {
    std::error_code away;
    const auto space = std::filesystem::space(folder, away);
    // Some network file systems don't tell, which looks like no size at all.
    return !away && (space.capacity == 0 || space.available >= size + signatures);
}

bool filing::AreOnOneDisk(const platform::Path& folder, const platform::Path& other) {
    const auto one = platform::fileFacts(folder), another = platform::fileFacts(other);
    return one && another && one->device == another->device;
}

bool filing::CanWrite(const platform::TargetFile& place, uint64_t size) {
    static const platform::Bytes piece(1 << 20, '.');
    platform::PendingFile probe(place.path());  // gone at the end
    for (uint64_t written = 0; written < size + signatures; written += piece.size())
        if (!probe.write(piece)) return false;
    return true;
}

bool filing::IsFull(int error) {
    return error == ENOSPC || error == EDQUOT;
}

platform::Path filing::Numbered(platform::Path file, int number) {
    constexpr size_t withRoomForIt = 240;
    file.replace_filename(platform::shortName(file.filename(), withRoomForIt));
    return file.replace_filename(file.stem().native() + " (" + std::to_string(number) + ")" +
                                 file.extension().native());
}

platform::TargetFile filing::PlaceOf(const wxString& folder, const platform::Path& file) {
    return {PathOf(folder + "/"), file};
}

bool filing::CreatePath(IEventLog& events, const wxString& base, const wxString& offset) {
    const auto open = [&](size_t end) { return PlaceOf(base, PathOf(base + offset.Left(end))); };
    if (open(offset.length())) return true;
    // One level at a time: the operator sees an event for each new folder.
    for (size_t end = offset.find('/', 1); end != wxString::npos; end = offset.find('/', end + 1)) {
        if (open(end + 1)) continue;
        const bool isMissing = errno == ENOENT;
        // Another server may be faster.
        const bool isMade = isMissing && (::mkdir(open(end).path().c_str(), 0777) == 0 || errno == EEXIST);
        const int problem = errno;
        const wxString folder = base + offset.Left(end);
        if (!isMade) {
            logger.error(PathOf(folder).native(), " is no folder for documents: ",
                         problem == ELOOP ? "a link, or a file" : std::strerror(problem));
            events.LogEvent(event::Error, event::BaseApplication, folder,
                            CMsg::Text(msg::OutputFolderNotMade));
            return false;
        }
        events.LogEvent(event::Success, event::BaseApplication, folder, CMsg::Text(msg::FolderMade));
    }
    return true;
}

bool filing::Backup(IEventLog& events, const TaskDocumentDescriptor& document) {
    const wxString& source = document.getSourcefile();
    if (!CreatePath(events, document.getBackupdir(), document.getPathoffset())) {
        events.LogEvent(event::Error, event::Preprocessing, source, CMsg::Text(msg::BackupFolderNotMade));
        return false;
    }
    const platform::SourceFile& opened = document.getSource();
    const platform::TargetFile place = PlaceOf(document.getBackupdir(), PathOf(document.getBackupfile()));
    const bool copied = opened && platform::copyFile(opened.content(), place.path());
    events.LogEvent(copied ? event::Success : event::Error, event::Preprocessing, source,
                    CMsg::Text(copied ? msg::BackupMade : msg::BackupFailed));
    return copied;
}

bool filing::HasSignature(const platform::Path& file) {
    return platform::fileFacts(file) && platform::fileFacts(file.native() + file.extension().native());
}

StagedDocument filing::StageCopy(IEventLog& events, const TaskDocumentDescriptor& document,
                                 const wxString& signature) {
    const platform::TargetFile place = PlaceOf(document.getDestdir(), PathOf(document.getDestfile()));
    int problem = 0;
    if (IsSignatureOfAnother(place.path(), PathOf(signature))) {
        logger.error(PathOf(document.getDestfile()).native(),
                     " is the signature of another document and stays");
    } else {
        StagedDocument copy(document, document.getDestfile());
        if (Moved(Copy(document.getSource(), copy.Open().path()), document, document.getDestfile()))
            return copy;
        problem = errno;
    }
    events.LogEvent(event::Error, event::Postprocessing, document.getSourcefile(),
                    CMsg::Text(msg::SourceNotCopied));
    errno = problem;
    return {};
}

bool filing::Reject(IEventLog& events, const TaskDocumentDescriptor& document) {
    const platform::SourceFile& source = document.getSource();
    const auto move = [&] {
        const platform::TargetFile place = PlaceOf(document.getErrordir(), PathOf(document.getErrorfile()));
        return source && KeepOlder(source, place.path()) && source.moveTo(place.path());
    };
    unsigned problem = 0;
    if (!CreatePath(events, document.getErrordir(), document.getPathoffset()))
        problem = msg::ErrorFolderNotMade;
    else if (!Moved(move(), document, document.getErrorfile()))
        problem = msg::NotMovedToError;
    if (problem)
        events.LogEvent(event::Error, event::Postprocessing, document.getSourcefile(), CMsg::Text(problem));
    return !problem;
}

bool filing::Copy(const platform::SourceFile& from, const platform::Path& to) {
    return IsSame(from, to) || (from && platform::copyFile(from.content(), to, platform::folderMode));
}

bool filing::Move(const platform::SourceFile& from, const platform::Path& to) {
    if (IsSame(from, to)) return true;
    if (from.isOursAlone()) return from.moveTo(to);
    return Copy(from, to) && platform::SyncTogether::syncNow() && from.remove();
}

bool filing::MoveBeside(const platform::SourceFile& from, platform::Path to) {
    const platform::Path wanted = to;
    for (int number = 2; platform::fileFacts(to) && !IsSame(from, to) && !IsCopyOf(from, to); ++number)
        to = Numbered(wanted, number);
    return Move(from, to);
}

void filing::Outputs::Add(const platform::Path& root, const platform::Path& file) {
    const auto facts = platform::fileFacts(platform::TargetFile(root, file).path());
    if (facts) m_files.push_back({root, file, *facts});
}

void filing::Outputs::Remove() {
    for (const Output& output : std::exchange(m_files, {})) {
        const platform::TargetFile place(output.root, output.file);
        const auto now = platform::fileFacts(place.path());
        if (now && now->isSameFile(output.written)) ::unlink(place.path().c_str());
    }
}
