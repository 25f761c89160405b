#pragma once

#include <deque>
#include <set>

#include "core/src/engines/FolderEngine.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Files.h"

class CFilestoreProperties;

// Documents that one scan takes from one folder, and what became of them.
struct FilestoreBatch {
    // One that went through signing and still has its source in the input folder.
    struct Document {
        CTaskDescriptor task;
        platform::Path arrived;
        wxString signedFile;  // empty: not signed
        int result = Failed;
        bool reviewed = false;
    };

    wxString name;
    platform::Path folder;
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

    // For the worker.
    bool CanWork();                              // the operator is told once when one has gone or is full
    bool IsWaiting(const platform::Path& file);  // it stayed, and nothing has changed since
    void Refuse(const platform::Path& entry);    // what isn't a regular file; the operator is told once
    FilestoreBatch StartBatch(const platform::Path& folder, int documents);
    void EndBatch(FilestoreBatch& batch);
    void SignDocument(const platform::Path& file, FilestoreBatch& batch);
    // A server was killed in this folder; or it is at work there, as long as it holds the folder's lock.
    static bool IsUnfinished(const platform::Path& folder);
    // False while it doesn't show yet whether somebody writes to one of the documents: they wait.
    bool FinishInterrupted(const platform::Path& folder);

private:
    // A document that was looked at and stays in the input folder. Without a pause it would be tried and
    // reported at every scan, and enough of them would fill every batch.
    struct Waiting {
        std::optional<platform::FileFacts> facts;
        bool busy;
        std::chrono::seconds pause;
        std::chrono::steady_clock::time_point until;
    };

    bool CheckFolders();
    bool IsReady(const platform::Path& file, const platform::SourceFile& source);
    void LetWait(const platform::Path& file, bool busy);
    // Why no signed document of this size can be written, as a message; 0 when it can.
    unsigned OutputProblem(uint64_t size) const;
    bool WaitsForOutput(const platform::Path& file, uint64_t size);  // until that is solved
    bool WaitsForFolder(const CTaskDescriptor& task, const platform::Path& file, uint64_t size);
    bool Review(const wxString& document, const FilestoreBatch& batch);
    CTaskDescriptor NewTask(const platform::Path& file);
    FilestoreBatch::Document SignTask(CTaskDescriptor task);
    static bool IsReplaced(const platform::SourceFile& source, const platform::Path& file);
    void FileDocuments(FilestoreBatch& batch);
    int FileDocument(const FilestoreBatch::Document& document);
    void ApplyMetaFile(CTaskDescriptor& task);
    platform::SourceFile OpenMetaFile(const platform::Path& document) const;
    void DeliverMetaFile(const CTaskDescriptor& task, const platform::Path& arrived);
    void RejectMetaFile(const CTaskDescriptor& task, const platform::Path& arrived);
    std::vector<platform::Path> UnscannedFolders() const;
    bool IsDelivered(const CTaskDescriptor& task, const platform::Path& target, int64_t since) const;
    void CreateRunning(const platform::Path& folder);
    void MarkFinished(const platform::Path& folder);
    void DeleteRunning();

    CFilestoreProperties* m_settings = nullptr;  // part of the base's configuration
    platform::Path m_input, m_output, m_error, m_backup;
    CTaskDescriptor m_task;               // still without a document
    std::atomic<bool> m_running = false;  // our markers stand in the folders
    std::map<platform::Path, Waiting> m_waiting;
    std::map<wxString, platform::Path>
        m_names;  // whose they are in the output folder, where others look alike
    std::set<platform::Path> m_refused;
    std::set<uint64_t> m_putBack;  // documents that a killed server was just deleting, by inode
    unsigned m_toldProblem = 0;    // the message that was given
};
