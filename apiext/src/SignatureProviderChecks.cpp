// Checks of signatures. They can't be made yet, and no result pretends otherwise.
#include <algorithm>

#include "apiext/src/SignatureProvider.h"

namespace cordelapi::core {

// A collection of results counts as valid only when it holds at least one item and none of them is
// INVALID; an empty one is not valid, while an item with any other result does not stand in the
// way. The check methods read neither input nor settings: they return a result that carries the
// code and description of NOT_AVAILABLE.
bool CVerificationResult::isValid() const {
    return !m_results.empty() && std::none_of(m_results.begin(), m_results.end(), [](const auto& item) {
        return item->getResult() == CVerificationResultItem::INVALID;
    });
}

std::unique_ptr<CDetachedVerificationResult> CSignatureProvider::CheckDetachedSignature(
    const CInputDescriptor&, const CVerificationDescriptor&) {
    const CSignatureStatus missing = status(CSignatureStatus::NOT_AVAILABLE);
    return std::make_unique<CDetachedVerificationResult>(missing.getErrorCode(),
                                                         missing.getErrorDescription());
}

std::unique_ptr<CVerificationResult> CSignatureProvider::CheckEmbeddedSignatures(
    const CInputDescriptor&, const CVerificationDescriptor&, IProgressMonitor*) {
    const CSignatureStatus missing = status(CSignatureStatus::NOT_AVAILABLE);
    return std::make_unique<CVerificationResult>(missing.getErrorCode(), missing.getErrorDescription());
}

// Passes no monitor, so the default of CheckEmbeddedSignatures applies, and a TIFF gets the same
// answer as other embedded signatures.
std::unique_ptr<CVerificationResult> CSignatureProvider::CheckTiffSignatures(
    const CInputDescriptor& input, const CVerificationDescriptor& settings) {
    return CheckEmbeddedSignatures(input, settings);
}

}
