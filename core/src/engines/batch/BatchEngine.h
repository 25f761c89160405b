#pragma once

#include <functional>
#include <map>
#include <set>

#include "core/src/config/DocTypeDscr.h"
#include "core/src/engines/FolderEngine.h"
#include "core/src/engines/batch/Batch.h"
#include "core/src/engines/batch/NamedFiles.h"
#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/Event.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/SourceFile.h"

class CKofaxEngineDescriptor;

// Signs the batches of capture systems: all documents of a batch, or none. They wait signed beside their
// places until the whole batch is; then documents and index file move on together, to the output folders or
// to the error folders. A batch that is interrupted stays as it was.
//
// A derived engine reads the index files of its capture system and says in Settings what else is different.
class CBatchEngine : public FolderEngine {
public:
    enum Outcome { Stored = 0, Rejected = 1, RolledBack = 2 };

    int Initialize(IEngineHost* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Stop() override;

    // One look at the index folder, by the worker. `goesOn` is asked before each batch.
    void Scan(const std::function<bool()>& goesOn);

protected:
    // Which documents of each batch an operator looks at before they are signed.
    struct Sampling {
        bool active = false;
        int probability = 0;  // percent
        bool first = false, last = false, atLeastOne = false;
        bool onlyPdfs = false;
        bool beforeSigning = false;       // all of them, before the first is signed
        bool refusalStopsServer = false;  // and not only its batch
        CDocTypes* types = nullptr;       // of documents that are opened for it
        std::optional<int> pdfViewer;
    };

    struct Settings {
        event::Module module = event::Kofax;
        const char* indexExtension = ".xml";  // in any case
        platform::Path indexInput, indexOutput, indexError;
        platform::Path input, output, error, backup;  // of documents
        // Must be there.
        Folders folders;
        std::chrono::seconds pause{1};  // between two scans
        bool rejectsBatch = true;       // when one document fails; else only that one
        bool makesBackups = false, backsUpIndex = false;
        bool hasCompanions = false;  // "a.dtd" goes wherever "a.xml" goes
        bool deletesStoredIndex = false;
        bool removesEmptyFolders = false;  // where documents came from
        bool finishesBatchOnStop = false;  // else it is rolled back
        bool stopsAfterBatch = false;
        unsigned turnMessage = msg::DocumentOfBatch, lockedMessage = msg::BatchDocumentLocked;
        Sampling sampling;
    };
    // The settings that all capture systems have, of Descriptor.
    template <class Descriptor>
    static void TakeCommon(Settings& settings, Descriptor& from) {
        settings.rejectsBatch = from.GetErrorStrategy() == Descriptor::REJECT_BATCH;
        settings.makesBackups = from.IsBackupEnabled();
        settings.sampling.active = from.IsReviewEnabled();
        settings.sampling.probability = from.GetProbability();
        if (from.IsOpenDocuments()) settings.sampling.types = &from;
    }
    // Those of Kofax Capture, which are the same for each kind of its index files.
    static void TakeFolders(Settings& settings, const CKofaxEngineDescriptor& from);

    virtual Settings Configure(Quillmark::Configuration::CConfiguration& config) = 0;
    // Before the index files are looked at.
    virtual void Prepare() {}
    // Fills in what the index file says. Nothing: it is not the time for this batch yet.
    enum class Index { Whole, Nothing, Invalid };
    virtual Index Read(const platform::SourceFile& index, Batch& batch) = 0;

    const Settings& GetSettings() const { return m_kind; }
    NamedFiles& Names() { return *m_names; }  // of documents, for the present scan
    static uint64_t SizeOf(const Batch& batch);
    static std::vector<platform::Path> FilesIn(const platform::Path& folder, const char* extension);
    // Whether the operator wasn't told yet that this file waits. He is by the caller.
    bool IsNews(const platform::Path& file);
    // Who must have written this file. Nothing when others can have: what belongs to the server itself, such
    // as delivered documents, is open to its group.
    std::optional<uint32_t> AuthorOf(const platform::SourceFile& index) const;

    std::chrono::seconds m_patience{10};  // with documents that are missing or still being written

private:
    class Worker;
    // What became of a document when it was its turn.
    enum class Turn { Done, Failed, Refused, Later };

    bool RepeatsItself();
    platform::Path TurnFile() const { return m_kind.indexInput / ".batches.lock"; }
    bool TakeTurn();
    void ProcessIndexes(const std::function<bool()>& goesOn);
    void ProcessIndex(const platform::Path& file);
    bool IsDue(const Batch& batch, bool isWhole);

    Outcome ProcessBatch(Batch& batch);
    Outcome SignBatch(Batch& batch);
    void SelectForReview(Batch& batch);
    bool ReviewBeforeSigning(Batch& batch);
    bool Review(const Batch& batch, BatchDocument& document);
    void BackupBatch(const Batch& batch);
    bool IsToBlame(const BatchDocument& document);
    Turn SignDocument(const Batch& batch, BatchDocument& document);
    Turn Stage(CTaskDescriptor& task, BatchDocument& document);
    bool StageCopy(const CTaskDescriptor& task, BatchDocument& document);
    bool Claim(StagedDocument output, BatchDocument& document);

    Outcome RejectBatch(Batch& batch);
    static void DropDocuments(Batch& batch);
    Outcome RollbackBatch(Batch& batch, size_t reached);
    void Postpone(const Batch& batch);
    bool IsPostponed(const platform::Path& index);
    Outcome FileBatch(Batch& batch);
    bool Record(Batch& batch);
    void MoveFiles(Batch& batch);
    bool IsInputHere() const;
    void SignAnew(const Batch& batch);
    bool Deliver(Batch& batch, BatchDocument& document);
    bool PlaceDocument(Batch& batch, BatchDocument& document);
    enum class Placing { Done, Failed, Later };  // after a stop, or when nothing can be written there now
    Placing PlaceOutput(StagedDocument& output);
    static void DropOutputs(BatchDocument& document);
    bool FileSource(const Batch& batch, BatchDocument& document);
    bool HasErrorRoom(uint64_t size) const;
    bool FileIndex(const Batch& batch);
    void ReportLatecomers(const Batch& batch);
    void RemoveEmptied(const Batch& batch);
    bool FinishInterrupted();
    void FinishInterrupted(Batch& batch);
    bool IsWithinFolders(const Batch& batch) const;
    static constexpr int mostAttempts = 5;  // with one document whose copies somebody takes away
    static bool HasLostCopies(const Batch& batch, const BatchDocument& document);
    bool SignLost(Batch& batch);
    bool SignLost(const Batch& batch, BatchDocument& document);

    platform::SourceFile Open(const platform::Path& file) const;
    CTaskDescriptor TaskFor(const platform::Path& file) const;
    std::vector<platform::Path> IndexFiles(const platform::Path& index) const;
    void Log(event::Severity severity, const Batch& batch, const wxString& message);
    void Log(event::Severity severity, event::Module module, const platform::Path& file,
             const wxString& message);

    Settings m_kind;
    std::optional<NamedFiles> m_names;
    CTaskDescriptor m_task;                     // still without a document
    platform::Path m_ownRecord;                 // of an unfinished batch, in the server's home
    platform::Descriptor m_turn;                // while it is ours
    std::optional<platform::FileFacts> m_lock;  // of the file that servers lock in turn
    std::set<platform::Path> m_unfinished;      // index files whose batches wait to be filed to their end
    struct Arrival {
        uint64_t seen = 0;  // another number after each
        std::chrono::steady_clock::time_point time;
    };
    // By index file
    std::map<platform::Path, Arrival> m_incomplete;
    std::map<platform::Path, std::chrono::steady_clock::time_point> m_postponed;
    std::map<platform::Path, platform::FileFacts> m_told;  // what waits, as the operator was told
    std::map<wxString, platform::Path> m_targets;          // of the present batch, with their sources
    filing::Outputs m_backups;                             // of the present batch
    bool m_isInPlace = false;                              // signed documents take the place of their sources
    bool m_foldersMissing = false;
};
