#include "crypto-ssl/cards/PinPad.h"

#include <chrono>
#include <initializer_list>
#include <thread>

#include "crypto-ssl/cards/Profile.h"

namespace CordelCryptoSSL {

namespace {

constexpr uint8_t seconds = 30;  // that the reader waits for a key

// How the reader puts a PIN into the command.
struct PinFormat {
    uint8_t format, block, length;
    Bytes verifyData, modifyData;  // behind the header: Lc and the places for the digits
};

const PinFormat asTyped{0x02, 0x00, 0x00, {}, {}};
const PinFormat asTypedWithLength{0x02, 0x00, 0x04, {}, {}};
const PinFormat inEightOctets{
    0x02, 0x08, 0x00, {8, 0, 0, 0, 0, 0, 0, 0, 0}, {16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}};
// Two digits in an octet, their number before them, filled up with F.
const PinFormat format2{0x89,
                        0x47,
                        0x04,
                        {8, 0x20, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF},
                        {16, 0x2F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,  //
                         0x2F, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};

bool isStarCos(CardType type) {
    return type == CardType::StarCos30 || isStarCos32OrLater(type);
}

const PinFormat& formatOf(CardType type, std::string_view pinPath, bool isChange) {
    switch (type) {
        case CardType::SecCos5:
            return normalisePath(pinPath) == "3F00AB000016" ? format2 : asTyped;
        case CardType::StarCos37DTrust:
        case CardType::TCOS30V2:
        case CardType::TCOS30V3:
            return isChange ? asTyped : asTypedWithLength;
        default:
            break;
    }
    const PinForm form = cardSystem(type).pinForm;
    return form == PinForm::filledUp ? inEightOctets : form == PinForm::format2 ? format2 : asTyped;
}

void append(Bytes& request, std::initializer_list<uint8_t> octets) {
    request.insert(request.end(), octets);
}

// The command that the reader completes, after its length in four octets, the lowest first.
void appendCommand(Bytes& request, uint8_t ins, uint8_t reference, const Bytes& data) {
    append(request, {static_cast<uint8_t>(4 + data.size()), 0, 0, 0, 0x00, ins, 0x00, reference});
    request.insert(request.end(), data.begin(), data.end());
}

}

PinPad::PinPad(CSC_Profile_Base& card) : m_card(card), m_features(card.readerFeatures()) {}

std::optional<Answer> PinPad::verify(std::string_view pinPath, uint8_t reference, const OnKey& onKey) {
    const CardType type = m_card.GetCardType();
    const PinFormat& format = formatOf(type, pinPath, false);
    auto [min, max] = m_card.GetPinLength();
    if (type == CardType::TCOS30V2) {  // its PINs may be longer than new ones may be
        min = 5;
        max = 15;
    }
    Bytes data = format.verifyData;
    // Most readers want to hear that no digits are there yet.
    if (type == CardType::StarCos37DTrust &&
        !m_card.GetReaderSystemName().starts_with("SCM Microsystems Inc. SPRx32"))
        data = {0};

    Bytes request{seconds, seconds, format.format, format.block, format.length, max, min};
    append(request, {0x02, 0x01, 0, 0, 0, 0, 0, 0});  // ends with the OK key; one message
    appendCommand(request, 0x20, reference, data);
    return run(m_features.verifyStart, m_features.verifyDirect, m_features.verifyFinish, request, 1, onKey);
}

std::optional<Answer> PinPad::modify(std::string_view pinPath, uint8_t reference, const OnKey& onKey) {
    const CardType type = m_card.GetCardType();
    const bool isMicardo = type == CardType::Micardo21;
    const PinFormat& format = formatOf(type, pinPath, true);
    auto [min, max] = m_card.GetPinLength();
    if (isStarCos(type)) --min;
    const Bytes data = isMicardo ? inEightOctets.modifyData : format.modifyData;
    // These count the octet with the length.
    const bool isKaan =
        !isMicardo && m_card.GetReaderSystemName().find("KOBIL Systems KAAN Advanced") != std::string::npos;
    const uint8_t oldPlace = data.empty() ? 0 : isKaan, newPlace = data.empty() ? 0 : 8 + isKaan;

    Bytes request{seconds, seconds, format.format, format.block, format.length, oldPlace, newPlace, max, min};
    // The old PIN and the new one twice, each ending with the OK key; three messages
    append(request, {0x03, 0x02, 0x03, 0, 0, 0, 1, 2, 0, 0, 0});
    appendCommand(request, 0x24, reference, data);
    return run(m_features.modifyStart, m_features.modifyDirect, m_features.modifyFinish, request, 3, onKey);
}

std::optional<Answer> PinPad::run(uint32_t start, uint32_t direct, uint32_t finish, ByteView request,
                                  int entries, const OnKey& onKey) {
    if (!start) return direct ? m_card.TransmitControl(direct, request) : std::nullopt;
    if (!m_card.link()->control(start, request)) return {};
    if (m_features.keyPressed) waitForKeys(entries, onKey);
    return m_card.TransmitControl(finish, Bytes{0xFF, 0xFF});
}

// Readers that stop to answer have given up by themselves, a little after their time.
void PinPad::waitForKeys(int entries, const OnKey& onKey) {
    using namespace std::chrono;
    const auto limit = std::chrono::seconds(seconds + 5);
    for (auto lastKey = steady_clock::now(); steady_clock::now() - lastKey < limit;) {
        const auto answer = m_card.link()->control(m_features.keyPressed, {});
        const uint8_t key = answer && answer->size() == 1 ? answer->front() : 0;
        if (!key) {
            std::this_thread::sleep_for(50ms);
            continue;
        }
        lastKey = steady_clock::now();
        if (onKey) onKey(key);
        if (key == cancel || key == timeOut || (key == ok && --entries == 0)) return;
    }
}

}
