#pragma once

#include "core/src/config/KofaxEngineDescriptor.h"

// Settings of the engine for capture batches that are described by XML release files.
class CKofaxXmlEngineDescriptor : public CKofaxEngineDescriptor {
public:
    using Base = CKofaxEngineDescriptor;
    enum PdfPaneType { ADOBE_READER = 0, QM_PDF_PANE = 1 };

    // The folder of a batch below the document folders; empty when batches have none.
    wxString BuildBatchSubdir(const wxString& batchId) const;

    CONFIG_SETTING(wxString, GetXpathBatch, SetXpathBatch, "/kfx:XMLRELEASE/kfx:KOFAXXML/kfx:BATCHCLASS/@ID");
    CONFIG_SETTING(wxString, GetXpathDoc, SetXpathDoc,
                   "/kfx:XMLRELEASE/kfx:KOFAXXML/kfx:BATCHCLASS/kfx:DOCUMENTS/kfx:DOCUMENT");
    CONFIG_SETTING(bool, IsReviewFirstDocEnabled, SetReviewFirstEnabled, true);
    CONFIG_SETTING(bool, IsReviewLastDocEnabled, SetReviewLastEnabled, true);
    CONFIG_SETTING(bool, IsStopAfterIndex, SetStopAfterIndex, false);
    CONFIG_SETTING(bool, IsUseInternalPdfPane, SetUseInternalPdfPane, false);
    CONFIG_SETTING(bool, IsDocsInBatchSubdir, SetDocsInBatchSubdir, false);
    CONFIG_SETTING(wxString, GetBatchSubdirPrefix, SetBatchSubdirPrefix);
    CONFIG_SETTING(wxString, GetBatchSubdirSuffix, SetBatchSubdirSuffix);
    CONFIG_SETTING(bool, IsRemoveEmptyBachtSubdir, SetRemoveEmptyBachtSubdir, false);
    CONFIG_SETTING(bool, IsRemoveIdxFilesBySuccess, SetRemoveIdxFilesBySuccess, false);
    CONFIG_SETTING(bool, IsReviewBeforeSign, SetReviewBeforeSign, false);
    CONFIG_SETTING(int, GetInternalPdfPaneType, SetInternalPdfPaneType, ADOBE_READER);
};
