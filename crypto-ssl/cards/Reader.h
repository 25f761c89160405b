#pragma once

#include <memory>
#include <string>
#include <vector>

#include "crypto-ssl/cards/CardService.h"
#include "crypto-ssl/cards/Profile.h"

namespace CordelCryptoSSL {

// The readers as they are now, numbered from 0. For one question: make a new one for the next.
class CReader {
public:
    CReader();

    int GetNumReaders() const { return static_cast<int>(m_readers.size()); }
    std::string GetReaderName(int index) const;  // empty for one that doesn't exist
    bool IsCardPresent(int index) const;
    std::string GetATRString(int index) const;  // 3B:BA:96:00, "---" without a card
    CardType GetCardType(int index) const;
    bool GetPINPADSupport(int index) const;
    // Reads what is on the card. Null: no card, or none that is supported.
    std::shared_ptr<CSC_Profile> GetSCProfile(int index) const;
    // The same for who works with the card. From now on everybody gets this one, as long as somebody has it:
    // a card that is read by others meanwhile forgets its PIN.
    std::shared_ptr<CSC_Profile> ShareSCProfile(int index) const;

private:
    std::shared_ptr<CSC_Profile> readCard(int index, bool withCerts = false) const;
    const CardService::Reader* at(int index) const;

    std::shared_ptr<CardService> m_service;
    std::vector<CardService::Reader> m_readers;
};

}
