// When documents leave the input folder: the sources of signed ones not before their copies are safe.
#include <unistd.h>

#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "core/src/signing/RemoteSigner.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

}

// Also what a client sets back when it puts another document in the place of one.
bool FilestoreEngine::IsReplaced(const platform::SourceFile& source, const Path& file) {
    const auto now = platform::fileFacts(file);
    return now && !now->isSameContent(source.opened());
}

// The copies get their places when the next server knows of them, and a source leaves the input folder only
// when its copies are safe from a power failure. For many documents at once that costs hardly more than for
// one.
void FilestoreEngine::FileDocuments(FilestoreBatch& batch) {
    if (batch.unfiled.empty()) return;
    Note(batch);
    for (Document& document : batch.unfiled)
        if (!document.outputs.empty()) PlaceDocument(batch, document);
    const bool safe = platform::SyncTogether::settle();
    if (!safe)
        logger.error("signed documents may not be safe, so their sources stay: ", std::strerror(errno));
    std::deque<Document> documents = std::exchange(batch.unfiled, {});
    if (!safe) Note(batch);
    for (Document& document : documents) {
        int result = LeftInPlace;
        try {
            if (safe || !document.isDelivered)
                result = FileDocument(batch, document);
            else
                LetWait(document.arrived, false);  // while the disk fails, each scan would deliver it anew
        } catch (const std::exception& error) {
            logger.error(document.arrived.native(), " stays: ", error.what());
            LetWait(document.arrived, false);
        }
        switch (result) {
            case Signed:
                ++batch.embedded;
                break;
            case SignedWithFile:
                ++batch.detached;
                break;
            case Failed:
                ++batch.failed;
                continue;
            default:
                ++batch.skipped;
        }
        batch.confirmed += document.reviewed;
    }
    batch.filed = std::chrono::steady_clock::now();
}

// With all that comes of it, or not at all. Of what was delivered already, only its meta file may still wait.
void FilestoreEngine::PlaceDocument(FilestoreBatch& batch, Document& document) {
    filing::Outputs placed;
    for (StagedDocument& output : document.outputs) {
        const bool isStaged = platform::fileFacts(output.Open().path()).has_value();
        if (!isStaged && document.isDelivered) {
            // Who placed it may not have made it safe, and who took it may have removed its folder, too.
            const platform::TargetFile place(output.root, text::path(output.target));
            platform::syncFolder(place ? place.beside("") : output.root);
            continue;
        }
        SignResultDescriptor result;
        const int answer = !isStaged         ? int(EngineNotRunning)
                           : output.onPlaced ? Place(output, &result)
                                             : PlaceCompanion(output);
        if (answer == EngineSuccess) {
            output.copy.clear();
            if (&output != &document.outputs.back()) placed.Add(output.root, text::path(output.target));
            continue;
        }
        if (document.isDelivered) {
            RejectMetaFile(document);
            continue;
        }
        const bool isToBlame = answer == EngineUnsupported && !HasToWait(document);
        document.result = isToBlame ? Failed : LeftInPlace;
        if (!isStaged) {
            logger.warn(output.copy.native(), " was taken away before it got its place");
            LetWait(document.arrived, false);
        }
        document.outputs.clear();
        Note(batch);
        placed.Remove();
        return;
    }
    SetDelivered(batch, document);
}

void FilestoreEngine::SetDelivered(FilestoreBatch& batch, Document& document) {
    document.isDelivered = true;
    batch.note.writeProgress(batch.CountDelivered());
}

int FilestoreEngine::FileDocument(FilestoreBatch& batch, Document& document) {
    const platform::SourceFile& source = document.GetSource();
    const TaskDocumentDescriptor& names = document.task.document;
    const auto dropConverted = [&] {
        if (document.task.converted) ::unlink(names.getSourcePath().c_str());
    };
    if (!document.isDelivered && document.result == Skipped) {
        if (platform::fileFacts(document.arrived)) LetWait(document.arrived, false);
        return Skipped;
    }

    // Written anew while the old one was signed: the new document is not to be lost with its name.
    const bool replaced = source.writer() == platform::Writer::some ||
                          (IsReplaced(source, document.arrived) && !HasNewTimeOnly(document));
    if (replaced)
        GetCore()->LogEvent(event::Info, event::Signature, text::fromPath(document.arrived.native()),
                            CMsg::Text(msg::DocumentLocked));
    if (replaced || (!document.isDelivered && document.result == LeftInPlace)) {
        dropConverted();
        return LeftInPlace;
    }
    if (document.isDelivered) {
        dropConverted();
        DeleteSource(batch, document);
        return document.result;
    }

    // What was converted is filed in place of its image.
    const bool filed = filing::Reject(*GetCore(), names) &&
                       (!document.task.converted || (platform::SyncTogether::syncNow() &&
                                                     (document.GetSource().remove() || errno == ENOENT)));
    if (!filed) {
        logger.error(document.arrived.native(), " stays: ", std::strerror(errno));
        LetWait(document.arrived, false);
    } else {
        RejectMetaFile(document);
        if (IsRemoteSigning()) RemoteSigner::EndDialogue(document.task);
    }
    dropConverted();
    return Failed;
}

// When that fails, it is tried again, and nothing else: the copies are safe, and somebody may have taken them
// away.
void FilestoreEngine::DeleteSource(FilestoreBatch& batch, Document& document) {
    if (document.metaFile) document.metaFile.remove();
    const auto isGone = [&] { return document.GetSource().remove() || errno == ENOENT; };
    if (isGone() || (errno == ESTALE && HasNewTimeOnly(document) && isGone())) {
        if (IsRemoteSigning()) RemoteSigner::EndDialogue(document.task);
        return;
    }
    if (errno == ESTALE) return;  // a new document has just taken its name
    logger.error(document.arrived.native(), " stays: ", std::strerror(errno));
    const bool isNews = !std::exchange(document.outputs, {}).empty();
    if (isNews)
        GetCore()->LogEvent(event::Error, event::Postprocessing, text::fromPath(document.arrived.native()),
                            CMsg::Text(msg::SourceNotDeleted));
    LetWait(document.arrived, false);
    batch.undeleted += NoteOf(document);
}

// If so, it counts with its new time from now on.
bool FilestoreEngine::HasNewTimeOnly(Document& document) const {
    platform::SourceFile now(m_input, document.arrived);
    if (!document.used.Is(now)) return platform::fail(ESTALE);
    document.renewed = std::move(now);
    return true;
}
