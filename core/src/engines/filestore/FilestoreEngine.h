#pragma once

#include <deque>
#include <set>
#include <unordered_map>

#include "core/src/engines/FolderEngine.h"
#include "core/src/filing/StagedDocument.h"
#include "core/src/filing/UsedFile.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Note.h"

class CFilestoreProperties;

// What is done in one input folder while its note is ours: it keeps other servers out, and tells the next one
// after a kill what was in hand.
struct FilestoreBatch {
    // One that went through signing and still has its source in the input folder.
    struct Document {
        CTaskDescriptor task;
        platform::Path arrived;
        UsedFile used{};
        platform::SourceFile renewed{{}, {}};   // the same content, which has got another time
        platform::SourceFile metaFile{{}, {}};  // that was used, and goes with the document
        // What comes out: the signed copy, or the signature and the document; perhaps the meta file.
        std::vector<StagedDocument> outputs{};
        bool isDelivered = false;  // its outputs have had their places, whoever has them now
        int result = Failed;
        bool reviewed = false;

        const platform::SourceFile& GetSource() const {
            return renewed ? renewed : task.converted ? task.document.getOrigin() : task.document.getSource();
        }
    };

    FilestoreBatch(const platform::Path& input, platform::Path folder);
    uint32_t CountDelivered() const;  // of the unfiled ones

    platform::Path folder;
    platform::TargetFile place;
    platform::HeldNote note;
    std::string undeleted;  // its part about delivered documents that can't be deleted

    wxString name;
    int size = 0;
    int processed = 0;
    bool hasFolder = false;  // the one for its signed documents
    std::deque<Document> unfiled;
    std::chrono::steady_clock::time_point filed = std::chrono::steady_clock::now();  // the last time
    int embedded = 0, detached = 0, failed = 0, skipped = 0;
    int confirmed = 0;  // by the operator
};

// Signs what arrives in a watched folder, and files it in the output or error folder.
class FilestoreEngine : public FolderEngine {
public:
    ~FilestoreEngine() override { EndWork(); }

    int Initialize(IEngineHost* core) override;
    int Start(bool silent, const wxString& pin) override;
    int Cleanup() override;
    wxString GetEngineName() override;
    // How long a document has to lie still. Many programs come back to one right after closing it, to set its
    // time or to rename it.
    void SetRest(std::chrono::seconds rest) { m_rest = rest; }

    // For the worker.
    bool CanWork();  // the operator is told once when one has gone or is full
    // Waiting: it stayed, and nothing has changed since. Last: it was tried in vain, or stays whatever is
    // done.
    enum Turn { First, Last, Waiting };
    Turn TurnOf(const platform::Path& file);
    bool HasJustChanged(const platform::FileFacts& file) const;  // somebody may come back to it
    // Where nobody tells who writes, it has to lie still for a while first, with all others that do.
    bool IsArriving(const platform::Path& file);
    void Refuse(const platform::Path& entry);  // what isn't a regular file; the operator is told once
    // A server was killed in this folder, or is at work there.
    static bool IsUnfinished(const platform::Path& folder);
    void FinishInterrupted(FilestoreBatch& batch);
    void StartBatch(FilestoreBatch& batch, int documents);
    void SignDocument(const platform::Path& file, FilestoreBatch& batch);
    void EndBatch(FilestoreBatch& batch);
    void Leave(FilestoreBatch& batch);  // another server may work in its folder now

private:
    using Clock = std::chrono::steady_clock;

    // A document that was looked at and stays in the input folder. Without a pause it would be tried and
    // reported at every scan, and enough of them would fill every batch.
    struct Stay {
        std::optional<platform::FileFacts> facts;
        bool busy;
        std::chrono::seconds pause;
        Clock::time_point until, nextLook;
    };

    bool IsWaiting(const platform::Path& file, Stay& stay);
    bool Stays(int filetype) const;  // such files remain in the input folder, whatever is done
    bool CheckFolders();
    void ForgetGone();
    bool IsReady(const platform::Path& file, const platform::SourceFile& source);
    void LetWait(const platform::Path& file, bool busy);
    // Why no signed document of this size can be written, as a message; 0 when it can.
    unsigned OutputProblem(uint64_t size) const;
    // Until that is solved.
    bool WaitsForOutput(const platform::Path& file, uint64_t size, bool hasFailed = false);
    bool WaitsForFolder(const CTaskDescriptor& task, const platform::Path& file, uint64_t size);
    bool Review(const wxString& document, const FilestoreBatch& batch);
    using Document = FilestoreBatch::Document;
    CTaskDescriptor NewTask(const platform::Path& file) const;
    void SignTask(FilestoreBatch& batch, Document& document);
    void Stage(Document& document);
    void StageUnsigned(Document& document);
    void SignRemotely(FilestoreBatch& batch, Document& document);
    bool HasToWait(const Document& document);  // since no document can be written
    static bool IsReplaced(const platform::SourceFile& source, const platform::Path& file);

    void FileDocuments(FilestoreBatch& batch);
    void PlaceDocument(FilestoreBatch& batch, Document& document);
    static void SetDelivered(FilestoreBatch& batch, Document& document);
    int FileDocument(FilestoreBatch& batch, Document& document);
    void DeleteSource(FilestoreBatch& batch, Document& document);
    bool HasNewTimeOnly(Document& document) const;

    void ApplyMetaFile(Document& document);
    void StageMetaFile(Document& document);
    void RejectMetaFile(Document& document);
    platform::Path MetaFolder() const;  // for used ones
    std::vector<platform::Path> UnscannedFolders() const;

    static std::string NoteOf(const Document& document);
    // Tells the next server which documents are getting their places, and how many of them, in this order,
    // have got them. What has gone of the others doesn't count as delivered: some clients take hidden files,
    // too.
    static void Note(FilestoreBatch& batch);
    void CreateRunning();
    void DeleteRunning();

    CFilestoreProperties* m_settings = nullptr;  // part of the base's configuration
    platform::Path m_input, m_output, m_error, m_backup;
    std::chrono::seconds m_rest{2};
    CTaskDescriptor m_task;                           // still without a document
    std::atomic<bool> m_running = false;              // our markers stand in the folders
    std::unordered_map<std::string, Stay> m_waiting;  // by path
    Clock::time_point m_tidied{};
    std::set<platform::Path> m_refused;
    unsigned m_toldProblem = 0;  // the message that was given
    bool m_toldOfRoom = false;   // that there is none to prepare remote signatures
};
