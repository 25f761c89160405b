// A reader without the system's card service: its card answers within the program. For what the virtual
// reader can't do, such as PINs on its own keys.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "crypto-ssl/cards/CardService.h"
#include "tests/lab/VirtualCard.h"

namespace lab {

struct ScriptedReader : CordelCryptoSSL::CardService {
    using Control = std::function<std::optional<Bytes>(uint32_t code, ByteView input)>;

    explicit ScriptedReader(std::shared_ptr<VirtualCard> card, std::string name = "Scripted Reader 00 00")
        : card(std::move(card)), name(std::move(name)) {}

    std::shared_ptr<VirtualCard> card;  // null: the reader is empty
    std::string name;
    Control control = {};  // none: a reader that can nothing by itself
    bool isT0 = false;
    int resets = 0;  // by another program: they end the connections that were open

    std::vector<Reader> readers() override { return {{name, card ? card->atr : Bytes()}}; }
    std::unique_ptr<CordelCryptoSSL::CardLink> connect(const std::string& reader) override {
        return card && reader == name ? std::make_unique<Link>(*this) : nullptr;
    }

private:
    struct Link : CordelCryptoSSL::CardLink {
        explicit Link(ScriptedReader& reader) : reader(reader), resets(reader.resets) {}
        std::optional<Bytes> transmit(ByteView command) override {
            return isAlive() ? std::optional(reader.card->answer(command)) : std::nullopt;
        }
        std::optional<Bytes> control(uint32_t code, ByteView input) override {
            return reader.control ? reader.control(code, input) : std::nullopt;
        }
        bool isT0() override { return reader.isT0; }
        void useT0() override { reader.isT0 = true; }
        bool isAlive() override { return reader.card && resets == reader.resets; }
        std::string readerSystemName() override { return reader.name; }

        ScriptedReader& reader;
        const int resets;
    };
};

}
