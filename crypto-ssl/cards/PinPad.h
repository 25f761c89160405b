#pragma once

#include <functional>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// PINs that are typed on the reader's own keys and never leave it.
class PinPad {
public:
    enum Key : uint8_t { clear = 0x08, ok = 0x0D, cancel = 0x1B, digit = 0x2B, timeOut = 0x40 };
    using OnKey = std::function<void(uint8_t key)>;  // each one that the reader tells of, also the last

    explicit PinPad(CSC_Profile_Base&);
    bool canModify() const { return m_features.modifyStart; }

    // Return when the entry has ended: what the card says to the PIN. Nothing when the reader refuses.
    // The PIN's folder must be selected.
    std::optional<Answer> verify(std::string_view pinPath, uint8_t reference, const OnKey& = {});
    std::optional<Answer> modify(std::string_view pinPath, uint8_t reference, const OnKey& = {});

private:
    std::optional<Answer> run(uint32_t start, uint32_t direct, uint32_t finish, ByteView request, int entries,
                              const OnKey&);
    void waitForKeys(int entries, const OnKey&);

    CSC_Profile_Base& m_card;
    CSC_Pcsc m_features;
};

}
