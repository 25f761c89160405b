#pragma once

#include "core/src/engines/batch/BatchEngine.h"

class CKofaxXmlEngineDescriptor;

// Batches that an XML release file describes. Where it names batch and documents is configured.
class CCaptureXmlEngine : public CBatchEngine {
public:
    ~CCaptureXmlEngine() override { EndWork(); }
    wxString GetEngineName() override;

private:
    Settings Configure(Quillmark::Configuration::CConfiguration& config) override;
    Index Read(const platform::SourceFile& index, Batch& batch) override;
    std::optional<int> PdfViewer();

    CKofaxXmlEngineDescriptor* m_settings = nullptr;  // part of the base's configuration
};
