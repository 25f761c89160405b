#include "core/src/engines/capturexml/CaptureXmlEngine.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/XmlHelper.h"
#include "core/src/core/Msg.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/batch/NamedFiles.h"
#include "core/src/util/ReviewProgram.h"

namespace text = cordelapi::text;
using filing::FolderOf;

wxString CCaptureXmlEngine::GetEngineName() {
    return CMsg::Text(11028);
}

CBatchEngine::Settings CCaptureXmlEngine::Configure(Quillmark::Configuration::CConfiguration& config) {
    m_settings = config.GetKofaxXmlEngineDescriptor();
    const auto& from = *m_settings;
    Settings settings;
    TakeCommon(settings, *m_settings);
    settings.module = event::XmlCapture;
    settings.indexInput = FolderOf(from.GetIdxSrcDir());
    settings.indexOutput = FolderOf(from.GetIdxOutDir());
    settings.indexError = FolderOf(from.GetIdxErrDir());
    settings.input = FolderOf(from.GetDocSrcDir());
    settings.output = FolderOf(from.GetDocOutDir());
    settings.error = FolderOf(from.GetDocErrDir());
    settings.backup = FolderOf(from.GetDocBkupDir());
    settings.folders = {{settings.indexInput, 10189}, {FolderOf(from.GetIdxSpoolDir()), 10193},
                        {settings.indexError, 10186}, {settings.indexOutput, 10192},
                        {settings.input, 10185},      {settings.error, 10183},
                        {settings.output, 10184}};
    if (from.IsBackupIndex()) settings.folders.emplace_back(FolderOf(from.GetIdxBkupDir()), 10188);
    if (from.IsBackupEnabled()) settings.folders.emplace_back(settings.backup, 10182);
    settings.pause = std::chrono::seconds(from.GetIdxPriority());
    settings.backsUpIndex = settings.hasCompanions = true;
    settings.deletesStoredIndex = from.IsRemoveIdxFilesBySuccess();
    settings.removesEmptyFolders = from.IsDocsInBatchSubdir() && from.IsRemoveEmptyBachtSubdir();
    settings.finishesBatchOnStop = true;
    settings.stopsAfterBatch = from.IsStopAfterIndex();

    settings.sampling.first = from.IsReviewFirstDocEnabled();
    settings.sampling.last = from.IsReviewLastDocEnabled();
    settings.sampling.atLeastOne = from.IsCheckEveryBatch();
    settings.sampling.beforeSigning = from.IsReviewBeforeSign();
    settings.sampling.pdfViewer = PdfViewer();
    return settings;
}

std::optional<int> CCaptureXmlEngine::PdfViewer() {
    if (!m_settings->IsUseInternalPdfPane()) return std::nullopt;
    if (!m_settings->IsReviewEnabled() ||
        m_settings->GetInternalPdfPaneType() != CKofaxXmlEngineDescriptor::QM_PDF_PANE)
        return m_settings->GetInternalPdfPaneType();
    const bool isInstalled = IsReviewProgramInstalled();
    GetCore()->LogEvent(isInstalled ? event::Info : event::Warning, event::XmlCapture,
                        CMsg::Text(isInstalled ? 10561 : 10560));
    return isInstalled ? CKofaxXmlEngineDescriptor::QM_PDF_PANE : CKofaxXmlEngineDescriptor::ADOBE_READER;
}

CBatchEngine::Index CCaptureXmlEngine::Read(const platform::SourceFile& index, Batch& batch) {
    CXmlHelper xml;
    if (xml.ReadFile(index.content()) != CXmlHelper::Found) return Index::Nothing;

    wxString folder;
    const auto names = xml.GetNodeValues(CXpathDescriptor(m_settings->GetXpathBatch()), false);
    if (!names.empty()) batch.name = text::fromBytes(names.front());
    if (xml.GetError() == CXmlHelper::Found) folder = m_settings->BuildBatchSubdir(batch.name);

    const auto entries = xml.GetNodeValues(CXpathDescriptor(m_settings->GetXpathDoc()), true);
    batch.size = int(entries.size());
    NamedFiles files(GetSettings().input);
    for (const std::string& entry : entries) {
        CXmlHelper element(entry);
        const CXpathDescriptor path("/" + text::fromBytes(element.GetRootName()) + "/@DOCID");
        const std::string id = element.GetNodeValue(path, 0, false);
        const std::string name = (folder.empty() ? "" : text::path(folder) + "/") + id + ".pdf";
        // Who writes index files must not reach what lies elsewhere.
        const auto file = files.Find(name);
        if (id.empty() || !file) return Index::Invalid;
        batch.documents.emplace_back(*file);
    }
    return batch.documents.empty() ? Index::Invalid : Index::Whole;
}
