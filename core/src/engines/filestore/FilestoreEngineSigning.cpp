// A document's way from the input folder to its signed copy.
#include <cerrno>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/Review.h"
#include "core/src/engines/Sampling.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

// How many signed documents may wait for being made safe, and how long.
constexpr size_t mostUnfiled = 64;
constexpr std::chrono::seconds longestUnfiled{1};
constexpr size_t mostNames = 100'000;

}

FilestoreBatch FilestoreEngine::StartBatch(const Path& folder, int documents) {
    FilestoreBatch batch;
    batch.folder = folder;
    if (m_names.size() > mostNames) m_names.clear();
    batch.name = wxDateTime::Now().Format("batch-qm-%d%m%Y%H%M%S");
    batch.size = documents;
    GetCore()->LogEvent(event::Success, event::Signature,
                        CMsg::Format(msg::BatchStarts, batch.name, documents));
    return batch;
}

void FilestoreEngine::EndBatch(FilestoreBatch& batch) {
    FileDocuments(batch);
    if (m_running) DeleteRunning();
    MarkFinished(batch.folder);
    const auto log = [this](const wxString& text) {
        GetCore()->LogEvent(event::Success, event::Signature, text);
    };
    log(CMsg::Format(msg::BatchFinished, batch.name, batch.embedded + batch.detached, batch.failed));
    log(CMsg::Format(msg::BatchStatistics, batch.embedded, batch.detached, batch.skipped));
    log(CMsg::Format(msg::ReviewedCount, batch.confirmed));
}

bool FilestoreEngine::Review(const wxString& document, const FilestoreBatch& batch) {
    ReviewRequest request;
    request.document = document;
    request.batch = batch.name;
    request.batchSize = batch.size;
    request.index = batch.processed;
    return IsConfirmed(*GetCore(), request, m_settings->IsOpenDocuments() ? m_settings : nullptr);
}

// Two names in different encodings may read alike. Then the second gets a number, wherever its document goes.
CTaskDescriptor FilestoreEngine::NewTask(const Path& file) {
    CTaskDescriptor task = m_task;
    task.document.processFile(file);
    if (task.document.getSourcefile().IsAscii()) return task;
    const Path name = text::path(task.document.getFilename());
    for (int number = 2; m_names.try_emplace(task.document.getDestfile(), file).first->second != file;
         ++number)
        task.document.setTargetName(text::fromPath(filing::Numbered(name, number).native()));
    return task;
}

// Whether it can be signed now; else it stays for a later scan.
bool FilestoreEngine::IsReady(const Path& file, const platform::SourceFile& source) {
    if (!source && errno == ENOENT) return false;  // taken back, or the whole folder is away
    const bool allowed = source && source.isRemovable();
    if (allowed && !IsBusy(source)) return !WaitsForOutput(file, source.opened().size);
    if (!allowed) logger.warn(file.native(), " can't be taken: ", std::strerror(errno));
    GetCore()->LogEvent(event::Info, event::Signature, text::fromPath(file.native()),
                        CMsg::Text(msg::DocumentLocked));
    LetWait(file, allowed);
    return false;
}

void FilestoreEngine::SignDocument(const Path& file, FilestoreBatch& batch) {
    CTaskDescriptor task = NewTask(file);
    const wxString document = task.document.getSourcefile();
    const platform::SourceFile& source = task.document.getSource();
    if (GetState() != EngineRunning || !IsReady(file, source)) {
        ++batch.skipped;
        return;
    }
    const bool reviewed = m_settings->IsReviewEnabled() && IsSampled(m_settings->GetProbability());
    if (reviewed && !Review(document, batch)) {
        GetCore()->Stop();
        ++batch.skipped;
        return;
    }
    if (reviewed && IsReplaced(source, file)) {
        ++batch.skipped;  // nobody has seen this one
        return;
    }
    if (!batch.hasFolder) {
        if (!filing::CreatePath(*GetCore(), task.document.getDestdir(), task.document.getPathoffset())) {
            GetCore()->LogEvent(event::Error, event::Signature, document, CMsg::Text(msg::OutputPathNotMade));
            LetWait(file, false);
            return;
        }
        batch.hasFolder = true;
    }
    CreateRunning(batch.folder);
    batch.unfiled.push_back(SignTask(std::move(task)));
    batch.unfiled.back().reviewed = reviewed;
    if (batch.unfiled.size() >= mostUnfiled ||
        std::chrono::steady_clock::now() - batch.filed >= longestUnfiled)
        FileDocuments(batch);
}

bool FilestoreEngine::WaitsForOutput(const Path& file, uint64_t size) {
    if (!OutputProblem(size)) return false;
    if (OutputProblem(0)) return true;  // for all of them, which the next scan tells
    GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(file.native()),
                        CMsg::Text(msg::DiskFull));
    LetWait(file, false);
    return true;
}

// Looks closer, and at the document's own folder: its rights, a quota.
bool FilestoreEngine::WaitsForFolder(const CTaskDescriptor& task, const Path& file, uint64_t size) {
    const Path target = text::path(task.document.getDestfile());
    if (filing::CanWrite(filing::PlaceOf(task.document.getDestdir(), target), size)) return false;
    const bool isFull = errno == ENOSPC || errno == EDQUOT;
    logger.error(target.parent_path().native(), " takes no documents: ", std::strerror(errno));
    GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(file.native()),
                        CMsg::Text(isFull ? msg::DiskFull : msg::OutputPathNotMade));
    LetWait(file, false);
    return true;
}

FilestoreBatch::Document FilestoreEngine::SignTask(CTaskDescriptor task) {
    const Path arrived = task.document.getSourcePath();
    const wxString name = task.document.getSourcefile();
    const uint64_t size = task.document.getSource().opened().size;
    SignResultDescriptor result;
    try {
        if (m_settings->IsUseMetafile()) ApplyMetaFile(task);
        if (m_settings->IsBackupDocuments()) filing::Backup(*GetCore(), task.document);
        IsRemoteSigning() ? SignRemote(&task, &result) : Sign(&task, &result);
        if (result.result == AwaitsSigner) {
            LetWait(arrived, false);
            result.result = LeftInPlace;
        } else if (!result.signedFile.empty()) {
            if (!filing::Deliver(*GetCore(), task.document, result.signedFile, task.processingMode)) {
                // Asked now: without the signature there may be room again, but not for both.
                const bool isFull = errno == ENOSPC || errno == EDQUOT;
                if (isFull) LetWait(arrived, false);
                result.signedFile.clear();
                result.result = isFull ? LeftInPlace : Failed;
            } else if (m_settings->IsUseMetafile()) {
                DeliverMetaFile(task, arrived);
            }
        }
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(arrived.native(), ": ", error.what());
        GetCore()->LogEvent(event::Error, event::Signature, name, CMsg::Text(msg::NotSignable));
        result.signedFile.clear();
        result.result = Failed;
    }
    if (result.result == Failed &&
        (WaitsForOutput(arrived, size) || !platform::canOpenFiles() || WaitsForFolder(task, arrived, size)))
        result.result = LeftInPlace;  // it is not to blame
    return {std::move(task), arrived, result.signedFile, result.result};
}
