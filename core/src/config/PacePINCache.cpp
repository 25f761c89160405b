#include "core/src/config/PacePINCache.h"

namespace Quillmark::Configuration {

CPacePINCacheItem* CPacePINCache::findItem(const wxString& serial) {
    for (CPacePINCacheItem& item : m_items)
        if (item.getCardSerialNum() == serial) return &item;
    return nullptr;
}

bool CPacePINCache::appendItem(const CPacePINCacheItem& item) {
    if (!item.isValid() || findItem(item.getCardSerialNum())) return false;
    m_items.push_back(item);
    return true;
}

wxString CPacePINCache::findPacePIN(const wxString& serial) {
    const CPacePINCacheItem* item = findItem(serial);
    return item ? item->getPacePIN() : wxString();
}

bool CPacePINCache::appendPacePIN(const wxString& serial, const wxString& pin) {
    if (findItem(serial)) return false;
    appendItem(CPacePINCacheItem(serial, pin));
    return true;
}

void CPacePINCache::updatePacePIN(const wxString& serial, const wxString& pin) {
    if (CPacePINCacheItem* item = findItem(serial))
        item->setPacePIN(pin);
    else
        appendPacePIN(serial, pin);
}

void CPacePINCache::removePacePIN(const wxString& serial) {
    std::erase_if(m_items, [&](const CPacePINCacheItem& item) { return item.getCardSerialNum() == serial; });
}

void CPacePINCache::clear() {
    m_items.clear();
    setSavePIN(false);
}

}
