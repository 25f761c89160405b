#include "core/src/config/KofaxXmlEngineDescriptor.h"

wxString CKofaxXmlEngineDescriptor::BuildBatchSubdir(const wxString& batchId) const {
    if (!IsDocsInBatchSubdir()) return wxString();
    return GetBatchSubdirPrefix() + batchId + GetBatchSubdirSuffix();
}
