// CardOS 6.0: signs only for somebody who knows the number printed on the card, and protects what is said.
#pragma once

#include <eac/eac.h>
#include <eac/pace.h>

#include "der/Asn1.h"
#include "platform/Ssl.h"
#include "tests/lab/VirtualCard.h"

// Plays the card's side of PACE and of the protected channel that follows. Command 22C1 starts
// afresh, the commands 86 take agree() through the steps in order, and the last step opens the
// channel. From then on protectedAnswer() checks and decrypts commands of class 0C, has them
// carried out as plain ones and protects the answers. The context holds the keys and the counter
// for all of this.
class PaceCard : public lab::SignatureCard {
public:
    static constexpr const char* can = "271828";
    // Set by a test to get answers whose checksum has one wrong bit.
    bool hasWrongChecksums = false;

    PaceCard() : SignatureCard("3B D2 18 00 81 31 FE 58 CB 01 16", "D-TRUST Card 5.1 Std. RSA") {
        applications["D27600006601"] = "3F000101";
        EAC_init();
    }

protected:
    using Bytes = lab::Bytes;
    using Buffer = platform::ssl::Owned<BUF_MEM, BUF_MEM_free>;

    std::optional<Bytes> handle(const Command& command) override {
        constexpr uint16_t done = 0x9000, notAllowed = 0x6982;
        // Must come first: the instruction of a protected command is that of the plain one, but
        // its data are still encrypted.
        if (command.cla == 0x0C) return protectedAnswer(command);
        if (command.header() == 0x22C1) {
            const Bytes access = lab::fromHex("31143012060A04007F000702020402040201020201 0C");
            m_context.reset(EAC_CTX_new());
            // 6 is the length of can and must change with it.
            m_secret.reset(PACE_SEC_new(can, 6, PACE_CAN));
            // A new start closes the old channel, whose keys went with the old context.
            m_isOpen = false;
            return status(EAC_CTX_init_ef_cardaccess(access.data(), access.size(), m_context.get()) ? done
                                                                                                    : 0x6A80);
        }
        if (command.ins == 0x86) {
            const uint16_t word = m_context ? agree(command.data) : notAllowed;
            return status(word, m_reply);
        }
        // Those that come protected have no class any more.
        const bool needsChannel = command.ins == 0x20 || command.ins == 0x2A || command.header() == 0x22F3;
        // In plain these get 6982. They pass when protectedAnswer() hands them on.
        if (needsChannel && !m_isUnwrapped) return status(notAllowed);
        return SignatureCard::handle(command);
    }

private:
    static Buffer buffer(lab::ByteView bytes) {
        Buffer result(BUF_MEM_new());
        BUF_MEM_grow(result.get(), bytes.size());
        std::copy(bytes.begin(), bytes.end(), result->data);
        return result;
    }
    static Bytes bytes(const Buffer& from) {
        return from ? Bytes(from->data, from->data + from->length) : Bytes();
    }
    static CASN1::Cursor find(lab::ByteView list, uint8_t identifier) {
        CASN1::Cursor at(list);
        while (at && at.identifier() != identifier && at.next()) {
        }
        return at;
    }

    // One step for each call. The tag inside the outer element chooses it, and the reply's tag is
    // one higher: 81 is answered with 82, 83 with 84.
    uint16_t agree(const Bytes& message) {
        EAC_CTX* pace = m_context.get();
        const CASN1::Cursor sent(CASN1::Cursor(message).content());
        const Buffer from = buffer(sent.content());
        // An empty element asks for the encrypted nonce; 7F makes the reply's tag 80.
        const uint8_t tag = sent ? sent.identifier() : 0x7F;
        Buffer answer;
        if (tag == 0x7F) {
            answer.reset(PACE_STEP1_enc_nonce(pace, m_secret.get()));
        } else if (tag == 0x81) {
            // The card's own key pair has to exist before the other side's data can be mapped; the
            // same holds for the ephemeral key below.
            answer.reset(PACE_STEP3A_generate_mapping_data(pace));
            if (!PACE_STEP3A_map_generator(pace, from.get())) return 0x6A80;
        } else if (tag == 0x83) {
            answer.reset(PACE_STEP3B_generate_ephemeral_key(pace));
            if (!PACE_STEP3B_compute_shared_secret(pace, from.get()) || !PACE_STEP3C_derive_keys(pace))
                return 0x6A80;
            m_terminalKey = buffer(sent.content());
        } else {
            // A wrong card number shows only here: the terminal then decrypted another nonce and
            // has other keys.
            if (PACE_STEP3D_verify_authentication_token(pace, from.get()) != 1) return 0x6300;
            answer.reset(PACE_STEP3D_compute_authentication_token(pace, m_terminalKey.get()));
            m_isOpen = EAC_CTX_set_encryption_ctx(pace, EAC_ID_PACE);
        }
        const Bytes object = CASN1::encodeElement(tag + 1, {bytes(answer)});
        m_reply = CASN1::encodeElement(0x7C, {object});
        return 0x9000;
    }

    Buffer padded(const Bytes& data) const {
        return Buffer(EAC_add_iso_pad(m_context.get(), buffer(data).get()));
    }
    // Data that already fill whole blocks of 16 bytes get no further padding.
    Bytes checksum(const Bytes& data) const {
        const Buffer whole = data.size() % 16 ? padded(data) : buffer(data);
        return bytes(Buffer(EAC_authenticate(m_context.get(), whole.get())));
    }

    Bytes protectedAnswer(const Command& command) {
        if (!m_isOpen) return status(0x6988);
        EAC_CTX* const pace = m_context.get();
        // The counter rises once for the command and once for the answer. The terminal counts
        // likewise, and a missed step makes all later checksums differ.
        EAC_increment_ssc(pace);
        const CASN1::Cursor encrypted = find(command.data, 0x87), mac = find(command.data, 0x8E);
        const Bytes covered(command.data.data(), mac.data());
        // The header is padded by itself: 4 bytes, then 80 and eleven zeros make one block.
        const Bytes header = bytes(padded({command.cla, command.ins, command.p1, command.p2}));
        if (!std::ranges::equal(checksum(platform::joined({header, covered})), mac.content()))
            return status(0x6988);

        // With class 00 the command gets past the first test in handle() instead of coming back
        // here.
        Command plain{0x00, command.ins, command.p1, command.p2, {}, command.le};
        if (encrypted) {
            // The first byte only tells the kind of padding and isn't encrypted.
            const Buffer opened(EAC_decrypt(pace, buffer(encrypted.content().subspan(1)).get()));
            plain.data = bytes(Buffer(EAC_remove_iso_pad(opened.get())));
        }
        m_isUnwrapped = true;
        Bytes answer = perform(plain);
        m_isUnwrapped = false;

        const Bytes word(answer.end() - 2, answer.end());
        answer.resize(answer.size() - 2);
        EAC_increment_ssc(pace);
        Bytes objects;
        // An answer that is just a status word gets no object 87, but still a protected 99.
        if (!answer.empty()) {
            const Bytes content = bytes(Buffer(EAC_encrypt(pace, padded(answer).get())));
            objects = CASN1::encodeElement(0x87, {Bytes{0x01}, content});
        }
        objects = platform::joined({objects, CASN1::encodeElement(0x99, {word})});
        Bytes sum = checksum(objects);
        if (hasWrongChecksums) sum[0] ^= 1;
        return platform::joined({objects, CASN1::encodeElement(0x8E, {sum}), word});
    }

    platform::ssl::Owned<EAC_CTX, EAC_CTX_clear_free> m_context;
    platform::ssl::Owned<PACE_SEC, PACE_SEC_clear_free> m_secret;
    Buffer m_terminalKey;
    Bytes m_reply;
    bool m_isOpen = false, m_isUnwrapped = false;
};
