#include "core/src/remotesign/RemoteSignDocument.h"

#include <unistd.h>

#include <algorithm>
#include <functional>
#include <regex>
#include <set>
#include <tuple>

#include "apiext/src/Text.h"
#include "core/src/filing/Filing.h"
#include "platform/Note.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

// Not among those that go after some days: signers may take longer.
constexpr const char *copyEnding = ".prepared", *noteEnding = ".dialogue";

// The same for every step, whichever process does it.
std::string HiddenName(const Path& document) {
    return ".remote-" + std::to_string(std::hash<std::string>()(document.filename().native()));
}

}

RemoteSignDocument::RemoteSignDocument(const CTaskDescriptor& task)
    : task(task), m_name(HiddenName(task.document.getSourcePath())) {}

platform::TargetFile RemoteSignDocument::Open() const {
    const TaskDocumentDescriptor& document = task.document;
    return {document.getSourceRoot(), document.getSourcePath().parent_path() / (m_name + copyEnding)};
}

void RemoteSignDocument::ReadDialogue() {
    const platform::TargetFile place = Open();
    const Path note = place.beside(m_name + noteEnding);
    if (!platform::fileFacts(note)) TakeFromOldPlace(place.path(), note);
    dialogue = RemoteDialogue::Read(note, task.document);
}

// Older versions kept both beside the signed document, and dropped them after some days. From another volume
// nothing is taken: it would have to be read by its name.
void RemoteSignDocument::TakeFromOldPlace(const Path& copy, const Path& note) const {
    const TaskDocumentDescriptor& document = task.document;
    const Path target = text::path(document.getDestfile());
    const platform::TargetFile old =
        filing::PlaceOf(document.getDestdir(), target.parent_path() / (m_name + ".processing"));
    const Path oldNote = old.beside(".dialogue" + m_name + ".processing");
    const auto noted = platform::readNote(oldNote, RemoteDialogue::largestNote);
    if (noted && platform::moveFile(old.path(), copy) && platform::writeNote(note, *noted))
        ::unlink(oldNote.c_str());
}

bool RemoteSignDocument::WriteDialogue() const {
    return dialogue && dialogue->Write(Open().beside(m_name + noteEnding), task.document);
}

bool RemoteSignDocument::KeepNextStep(const SignResultDescriptor& result) {
    ReadDialogue();  // a first step has just begun another one
    if (!dialogue) return false;
    CRemoteSignTaskDescriptor& next = dialogue->next;
    const auto stepOf = [](auto& of) {
        return std::tie(of.processId, of.processMode, of.userSessionSalt, of.userSessionContent);
    };
    if (stepOf(next) == stepOf(result)) return true;  // so waiting needs no room
    stepOf(next) = stepOf(result);
    return WriteDialogue();
}

void RemoteSignDocument::KeepFailure() {
    dialogue.emplace().hasFailed = true;
    if (dialogue->room.saveToFile(task.document.getSourcefile() + CSignParams::getFileExtension()))
        WriteDialogue();
}

void RemoteSignDocument::Discard() const {
    const platform::TargetFile place = Open();
    ::unlink(place.path().c_str());
    RemoteDialogue::Forget(place.beside(m_name + noteEnding));
    CSignParams::deleteParamFileExists(task.document.getSourcefile());
}

void RemoteSignDocument::DiscardWithdrawn(const Path& folder) {
    // In this order: what is just being prepared has its .pam file already.
    const std::vector<Path> hidden = platform::hiddenFiles(folder, "");
    std::set<std::string> awaited;
    std::error_code error;
    for (std::filesystem::directory_iterator at(folder, error), end; !error && at != end;
         at.increment(error)) {
        if (at->path().extension() != text::path(CSignParams::getFileExtension())) continue;
        const Path document = folder / at->path().stem();
        // A server may have been killed while it replaced the document.
        const auto hidesIt = [&](const Path& file) { return platform::isHiddenName(document, file); };
        if (platform::fileFacts(document) || errno != ENOENT || std::ranges::any_of(hidden, hidesIt))
            awaited.insert(HiddenName(document));
        else
            CSignParams::deleteParamFileExists(text::fromPath(document.native()));
    }
    if (error) return;
    static const std::regex ours(R"(\.?(\.remote-\d+)\..+)");  // also one that was being written
    std::smatch name;
    for (const Path& file : hidden) {
        const std::string text = file.filename();
        if (std::regex_match(text, name, ours) && !awaited.contains(name[1])) ::unlink(file.c_str());
    }
}

bool RemoteSignDocument::HasRoom(const platform::TargetFile& place, uint64_t size, uint64_t largest) {
    const Path temporary = platform::privateTempFolder();
    return filing::CanWrite({temporary, temporary / "prepared"}, largest) && filing::CanWrite(place, size);
}
