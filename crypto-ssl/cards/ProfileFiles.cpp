// Selecting, reading and writing the files of a card.
#include <algorithm>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/ModuleLog.h"
#include "crypto-ssl/cards/Profile.h"
#include "der/Asn1Base.h"
#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

constexpr uint16_t endOfFile = 0x6282, noCurrentFile = 0x6986, isRecordFile = 0x6981;

using Le = std::optional<uint16_t>;
// Leaves Le out of the command. 0x00 is something else: it asks for as much as a short answer can
// hold.
constexpr Le none{};

// How a system wants SELECT, 00 A4 P1 P2 02 identifier Le (for the master file P1 is 00), and where in the
// answer it tells the length of a file.
struct Dialect {
    CardType type;
    struct {
        uint8_t p2;
        bool byIdentifier;  // else without data
        Le le;
    } master;
    struct {
        uint8_t p1, p2;
        Le le;
    } folder, file;
    // The tag around the whole answer to SELECT, and within it the tag of the object with the
    // length. GetFileLen looks for both.
    uint8_t wrapper, lengthTag;
};

constexpr Dialect dialects[] = {
    // clang-format off
    //                          P2    id     Le      P1    P2    Le      P1    P2    Le
    {CardType::TCOS20,          {0x00, true,  0xFF}, {0x01, 0x00, 0xFF}, {0x02, 0x00, 0xFF}, 0x6F, 0x81},
    {CardType::TCOS30,          {0x04, true,  0xFF}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0xFF}, 0x62, 0x80},
    {CardType::TCOS30V2,        {0x04, true,  0xFF}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0xFF}, 0x62, 0x80},
    {CardType::TCOS30V3,        {0x04, true,  0xFF}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0xFF}, 0x62, 0x80},
    {CardType::CardOS43b,       {0x04, false, 0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::CardOS44,        {0x04, false, 0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::CardOS50,        {0x04, false, 0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::CardOS54,        {0x04, false, 0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::CardOS60,        {0x04, false, 0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::SetCos441,       {0x00, true,  none}, {0x01, 0x00, none}, {0x02, 0x00, none}, 0x6F, 0x81},
    {CardType::SetCos442,       {0x00, true,  none}, {0x09, 0x00, none}, {0x09, 0x00, none}, 0x6F, 0x81},
    {CardType::SecCos5,         {0x00, true,  0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos30,       {0x04, true,  0x00}, {0x01, 0x04, 0x00}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos32,       {0x04, true,  0x00}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos34,       {0x04, true,  0x00}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos35,       {0x04, true,  0x00}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos37DGN,    {0x04, true,  0x00}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::StarCos37DTrust, {0x04, true,  0x00}, {0x01, 0x04, 0xFF}, {0x02, 0x04, 0x00}, 0x62, 0x80},
    {CardType::Micardo21,       {0x00, false, 0x00}, {0x01, 0x00, none}, {0x02, 0x00, none}, 0x6F, 0x85},
    // clang-format on
};

// A type without a row is spoken to like the first one, so TCOS20 has to stay at the top.
const Dialect& dialectOf(CardType type) {
    const Dialect* found = std::ranges::find(dialects, type, &Dialect::type);
    return found == std::end(dialects) ? dialects[0] : *found;
}

const Bytes masterFile{0x3F, 0x00};

}

// Selection

bool CSC_Profile_Base::select(const Apdu& apdu, int tries) {
    // A refusal is tried again as long as tries are left, but silence ends it at once. m_selected
    // changes on success alone, so GetFileLen speaks of the last thing selected.
    for (; tries > 0; --tries) {
        // Only folders and applications are selected through the channel, and only some cards want that.
        const bool isProtected = m_cardType == CardType::CardOS60 && apdu.p1 != 0x02;
        auto answer = isProtected ? SendProtected(apdu) : SendToCard(apdu);
        if (!answer) return false;
        if (!answer->ok()) continue;
        m_selected = std::move(answer->data);
        return true;
    }
    return false;
}

bool CSC_Profile_Base::SCSelectMF() {
    const auto& [p2, byIdentifier, le] = dialectOf(m_cardType).master;
    auto answer = SendToCard({0x00, 0xA4, 0x00, p2, byIdentifier ? masterFile : Bytes(), le});
    // Without an answer the state stays as it was. With one, even a refusal, the path starts at
    // the master file again.
    if (!answer) return false;
    environment.clear();
    m_path = masterFile;
    m_file.clear();
    m_selected = std::move(answer->data);
    return answer->ok();
}

void CSC_Profile_Base::startAnew() {
    environment.clear();
    // With a channel the path stays empty, so it matches no folder and the next SelectPath goes
    // all the way from the start.
    m_path.clear();
    m_file.clear();
    if (!channel) SCSelectMF();  // which goes past the channel, and might end it
}

bool CSC_Profile_Base::selectFolder(ByteView identifier) {
    const auto& [p1, p2, le] = dialectOf(m_cardType).folder;
    const int tries = m_cardType == CardType::TCOS20 ? 3 : 1;
    if (!select({0x00, 0xA4, p1, p2, Bytes(identifier.begin(), identifier.end()), le}, tries)) return false;
    environment.clear();
    // Selecting the current folder again must not lengthen the path: at 3F00DF01, DF01 leaves it
    // alone, while DF02 gives 3F00DF01DF02.
    const bool isAnew = !m_path.empty() && std::ranges::equal(ByteView(m_path).last(2), identifier);
    if (!isAnew) m_path = platform::joined({m_path, identifier});
    m_file.clear();
    return true;
}

bool CSC_Profile_Base::selectFile(ByteView identifier) {
    const auto& [p1, p2, le] = dialectOf(m_cardType).file;
    if (!select({0x00, 0xA4, p1, p2, Bytes(identifier.begin(), identifier.end()), le}, 3)) return false;
    // The environment survives this, since just a change of folder makes the card drop it.
    m_file.assign(identifier.begin(), identifier.end());
    return true;
}

bool CSC_Profile_Base::selectApplication(const Bytes& name) {
    Apdu apdu{0x00, 0xA4, 0x04, 0x04, name};
    int tries = 3;
    switch (m_cardType) {
        case CardType::CardOS60:
            apdu.le = 0x00;
            if (channel) apdu.lengths = Apdu::extendedLengths;
            tries = 1;
            break;
        case CardType::StarCos37DGN:
            apdu.le = 0xFF;
            break;
        case CardType::StarCos37DTrust:
            apdu.p2 = 0x0C;
            break;
        case CardType::TCOS30V2:
            // This system gets the first two octets of the name, D276 for D2760000030102. m_path
            // still takes the full name below, so that SelectPath recognises it.
            apdu.data.resize(std::min<size_t>(name.size(), 2));
            apdu.le = 0xFF;
            break;
        case CardType::TCOS30V3:
            apdu.le = 0x00;
            break;
        default:
            return true;  // knows none
    }
    if (!select(apdu, tries)) return false;
    environment.clear();
    m_path = name;
    m_file.clear();
    return true;
}

bool CSC_Profile_Base::SelectPath(std::string_view path, unsigned how) {
    WriteModuleLog(3, "path: ", path, "   , options : ", how);
    const Bytes target = hexTextToOctets(normalisePath(path));
    if (target.size() < 2) return false;
    if (how & byAID) {
        // An application that is selected already is left alone unless both flags are given; one
        // of them isn't enough.
        if ((how & force) && (how & reselect)) {
            if (!SCSelectMF()) return false;
        } else if (target == m_path) {
            return true;
        }
        return selectApplication(target);
    }
    // Each step of a path takes two octets, so an odd number can't be one.
    if (target.size() % 2) return false;
    if ((how & force) && !SCSelectMF()) return false;
    // A view into target, as are the steps taken from it, so target must outlive the loop.
    ByteView rest = toSelect(target, how);
    // The master file was selected just now and needn't be again: 3F00DF01C000 goes on with DF01,
    // then C000.
    if ((how & force) && rest.size() > 2 && std::ranges::equal(rest.first(2), masterFile))
        rest = rest.subspan(2);
    while (!rest.empty()) {
        const ByteView identifier = rest.first(2);
        rest = rest.subspan(2);
        const bool isMaster = std::ranges::equal(identifier, masterFile);
        const bool isFolder = !rest.empty() || (how & lastIsDF);
        // A failed step ends the walk, and m_path keeps the folders reached so far.
        if (isMaster ? SCSelectMF() : isFolder ? selectFolder(identifier) : selectFile(identifier)) continue;
        WriteModuleLog(3, "Error while selecting ", isMaster ? "MF" : isFolder ? "DF" : "EF");
        return false;
    }
    return true;
}

// What is left of a path when the steps are taken off that the card has made already.
ByteView CSC_Profile_Base::toSelect(ByteView target, unsigned how) {
    const ByteView last = target.last(2), nothing;
    const ByteView step = how & reselect ? last : nothing;
    // A path of one step names the current file without its folder.
    if (std::ranges::equal(target, m_file)) return step;
    const ByteView folder = how & lastIsDF ? target : target.first(target.size() - 2);
    // With 3F00DF01 and C000 selected, 3F00DF01C000 leaves nothing to do, or C000 with reselect;
    // 3F00DF01C500 leaves C500. 3F00DF02C000 lies in another folder and is returned whole, so it
    // is walked from the master file on.
    if (!std::ranges::equal(folder, m_path)) return target;
    if (how & lastIsDF) {
        m_file.clear();
        return step;
    }
    return std::ranges::equal(last, m_file) ? step : last;
}

std::string CSC_Profile_Base::GetCurrFilePath() const {
    return CTokHelp::binToHex(platform::joined({m_path, m_file}));
}

// Reading

int CSC_Profile_Base::GetFileLen() const {
    const Dialect& dialect = dialectOf(m_cardType);
    // These mix objects with other data, so that each octet may begin one.
    const bool isMixed = m_cardType == CardType::TCOS30V2 || m_cardType == CardType::TCOS30V3;
    const ByteView told = m_selected;
    // 0 stands for an unknown length, and ReadFileOffset then returns empty content without asking
    // the card.
    if (told.size() <= 5 || told[0] != dialect.wrapper) return 0;
    // Starts behind the outer header, which has three octets if its length is written as 81 xx. In
    // 62 04 80 02 05 10 the object at 2 has the tag 80 and two octets, so the length is 0x0510 or
    // 1296. Otherwise the loop jumps over a whole object, or moves by one octet on mixed answers.
    for (size_t at = told[1] == 0x81 ? 3 : 2; at + 2 <= told.size(); at += isMixed ? 1 : 2u + told[at + 1]) {
        const size_t size = told[at + 1];
        if (told[at] != dialect.lengthTag || size > 4 || at + 2 + size > told.size()) continue;
        uint16_t length = 0;
        for (const uint8_t octet : told.subspan(at + 2, size))
            length = static_cast<uint16_t>(length << 8 | octet);
        return length;
    }
    return 0;
}

Answer CSC_Profile_Base::readBinary(size_t offset, size_t length) {
    // The top bit of P1 has to stay clear, because a set one makes the card take P1 for a short
    // file identifier.
    const auto p1 = static_cast<uint8_t>(offset >> 8 & 0x7F), p2 = static_cast<uint8_t>(offset);
    return SendToCard({0x00, 0xB0, p1, p2, {}, static_cast<uint16_t>(length)}).value_or(Answer());
}

std::optional<Bytes> CSC_Profile_Base::ReadFileOffset(size_t offset, size_t length) {
    // READ BINARY reaches as far as 15 bits do.
    const size_t size = std::min(GetFileLen(), 0x8000), chunk = config().blockSize;
    // The length is limited before it is added, so SIZE_MAX can't overflow: offset 4 in a file of
    // 1300 ends at 1300. An offset beyond the file gives empty content.
    const size_t end = offset < size ? offset + std::min(length, size - offset) : offset;
    Bytes content;
    while (offset + content.size() < end) {
        const size_t at = offset + content.size(), wanted = std::min(chunk, end - at);
        Answer answer = readBinary(at, wanted);
        // The card has lost its current file, so it is selected again and the block asked for once
        // more. The copy is needed because selectFile writes to m_file while it reads the
        // identifier.
        if (answer.status == noCurrentFile && !m_file.empty() && selectFile(Bytes(m_file)))
            answer = readBinary(at, wanted);
        // Records know no offsets: offset and length are dropped, and all records come back.
        if (answer.status == isRecordFile && content.empty()) return readRecords();
        // Any other error gives up the blocks read before, so a caller never gets a part of a file
        // as if it were whole.
        if (!answer.ok() && answer.status != endOfFile) return {};
        content.insert(content.end(), answer.data.begin(), answer.data.end());
        // An empty block must end the loop too, since at would no longer move.
        if (answer.status == endOfFile || answer.data.empty()) break;
    }
    return content;
}

std::optional<Bytes> CSC_Profile_Base::ReadRecord(int number) {
    // P2 04 makes P1 the number of the record, counted from 1.
    auto answer = SendToCard({0x00, 0xB2, static_cast<uint8_t>(number), 0x04, {}, 0});
    if (!answer || (!answer->ok() && answer->status != endOfFile)) return {};
    return std::move(answer->data);
}

std::optional<Bytes> CSC_Profile_Base::readRecords() {
    Bytes content;
    for (int number = 1; number < 255; ++number) {
        const auto record = ReadRecord(number);
        // A record that can't be read marks the end of the file, but if it is the first, nothing
        // could be read.
        if (!record) return number == 1 ? std::nullopt : std::optional(content);
        // The two octets of the header are left out; a shorter record adds nothing.
        content.insert(content.end(), record->begin() + std::min<size_t>(record->size(), 2), record->end());
    }
    return content;
}

// Writing

bool CSC_Profile_Base::UpdateFile(ByteView content) {
    // UPDATE BINARY reaches as far as 15 bits do.
    if (content.size() > 0x8000) return false;
    const size_t chunk = config().blockSize;
    for (size_t at = 0; at < content.size(); at += chunk) {
        // The limit above keeps at below 0x8000, so the top bit of P1 stays clear without a mask.
        // Empty content sends no command and succeeds.
        const auto p1 = static_cast<uint8_t>(at >> 8), p2 = static_cast<uint8_t>(at);
        const ByteView part = content.subspan(at, std::min(chunk, content.size() - at));
        const auto answer = SendToCard({0x00, 0xD6, p1, p2, Bytes(part.begin(), part.end())});
        if (!answer || !answer->ok()) return false;
    }
    return true;
}

}
