#pragma once

#include "core/src/engines/batch/BatchEngine.h"
#include "core/src/engines/kofax/KofaxIndex.h"

class CKofaxEngineDescriptor;

// Documents that Kofax Capture releases with text index files. An index file may hold parts of several
// batches; those that are complete get an index of their own in the spool folder, from where they are signed.
class CKofaxEngine : public CBatchEngine {
public:
    ~CKofaxEngine() override { EndWork(); }
    int Start(bool silent, const wxString& pin) override;
    wxString GetEngineName() override;

private:
    Settings Configure(Quillmark::Configuration::CConfiguration& config) override;
    void Prepare() override;
    Index Read(const platform::SourceFile& index, Batch& batch) override;

    void ProcessIndex(const platform::Path& file);
    bool Spool(const KofaxBatch& batch, std::string_view text, const platform::SourceFile& index,
               std::vector<platform::Path>& spooled);
    void Publish(const platform::Path& hidden);
    void PublishSpooled();
    bool ReplaceIndex(const platform::SourceFile& index, const platform::Path& file, const std::string& rest);
    void BackupIndex(const platform::Path& name, const std::string& text);

    CKofaxEngineDescriptor* m_settings = nullptr;  // part of the base's configuration
    platform::Path m_indexes;
    std::chrono::steady_clock::time_point m_next{};
    struct Known {
        platform::FileFacts facts{};  // when nothing in it was to be spooled: until it changes, nothing is
        size_t invalid = 0;           // entries that the operator was told of
    };
    std::map<platform::Path, Known> m_known;  // by index file
    std::string m_spoolTime;  // part of the names of spool files, as is the number of the next
    int m_spoolNumber = 0;
};
