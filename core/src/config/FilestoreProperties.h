#pragma once

#include "core/src/config/DocTypeDscr.h"

// Settings of the engine that signs what lies in a watched folder.
class CFilestoreProperties : public CDocTypes {
public:
    using Base = CDocTypes;
    enum MetaFileFormat { CSV = 0, XML = 1 };
    static constexpr int cMinPriority = 1, cMaxPriority = 60, cDefPriority = 2, cDefBatchSize = 500;

    static int DefaultPriorirty() { return cDefPriority; }

    // Seconds between two scans of the input folder.
    int GetPriority() const { return m_priority; }
    void SetPriority(int seconds);
    // Most documents taken in one scan.
    int GetBatchsize() const { return m_batchsize; }
    void SetBatchsize(int documents) { m_batchsize = documents > 0 ? documents : cDefBatchSize; }

    CONFIG_SETTING(wxString, GetInputdir, SetInputdir);
    CONFIG_SETTING(wxString, GetOutputdir, SetOutputdir);
    CONFIG_SETTING(wxString, GetErrordir, SetErrordir);
    CONFIG_SETTING(wxString, GetBackupdir, SetBackupdir);
    CONFIG_SETTING(wxString, GetPKCS7DetachedExt, SetPKCS7DetachedExt, "p7s");
    CONFIG_SETTING(wxString, GetPKCS7EmbeddedExt, SetPKCS7EmbeddedExt, "p7m");
    CONFIG_SETTING(wxString, GetPKCS7TimestampExt, SetPKCS7TimestampExt, "tsr");
    CONFIG_SETTING(wxString, GetDigestSignatureExt, SetDigestSignatureExt, "sig");
    CONFIG_SETTING(bool, IsBackupDocuments, SetBackupDocuments, false);
    CONFIG_SETTING(bool, IsRecursiveSearch, SetRecursiveSearch, false);
    CONFIG_SETTING(bool, IsReviewEnabled, SetReviewEnabled, false);
    CONFIG_SETTING(bool, IsOpenDocuments, SetOpenDocuments, false);
    CONFIG_SETTING(int, GetProbability, SetProbability, 0);  // percent of the documents that are inspected
    CONFIG_SETTING(bool, IsUseMetafile, SetUseMetafile, false);
    CONFIG_SETTING(wxString, GetMetaFileExt, SetMetaFileExt, "task");
    CONFIG_SETTING(int, GetMetaFileFormat, SetMetaFileFormat, XML);
    CONFIG_SETTING(wxString, GetMetaFileOutdir, SetMetaFileOutdir);
    CONFIG_SETTING(bool, IsUseMailer, SetUseMailer, false);  // kept for the file, read by no engine

private:
    int m_priority = cDefPriority;
    int m_batchsize = cDefBatchSize;
};
