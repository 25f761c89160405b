#pragma once

#include <map>

#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/TaskClaim.h"
#include "core/src/vocabulary/TaskDescriptor.h"

// What engines have in common whose documents are named by the rows of a database: each is signed in its
// place, once, and its row told what became of it, also when the database is away or the server is killed
// meanwhile.
class DatabaseEngine : public CBaseEngine {
public:
    // Brings signed documents into their places and results into their rows. What the database doesn't take
    // is kept for the next time.
    void FinishDocuments();

protected:
    using Clock = std::chrono::steady_clock;

    // What the database may take for the last words of an engine that stops.
    static constexpr std::chrono::seconds farewell{10};
    // What the database refuses may have taken long, as for rows that somebody has locked. All others get ten
    // times that.
    static constexpr int shareOfOthers = 10;

    // All changes of rows that `reports` makes, or none.
    virtual void ReportTogether(const std::function<void()>& reports) = 0;

    // Why the engine can't start, for people. The host learns whether to try again.
    std::string StartFailure(const std::exception& error);

    // Of a task whose row doesn't tell its result yet.
    struct Document {
        long long task;
        platform::Path file;
        TaskClaim claim{};
        SignResultDescriptor result{};
        std::function<void(const SignResultDescriptor&)> report{};  // into the row; throws when that fails
        StagedDocument staged{};
        std::optional<platform::FileFacts> placed{};  // what `file` was when it was signed
        Clock::time_point nextReport{};

        bool isNews() const { return nextReport == Clock::time_point(); }  // to its row
        // Of one that stays, the next server has to know what a killed one did.
        void EndClaim() { result.result == LeftInPlace ? claim.GiveBack() : claim.End(); }
    };

    // Its row isn't up to date, so it must not be taken for a new one.
    bool IsUnreported(long long task) const;
    // Documents and folders that the database may name again though it isn't their turn.
    size_t CountWaiting() const;
    // Who needs no room has its copy already.
    bool IsWaiting(const platform::Path& file, bool needsRoom = true);
    void LetWait(const platform::Path& file, Clock::duration atLeast = {});
    // Of a document, or of several that are signed together.
    struct Size {
        uint64_t all, largest;
    };
    // What can't be written now is no fault of its document, which waits. That is told once.
    bool WaitsForFolder(const platform::Path& file, const Size& size);
    // Whether a document that wasn't signed is tried again after a pause, as its result then says.
    void Judge(Document& document, Size size = {});
    // Unless that was done before the server was killed.
    void SignInPlace(CTaskDescriptor& task, Document& document);
    // Its turn to be placed and reported comes soon.
    void Add(Document document);

private:
    struct Pause {
        Clock::time_point until;
        Clock::duration length{};
        std::optional<Size> size{};  // of what must find room; else it's tried when the time is over

        void GoOn(Clock::duration atLeast);
    };
    void PlaceDocuments();
    static bool IsReplaced(const Document& document);
    void ReportResults();
    // To sign a document in its place.
    bool HasRoom(const platform::Path& file, const Size& size) const;

    std::vector<Document> m_finished;
    std::map<platform::Path, Pause> m_waiting;  // documents, and folders that take none at all
    Clock::time_point m_written{};
};
