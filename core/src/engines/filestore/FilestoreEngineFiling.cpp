// When documents leave the input folder: the sources of signed ones not before their copies are safe.
#include <unistd.h>

#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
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

// A source leaves the input folder only when its signed copy is safe from a power failure. For many documents
// at once that costs hardly more than for one.
void FilestoreEngine::FileDocuments(FilestoreBatch& batch) {
    const bool safe = platform::SyncTogether::settle();
    if (!safe)
        logger.error("signed documents may not be safe, so their sources stay: ", std::strerror(errno));
    for (const FilestoreBatch::Document& document : std::exchange(batch.unfiled, {})) {
        int result = LeftInPlace;
        try {
            if (safe || document.signedFile.empty())
                result = FileDocument(document);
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

int FilestoreEngine::FileDocument(const FilestoreBatch::Document& signedDocument) {
    const auto& [task, arrived, signedFile, result, reviewed] = signedDocument;
    const bool isSigned = !signedFile.empty();
    const platform::SourceFile& source =
        task.converted ? task.document.getOrigin() : task.document.getSource();
    if (!isSigned && result == Skipped) {
        if (platform::fileFacts(arrived)) LetWait(arrived, false);
        return Skipped;
    }

    // Written anew while the old one was signed: the new document is not to be lost with its name.
    const bool replaced = IsReplaced(source, arrived) || source.writer() == platform::Writer::some;
    if (replaced)
        GetCore()->LogEvent(event::Info, event::Signature, text::fromPath(arrived.native()),
                            CMsg::Text(msg::DocumentLocked));
    if (replaced || (!isSigned && result == LeftInPlace)) {
        if (task.converted) ::unlink(task.document.getSourcePath().c_str());
        return LeftInPlace;
    }

    const auto remove = [&] { return source.remove() || errno == ENOENT; };
    // What was converted is filed in place of its image.
    const bool filed = isSigned ? remove()
                                : filing::Reject(*GetCore(), task.document) &&
                                      (!task.converted || (platform::SyncTogether::syncNow() && remove()));
    if (task.converted) ::unlink(task.document.getSourcePath().c_str());
    if (!filed) {
        logger.error(arrived.native(), " stays: ", std::strerror(errno));
        LetWait(arrived, false);
    } else if (m_settings->IsUseMetafile()) {
        if (isSigned)
            OpenMetaFile(arrived).remove();
        else
            RejectMetaFile(task, arrived);
    }
    return isSigned && filed ? result : Failed;
}
