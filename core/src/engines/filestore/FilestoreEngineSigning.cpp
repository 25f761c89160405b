// A document's way from the input folder to its signed copy.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/Review.h"
#include "core/src/engines/Sampling.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "core/src/remotesign/RemoteSignDocument.h"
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

// Such as "a.txt" and "a.txt.p7s": what one of them leaves in the output folder matters for the other.
bool MayMeet(const Path& one, const Path& other) {
    const auto isFrom = [](const std::string& longer, const std::string& name) {
        return longer.size() > name.size() && longer[name.size()] == '.' && longer.starts_with(name);
    };
    return isFrom(one.native(), other.native()) || isFrom(other.native(), one.native());
}

// For a remote signature.
bool IsPrepared(const Path& file) {
    return CSignParams::isParamFile(file.native() + text::path(CSignParams::getFileExtension()));
}

}

void FilestoreEngine::StartBatch(FilestoreBatch& batch, int documents) {
    batch.name = wxDateTime::Now().Format("batch-qm-%d%m%Y%H%M%S");
    batch.size = documents;
    GetCore()->LogEvent(event::Success, event::Signature,
                        CMsg::Format(msg::BatchStarts, batch.name, documents));
}

void FilestoreEngine::EndBatch(FilestoreBatch& batch) {
    FileDocuments(batch);
    if (m_running) DeleteRunning();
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

CTaskDescriptor FilestoreEngine::NewTask(const Path& file) const {
    CTaskDescriptor task = m_task;
    task.document.processFile(file);
    return task;
}

// Whether it can be signed now; else it stays for a later scan.
bool FilestoreEngine::IsReady(const Path& file, const platform::SourceFile& source) {
    if (!source && errno == ENOENT) return false;  // taken back, or the whole folder is away
    const bool allowed = source && source.isRemovable();
    if (allowed && !IsBusy(source) && !HasJustChanged(source.opened()))
        return !WaitsForOutput(file, source.opened().size);
    if (!allowed) logger.warn(file.native(), " can't be taken: ", std::strerror(errno));
    // Where nobody tells who writes, all of them wait at first.
    if (!allowed || source.writer() == platform::Writer::some)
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
    if (reviewed) FileDocuments(batch);  // the operator may take his time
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
    CreateRunning();
    if (std::ranges::any_of(batch.unfiled,
                            [&](const Document& other) { return MayMeet(file, other.arrived); }))
        FileDocuments(batch);
    batch.unfiled.push_back({.task = std::move(task), .arrived = file, .reviewed = reviewed});
    SignTask(batch, batch.unfiled.back());
    // What a remote signer has confirmed is in its place by now.
    if (IsRemoteSigning() || batch.unfiled.size() >= mostUnfiled ||
        std::chrono::steady_clock::now() - batch.filed >= longestUnfiled)
        FileDocuments(batch);
}

bool FilestoreEngine::WaitsForOutput(const Path& file, uint64_t size, bool hasFailed) {
    const bool isPdf = TypeOf(text::fromPath(file.filename().native())) == FilePdf;
    const bool isRemote = IsRemoteSigning() && isPdf;
    // One that is prepared asks for room when it is signed.
    if (isRemote && IsPrepared(file)) return false;
    const bool canPrepare = !isRemote || RemoteSignDocument::HasRoom({m_input, file}, size, size);
    if (canPrepare) m_toldOfRoom = false;
    // Remote signatures, too, are added to a PDF by writing it once more.
    const bool isWrittenTwice = hasFailed || isRemote || (isPdf && AddsProof()) ||
                                (m_settings->IsBackupDocuments() && filing::AreOnOneDisk(m_backup, m_output));
    if (canPrepare && !OutputProblem(isWrittenTwice ? 2 * size : size)) return false;
    if (OutputProblem(0)) return true;  // for all of them, which the next scan tells
    if (canPrepare || !std::exchange(m_toldOfRoom, true))
        GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(file.native()),
                            CMsg::Text(canPrepare ? msg::DiskFull : msg::NoRoomForRemote));
    LetWait(file, false);
    return true;
}

// Looks closer, and at the document's own folder: its rights, a quota.
bool FilestoreEngine::WaitsForFolder(const CTaskDescriptor& task, const Path& file, uint64_t size) {
    const Path target = text::path(task.document.getDestfile());
    if (filing::CanWrite(filing::PlaceOf(task.document.getDestdir(), target), size)) return false;
    const bool isFull = filing::IsFull(errno);
    logger.error(target.parent_path().native(), " takes no documents: ", std::strerror(errno));
    GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(file.native()),
                        CMsg::Text(isFull ? msg::DiskFull : msg::OutputPathNotMade));
    LetWait(file, false);
    return true;
}

bool FilestoreEngine::HasToWait(const Document& document) {
    const uint64_t size = document.task.document.getSource().opened().size;  // of a scan, its PDF
    return !filing::IsWritableFolder(m_input) || WaitsForOutput(document.arrived, size, true) ||
           !platform::canOpenFiles() || WaitsForFolder(document.task, document.arrived, size);
}

void FilestoreEngine::SignTask(FilestoreBatch& batch, Document& document) {
    try {
        const int filetype = document.task.document.getFiletype();
        const bool stays = Stays(filetype);
        if (!stays) document.used = UsedFile(document.GetSource());
        if (m_settings->IsUseMetafile()) ApplyMetaFile(document);
        if (m_settings->IsBackupDocuments()) filing::Backup(*GetCore(), document.task.document);
        if (!stays && GetSignatureSettings().ModeOf(filetype) == CSignatureModeDescriptor::MOVE)
            StageUnsigned(document);
        else
            IsRemoteSigning() ? SignRemotely(batch, document) : Stage(document);
        if (!document.outputs.empty() && document.metaFile) StageMetaFile(document);
    } catch (const std::exception& error) {  // such as a file larger than the memory
        logger.error(document.arrived.native(), ": ", error.what());
        GetCore()->LogEvent(event::Error, event::Signature, text::fromPath(document.arrived.native()),
                            CMsg::Text(msg::NotSignable));
        document.outputs.clear();
        document.result = Failed;
    }
    if (document.result == Failed && HasToWait(document)) document.result = LeftInPlace;  // it isn't to blame
}

void FilestoreEngine::StageUnsigned(Document& document) {
    const TaskDocumentDescriptor& names = document.task.document;
    const auto log = [&](event::Severity severity, unsigned message) {
        GetCore()->LogEvent(severity, event::Signature, names.getSourcefile(), CMsg::Text(message));
    };
    log(event::Success, msg::DocumentSkipped);
    StagedDocument copy(names, names.getDestfile());
    const bool isStaged = filing::Copy(names.getSource(), copy.Open().path());
    log(isStaged ? event::Success : event::Error, isStaged ? msg::DocumentMoved : msg::DocumentNotMoved);
    if (isStaged) document.outputs.push_back(std::move(copy));
    document.result = Skipped;
}

// Everything that comes of the document waits under hidden names beside its place.
void FilestoreEngine::Stage(Document& document) {
    CTaskDescriptor& task = document.task;
    SignResultDescriptor result;
    StagedDocument signature, copy;
    SignStaged(&task, &result, signature);
    document.result = result.result;
    if (!signature) return;
    if (IsBeside(task.processingMode)) {
        copy = filing::StageCopy(*GetCore(), task.document, signature.target);
        if (!copy) {
            // Asked now: without the signature there may be room again, but not for both.
            const bool isFull = filing::IsFull(errno);
            if (isFull) LetWait(document.arrived, false);
            document.result = isFull ? LeftInPlace : Failed;
            return;
        }
    }
    document.outputs.push_back(std::move(signature));
    if (copy) document.outputs.push_back(std::move(copy));
}

void FilestoreEngine::SignRemotely(FilestoreBatch& batch, Document& document) {
    CTaskDescriptor& task = document.task;
    // Nobody is asked for a signature that has no place to go.
    if (!Stays(task.document.getFiletype()) && !IsPrepared(document.arrived) &&
        WaitsForFolder(task, document.arrived, document.GetSource().opened().size)) {
        document.result = LeftInPlace;
        return;
    }
    task.beforePlaced = [&](const Path& copy) {
        StagedDocument& output = document.outputs.emplace_back();
        output.copy = copy;
        output.source = task.document.getSourcefile();
        output.target = task.document.getDestfile();
        output.root = m_output;
        Note(batch);
    };
    task.afterPlaced = [&] { SetDelivered(batch, document); };
    SignResultDescriptor result;
    SignRemote(&task, &result);
    document.result = result.result;
    if (result.signedFile.empty()) document.outputs.clear();
    if (result.result != AwaitsSigner && result.result != LeftInPlace) return;
    LetWait(document.arrived, false);
    document.result = LeftInPlace;
}
