#include "core/src/engines/DatabaseEngine.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/database/Database.h"
#include "core/src/filing/Filing.h"
#include "core/src/remotesign/RemoteSignDocument.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.DatabaseEngine");

// How long a signed document may wait for others that are made safe and reported together with it.
constexpr std::chrono::seconds longestUnfinished{1};
constexpr size_t mostUnfinished = 256;  // each has a file open, and few at a time cost many syncs

constexpr std::chrono::seconds shortestWait{5}, longestWait{600};

}

std::string DatabaseEngine::StartFailure(const std::exception& error) {
    if (database::IsAway(error) || database::IsOutOfTime(error)) GetCore()->SetWaiting(true);
    return database::ErrorText(error);
}

bool DatabaseEngine::IsUnreported(long long task) const {
    return std::ranges::count(m_finished, task, &Document::task) > 0;
}

void DatabaseEngine::Pause::GoOn(Clock::duration atLeast) {
    length = std::max(atLeast, std::clamp<Clock::duration>(2 * length, shortestWait, longestWait));
    until = Clock::now() + length;
}

size_t DatabaseEngine::CountWaiting() const {
    return m_waiting.size() + m_finished.size() -
           size_t(std::ranges::count_if(m_finished, &Document::isNews));
}

bool DatabaseEngine::HasRoom(const Path& file, const Size& size) const {
    const platform::TargetFile place(file.parent_path(), file);
    if (!IsRemoteSigning()) return filing::CanWrite(place, AddsProof() ? 2 * size.all : size.all);
    // The signed copies must find some here, too, when their signers have confirmed.
    return RemoteSignDocument::HasRoom(place, size.all, size.largest) &&
           (filing::HasRoom(file.parent_path(), 2 * size.all) || platform::fail(ENOSPC));
}

bool DatabaseEngine::IsWaiting(const Path& file, bool needsRoom) {
    if (!file.has_filename()) return false;
    for (const Path& entry : {file.parent_path(), file}) {
        const auto found = m_waiting.find(entry);
        if (found == m_waiting.end() || (found->second.size && !needsRoom)) continue;
        if (Clock::now() < found->second.until) return true;
        const auto size = found->second.size;
        if (size && !HasRoom(file, *size)) {
            found->second.GoOn({});
            return true;
        }
        if (size) m_waiting.erase(found);  // else its next pause is longer
    }
    return false;
}

void DatabaseEngine::LetWait(const Path& file, Clock::duration atLeast) {
    // Those whose rows have gone.
    std::erase_if(m_waiting,
                  [now = Clock::now()](const auto& entry) { return entry.second.until + longestWait < now; });
    m_waiting[file].GoOn(atLeast);
}

bool DatabaseEngine::WaitsForFolder(const Path& file, const Size& size) {
    if (HasRoom(file, size)) return false;
    const int problem = errno;
    const bool takesOthers = HasRoom(file, {});
    const bool isFull = filing::IsFull(problem);
    const Path entry = takesOthers ? file : file.parent_path();
    logger.error(file.native(), " waits: ", std::strerror(problem));
    GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(file.native()),
                        CMsg::Text(!isFull             ? msg::OutputPathNotMade
                                   : IsRemoteSigning() ? msg::NoRoomForRemote
                                                       : msg::DiskFull));
    LetWait(entry);
    m_waiting[entry].size = takesOthers ? size : Size();
    return true;
}

void DatabaseEngine::SignInPlace(CTaskDescriptor& task, Document& document) {
    SignResultDescriptor& result = document.result;
    const wxString source = task.document.getSourcefile();
    const Path& file = document.file;
    if (document.claim.HasSigned(file)) {
        logger.info(file.native(), " was signed before the server ended");
        result.result = Signed;
        return;
    }
    // Two tasks for one document: the second signs what the first has made of it.
    const auto isSame = [&](const Document& other) { return other.file.native() == file.native(); };
    if (std::ranges::any_of(m_finished, isSame)) {
        FinishDocuments();
        for (Document& other : m_finished)
            if (isSame(other)) other.placed.reset();  // it isn't a client's
    }
    try {
        SignStaged(&task, &result, document.staged);
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(file.native(), ": ", error.what());
        GetCore()->LogEvent(event::Error, event::Signature, source, CMsg::Text(msg::NotSignable));
        result.result = Failed;
    }
    const uint64_t size = task.document.getSource().opened().size;  // of a scan, its PDF
    if (!EndConversion(task, result)) document.staged = {};
    if (result.result == Failed || result.result == LeftInPlace) Judge(document, {size, size});
    if (result.result != LeftInPlace && !result.IsSigned() && result.message.empty())
        result.message = CMsg::Text(msg::NotSignable);
    if (document.staged &&
        !document.claim.Announce(document.staged.copy, text::path(document.staged.target), file))
        logger.debug(file.native(), " would be signed again after a crash: ", std::strerror(errno));
}

void DatabaseEngine::Judge(Document& document, Size size) {
    // An engine that doesn't run has tried nothing.
    if (document.result.result == LeftInPlace && GetState() != EngineRunning) return;
    if (const auto facts = platform::fileFacts(document.file); facts && size.all == 0)
        size = {facts->size, facts->size};
    if (!IsWaiting(document.file) && !WaitsForFolder(document.file, size)) {
        if (document.result.result != LeftInPlace) return;
        LetWait(document.file);
    }
    document.result = {};
    document.result.result = LeftInPlace;
}

void DatabaseEngine::Add(Document document) {
    if (document.result.IsSigned() && !document.staged) document.placed = platform::fileFacts(document.file);
    m_finished.push_back(std::move(document));
    const auto news = size_t(std::ranges::count_if(m_finished, &Document::isNews));
    if (news >= mostUnfinished || Clock::now() >= m_written + longestUnfinished) FinishDocuments();
}

void DatabaseEngine::FinishDocuments() {
    if (!m_finished.empty()) {
        PlaceDocuments();
        ReportResults();
    }
    m_written = Clock::now();  // not before: a busy disk takes longer than documents may wait
}

void DatabaseEngine::PlaceDocuments() {
    // A signed copy replaces its source, so it must be whole on the disk before.
    const bool whole = platform::SyncTogether::settle();
    std::vector<Document*> placed;
    for (Document& document : m_finished) {
        if (!document.staged) continue;
        if (!whole) document.result.result = LeftInPlace;
        if (whole && Place(document.staged, &document.result) == EngineSuccess) {
            document.placed = platform::fileFacts(document.file);
            placed.push_back(&document);
            continue;
        }
        document.staged.Drop();
        Judge(document);
    }
    // What has its place is signed, whatever its row says, and a client that reads "failed" sends it again.
    bool isSafe = platform::SyncTogether::settle();
    for (int attempts = 2; !isSafe && attempts > 0; --attempts) {
        for (const Document* document : placed)
            platform::syncFolder(Path(text::path(document->staged.target)).parent_path());
        isSafe = platform::SyncTogether::settle();
    }
    if (!isSafe)
        for (Document* document : placed) {
            document->result.result = Failed;
            document->result.message = CMsg::Text(msg::CopyNotPlaced);
        }
}

// A client may have put another document in the place of a signed one before its row says so. Some file
// systems change the other facts of a file that nobody has touched, so what was written itself is known by
// its size.
bool DatabaseEngine::IsReplaced(const Document& document) {
    const auto now = platform::fileFacts(document.file);
    if (!now || !document.placed) return false;
    const wxString& written = document.result.signedFile;
    const bool isOurs = written.empty() || text::path(written) == document.file;
    return now->size != document.placed->size || (!isOurs && !document.staged.IsCurrent());
}

// In one go, which takes the database hardly longer than one alone. After a failure each is told for itself.
void DatabaseEngine::ReportResults() {
    for (Document& document : m_finished) {
        if (!IsReplaced(document)) continue;
        logger.info(document.file.native(), " is another document by now, which is signed anew");
        document.result = {};
        document.result.result = LeftInPlace;
        document.placed.reset();
    }
    const auto others = std::ranges::partition(m_finished, &Document::isNews);
    const std::ranges::subrange news(m_finished.begin(), others.begin());
    // Reports of remote signatures end the claims of their batches.
    if (news.size() > 1 && !IsRemoteSigning()) try {
            ReportTogether([&] {
                for (const Document& document : news) document.report(document.result);
            });
            for (Document& document : news) document.EndClaim();
            m_finished.erase(news.begin(), news.end());
        } catch (const std::exception& error) {
            logger.error("results are reported one by one: ", database::ErrorText(error));
        }
    bool away = false;  // each attempt to reach it may take minutes
    const auto start = Clock::now();
    constexpr auto refused = Clock::time_point::max();
    std::erase_if(m_finished, [&](Document& document) {
        if (away || start < document.nextReport) return false;
        try {
            document.report(document.result);
            document.EndClaim();
            return true;
        } catch (const std::exception& error) {
            logger.error("a result waits for the database: ", database::ErrorText(error));
            away = database::IsAway(error);
            document.nextReport = refused;
            return false;
        }
    });
    const auto now = Clock::now();
    for (Document& document : m_finished)
        if (document.nextReport == refused) document.nextReport = now + shareOfOthers * (now - start);
    // Others may go on with the rest: what was signed is told by its claims.
    if (GetState() == EngineStopped) m_finished.clear();
}
