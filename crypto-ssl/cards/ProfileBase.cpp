/*
 * Carries commands to a card and turns what comes back into data and a status word; card number,
 * random octets and objects are fetched on top of that. Every answer, of card or reader, passes
 * through answerOf, which logs it and keeps the status for isSilent() and lastStatus().
 * SendProtected wraps SendToCard, so protected commands are logged as they travel.
 */
#include "crypto-ssl/cards/ProfileBase.h"

#include <algorithm>

#include "crypto-ssl/cards/ModuleLog.h"
#include "der/Asn1.h"
#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

constexpr const char* sent = "[data sent to card]";

void logCommand(ByteView command, bool isSecret) {
    if (!isSecret) return WriteModuleLogHex(5, sent, command);
    // Of a secret command just the four header octets are shown, so the command must have at least
    // these.
    WriteModuleLog(5, sent, ": ", CTokHelp::binToHexColon(command.first(4)), ":**");
}

}

CSC_Profile_Base::CSC_Profile_Base(CardType type, std::unique_ptr<CardLink> link)
    : m_cardType(type), m_link(std::move(link)) {}

std::optional<Answer> CSC_Profile_Base::SendToCard(const Apdu& apdu) {
    const Bytes command = apdu.encode();
    if (!m_link || command.empty()) return {};
    logCommand(command, apdu.isSecret());
    return answerOf(m_link->transmit(command), apdu.isAnswerSecret());
}

std::optional<Answer> CSC_Profile_Base::SendProtected(const Apdu& apdu) {
    if (!channel || !channel->protects(apdu)) return SendToCard(apdu);
    const auto answer = SendToCard(channel->protect(apdu));
    auto opened = answer ? channel->open(*answer) : std::nullopt;
    // answerOf has already stored the status of the damaged answer; 0 makes isSilent() report it.
    if (!opened) m_status = 0;  // a damaged answer is none
    return opened;
}

std::optional<Answer> CSC_Profile_Base::TransmitControl(uint32_t code, ByteView input, bool isSecret) {
    if (!m_link) return {};
    if (isSecret)
        WriteModuleLog(5, sent, ": **");
    else
        WriteModuleLogHex(5, sent, input);
    return answerOf(m_link->control(code, input), false);
}

std::optional<Answer> CSC_Profile_Base::answerOf(std::optional<Bytes> received, bool isSecret) {
    constexpr uint8_t moreData = 0x61;
    // Under T=0 a card may answer 61 xx when xx octets wait to be fetched: 61 1A leads to 00 C0 00
    // 00 1A. Callers have made sure that m_link exists.
    if (received && received->size() == 2 && received->front() == moreData && m_link->isT0())
        received = m_link->transmit(Bytes{0x00, 0xC0, 0x00, 0x00, received->back()});
    if (!received || received->size() < 2) {
        m_status = 0;
        m_wasEverSilent = true;
        return {};
    }
    const ByteView status = ByteView(*received).last(2);
    WriteModuleLogHex(5, "[data received from card]", isSecret ? status : ByteView(*received));
    Answer answer;
    // The octets 90 00 become 0x9000. The status is a view into received, so it has to be used
    // before the data is cut and moved away.
    m_status = answer.status = static_cast<uint16_t>(status[0] << 8 | status[1]);
    received->resize(received->size() - 2);
    answer.data = std::move(*received);
    return answer;
}

CSC_Pcsc CSC_Profile_Base::readerFeatures() const {
    return m_link ? CSC_Pcsc(*m_link) : CSC_Pcsc();
}

std::string CSC_Profile_Base::GetReaderSystemName() const {
    return m_link ? m_link->readerSystemName() : "UNKNOWN";
}

std::optional<Bytes> CSC_Profile_Base::GetData(uint8_t p1, uint8_t p2) {
    // The class octet depends on the system: A0 for these StarCos cards, 00 for CardOS and
    // SecCos5. Others get no command at all.
    uint8_t cla = 0x00;
    if (m_cardType == CardType::StarCos35 || m_cardType == CardType::StarCos37DGN ||
        m_cardType == CardType::StarCos37DTrust)
        cla = 0xA0;
    else if (!isCardOS(m_cardType) && m_cardType != CardType::SecCos5)
        return {};
    auto answer = SendToCard({cla, 0xCA, p1, p2, {}, 0});
    if (!answer || !answer->ok()) return {};
    return std::move(answer->data);
}

std::optional<Bytes> CSC_Profile_Base::GetChallange(size_t length) {
    Bytes challenge;
    // Eight octets come at a time: for 20 there are three rounds, and 24 are cut down to 20. An
    // empty answer must end it, or the loop would go on for ever.
    while (challenge.size() < length) {
        const auto answer = SendToCard({0x00, 0x84, 0x00, 0x00, {}, 8});
        if (!answer || !answer->ok() || answer->data.empty()) return {};
        challenge.insert(challenge.end(), answer->data.begin(), answer->data.end());
    }
    challenge.resize(length);
    return challenge;
}

std::string CSC_Profile_Base::GetCardNum() {
    // Nothing keeps the number read earlier, while empty Bytes replace it. readCardNum returns the
    // first when reading fails and the second when the file can't be selected.
    if (auto number = readCardNum()) m_cardNum = std::move(*number);
    return CASN1::toHex(m_cardNum);
}

std::optional<Bytes> CSC_Profile_Base::readCardNum() {
    if (isCardOS(m_cardType)) {
        const auto data = GetData(0x01, 0x81);
        // The number is octets 8 to 15, hence the demand for 16.
        if (!data || data->size() < 16) return {};
        return Bytes(data->begin() + 8, data->begin() + 16);
    }
    const bool isMicardo = m_cardType == CardType::Micardo21;
    if (!SelectPath(isMicardo ? "3F0050155032" : "3F002F02", force | reselect)) return Bytes();
    auto file = ReadFile();
    if (!file) return {};
    if (isMicardo) {
        Bytes serialNumber;
        CASN1::getOctetString(*file, serialNumber);
        return serialNumber;
    }
    if (!isStarCos32OrLater(m_cardType)) return file;
    // The number is the first element of the file.
    if (file->size() < 2 || file->size() < 2u + (*file)[1]) return {};
    // With 0x0A as second octet the file needs 12 octets, and those from 2 to 11 are the number.
    return Bytes(file->begin() + 2, file->begin() + 2 + (*file)[1]);
}

CSC_Profile_Base::PinLength CSC_Profile_Base::GetPinLength() const {
    const auto isOneOf = [&](std::initializer_list<int> subTypes) {
        return std::ranges::find(subTypes, cardSubType) != subTypes.end();
    };
    const CardSystem& system = cardSystem(m_cardType);
    const bool is43 = m_cardType == CardType::CardOS43b;
    // Some subtypes want longer PINs than the system does: 40 at least 5, and 41 too but on
    // CardOS43b alone; 21, 24, 25 and 29 at least 6. cardSubType must be set before, else the
    // limits of the system hold.
    if (is43 || m_cardType == CardType::CardOS44) {
        if (isOneOf({40}) || (is43 && isOneOf({41}))) return {5, system.longestPin};
        if (isOneOf({21, 24, 25, 29})) return {6, system.longestPin};
    }
    return {system.shortestPin, system.longestPin};
}

unsigned CSC_Profile_Base::pathEnd() const {
    const PathEnd end = cardSystem(m_cardType).pathEnd;
    return end == PathEnd::application ? byAID : end == PathEnd::folder ? lastIsDF : 0u;
}

}
