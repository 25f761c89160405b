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

platform::SourceFile FilestoreEngine::OpenMetaFile(const Path& document) const {
    const auto open = [&](const wxString& extension) {
        return platform::SourceFile(m_input, document.native() + "." + text::path(extension));
    };
    platform::SourceFile file = open(m_settings->GetMetaFileExt());
    if (!file) file = open(m_settings->GetMetaFileExt().Upper());  // as some clients write all names
    return file;
}

void FilestoreEngine::ApplyMetaFile(CTaskDescriptor& task) {
    const auto log = [this](const wxString& file, unsigned key) {
        GetCore()->LogEvent(event::Success, event::Signature, file, CMsg::Text(key));
    };
    const Path& document = task.document.getSourcePath();
    wxString name = task.document.getSourcefile() + "." + m_settings->GetMetaFileExt();
    platform::SourceFile file = OpenMetaFile(document);
    if (file) {
        log(name, msg::MetaFileUsed);
    } else {
        file = platform::SourceFile(m_input, document.parent_path() / ".params");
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
}

// Copies it to the folder for used ones; it goes together with its document.
void FilestoreEngine::DeliverMetaFile(const CTaskDescriptor& task, const Path& arrived) {
    const platform::SourceFile file = OpenMetaFile(arrived);
    if (!file) return;
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature, text::fromPath(arrived.native()) + extension,
                        CMsg::Text(msg::MetaFileMoved));
    const wxString& folder = m_settings->GetMetaFileOutdir();
    const Path target = (folder.empty() ? m_output : filing::FolderOf(folder)) /
                        text::path(task.document.getFilename() + extension);
    if (filing::Copy(file, target)) return;
    GetCore()->LogEvent(event::Error, event::Postprocessing, text::fromPath(target.native()),
                        CMsg::Text(msg::MetaFileNotCopied));
    filing::MoveBeside(file, m_error / target.filename());
}

// That of a document in another folder may have the same name.
void FilestoreEngine::RejectMetaFile(const CTaskDescriptor& task, const Path& arrived) {
    const platform::SourceFile file = OpenMetaFile(arrived);
    if (!file) return;
    const wxString extension = "." + m_settings->GetMetaFileExt();
    GetCore()->LogEvent(event::Success, event::Signature, text::fromPath(arrived.native()) + extension,
                        CMsg::Text(msg::MetaFileUsed));
    filing::MoveBeside(file, m_error / text::path(task.document.getFilename() + extension));
}
