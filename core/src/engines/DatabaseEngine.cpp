#include "core/src/engines/DatabaseEngine.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/database/Database.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.DatabaseEngine");

// How long a signed document may wait for others that are made safe and reported together with it.
constexpr std::chrono::seconds longestUnfinished{1};
constexpr size_t mostUnfinished = 256;  // each has a file open, and few at a time cost many syncs

}

std::string DatabaseEngine::StartFailure(const std::exception& error) {
    if (database::IsAway(error)) GetCore()->SetWaiting(true);
    return database::ErrorText(error);
}

bool DatabaseEngine::IsUnreported(long long task) const {
    return std::ranges::count(m_finished, task, &Document::task) > 0;
}

void DatabaseEngine::SignInPlace(CTaskDescriptor& task, Document& document) {
    SignResultDescriptor& result = document.result;
    const wxString source = task.document.getSourcefile();
    const platform::Path file = task.document.getSourcePath();
    if (document.claim.HasSigned(file)) {
        logger.info(file.native(), " was signed before the server ended");
        result.result = Signed;
        return;
    }
    // Two tasks for one document: the second signs what the first has made of it.
    if (std::ranges::any_of(m_finished, [&](const Document& other) { return other.staged.source == source; }))
        FinishDocuments();
    try {
        SignStaged(&task, &result, document.staged);
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(file.native(), ": ", error.what());
        GetCore()->LogEvent(event::Error, event::Signature, source, CMsg::Text(msg::NotSignable));
        result.result = Failed;
    }
    if (result.result != LeftInPlace && !IsSigned(result) && result.message.empty())
        result.message = CMsg::Text(msg::NotSignable);
    if (task.converted) ::unlink(task.document.getSourcePath().c_str());
    if (document.staged && !document.claim.Announce(document.staged.copy))
        logger.debug(file.native(), " would be signed again after a crash: ", std::strerror(errno));
}

void DatabaseEngine::Add(Document document) {
    m_finished.push_back(std::move(document));
    if (m_finished.size() >= mostUnfinished || Clock::now() >= m_written + longestUnfinished)
        FinishDocuments();
}

void DatabaseEngine::FinishDocuments() {
    m_written = Clock::now();
    if (m_finished.empty()) return;
    const auto fail = [](Document* document) {
        if (document->result.result == LeftInPlace) return;  // stopped before it was its turn
        document->result.result = Failed;
        document->result.message = CMsg::Text(msg::CopyNotPlaced);
    };
    // A signed copy replaces its source, so it must be whole on the disk before.
    const bool whole = platform::SyncTogether::settle();
    std::vector<Document*> placed;
    for (Document& document : m_finished) {
        if (!document.staged) continue;
        if (whole && Place(document.staged, &document.result) == EngineSuccess)
            placed.push_back(&document);
        else
            fail(&document);
        document.staged.Drop();
    }
    // What has its place is signed, whatever its row says, and a client that reads "failed" sends it again.
    bool isSafe = platform::SyncTogether::settle();
    for (int attempts = 2; !isSafe && attempts > 0; --attempts) {
        for (const Document* document : placed)
            platform::syncFolder(platform::Path(text::path(document->staged.target)).parent_path());
        isSafe = platform::SyncTogether::settle();
    }
    if (!isSafe) std::ranges::for_each(placed, fail);
    bool away = false;  // each attempt to reach it may take minutes
    std::erase_if(m_finished, [&away](Document& document) {
        if (away) return false;
        try {
            document.report(document.result);
            document.claim.End();
            return true;
        } catch (const std::exception& error) {
            logger.error("a result waits for the database: ", database::ErrorText(error));
            away = database::IsAway(error);
            return false;
        }
    });
}
