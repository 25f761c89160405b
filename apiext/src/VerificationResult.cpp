/*
 * Condenses the examined signatures, the check's own error code and the application error flag
 * into one verdict: valid, warning or invalid. An application error outranks the rest, then comes
 * the check's own code, then the items. getCheckStatus rests on isValid, and getErrorCode falls
 * back on getCheckStatus, so a changed rule in isValid reaches both.
 */
#include "apiext/src/VerificationResult.h"

#include <algorithm>

#include "apiext/src/ErrorCodeResolver.h"
#include "apiext/src/SignatureStatus.h"
#include "apiext/src/Text.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CVerificationResultBase");

}

CVerificationResultBase::CVerificationResultBase(const CInputDescriptor& input)
    : m_input(input), m_file(platform::fileFacts(text::path(input.getFilename()))) {
    if (!m_file && !input.getFilename().empty())
        logger.error("file not exists: ", text::path(input.getFilename()));
}

wxString CVerificationResultBase::getErrorMsg() const {
    if (!getErrorCodeResolver()) return {};
    // After an application error getErrorCode yields just CHECK_INVALID, so the catalogue is asked
    // for NOT_AVAILABLE instead.
    return getErrorCodeResolver()->getMessage(isAppErrorOccured() ? int(CSignatureStatus::NOT_AVAILABLE)
                                                                  : getErrorCode());
}

wxString CVerificationResultItem::getSignerName() const {
    const wxString name = m_signature->getSignername();
    return name.empty() && getCertificate() ? getCertificate()->getDisplayname() : name;
}

bool CVerificationResult::isValid() const {
    // none_of is true for an empty list, hence the separate test of m_items. Items with warnings
    // still pass.
    return !isAppErrorOccured() && m_errorCode == 0 && !m_items.empty() &&
           std::none_of(m_items.begin(), m_items.end(),
                        [](const auto& item) { return item->getResult() == CHECK_INVALID; });
}

bool CVerificationResult::hasWarnings() const {
    return std::any_of(m_items.begin(), m_items.end(),
                       [](const auto& item) { return item->getResult() == CHECK_WARNING; });
}

int CVerificationResult::getCheckStatus() const {
    return !isValid() ? CHECK_INVALID : hasWarnings() ? CHECK_WARNING : CHECK_VALID;
}

int CVerificationResult::getErrorCode() const {
    if (m_errorCode != 0) return orAppError(m_errorCode);
    return orAppError(m_items.empty() ? CVerificationError::NO_SIGNATURES : getCheckStatus());
}

}
