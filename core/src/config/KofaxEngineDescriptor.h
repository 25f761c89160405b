#pragma once

#include "core/src/config/DocTypeDscr.h"

// Settings of the engine for Kofax batches with index files.
class CKofaxEngineDescriptor : public CDocTypes {
public:
    using Base = CDocTypes;
    // What a failing document rejects.
    enum ErrorStrategy { REJECT_BATCH = 0, REJECT_DOCUMENT = 1 };

    CONFIG_SETTING(wxString, GetIdxSrcDir, SetIdxSrcDir);
    CONFIG_SETTING(wxString, GetIdxSpoolDir, SetIdxSpoolDir);
    CONFIG_SETTING(wxString, GetIdxOutDir, SetIdxOutDir);
    CONFIG_SETTING(wxString, GetIdxErrDir, SetIdxErrDir);
    CONFIG_SETTING(wxString, GetIdxBkupDir, SetIdxBkupDir);
    CONFIG_SETTING(bool, IsBackupIndex, SetBackupIndex, true);
    CONFIG_SETTING(wxString, GetDocSrcDir, SetDocSrcDir);
    CONFIG_SETTING(wxString, GetDocErrDir, SetDocErrDir);
    CONFIG_SETTING(wxString, GetDocOutDir, SetDocOutDir);
    CONFIG_SETTING(wxString, GetDocBkupDir, SetDocBkupDir);
    CONFIG_SETTING(bool, IsBackupEnabled, SetEnableBackup, true);
    CONFIG_SETTING(int, GetErrorStrategy, SetErrorStrategy, REJECT_BATCH);
    CONFIG_SETTING(bool, IsReviewEnabled, SetReviewEnabled, false);
    CONFIG_SETTING(bool, IsOpenDocuments, SetOpenDocuments, false);
    CONFIG_SETTING(int, GetProbability, SetProbability, 2);   // percent of the documents that are inspected
    CONFIG_SETTING(int, GetIdxPriority, SetIdxPriority, 15);  // seconds between two searches
    CONFIG_SETTING(int, GetDocPriority, SetDocPriority, 5);
    CONFIG_SETTING(bool, IsCheckEveryBatch, SetCheckEveryBatch, true);
};
