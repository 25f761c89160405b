#pragma once

#include "core/src/engines/batch/BatchEngine.h"

class CKofaxXmlEngineDescriptor;

// Batches that an XML release file describes. Where it names batch and documents is configured.
class CCaptureXmlEngine : public CBatchEngine {
public:
    ~CCaptureXmlEngine() override { EndWork(); }
    int Initialize(IEngineHost* core) override;
    wxString GetEngineName() override;

private:
    Settings Configure(Quillmark::Configuration::CConfiguration& config) override;
    Index Read(const platform::SourceFile& index, Batch& batch) override;
    bool WantsReviewProgram() const;  // for PDF documents, instead of the usual viewer

    CKofaxXmlEngineDescriptor* m_settings = nullptr;  // part of the base's configuration
};
