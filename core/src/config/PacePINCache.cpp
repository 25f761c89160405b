#include "core/src/config/PacePINCache.h"

namespace Quillmark::Configuration {

CPacePINCacheItem* CPacePINCache::getItem(int index) {
    return index >= 0 && index < getItemCount() ? &m_items[index] : nullptr;
}

int CPacePINCache::getItemIndex(const CPacePINCacheItem& item) const {
    for (int index = 0; index < getItemCount(); ++index)
        if (m_items[index].isSameAs(item, true)) return index;
    return -1;
}

CPacePINCacheItem* CPacePINCache::findItem(const wxString& serial) {
    return getItem(getItemIndex({serial, wxString()}));
}

bool CPacePINCache::appendItem(const CPacePINCacheItem& item) {
    if (!item.isValid() || findItem(item.getCardSerialNum())) return false;
    m_items.push_back(item);
    return true;
}

bool CPacePINCache::updateItem(const CPacePINCacheItem& item) {
    CPacePINCacheItem* known = item.isValid() ? findItem(item.getCardSerialNum()) : nullptr;
    if (known) *known = item;
    return known;
}

bool CPacePINCache::removeItem(const CPacePINCacheItem& item) {
    return std::erase_if(m_items, [&](const auto& known) { return known.isSameAs(item, true); }) > 0;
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

bool CPacePINCache::updatePacePIN(const wxString& serial, const wxString& pin) {
    if (CPacePINCacheItem* item = findItem(serial))
        item->setPacePIN(pin);
    else
        appendPacePIN(serial, pin);
    return true;
}

bool CPacePINCache::removePacePIN(const wxString& serial) {
    removeItem({serial, wxString()});
    return true;
}

void CPacePINCache::clear() {
    m_items.clear();
    setSavePIN(false);
}

}
