#pragma once

#include <vector>

#include "core/src/config/Setting.h"

namespace Quillmark::Configuration {

// The access number of one smart card.
class CPacePINCacheItem {
public:
    CPacePINCacheItem() = default;
    CPacePINCacheItem(const wxString& serial, const wxString& pin)
        : m_getCardSerialNum(serial), m_getPacePIN(pin) {}

    bool isValid() const { return !m_getCardSerialNum.empty() && !m_getPacePIN.empty(); }

    CONFIG_SETTING(wxString, getCardSerialNum, setCardSerialNum);
    CONFIG_SETTING(wxString, getPacePIN, setPacePIN);
};

// The access numbers that the operator entered, one for each card, in the order they came.
class CPacePINCache {
public:
    std::vector<CPacePINCacheItem>& getItemList() { return m_items; }
    CPacePINCacheItem* findItem(const wxString& serial);
    // Refuses an incomplete item and a card that is known already.
    bool appendItem(const CPacePINCacheItem& item);

    wxString findPacePIN(const wxString& serial);
    // True when the card was new, even if nothing was kept because the PIN is empty.
    bool appendPacePIN(const wxString& serial, const wxString& pin);
    void updatePacePIN(const wxString& serial, const wxString& pin);
    void removePacePIN(const wxString& serial);
    void clear();

    // Whether a PIN that the operator enters is remembered.
    CONFIG_SETTING(bool, isSavePIN, setSavePIN, false);

private:
    std::vector<CPacePINCacheItem> m_items;
};

}
