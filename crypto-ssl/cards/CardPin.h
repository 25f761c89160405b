#pragma once

#include "crypto-ssl/cards/CardResult.h"
#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// One PIN of a card. A PIN that is not given is asked for, on the reader's keys or on the computer.
class CardPin {
public:
    // `name` is what people know it by, `role` one of CPinObj.
    CardPin(CSC_Profile_Base&, std::string path, uint8_t reference, std::string name, int role);

    CardResult Verify(std::string_view pin, bool onReader);
    CardResult ChangeRef(std::string_view oldPin, std::string_view newPin, bool onReader);
    // Some cards keep the old PIN, and want no new one.
    CardResult UnblockRef(std::string_view puk, std::string_view newPin);

    bool wasCancelled() const { return m_wasCancelled; }

private:
    bool select();
    bool selectToChange();
    CardResult verifyOnReader();
    CardResult changeOnReader();
    // Typed on the computer: what the card knows, and the new PIN, if there is one, twice.
    CardResult askFor(std::string& secret, int prompt, std::string* newPin);

    CSC_Profile_Base& m_card;
    const std::string m_path;
    const uint8_t m_reference;
    const std::string m_name;
    const int m_role;
    bool m_wasCancelled = false;
};

}
