// Companions that give documents a reason and a place of their own.
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/filestore/MetaFile.h"
#include "core/src/filing/Filing.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

}

// The fallback to the output folder also matters after a restart: FinishInterrupted takes this
// folder as the root of any noted target that isn't below the output folder.
Path FilestoreEngine::MetaFolder() const {
    const wxString& folder = m_settings->GetMetaFileOutdir();
    return folder.empty() ? m_output : filing::FolderOf(folder);
}

// Looks for the document's own companion first and for the folder's shared parameters only without
// one. Reason and location in the task change only when the content can be parsed; otherwise those
// copied from the configuration stay.
void FilestoreEngine::ApplyMetaFile(Document& document) {
    const auto log = [this](const wxString& file, unsigned key) {
        GetCore()->LogEvent(event::Success, event::Signature, file, CMsg::Text(key));
    };
    CTaskDescriptor& task = document.task;
    wxString name = task.document.getSourcefile() + "." + m_settings->GetMetaFileExt();
    const auto open = [&](const wxString& extension) {
        // The extension is added to the whole name: for "a.pdf" and "xml" this opens "a.pdf.xml",
        // then "a.pdf.XML".
        return platform::SourceFile(m_input, document.arrived.native() + "." + text::path(extension));
    };
    platform::SourceFile file = open(m_settings->GetMetaFileExt());
    if (!file) file = open(m_settings->GetMetaFileExt().Upper());  // as some clients write all names
    const bool isOwn = bool(file);
    if (isOwn) {
        log(name, msg::MetaFileUsed);
    } else {
        file = platform::SourceFile(m_input, document.arrived.parent_path() / ".params");
        if (!file) return;
        name = task.document.getDocumentdir() + "/.params";
        log(name, msg::FolderParametersUsed);
    }
    log(name, msg::ParametersTaken);
    const bool isCsv = m_settings->GetMetaFileFormat() == CFilestoreProperties::CSV;
    const auto meta = isCsv ? ReadCsvMetaFile(file.content()) : ReadXmlMetaFile(file.content());
    if (meta) {
        task.reason = meta->reason;
        task.location = meta->location;
    } else {
        logger.warn("not a meta file, so reason and location are as configured: ", text::utf8(name));
    }
    // Kept even when it couldn't be parsed, so that it leaves the input folder with its document.
    // The shared one is not kept here, since other documents in the folder still need it.
    if (isOwn) document.metaFile = std::move(file);
}

// For the folder for used ones; it goes together with its document.
void FilestoreEngine::StageMetaFile(Document& document) {
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature,
                        text::fromPath(document.arrived.native()) + extension,
                        CMsg::Text(msg::MetaFileMoved));
    const Path target = MetaFolder() / text::path(document.task.document.getFilename() + extension);
    StagedDocument copy;
    copy.root = MetaFolder();
    copy.copy = StagingPath(copy.root);
    copy.source = document.task.document.getSourcefile();
    copy.target = text::fromPath(target.native());
    if (filing::Copy(document.metaFile, copy.Open().path())) {
        // Added after the signed copies, so PlaceDocument gives it its place last. The original
        // stays in the input folder until DeleteSource removes it.
        document.outputs.push_back(std::move(copy));
        return;
    }
    GetCore()->LogEvent(event::Error, event::Postprocessing, copy.target, CMsg::Text(msg::MetaFileNotCopied));
    // The document is still delivered, just without this output.
    RejectMetaFile(document);
}

// That of a document in another folder may have the same name.
void FilestoreEngine::RejectMetaFile(Document& document) {
    // Emptied first, so a second call does nothing and DeleteSource finds no meta file left to
    // remove.
    const platform::SourceFile file = std::exchange(document.metaFile, {{}, {}});
    if (!file) return;
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature,
                        text::fromPath(document.arrived.native()) + extension, CMsg::Text(msg::MetaFileUsed));
    filing::MoveBeside(file, m_error / text::path(document.task.document.getFilename() + extension));
}
