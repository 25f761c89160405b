#pragma once

#include "core/src/config/DocTypeDscr.h"

// Settings of the engine for batches from Kodak Capture Pro.
class CKodakEngineDescriptor : public CDocTypes {
public:
    using Base = CDocTypes;
    // What a failing document rejects.
    enum ErrorStrategy { REJECT_BATCH = 0, REJECT_DOCUMENT = 1 };

    // Fixed, and used by nothing yet.
    bool IsTiffCheck() const { return false; }
    int GetTiffCheckAbort() const { return 3; }

    CONFIG_SETTING(wxString, GetDocInDir, SetDocInDir);
    CONFIG_SETTING(wxString, GetDocErrorDir, SetDocErrorDir);
    CONFIG_SETTING(wxString, GetDocOutDir, SetDocOutDir);
    CONFIG_SETTING(wxString, GetDocBackupDir, SetDocBackupDir);
    CONFIG_SETTING(bool, IsBackupEnabled, SetEnableBackup, true);
    CONFIG_SETTING(int, GetErrorStrategy, SetErrorStrategy, REJECT_BATCH);
    CONFIG_SETTING(int, GetPriority, SetPriority, 5);  // seconds between two searches
    CONFIG_SETTING(bool, IsReviewEnabled, SetReviewEnabled, false);
    CONFIG_SETTING(bool, IsOpenDocuments, SetOpenDocuments, false);
    CONFIG_SETTING(int, GetProbability, SetProbability, 2);  // percent of the documents that are inspected
    CONFIG_SETTING(bool, IsCheckEveryBatch, SetCheckEveryBatch, true);
};
