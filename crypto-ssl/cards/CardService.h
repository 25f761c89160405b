#pragma once
// The system's card service: its readers and the cards in them. Behind it stands pcsc-lite, or a script in
// tests.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

using platform::Bytes, platform::ByteView;

// The connection to one card. All calls give nothing when the card, its reader or the service is gone.
class CardLink {
public:
    virtual ~CardLink() = default;  // leaves the card as it is
    // A command as it goes to the card; the answer ends with the status word.
    virtual std::optional<Bytes> transmit(ByteView command) = 0;
    // A request to the reader itself.
    virtual std::optional<Bytes> control(uint32_t code, ByteView input) = 0;
    virtual bool isT0() = 0;   // else T=1
    virtual void useT0() = 0;  // resets the card if it speaks T=1
    // Whether the card still answers. May be called while another thread works with the card, and then waits.
    virtual bool isAlive() = 0;
    virtual std::string readerSystemName() = 0;  // by which special readers are known

protected:
    friend class CardTurn;
    virtual void beginTurn() {}
    virtual void endTurn() {}
};

// Other programs wait while it lives. Between two commands they would select other files, where a PIN could
// be the wrong one. One turn may lie within another.
class CardTurn {
public:
    explicit CardTurn(CardLink* link) : m_link(link) {
        if (m_link) m_link->beginTurn();
    }
    ~CardTurn() {
        if (m_link) m_link->endTurn();
    }
    CardTurn(const CardTurn&) = delete;

private:
    CardLink* const m_link;
};

class CardService {
public:
    struct Reader {
        std::string name;
        Bytes atr;  // empty: no card
    };

    virtual ~CardService() = default;
    virtual std::vector<Reader> readers() = 0;  // none when the service doesn't run
    virtual std::unique_ptr<CardLink> connect(const std::string& reader) = 0;  // null: no card
};

// Of this process. Tests set one of their own; null brings the system's back.
std::shared_ptr<CardService> cardService();
void setCardService(std::shared_ptr<CardService>);

}
