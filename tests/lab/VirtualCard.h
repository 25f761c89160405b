// A smart card that a test makes up: it has files, answers to commands and remembers them.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/Bytes.h"

namespace lab {

using platform::Bytes, platform::ByteView;

Bytes fromHex(const std::string&);  // blanks between octets are skipped
std::string toHex(ByteView);        // upper case

class VirtualCard {
public:
    explicit VirtualCard(const std::string& atr) : atr(fromHex(atr)) {}
    virtual ~VirtualCard() = default;

    const Bytes atr;

    // By their paths, "3F00DF01C000"; folders are there as soon as something is in them.
    std::map<std::string, Bytes> files;
    std::map<std::string, std::vector<Bytes>> records;
    std::map<std::string, std::string> applications;  // the folder for each name, both in hex
    bool oldStyle = false;                            // tells of files under the tag 6F, not 62
    // To commands that begin like this, in hex, before anything else is tried. With the status.
    std::map<std::string, std::string> answers;

    // With the status word.
    Bytes answer(ByteView command);
    std::vector<std::string> commands() const;  // all so far, in hex
    void forget();

protected:
    struct Command {
        uint8_t cla = 0, ins = 0, p1 = 0, p2 = 0;
        Bytes data;
        size_t le = 0;
        uint16_t header() const { return static_cast<uint16_t>(ins << 8 | p1); }
    };
    // What else the card can do. Without an answer it doesn't know the command.
    virtual std::optional<Bytes> handle(const Command&) { return {}; }
    Bytes perform(const Command&);  // for cards that get commands wrapped in others
    virtual void reset() {}         // PINs are forgotten

    std::string m_folder = "3F00", m_file;  // selected, by their paths

    static Bytes status(uint16_t, ByteView data = {});

private:
    friend class CardReader;

    Bytes select(const Command&);
    Bytes read(const Command&) const;

    mutable std::mutex m_mutex;
    std::vector<std::string> m_commands;
};

// CardOS 5.4 with the certificate and key of the laboratory's signer "rsa", which signs with PSS. The PIN is
// good for one signature; three wrong ones block it.
class SignatureCard : public VirtualCard {
public:
    static constexpr const char* pin = "987654";

    explicit SignatureCard(const std::string& atr = "3B D2 18 00 81 31 FE 58 C9 04 11",
                           const std::string& label = "D-TRUST Card 4.1 Std. RSA");
    int triesLeft() const { return m_triesLeft; }

protected:
    std::optional<Bytes> handle(const Command&) override;
    void reset() override { m_isVerified = false; }

private:
    Bytes verify(const Bytes& pin);
    Bytes sign(const Bytes& digest);

    int m_triesLeft = 3;
    bool m_isVerified = false;
    uint8_t m_environment = 0;
};

}
