#pragma once

#include <wx/string.h>

// A document that an operator is to look at before it is signed.
struct ReviewRequest {
    wxString document;
    wxString batch;
    wxString operatorName;  // who scanned the batch, where known
    int batchSize = 0;
    int index = 0;  // of the document in its batch
    bool mayOpen = false;
    bool show = false;
    bool builtInView = false;  // PDF documents in the program's own view
    int viewer = 0;            // which view that is: CKofaxXmlEngineDescriptor::PdfPaneType
};
