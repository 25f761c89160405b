#pragma once

#include "core/src/engines/batch/BatchEngine.h"

class CKodakEngineDescriptor;

// Batches that Kodak Capture Pro exports: a folder of documents, and a batch file that names it.
class CKodakEngine : public CBatchEngine {
public:
    ~CKodakEngine() override { EndWork(); }
    wxString GetEngineName() override;

private:
    Settings Configure(Quillmark::Configuration::CConfiguration& config) override;
    Index Read(const platform::SourceFile& index, Batch& batch) override;
    Index ReadElsewhere(const platform::SourceFile& index, const std::string& location, Batch& batch);
};
