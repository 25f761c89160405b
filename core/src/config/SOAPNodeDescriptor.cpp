#include "core/src/config/SOAPNodeDescriptor.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "apiext/src/Text.h"
#include "core/src/config/Numbers.h"

namespace Quillmark::Configuration {

namespace {

bool isVariable(const wxString& text) {
    return text.length() > 2 && text.StartsWith("%") && text.EndsWith("%");
}

// The value of the variable that a text like %NAME% names; nothing when the text names none.
std::optional<wxString> variable(const wxString& text) {
    if (!isVariable(text)) return {};
    wxString name = text;
    name.Replace("%", "");
    const char* value = std::getenv(cordelapi::text::utf8(name).c_str());
    return cordelapi::text::fromBytes(value);
}

int numberOr(int stored, const wxString& text) {
    const wxString value = variable(text).value_or(wxString());
    return value.empty() ? stored : LeadingNumber(value);
}

}

wxString CSOAPSelfCreateEngineSettings::resolve(const wxString& text) {
    return variable(text).value_or(text);
}

int CSOAPSelfCreateEngineSettings::getEngineId() const {
    return LeadingNumber(m_engineId);
}

int CSOAPSelfCreateEngineSettings::getEngineIdEnv() const {
    return numberOr(getEngineId(), m_engineId);
}

void CSOAPSelfCreateEngineSettings::setEngineId(int id) {
    m_engineId = wxString::Format("%d", id);
}

int CSOAPSelfCreateEngineSettings::getStorageTypeEnv() const {
    return numberOr(m_storageType, m_storageTypeText);
}

wxString CSOAPSelfCreateEngineSettings::getStorageTypeEncoded() const {
    return isVariable(m_storageTypeText) ? m_storageTypeText : encodeStorageType(m_storageType);
}

void CSOAPSelfCreateEngineSettings::setStorageTypeEncoded(const wxString& text) {
    m_storageTypeText = text;
    m_storageType = decodeStorageType(text);
}

}

void CSOAPNodeDescriptor::SetPriority(int seconds) {
    m_priority = std::clamp(seconds, cMinPriority, cMaxPriority);
}

void CSOAPNodeDescriptor::SetBatchSize(int tasks) {
    m_batchSize = std::clamp(tasks, cMinBatchSize, cMaxBatchSize);
}
