/*
 * Turns the state of a remote signature into a small text note and back, and hands out the
 * prepared copy that belongs to it. Write puts one value on each line and Read takes them in the
 * same order, so the two have to change together. The first line ties the note to the document and
 * to the room for the signature, which Read loads from the parameter file: without that file there
 * is no dialogue.
 */
#include "core/src/remotesign/RemoteDialogue.h"

#include <unistd.h>

#include <algorithm>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "core/src/config/Numbers.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Algorithms.h"
#include "platform/Note.h"

using cordelapi::core::Base64Coder;

namespace {

constexpr const char* failed = "failed";

// Tells one state of a document from another, and where there is room in its prepared copy.
wxString SubjectOf(const TaskDocumentDescriptor& document, const CSignParams& room) {
    const platform::FileFacts& facts = document.getSource().opened();
    wxString text;
    // Each number ends with a space, so that 12 and 3 don't look like 1 and 23.
    for (const uint64_t number : {facts.inode, facts.size, uint64_t(facts.modifiedNanoseconds),
                                  room.getPdfSignPosition(), room.getPdfSignContentSize()})
        text += std::to_string(number) + " ";
    return text;
}

wxString Encoded(const platform::Bytes& data) {
    return Base64Coder::encodeBase64Byte(data.data(), int(data.size()));
}

}

std::optional<RemoteDialogue> RemoteDialogue::Read(const platform::Path& note,
                                                   const TaskDocumentDescriptor& document) {
    RemoteDialogue dialogue;
    const auto text = platform::readNote(note, largestNote);
    if (!text || !dialogue.room.loadFromFile(document.getSourcefile() + CSignParams::getFileExtension()))
        return std::nullopt;
    CToken lines(cordelapi::text::fromBytes(*text), "\n");
    if (lines.GetNextToken() != SubjectOf(document, dialogue.room)) return std::nullopt;
    for (platform::Bytes* data : {&dialogue.digest, &dialogue.signer})
        *data = Base64Coder::decodeBase64byte(lines.GetNextToken());
    CRemoteSignTaskDescriptor& next = dialogue.next;
    next.processMode = Quillmark::Configuration::LeadingNumber(lines.GetNextToken());
    // The note holds no step, only the mode. So any mode but 0 means that a process is under way
    // and its state is asked next, while 0 leaves PROCESS_SIGN.
    if (next.processMode != 0) next.step = CRemoteSignTaskDescriptor::WAITING_SIGN;
    for (wxString* value : {&next.processId, &next.userSessionSalt, &next.userSessionContent})
        *value = Base64Coder::decodeBase64Str(lines.GetNextToken());
    dialogue.hasFailed = lines.GetNextToken() == failed;
    return dialogue;
}

bool RemoteDialogue::Write(const platform::Path& note, const TaskDocumentDescriptor& document) const {
    wxString lines = SubjectOf(document, room) + "\n" + Encoded(digest) + "\n" + Encoded(signer) + "\n";
    lines += std::to_string(next.processMode) + "\n";
    for (const wxString& value : {next.processId, next.userSessionSalt, next.userSessionContent})
        lines += Base64Coder::encodeBase64Str(value) + "\n";
    if (hasFailed) lines += failed;
    return platform::writeNote(note, cordelapi::text::utf8(lines));
}

// What isn't ours stays.
void RemoteDialogue::Forget(const platform::Path& note) {
    if (platform::readNote(note, largestNote)) ::unlink(note.c_str());
}

std::optional<platform::Bytes> RemoteDialogue::ReadPrepared(const platform::TargetFile& copy) const {
    const auto algorithm =
        std::ranges::find(platform::digestAlgorithms, digest.size(), &platform::DigestAlgorithm::size);
    // The note doesn't name the algorithm: the digest's length finds it, as 32 bytes do for
    // SHA-256. A length that no entry has gives nothing.
    if (algorithm == platform::digestAlgorithms.end()) return std::nullopt;
    // Others could have put a link to a file of ours in its place.
    auto data = platform::readFile(platform::SourceFile(copy.path().parent_path(), copy.path()).content());
    // An entry's index serves as its HashAlg number, so the table must keep the order of that
    // enumeration.
    const auto number = platform::HashAlg(algorithm - platform::digestAlgorithms.begin());
    if (data && platform::digest(number, *data) != digest) data.reset();
    return data;
}
