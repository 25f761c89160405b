/*
 * Proves terminal and card to each other with RSA and leaves behind a channel that protects the
 * card's signing command. run() draws a challenge, checks the card's signed block, fetches the
 * card's challenge and answers it with a block of its own. Each side contributes 32 octets, and
 * channel() turns their XOR into the keys of SigningChannel. Challenge and serial numbers are
 * shared as members, so drawChallenge() comes first in each attempt. Afterwards protect() and
 * open() share one counter and must be called in the order in which commands and answers pass.
 */
#include "crypto-ssl/cards/DeviceAuthentication.h"

#include <openssl/bn.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <functional>
#include <stdexcept>

#include "crypto-ssl/cards/ModuleLog.h"
#include "crypto-ssl/cards/Profile.h"
#include "der/Asn1.h"
#include "platform/Certificates.h"
#include "platform/TerminalKey.h"

namespace CordelCryptoSSL {

namespace {

using platform::joined, platform::ssl::Owned;
using Number = Owned<BIGNUM, BN_clear_free>;

constexpr size_t keySize = 128, desBlock = 8;

Bytes sha1(std::initializer_list<ByteView> parts) {
    return platform::digestPieces(platform::HashAlg::sha1,
                                  [&](const auto& add) { std::ranges::for_each(parts, add); });
}

Bytes randomBytes(size_t count) {
    Bytes bytes(count);
    if (RAND_bytes(bytes.data(), static_cast<int>(count)) != 1)
        throw std::runtime_error("no random numbers for the device authentication");
    return bytes;
}

// Two keys of 8 octets: triple DES in CBC mode from zeros, over whole blocks.
Bytes tripleDes(ByteView keys, ByteView data, bool encrypt) {
    const Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context(EVP_CIPHER_CTX_new());
    const uint8_t start[desBlock] = {};
    Bytes result(data.size() + desBlock);
    int length = 0;
    // With padding off, decryption does not hold back its last block, so EVP_CipherUpdate delivers
    // everything and no final call is needed. A failure gives an empty result.
    if (EVP_CipherInit_ex2(context.get(), EVP_des_ede_cbc(), keys.data(), start, encrypt, nullptr) != 1 ||
        EVP_CIPHER_CTX_set_padding(context.get(), 0) != 1 ||
        EVP_CipherUpdate(context.get(), result.data(), &length, data.data(), static_cast<int>(data.size())) !=
            1)
        return {};
    result.resize(static_cast<size_t>(length));
    return result;
}

// Adds 0x80 and then zeros up to a multiple of 8, so at least one octet: 4 octets become 8, and 8
// become 16.
void pad(Bytes& data) {
    data.push_back(0x80);
    data.resize((data.size() + desBlock - 1) / desBlock * desBlock);
}

// The checksum of ISO/IEC 9797-1, algorithm 3: single DES over all blocks but the last, which gets both keys.
// Triple DES with the same key twice is single DES.
Bytes retailMac(ByteView keys, Bytes data) {
    pad(data);
    const ByteView first = keys.first(8), blocks = data, last = blocks.last(desBlock);
    const Bytes chained = tripleDes(joined({first, first}), blocks.first(data.size() - desBlock), true);
    // Input shorter than 8 octets pads to a single block and leaves nothing to chain. The callers
    // put the 8 octets of the counter in front, so they have two blocks or more.
    if (chained.size() < desBlock) return {};
    Bytes block(desBlock);
    std::ranges::transform(ByteView(chained).last(desBlock), last, block.begin(), std::bit_xor<uint8_t>());
    return tripleDes(keys, block, true);
}

// Signatures under the keys of the device authentication. Everything else goes in plain.
class SigningChannel : public SecureChannel {
public:
    SigningChannel(Bytes encryptionKey, Bytes macKey, Bytes counter)
        : m_encryptionKey(std::move(encryptionKey)),
          m_macKey(std::move(macKey)),
          m_counter(std::move(counter)) {}

    bool protects(const Apdu& apdu) const override {
        return apdu.ins == 0x2A && apdu.p1 == 0x9E && apdu.p2 == 0x9A;
    }

    Apdu protect(const Apdu& plain) override {
        Bytes header{0x0C, plain.ins, plain.p1, plain.p2};
        // The checksum sees the header as a block of its own, 0C 2A 9E 9A 80 00 00 00; only the
        // first four octets are sent.
        pad(header);
        const Bytes data = joined({CASN1::encodeElement(0x81, {plain.data}), Bytes{0x97, 0x02, 0x00, 0x00}});
        // Counted before the checksum, which starts with the new value. For a hash of 32 octets it
        // covers 8 + 8 + 34 + 4 = 54 octets, padded to 56.
        count();
        const Bytes mac = retailMac(m_macKey, joined({m_counter, header, data}));
        if (mac.empty()) return {};
        return {0x0C,
                plain.ins,
                plain.p1,
                plain.p2,
                joined({data, CASN1::encodeElement(0x8E, {mac})}),
                0,
                Apdu::extendedLengths};
    }

    // The signature comes in plain (81) or encrypted (87), always with a checksum.
    std::optional<Answer> open(const Answer& answer) override {
        // A refusal is passed on with its status alone: no checksum is looked for, and the counter
        // stays where it is.
        if (!answer.ok()) return Answer{{}, answer.status};
        count();
        const CASN1::Cursor result(answer.data);
        CASN1::Cursor mac = result;
        while (mac && mac.identifier() != 0x8E && mac.next()) {
        }
        if (mac.identifier() != 0x8E) return fail("has no checksum");
        const ByteView covered = ByteView(answer.data).first(mac.data() - answer.data.data());
        if (!std::ranges::equal(retailMac(m_macKey, joined({m_counter, covered})), mac.content()))
            return fail("has a wrong checksum");

        const ByteView content = result.content();
        if (result.identifier() == 0x81) return Answer{Bytes(content.begin(), content.end()), answer.status};
        // One octet 0x01 precedes whole blocks: a signature of 128 octets pads to 136 and comes as
        // 137, and 137 % 8 = 1. An empty element fails the same test before content[0] is read.
        if (result.identifier() != 0x87 || content.size() % desBlock != 1 || content[0] != 0x01)
            return fail("holds no signature");
        Bytes signature = tripleDes(m_encryptionKey, content.subspan(1), false);
        while (!signature.empty() && signature.back() == 0) signature.pop_back();
        // The 0x80 in front of the removed zeros marks the true end, so zeros that belong to the
        // signature itself stay.
        if (signature.empty() || signature.back() != 0x80) return fail("is wrongly padded");
        signature.pop_back();
        return Answer{std::move(signature), answer.status};
    }

private:
    void count() {
        // Big-endian increment that moves left only while an octet wraps to 0: 01 FF becomes 02
        // 00, and all FF start again at zeros.
        for (size_t at = m_counter.size(); at-- > 0 && ++m_counter[at] == 0;) {
        }
    }

    static std::nullopt_t fail(const char* what) {
        WriteModuleLog(2, "The card's protected answer ", what);
        return std::nullopt;
    }

    const Bytes m_encryptionKey, m_macKey;
    Bytes m_counter;
};

// CWA 14890-1, device authentication with key transport.
class DeviceAuthentication {
public:
    DeviceAuthentication(CSC_Profile_Base& card, platform::ssl::Key terminal)
        : m_card(card),
          m_terminal(std::move(terminal)),
          m_cardModulus(numberOf(card.authenticationKey.modulus)),
          m_cardExponent(numberOf(card.authenticationKey.exponent)),
          m_cardSerial(8) {
        const ByteView number = card.cardNumBytes();
        const ByteView last = number.last(std::min<size_t>(number.size(), 8));
        // Right-aligned in 8 octets: a longer number keeps its last 8, one of 5 octets gets three
        // zeros in front.
        std::ranges::copy(last, m_cardSerial.end() - static_cast<ptrdiff_t>(last.size()));
    }

    std::unique_ptr<SecureChannel> run() {
        constexpr int attempts = 12;
        if (!m_terminal || BN_num_bits(m_cardModulus.get()) > int{8 * keySize} ||
            BN_is_zero(m_cardModulus.get()))
            return nullptr;
        for (int attempt = 0; attempt < attempts; ++attempt) {
            drawChallenge();
            const auto cardSeed = authenticateCard();
            // authenticateCard() returns a seed even when the hash does not match, so this flag
            // must be looked at before the seed. A wrong hash ends the whole run; a block that
            // does not unwrap gets another challenge.
            if (m_isFailed) return nullptr;
            if (!cardSeed) continue;
            const auto cardChallenge = getChallenge();
            if (!cardChallenge) return nullptr;
            const auto ownSeed = authenticateTerminal(*cardChallenge);
            if (ownSeed) return channel(*cardSeed, *ownSeed, *cardChallenge);
        }
        return nullptr;
    }

private:
    static Number numberOf(ByteView bytes) {
        return Number(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
    }

    void drawChallenge() {
        m_terminalSerial = {0, 0, 0, 0, 0, 0, static_cast<uint8_t>(randomBytes(1)[0] & 0x0F), 0};
        do m_challenge = randomBytes(7);
        while (std::ranges::count(m_challenge, 0x7F));
        m_challenge.push_back(0x01);
    }

    // Both empty when the number is too large for the key.
    Bytes withTerminalKey(ByteView input) const {
        // Without padding this is the bare private-key operation, used both to decrypt the card's
        // block and to sign the terminal's own.
        const platform::ssl::KeyContext context(EVP_PKEY_CTX_new(m_terminal.get(), nullptr));
        Bytes output(keySize);
        size_t length = output.size();
        if (!context || EVP_PKEY_decrypt_init(context.get()) <= 0 ||
            EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_NO_PADDING) <= 0 ||
            EVP_PKEY_decrypt(context.get(), output.data(), &length, input.data(), input.size()) <= 0)
            return {};
        return output;
    }
    Bytes withCardKey(ByteView input) const {
        const Number number = numberOf(input), result(BN_new());
        const Owned<BN_CTX, BN_CTX_free> context(BN_CTX_new());
        Bytes output(keySize);
        // A number not below the modulus would come out reduced and could not be recovered. An
        // empty input, the failure of withTerminalKey(), stays empty.
        if (input.empty() || BN_cmp(number.get(), m_cardModulus.get()) >= 0 ||
            BN_mod_exp(result.get(), number.get(), m_cardExponent.get(), m_cardModulus.get(),
                       context.get()) != 1 ||
            BN_bn2binpad(result.get(), output.data(), static_cast<int>(output.size())) < 0)
            return {};
        return output;
    }

    // The card's half of the key seed; nothing: try again.
    std::optional<Bytes> authenticateCard() {
        const auto answer =
            m_card.SendToCard({0x00, 0x88, 0x00, 0x00, joined({m_challenge, m_terminalSerial}), 0});
        if (!answer || !answer->ok()) return {};
        const Bytes block = withCardKey(withTerminalKey(answer->data));
        if (block.empty() || block.front() != 0x6A || block.back() != 0xBC) return {};
        // Octet 0 is the 0x6A, 1 to 106 are the seeds, 107 to 126 the hash and 127 the 0xBC, 128
        // in all. The key seed is the last 32 octets of the seeds, from 74 on.
        const ByteView seeds = ByteView(block).subspan(1, 106), hash = ByteView(block).subspan(107, 20);
        m_isFailed = !std::ranges::equal(sha1({seeds, m_challenge, m_terminalSerial}), hash);
        return Bytes(seeds.begin() + 74, seeds.end());
    }

    std::optional<Bytes> getChallenge() {
        constexpr uint8_t smallEnough = 0x7A;  // for what the card makes of it
        constexpr int mostTries = 100;
        for (int tries = 0; tries < mostTries; ++tries) {
            auto challenge = m_card.GetChallange(8);
            if (!challenge || challenge->size() != 8) return {};
            if (challenge->front() < smallEnough) return challenge;
        }
        return {};
    }

    // The terminal's half of the key seed; nothing: try again.
    std::optional<Bytes> authenticateTerminal(ByteView cardChallenge) {
        Bytes seeds, message;
        // About half of all blocks fit both keys.
        for (int tries = 0; tries < 100 && message.empty(); ++tries) {
            seeds = randomBytes(106);
            // Mirrors the hash that the card made: here its own challenge and serial number go in,
            // which ties the block to this card and this attempt.
            const Bytes hash = sha1({seeds, cardChallenge, m_cardSerial});
            // Signed first, then encrypted for the card. If the signature is not below the card's
            // modulus, message stays empty and new seeds are drawn.
            message = withCardKey(withTerminalKey(joined({Bytes{0x6A}, seeds, hash, Bytes{0xBC}})));
        }
        if (message.empty()) return {};
        const auto answer = m_card.SendToCard({0x00, 0x82, 0x00, 0x00, message, 0});
        if (!answer || !answer->ok()) return {};
        return Bytes(seeds.begin() + 74, seeds.end());
    }

    std::unique_ptr<SecureChannel> channel(Bytes seed, ByteView ownSeed, ByteView cardChallenge) const {
        std::ranges::transform(seed, ownSeed, seed.begin(), std::bit_xor<uint8_t>());
        const auto key = [&](uint8_t number) {
            // SHA-1 gives 20 octets, of which 16 serve as two DES keys. Number 1 makes the
            // encryption key and 2 the checksum key, in the order that the constructor of
            // SigningChannel takes them.
            Bytes hash = sha1({seed, Bytes{0, 0, 0, number}});
            hash.resize(16);
            return hash;
        };
        return std::make_unique<SigningChannel>(
            key(1), key(2), joined({cardChallenge.last(4), ByteView(m_challenge).last(4)}));
    }

    CSC_Profile_Base& m_card;
    const platform::ssl::Key m_terminal;
    const Number m_cardModulus, m_cardExponent;
    Bytes m_cardSerial, m_terminalSerial, m_challenge;
    bool m_isFailed = false;  // the card is not who it says
};

}

bool NeedsSM(const CSC_Profile_Base& card, std::string_view keyPath) {
    const std::string path = normalisePath(keyPath);
    return card.GetCardType() == CardType::TCOS30 && (path == "3F00DF01C000" || path == "3F00DF015344");
}

bool InitSM(CSC_Profile_Base& card, std::string_view keyPath) {
    const ModuleLogScope scope("CSC_Profile_Base::InitSM");
    if (!NeedsSM(card, keyPath)) return true;
    // The channel is replaced only once run() has returned; a failed run puts null there, and the
    // earlier channel is gone.
    card.channel = DeviceAuthentication(card, platform::terminalKey()).run();
    return card.channel != nullptr;
}

}
