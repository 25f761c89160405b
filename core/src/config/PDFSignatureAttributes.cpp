#include "core/src/config/PDFSignatureAttributes.h"

#include <algorithm>

void CPDFSignatureAttributes::SetDssInfosOCSPRetryCount(int attempts) {
    m_ocspRetryCount = std::clamp(attempts, 1, 10);
}
