#include "core/src/engines/capturexml/CaptureXmlEngine.h"

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/XmlHelper.h"
#include "core/src/engines/capturexml/ReviewProgram.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"

namespace text = cordelapi::text;

int CCaptureXmlEngine::Initialize(IEngineHost* core) {
    const int result = CBatchEngine::Initialize(core);
    if (result == EngineSuccess && WantsReviewProgram()) {
        const bool isInstalled = GetSettings().sampling.pdfViewer == CKofaxXmlEngineDescriptor::QM_PDF_PANE;
        core->LogEvent(isInstalled ? event::Info : event::Warning, event::XmlCapture,
                       CMsg::Text(isInstalled ? msg::ViewerUsed : msg::ViewerMissing));
    }
    return result;
}

wxString CCaptureXmlEngine::GetEngineName() {
    return CMsg::Text(msg::CaptureXmlName);
}

CBatchEngine::Settings CCaptureXmlEngine::Configure(Quillmark::Configuration::CConfiguration& config) {
    m_settings = config.GetKofaxXmlEngineDescriptor();
    const auto& from = *m_settings;
    Settings settings;
    TakeCommon(settings, *m_settings);
    settings.module = event::XmlCapture;
    TakeFolders(settings, from);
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
    if (from.IsUseInternalPdfPane()) settings.sampling.pdfViewer = from.GetInternalPdfPaneType();
    if (WantsReviewProgram() && !IsReviewProgramInstalled())
        settings.sampling.pdfViewer = CKofaxXmlEngineDescriptor::ADOBE_READER;
    return settings;
}

bool CCaptureXmlEngine::WantsReviewProgram() const {
    return m_settings->IsReviewEnabled() && m_settings->IsUseInternalPdfPane() &&
           m_settings->GetInternalPdfPaneType() == CKofaxXmlEngineDescriptor::QM_PDF_PANE;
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
    for (const std::string& entry : entries) {
        CXmlHelper element(entry);
        const CXpathDescriptor path("/" + text::fromBytes(element.GetRootName()) + "/@DOCID");
        const std::string id = element.GetNodeValue(path, 0, false);
        const std::string name = (folder.empty() ? "" : text::path(folder) + "/") + id + ".pdf";
        // Who writes index files must not reach what lies elsewhere.
        const auto file = Names().Find(name);
        if (id.empty() || !file) return Index::Invalid;
        batch.documents.emplace_back(*file);
    }
    return batch.documents.empty() ? Index::Invalid : Index::Whole;
}
