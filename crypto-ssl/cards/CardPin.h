#pragma once

#include "crypto-ssl/cards/CardResult.h"
#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// One PIN of a card. Who wants it typed on the computer asks for it first, before the card is in use.
class CardPin {
public:
    struct Secret : std::string {
        ~Secret();  // leaves nothing in memory
    };

    // `name` is what people know it by, `role` one of CPinObj.
    CardPin(CSC_Profile_Base&, std::string path, uint8_t reference, std::string name, int role);

    bool ask(Secret& pin) const;                                   // false: cancelled
    CardResult askToChange(Secret& oldPin, Secret& newPin) const;  // the new one twice

    // On the reader: typed on its own keys, whatever is given.
    CardResult Verify(std::string_view pin, bool onReader);
    bool wasCancelled() const { return m_wasCancelled; }  // there
    // The card got it and has neither taken nor refused it. It may have counted a wrong one.
    bool isInDoubt() const { return m_isInDoubt; }
    CardResult ChangeRef(std::string_view oldPin, std::string_view newPin, bool onReader);
    // Asks for what isn't given. Some cards keep the old PIN, and want no new one.
    CardResult UnblockRef(std::string_view puk, std::string_view newPin);

private:
    bool select();
    bool selectToChange();
    CardResult verifyOnReader();
    CardResult changeOnReader();
    // What the card knows, and the new PIN, if there is one, twice.
    CardResult askFor(Secret& secret, int prompt, Secret* newPin) const;

    CSC_Profile_Base& m_card;
    const std::string m_path;
    const uint8_t m_reference;
    const std::string m_name;
    const int m_role;
    bool m_wasCancelled = false, m_isInDoubt = false;
};

}
