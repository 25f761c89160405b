/*
 * Reaches smart cards through PC/SC. cardService() hands out one shared service, made on first use
 * unless setCardService() has put another in its place; the service lists the readers with the ATR
 * of the card in each and opens links to them. A link owns its context and its card handle for its
 * whole life, and its connect() must have succeeded before commands go through it. A failed
 * exchange with the card is logged and comes back as nothing, not as an exception.
 */
#include <reader.h>
#include <winscard.h>

#include <mutex>
#include <utility>

#include "crypto-ssl/cards/CardService.h"
#include "crypto-ssl/cards/ModuleLog.h"

// pcsc-lite's DWORD and LONG have 64 bits here, so they stay in this file.

namespace CordelCryptoSSL {

namespace {

constexpr size_t longestAnswer = MAX_BUFFER_SIZE_EXTENDED;

bool succeeded(const char* call, LONG result) {
    if (result == SCARD_S_SUCCESS) return true;
    WriteModuleLog(2, call, " failed: ", pcsc_stringify_error(result));
    return false;
}

// One for each question and each card: a service that was started anew doesn't know older ones.
class Context {
public:
    Context() {
        m_isOpen = succeeded("SCardEstablishContext",
                             ::SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &m_context));
    }
    ~Context() {
        if (m_isOpen) ::SCardReleaseContext(m_context);
    }
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;

    explicit operator bool() const { return m_isOpen; }
    operator SCARDCONTEXT() const { return m_context; }

private:
    SCARDCONTEXT m_context = 0;
    bool m_isOpen = false;
};

class PcscLink : public CardLink {
public:
    explicit PcscLink(std::string reader) : m_reader(std::move(reader)) {}
    // The body runs before the members are destroyed, so the handle is given back while its
    // context still exists. The card isn't reset, so other programs that share it keep their
    // state.
    ~PcscLink() override {
        if (m_card) ::SCardDisconnect(m_card, SCARD_LEAVE_CARD);
    }

    // Offers both protocols; m_protocol receives the one that was agreed on, and transmit() picks
    // its header by it.
    bool connect() {
        return m_context &&
               succeeded("SCardConnect",
                         ::SCardConnect(m_context, m_reader.c_str(), SCARD_SHARE_SHARED,
                                        SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1, &m_card, &m_protocol));
    }

    std::optional<Bytes> transmit(ByteView command) override {
        Bytes answer(longestAnswer);
        // Goes in as the room in the buffer and comes back as the number of octets received, to
        // which the answer is then cut.
        DWORD length = answer.size();
        const SCARD_IO_REQUEST* header = isT0() ? SCARD_PCI_T0 : SCARD_PCI_T1;
        if (!succeeded("SCardTransmit", ::SCardTransmit(m_card, header, command.data(), command.size(),
                                                        nullptr, answer.data(), &length)))
            return {};
        answer.resize(length);
        return answer;
    }

    std::optional<Bytes> control(uint32_t code, ByteView input) override {
        Bytes answer(longestAnswer);
        DWORD length = 0;
        if (!succeeded("SCardControl", ::SCardControl(m_card, code, input.data(), input.size(), answer.data(),
                                                      answer.size(), &length)))
            return {};
        answer.resize(length);
        return answer;
    }

    bool isT0() override { return m_protocol == SCARD_PROTOCOL_T0; }

    // The change of protocol resets the card, so a selected folder and a verified PIN are gone
    // afterwards. A failure is only logged; isT0() tells what is in use.
    void useT0() override {
        if (!isT0())
            succeeded("SCardReconnect", ::SCardReconnect(m_card, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0,
                                                         SCARD_RESET_CARD, &m_protocol));
    }

    bool isAlive() override {
        const LONG result = ::SCardStatus(m_card, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        return result == SCARD_S_SUCCESS || result == SCARD_E_SHARING_VIOLATION;  // another program's turn
    }

    std::string readerSystemName() override {
        // All zero, and the last octet is withheld from the driver, so the name ends properly even
        // when the driver adds no zero octet.
        char name[200] = {};
        DWORD length = sizeof name - 1;
        const LONG result =
            ::SCardGetAttrib(m_card, SCARD_ATTR_DEVICE_SYSTEM_NAME, reinterpret_cast<BYTE*>(name), &length);
        return result == SCARD_S_SUCCESS && *name ? name : m_reader;  // many drivers don't know it
    }

protected:
    void beginTurn() override { succeeded("SCardBeginTransaction", ::SCardBeginTransaction(m_card)); }
    void endTurn() override { ::SCardEndTransaction(m_card, SCARD_LEAVE_CARD); }

private:
    const std::string m_reader;
    const Context m_context;
    SCARDHANDLE m_card = 0;
    DWORD m_protocol = SCARD_PROTOCOL_T1;
};

class PcscService : public CardService {
public:
    std::vector<Reader> readers() override {
        const Context context;
        DWORD length = 0;
        // Without a buffer the call only tells the length needed. It also fails when there is no
        // reader, which gives an empty list and no log entry.
        if (!context || ::SCardListReaders(context, nullptr, nullptr, &length) != SCARD_S_SUCCESS) return {};
        std::string names(length, '\0');  // each ends with a zero octet, the list with one more
        if (!succeeded("SCardListReaders", ::SCardListReaders(context, nullptr, names.data(), &length)))
            return {};

        std::vector<SCARD_READERSTATE> states;
        // "A\0B\0\0" gives "A" and "B" and stops at the empty name. The states point into `names`,
        // which must stay unchanged until the readers have been copied out.
        for (const char* name = names.c_str(); *name; name += std::char_traits<char>::length(name) + 1)
            states.emplace_back().szReader = name;
        // With a time of 0 it doesn't wait for a change but reports the present state at once. A
        // reader without a card keeps an ATR length of 0 and is listed with an empty ATR.
        succeeded("SCardGetStatusChange", ::SCardGetStatusChange(context, 0, states.data(), states.size()));

        std::vector<Reader> readers;
        for (const SCARD_READERSTATE& state : states)
            readers.push_back({state.szReader, Bytes(state.rgbAtr, state.rgbAtr + state.cbAtr)});
        return readers;
    }

    std::unique_ptr<CardLink> connect(const std::string& reader) override {
        auto link = std::make_unique<PcscLink>(reader);
        return link->connect() ? std::move(link) : nullptr;
    }
};

// Guards the pointer only, not what is done with the service.
std::mutex serviceMutex;
std::shared_ptr<CardService> service;

}

// Callers share ownership, so one that still holds the service can go on using it after
// setCardService() has replaced it.
std::shared_ptr<CardService> cardService() {
    const std::lock_guard lock(serviceMutex);
    if (!service) service = std::make_shared<PcscService>();
    return service;
}

// Null makes the next cardService() create the PC/SC service again.
void setCardService(std::shared_ptr<CardService> other) {
    const std::lock_guard lock(serviceMutex);
    service = std::move(other);
}

}
