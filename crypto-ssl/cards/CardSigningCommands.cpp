// What each kind of card is told when it signs and deciphers.
#include <algorithm>

#include "crypto-ssl/cards/CardSigning.h"
#include "crypto-ssl/cards/DeviceAuthentication.h"
#include "der/AlgorithmIdentifier.h"

namespace CordelCryptoSSL {

namespace {

using platform::HashAlg;
using platform::joined;

// Compared as text with m_keyPath, so it has to be spelt the way normalisePath() spells a path.
constexpr const char* eSign = "A000000167455349474E";

// DigestInfo: which digest this is, and the digest.
Bytes digestInfo(HashAlg hash, ByteView digest) {
    const CAsn1_AlgoIdent algorithm{CAsn1_Oid(platform::hashOid(hash))};
    return CASN1::encodeElement(CASN1::Sequence, {algorithm.getEncoding(), CASN1::encodeOctetString(digest)});
}

// 00 01 FF ... FF 00 content, as long as the key.
Bytes pkcs1Block(const Bytes& content, int keyBits) {
    // The 11 are the two leading octets, the 00 before the content and at least eight FF, so a key
    // length that is too small gives a longer block instead of writing outside it. With 2048 bits
    // and 51 octets of content the block has 256 octets: FF from 2 to 203, 00 at 204, and the
    // content from 205.
    Bytes block(std::max<size_t>(keyBits / 8, content.size() + 11), 0xFF);
    block[0] = 0x00;
    block[1] = 0x01;
    std::ranges::copy(content, block.end() - content.size());
    block[block.size() - content.size() - 1] = 0x00;
    return block;
}

// The high half of the octet by which several systems name a digest. 0: it has none.
uint8_t digestNumber(HashAlg hash) {
    // The value goes into a command as a whole octet, with the low half 0. Callers have to replace
    // the 0 of other digests, since it names none.
    switch (hash) {
        case HashAlg::sha1:
            return 0x10;
        case HashAlg::ripemd160:
            return 0x20;
        case HashAlg::sha256:
            return 0x30;
        case HashAlg::sha384:
            return 0x40;
        case HashAlg::sha512:
            return 0x50;
        default:
            return 0;
    }
}

// Keys of the first TCOS cards that are for signatures; the others sign by deciphering.
bool isTcos2SignatureKey(std::string_view path) {
    // Counts hex digits, four to a file. Eight octets or more must lie under 3F008000DF01, so
    // 3F00DF01 helps only shorter paths: 3F00DF015331 is a signature key, 3F00DF0141015331 isn't.
    // Less than two files always counts as one.
    if (path.size() >= 16) return path.starts_with("3F008000DF01");
    return path.size() < 8 || path.starts_with("3F00DF01") || path.starts_with("3F00DF06") ||
           path.starts_with("3F008000");
}

}

// The commands by which a card signs. None: it can't, with this key or digest.
CardSigning::Steps CardSigning::signingSteps(HashAlg hash, ByteView digest, bool asPkcs1) const {
    const CardType type = m_card.GetCardType();
    const uint8_t key = m_key.keyRef, number = digestNumber(hash),
                  length = static_cast<uint8_t>(digest.size());
    // Cards that merely pad what they get need info, which names the digest algorithm itself. With
    // plain that name is lost, so it has to come from the environment or from the key.
    const Bytes info = digestInfo(hash, digest), plain(digest.begin(), digest.end());
    const auto isOneOf = [](int kind, std::initializer_list<int> kinds) {
        return std::ranges::find(kinds, kind) != kinds.end();
    };

    // MANAGE SECURITY ENVIRONMENT, PERFORM SECURITY OPERATION and the like.
    const auto set = [](uint8_t p1, uint8_t p2, Bytes data) { return Step{{0x00, 0x22, p1, p2, data}}; };
    // Gives an Apdu and not a Step, because the cases differ in whether a refusal ends the signing
    // and whether it goes through the channel.
    const auto restore = [](uint8_t number) { return Apdu{0x00, 0x22, 0xF3, number}; };
    const auto sign = [](const Bytes& data) { return Step{{0x00, 0x2A, 0x9E, 0x9A, data, 0}}; };
    // Short lengths end at 256 octets of answer, and a signature by a 3072-bit key has 384.
    const auto signLong = [](const Bytes& data, uint16_t le = 0) {
        return Step{{0x00, 0x2A, 0x9E, 0x9A, data, le, Apdu::extendedLengths}};
    };
    // INTERNAL AUTHENTICATE: the card signs the DigestInfo with a key meant for authentication,
    // which gives the same kind of RSA value.
    const auto authenticate = [&] { return Step{{0x00, 0x88, 0x00, 0x00, info, 0}}; };
    // Only hands the finished digest to the card, as 90 20 and 32 octets for SHA-256. A later
    // sign({}) without data then signs what the card holds, so the two must stay in this order.
    const auto hashOnCard = [&] {
        return Apdu{0x00, 0x2A, 0x90, 0xA0, joined({Bytes{0x90, length}, digest})};
    };
    // Deciphering a block that one has padded oneself is signing.
    const auto block = [&] { return pkcs1Block(info, m_key.keyBits); };
    // The 00 in front is the padding indicator, not part of the block. For a 2048-bit key this
    // makes 257 octets of data, more than the 255 that short lengths allow.
    const auto decipher = [&](uint16_t le) {
        return Step{{0x00, 0x2A, 0x80, 0x86, joined({Bytes{0x00}, block()}), le, Apdu::extendedLengths}};
    };

    switch (type) {
        case CardType::TCOS20:
            if (isTcos2SignatureKey(m_keyPath)) return {sign(info)};
            // This command takes the block without the padding indicator that decipher() puts in
            // front.
            return {set(0xC1, 0xB8, {0x80, 0x01, 0x10, 0x84, 0x01, key}),
                    {{0x00, 0x2A, 0x80, 0x84, block(), 0}}};

        case CardType::TCOS30:
            // Asked before the path is looked at: such a key gets a single command, and it has to
            // go through the channel.
            if (NeedsSM(m_card, m_keyPath)) {
                Step step = signLong(info);
                step.rule = Step::protectedOne;
                return {step};
            }
            // Outside this folder the key isn't named at all, so the selection made by
            // PreSigning() decides which one is used. Inside it, 0x80 signs directly and the other
            // keys have to be named first.
            if (m_keyPath != "3F00DF025344") return {decipher(0)};
            if (key == 0x80) return {signLong(info)};
            return {set(0x41, 0xB8, {0x80, 0x01, 0x0A, 0x84, 0x01, key}), decipher(0)};

        case CardType::TCOS30V2: {
            // Other digests end here with no steps, which run() turns into SC_CMD_FAILED.
            if (hash != HashAlg::sha256) return {};
            // Key 0x84 has two meanings. In the eSign application it signs and isn't named
            // beforehand; elsewhere it is named and then deciphers. Keys other than 0x80, 0x82 and
            // 0x84 decipher without being named.
            const bool isSignature = key == 0x80 || key == 0x82 || (key == 0x84 && m_keyPath == eSign);
            Steps steps;
            if (key == 0x80 || key == 0x82 || (key == 0x84 && !isSignature))
                steps.push_back(set(0x41, 0xB6, {0x84, 0x01, key}));
            // Here even deciphering gets the bare digest, with neither a padded block nor a
            // padding indicator.
            steps.push_back(isSignature ? signLong(plain)
                                        : Step{{0x00, 0x2A, 0x80, 0x86, plain, 0, Apdu::extendedLengths}});
            return steps;
        }

        case CardType::TCOS30V3:
            return {signLong(plain)};

        case CardType::CardOS43b: {
            const int kind = m_key.profileNumber;
            // Twelve hex digits are three files, such as the root, one folder and the key. For
            // most profiles this decides whether the card pads the DigestInfo itself or deciphers
            // a finished block.
            const bool isShort = m_keyPath.size() == 12;
            // Comes before the path length is used, as these two profiles decipher in either case.
            if (isOneOf(kind, {20, 21})) return {set(0x01, 0xB8, {0x83, 0x01, key}), decipher(0x0100)};
            const Step last = isShort ? sign(info) : decipher(0x0100);
            if (isOneOf(kind, {22, 23, 24, 25, 28, 29})) return {set(0x01, 0xB6, {0x84, 0x01, key}), last};
            if (isOneOf(kind, {40, 41})) return {set(0x01, 0xB8, {0x83, 0x01, key}), last};
            // A profile that isn't listed gets no steps, so a new one has to be entered here
            // before it can sign.
            if (!isOneOf(kind, {26, 27})) return {};
            if (isShort) return {last};
            return {{{0x00, 0x22, 0x03, 0x01}}, set(0x01, 0xB8, {0x84, 0x01, key}), last};
        }

        case CardType::CardOS44:
            if (!isOneOf(m_key.profileNumber, {50, 51, 52})) return {};
            return {set(0x01, 0xB8, {0x83, 0x01, key}), decipher(0x0100)};

        case CardType::CardOS50:
            // A refused environment doesn't stop the signing, for run() goes on after a step that
            // is only tried. 0x0100 is the 256 octets of a 2048-bit signature; a 3072-bit one has
            // 384, so there the length is left to the card.
            return {{restore(0x09), Step::tried}, signLong(plain, m_key.keyBits == 3072 ? 0x0000 : 0x0100)};

        case CardType::CardOS54: {
            // The subtype tells cards with elliptic curve keys from the others. Such a card takes
            // 0x21 for the three SHA-2 digests alone; with SHA-1 it falls through to 0x19 like the
            // rest.
            const bool isCurve = isOneOf(m_card.cardSubType, {83, 84, 86});
            const bool isSha2 = hash == HashAlg::sha256 || hash == HashAlg::sha384 || hash == HashAlg::sha512;
            const uint8_t environment = isCurve && isSha2         ? 0x21
                                        : hash == HashAlg::sha512 ? 0x1B
                                        : hash == HashAlg::sha384 ? 0x1A
                                                                  : 0x19;
            return {{restore(environment), Step::tried}, signLong(plain)};
        }

        case CardType::CardOS60: {
            const uint8_t environment = isOneOf(m_card.cardSubType, {91, 92, 94}) ? 0x22
                                        : hash == HashAlg::sha512                 ? 0x1B
                                        : hash == HashAlg::sha384                 ? 0x1A
                                        : hash == HashAlg::sha256                 ? 0x19
                                                                                  : 0x22;
            // Unlike with the two systems before, the environment is required: when the card
            // refuses it, run() stops and nothing is signed.
            return {{restore(environment), Step::protectedOne}, {signLong(plain).apdu, Step::protectedOne}};
        }

        case CardType::SetCos441:
        case CardType::SetCos442:
            // Setcos 4.4.1 gets the block already padded, 4.4.2 only the DigestInfo. Both know the
            // key by its file and not by keyRef.
            return {fileOfKey(0xB6),
                    {{0x00, 0x2A, 0x9E, 0x9A, type == CardType::SetCos441 ? block() : info}}};

        case CardType::SecCos5: {
            if (m_keyPath == "3F00AB00C500")
                return {set(0x41, 0xA4, {0x84, 0x01, key, 0x80, 0x01, 0x05}),
                        {{0x00, 0x88, 0x00, 0x82, info, 0}}};
            Steps steps;
            // The larger keys are told digest and signature algorithm in two commands, the second
            // of which the card may refuse. Taking .apdu out of the Step made by set() is what
            // allows another rule for it.
            if (isOneOf(m_key.keyBits, {1728, 1976, 2048})) {
                const uint8_t known = hash == HashAlg::sha256 ? 0x30 : 0x10;
                steps = {set(0x41, 0xAA, {0x89, 0x02, 0x14, known}),
                         {set(0x41, 0xB6, {0x89, 0x03, 0x13, 0x23, known}).apdu, Step::tried}};
            } else {
                steps = {set(0x41, 0xB6, {0x80, 0x01, 0x12})};
            }
            Apdu digestCommand = hashOnCard();
            digestCommand.le = 0;
            // An answer to this command does no harm, as run() keeps only that of the last step,
            // the signature.
            steps.push_back({digestCommand, Step::tried});
            steps.push_back(sign({}));
            return steps;
        }

        case CardType::StarCos30: {
            if (m_keyPath != "3F003F01C000")
                return {set(0x41, 0xA4, {0x84, 0x03, 0x80, 0x06, 0x00}), authenticate()};
            // SHA-1, RIPEMD-160 and SHA-256 qualify with 0x10, 0x20 and 0x30. SHA-384 and SHA-512
            // lie above, and the 0 of a digest without a number is ruled out by the first half.
            const bool isKnown = number && number <= 0x30;
            return {
                set(0x41, 0xB6, {0x84, 0x03, 0x80, 0x04, 0x00}),
                set(0x41, 0xAA, isKnown ? Bytes{0x89, 0x02, 0x14, number} : Bytes{0x84, 0x03, 0x80, 0x04}),
                set(0x41, 0xB6,
                    isKnown ? Bytes{0x89, 0x03, 0x13, 0x23, number} : Bytes{0x84, 0x03, 0x80, 0x04, 0x00}),
                {hashOnCard()},
                sign({})};
        }

        case CardType::StarCos32:
            if (m_keyPath == "3F003F04C000")
                return {set(0x41, 0xB6, {0x84, 0x01, key, 0x80, 0x01, 0x42}), sign(info)};
            // The restored environment has to be there, while naming the key in it may fail
            // without ending the signing.
            if (m_key.profileNumber == 11)
                return {{restore(0x01)},
                        {set(0x41, 0xA4, {0x84, 0x01, key, 0x80, 0x01, 0x05}).apdu, Step::tried},
                        authenticate()};
            return {set(0x41, 0xB8, {0x84, 0x03, 0x80, 0x06, 0x00}), decipher(0)};

        case CardType::StarCos34:
            // run() remembers the first step for Starcos 3.4 and 3.5 and drops it when the last
            // success used the same one. So the environment must stay first and hold everything
            // that the signature depends on.
            return {set(0x41, 0xB6, {0x84, 0x01, key, 0x89, 0x02, 0x13, 0x23}), sign(info)};

        case CardType::StarCos35:
            if (asPkcs1) return {set(0x41, 0xB6, {0x84, 0x01, key, 0x89, 0x02, 0x13, 0x23}), sign(info)};
            // The digest is part of the environment, so another one makes run() send it anew:
            // SHA-384 ends in 13 33 40, SHA-256 in 13 33 30. The card gets the bare digest here,
            // since the DigestInfo belongs to the PKCS #1 padding above.
            return {
                set(0x41, 0xB6, {0x84, 0x01, key, 0x89, 0x03, 0x13, 0x33, number ? number : uint8_t{0x30}}),
                sign(plain)};

        case CardType::StarCos37DGN: {
            // Key 0x86 has one algorithm whatever padding was asked for; for the others asPkcs1
            // chooses.
            const uint8_t algorithm = key == 0x86 ? 0x00 : asPkcs1 ? 0x02 : 0x05;
            return {set(0x41, 0xB6, {0x84, 0x01, key, 0x80, 0x01, algorithm}), sign(plain)};
        }

        case CardType::StarCos37DTrust: {
            const uint8_t algorithm = key == 0x21 || key == 0x25 ? 0x35 : 0x33;
            // RIPEMD-160 has a number, but here it is treated like a digest without one. Key 0x21
            // with SHA-512 gives 84 03 80 21 00 89 03 13 35 50.
            const uint8_t known = number && hash != HashAlg::ripemd160 ? number : 0x30;
            return {set(0x41, 0xB6, {0x84, 0x03, 0x80, key, 0x00, 0x89, 0x03, 0x13, algorithm, known}),
                    isOneOf(m_key.profileNumber, {95, 98}) ? signLong(plain) : sign(plain)};
        }

        case CardType::Micardo21:
            // The key references are fixed for this system: the path alone decides between them,
            // and keyRef plays no part.
            if (m_keyPath == "3F0040160050")
                return {set(0x41, 0xB6, {0x83, 0x03, 0x80, 0x50, 0x00}), {{0x00, 0x2A, 0x9E, 0x9A, info}}};
            return {set(0x41, 0xA4, {0x83, 0x03, 0x80, 0x51, 0x00}), {{0x00, 0x88, 0x00, 0x00, info}}};

        case CardType::CardOS401a:
        case CardType::none:
            break;
    }
    // No steps: run() reports SC_CMD_FAILED without sending anything.
    return {};
}

// The same for an RSA block. Some systems want it with the least significant octet first, as their callers
// have it.
CardSigning::Steps CardSigning::decipheringSteps(ByteView cryptogram) const {
    const uint8_t key = m_key.keyRef;
    // Each case below has to choose between this and the cryptogram as it came. The wrong order is
    // still a block of the right length, so the mistake would show only in what the card answers.
    const Bytes reversed(cryptogram.rbegin(), cryptogram.rend());
    const auto set = [](uint8_t p1, uint8_t p2, Bytes data) { return Step{{0x00, 0x22, p1, p2, data}}; };
    // The first octet is the padding indicator. With the 256 octets of a 2048-bit key the data
    // grows to 257, which needs extended lengths.
    const auto longOne = [](uint8_t padding, ByteView data, uint16_t le = 0) {
        return Step{{0x00, 0x2A, 0x80, 0x86, joined({Bytes{padding}, data}), le, Apdu::extendedLengths}};
    };

    switch (m_card.GetCardType()) {
        case CardType::TCOS20:
            return {set(0xC1, 0xB8, {0x80, 0x01, 0x10, 0x84, 0x01, key}),
                    {{0x00, 0x2A, 0x80, 0x84, reversed, 0}}};
        case CardType::TCOS30:
            // The comparison itself is the padding indicator: 1 for key 0x83, 0 for the others.
            return {set(0x41, 0xB8, {0x80, 0x01, 0x0A, 0x84, 0x01, key}), longOne(key == 0x83, reversed)};
        case CardType::CardOS43b:
            return {set(0x41, 0xB8, {0x83, 0x01, key}), longOne(0x00, cryptogram)};
        case CardType::CardOS44:
            return {set(0x41, 0xB8, {0x83, 0x01, key}),
                    longOne(0x00, reversed, static_cast<uint16_t>(reversed.size() + 1))};
        case CardType::CardOS50:
        case CardType::CardOS54:
        case CardType::CardOS60: {
            const bool isProtected = m_card.GetCardType() == CardType::CardOS60;
            // Required in all three systems, unlike the environment for signing on 5.0 and 5.4.
            // Only CardOS 6.0 has it sent through the channel.
            return {{{0x00, 0x22, 0xF3, 0x04}, isProtected ? Step::protectedOne : Step::required},
                    set(0x41, 0xB8, {0x83, 0x01, key}),
                    longOne(0x81, cryptogram)};
        }
        case CardType::SetCos441:
            return {fileOfKey(0xB8), {{0x00, 0x2A, 0x80, 0x86, joined({Bytes{0x00}, reversed})}}};
        case CardType::SetCos442:
            return {fileOfKey(0xB8), longOne(0x00, reversed, static_cast<uint16_t>(reversed.size() + 1))};
        case CardType::SecCos5:
            return {set(0x41, 0xB8, {0x84, 0x01, key, 0x80, 0x01, 0x1A}),
                    reversed.size() < 255 ? Step{{0x00, 0x2A, 0x80, 0x86, joined({Bytes{0x81}, reversed}), 0}}
                                          : longOne(0x81, reversed)};
        case CardType::StarCos30: {  // in two pieces
            // The indicator and 256 octets make 257: 249 go first and 8 follow. Other sizes are
            // turned down, as the split is made for this one.
            constexpr size_t wanted = 256, first = 249;
            if (reversed.size() != wanted) return {};
            const Bytes data = joined({Bytes{0x00}, reversed});
            // Class 0x10 tells the card that more of the same command follows, so nothing may come
            // between the two pieces. The plain text is the answer to the second.
            return {set(0x41, 0xB8, {0x84, 0x01, key}),
                    {{0x10, 0x2A, 0x80, 0x86, Bytes(data.begin(), data.begin() + first)}, Step::tried},
                    {{0x00, 0x2A, 0x80, 0x86, Bytes(data.begin() + first, data.end()), 0}}};
        }
        case CardType::StarCos32:
        case CardType::StarCos34:
            return {set(0x41, 0xB8, {0x84, 0x01, key}), longOne(0x81, reversed)};
        case CardType::StarCos35:
        case CardType::StarCos37DGN:
        case CardType::StarCos37DTrust:
            return {set(0x41, 0xB8, {0x84, 0x01, key}), longOne(0x81, cryptogram)};
        case CardType::Micardo21:
            return {set(0x41, 0xAA, {0x83, 0x03, 0x80, key, 0x00}),
                    {{0x00, 0x2A, 0x80, 0x86, joined({Bytes{0x00}, reversed})}}};
        case CardType::TCOS30V2:
        case CardType::TCOS30V3:
        case CardType::CardOS401a:
        case CardType::none:
            break;
    }
    return {};
}

CardSigning::Step CardSigning::fileOfKey(uint8_t purpose) const {
    // The last two octets of the path are the file: 3F0050154B01 gives 80 01 00 81 02 4B 01. The
    // purpose is the template, 0xB6 for signing and 0xB8 for deciphering.
    Bytes file = hexTextToOctets(m_keyPath);
    if (file.size() < 2) return {};
    return {
        {0x00, 0x22, 0x41, purpose, joined({Bytes{0x80, 0x01, 0x00, 0x81, 0x02}, ByteView(file).last(2)})}};
}

}
