#pragma once

#include <vector>

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// The access number of one smart card.
class CPacePINCacheItem {
public:
    CPacePINCacheItem() = default;
    CPacePINCacheItem(const wxString& serial, const wxString& pin)
        : m_getCardSerialNum(serial), m_getPacePIN(pin) {}

    bool isValid() const { return !m_getCardSerialNum.empty() && !m_getPacePIN.empty(); }
    bool isSameAs(const CPacePINCacheItem& other, bool onlySerial = false) const {
        return m_getCardSerialNum == other.m_getCardSerialNum &&
               (onlySerial || m_getPacePIN == other.m_getPacePIN);
    }

    CONFIG_SETTING(wxString, getCardSerialNum, setCardSerialNum);
    CONFIG_SETTING(wxString, getPacePIN, setPacePIN);
};

// The access numbers that the operator entered, one for each card, in the order they came.
class CPacePINCache {
public:
    std::vector<CPacePINCacheItem>& getItemList() { return m_items; }
    int getItemCount() const { return static_cast<int>(m_items.size()); }
    CPacePINCacheItem* getItem(int index);  // null beyond the end
    CPacePINCacheItem* findItem(const wxString& serial);
    int getItemIndex(const CPacePINCacheItem& item) const;  // of the same card; -1: none
    // Refuses an incomplete item and a card that is known already.
    bool appendItem(const CPacePINCacheItem& item);
    // Both are about the item of the same card; false when there is none.
    bool updateItem(const CPacePINCacheItem& item);
    bool removeItem(const CPacePINCacheItem& item);

    wxString findPacePIN(const wxString& serial);
    // True when the card was new, even if nothing was kept because the PIN is empty.
    bool appendPacePIN(const wxString& serial, const wxString& pin);
    // Of these two, true says that the cache is as wanted now, which it always is.
    bool updatePacePIN(const wxString& serial, const wxString& pin);
    bool removePacePIN(const wxString& serial);
    void clear();

    // Whether a PIN that the operator enters is remembered.
    CONFIG_SETTING(bool, isSavePIN, setSavePIN, false);

private:
    std::vector<CPacePINCacheItem> m_items;
};

}
