/*
 * Talks to smart cards through PC/SC: lists the readers, recognises a card by its answer to reset,
 * and reads, checks and writes what the key tool needs. Commands go through Transmit, which sends
 * only to the two TCOS types and turns a failure into status 0. m_folder records the selected
 * folders and lets SelectPath skip them; m_selected keeps the last file's description, from which
 * ReadFile takes the size, so SelectPath comes before ReadFile. WriteTerminalKey selects nothing
 * itself and works in the folder that VerifyPin left selected, so a right PIN has to come first.
 */
#include "cardkeytool/SmartCard.h"

#include <algorithm>
#include <cstdio>

#include "platform/TerminalKey.h"

using platform::Bytes, platform::ByteView;

namespace {

constexpr uint16_t masterFile = 0x3F00;
enum Select : uint8_t { Master = 0, Folder = 1, File = 2 };

struct Row {
    CSmartCard::Type type;
    const char* name;
    Bytes atr;
    // Counted from 0. The values that `atr` has at these places don't matter, as `matches` passes
    // over them.
    std::vector<size_t> changing = {};  // octets that differ from card to card
};

const Row rows[] = {
    {CSmartCard::TCOS20,
     "T-COS 2.0",
     {0x3B, 0xBA, 0x96, 0x00, 0x81, 0x31, 0x86, 0x5D, 0x00, 0x64, 0x05, 0x00, 0x02, 0x03, 0x31, 0x80, 0x90,
      0x00, 0x00},
     {11, 18}},
    {CSmartCard::TCOS30, "T-COS 3.0", {0x3B, 0xBF, 0x96, 0x00, 0x81, 0x31, 0xFE, 0x5D,
                                       0x00, 0x64, 0x04, 0x11, 0x03, 0x01, 0x31, 0xC0,
                                       0x73, 0xF7, 0x01, 0xD0, 0x00, 0x90, 0x00, 0x7D}},
    {CSmartCard::Micardo,
     "Micardo",
     {0x3B, 0x6F, 0x00, 0xFF, 0x00, 0x68, 0xD2, 0x76, 0x00, 0x00, 0x28, 0xFF, 0x05, 0x1E, 0x31, 0x80, 0x00,
      0x90, 0x00}},
    {CSmartCard::CardOS43,
     "CardOS",
     {0x3B, 0xF2, 0x98, 0x00, 0xFF, 0xC1, 0x10, 0x31, 0xFE, 0x55, 0xC8, 0x04, 0x12}},
    {CSmartCard::CardOS44,
     "CardOS",
     {0x3B, 0xF2, 0x18, 0x00, 0x02, 0xC1, 0x0A, 0x31, 0xFE, 0x58, 0xC8, 0x08, 0x74}},
};

bool matches(const Row& row, ByteView atr) {
    if (atr.size() != row.atr.size()) return false;
    for (size_t i = 0; i < atr.size(); ++i)
        if (atr[i] != row.atr[i] && !std::ranges::count(row.changing, i)) return false;
    return true;
}

}

std::vector<std::string> ListReaders() {
    std::vector<std::string> readers;
    SCARDCONTEXT context = 0;
    if (::SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &context) != SCARD_S_SUCCESS) return {};
    char* names = nullptr;  // one after the other, each with its zero octet; an empty one ends them
    DWORD length = SCARD_AUTOALLOCATE;
    if (::SCardListReaders(context, nullptr, reinterpret_cast<char*>(&names), &length) == SCARD_S_SUCCESS) {
        // For A, 0, B, 0, 0 this yields A and B: the step is the length of the name just added
        // plus its zero octet.
        for (const char* name = names; *name; name += readers.back().size() + 1) readers.emplace_back(name);
        ::SCardFreeMemory(context, names);
    }
    ::SCardReleaseContext(context);
    return readers;
}

CSmartCard::CSmartCard(const std::string& reader) {
    if (::SCardEstablishContext(SCARD_SCOPE_USER, nullptr, nullptr, &m_context) != SCARD_S_SUCCESS ||
        ::SCardConnect(m_context, reader.c_str(), SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1,
                       &m_card, &m_protocol) != SCARD_S_SUCCESS)
        return;
    BYTE atr[MAX_ATR_SIZE];
    DWORD length = sizeof atr;
    if (::SCardStatus(m_card, nullptr, nullptr, nullptr, nullptr, atr, &length) != SCARD_S_SUCCESS) return;
    // The type has to be known before SelectFolder, as Transmit sends nothing to an unknown card.
    // With no match it stays Unknown.
    for (const Row& row : rows)
        if (matches(row, {atr, length})) m_type = row.type;
    SelectFolder(masterFile);
}

CSmartCard::~CSmartCard() {
    // The card goes before the context it was opened in; a handle that is still 0 was never
    // opened.
    if (m_card) ::SCardDisconnect(m_card, SCARD_LEAVE_CARD);
    if (m_context) ::SCardReleaseContext(m_context);
}

const char* CSmartCard::GetCardTypeName() const {
    const Row* row = std::ranges::find(rows, m_type, &Row::type);
    return row == std::end(rows) ? "unknown card" : row->name;
}

CSmartCard::Answer CSmartCard::Transmit(ByteView command) {
    // The others are only recognised.
    if (m_type != TCOS20 && m_type != TCOS30) return {};
    // Room for 256 octets of data and two of status; 90 and 00 at the end become 0x9000.
    BYTE received[258];
    DWORD length = sizeof received;
    const auto* protocol = m_protocol == SCARD_PROTOCOL_T0 ? SCARD_PCI_T0 : SCARD_PCI_T1;
    if (::SCardTransmit(m_card, protocol, command.data(), command.size(), nullptr, received, &length) !=
            SCARD_S_SUCCESS ||
        length < 2)
        return {};
    return {Bytes(received, received + length - 2), received[length - 2] << 8 | received[length - 1]};
}

CSmartCard::Answer CSmartCard::Select(uint8_t what, uint16_t identifier) {
    // TCOS 3.0 is asked for the file's description in another form, which ReadFile then expects in
    // a 62 wrapper instead of 6F.
    const uint8_t p2 = what != Master && m_type == TCOS30 ? 0x04 : 0x00;
    return Transmit(Bytes{0x00, 0xA4, what, p2, 0x02, static_cast<uint8_t>(identifier >> 8),
                          static_cast<uint8_t>(identifier), 0xFF});
}

bool CSmartCard::SelectFolder(uint16_t identifier) {
    constexpr int tries = 3, notFound = 0x6A82;
    if (identifier == masterFile) {
        m_folder = {masterFile};
        return Select(Master, masterFile).ok();
    }
    // Only "not found" is worth another go, after a return to the master file; any other status
    // decides at once.
    for (int i = 0; i < tries; ++i) {
        const Answer answer = Select(Folder, identifier);
        if (answer.ok()) m_folder.push_back(identifier);
        if (answer.status != notFound) return answer.ok();
        SelectFolder(masterFile);
    }
    return false;
}

// Only what isn't selected yet. The last identifier is a file.
bool CSmartCard::SelectPath(std::vector<uint16_t> path) {
    // With 3F00 selected, the path 3F00 DF01 C000 shrinks to DF01 C000, so one folder and the file
    // are left to select. The last identifier stays even if m_folder covers the whole path.
    const auto [known, rest] = std::ranges::mismatch(m_folder, path);
    // A path one longer than m_folder that leaves it on the way is walked from its start: with
    // 3F00 and some other folder selected, 3F00 DF01 C000 is taken whole.
    const bool isFileOfOther = path.size() == m_folder.size() + 1 && known != m_folder.end();
    if (!isFileOfOther) path.erase(path.begin(), std::min(rest, path.end() - 1));
    if (path.size() == 1 && path[0] == masterFile) return SelectFolder(masterFile);
    for (; path.size() > 1; path.erase(path.begin()))
        if (!SelectFolder(path[0])) return false;
    Answer answer = Select(File, path[0]);
    m_selected = std::move(answer.data);
    return answer.ok();
}

Bytes CSmartCard::ReadFile() {
    const uint8_t wrapper = m_type == TCOS30 ? 0x62 : 0x6F, lengthTag = m_type == TCOS30 ? 0x80 : 0x81;
    constexpr int endOfFile = 0x6282;
    size_t size = 0;
    // The entries follow the two octets of the wrapper, each as tag, length and content; 80 02 01
    // 00 gives 256 octets on TCOS 3.0. Without such an entry the size stays 0 and nothing is read.
    if (m_selected.size() >= 6 && m_selected[0] == wrapper)
        for (size_t at = 2; at + 4 <= m_selected.size(); at += 2u + m_selected[at + 1])
            if (m_selected[at] == lengthTag && m_selected[at + 1] == 2)
                size = static_cast<size_t>(m_selected[at + 2] << 8 | m_selected[at + 3]);

    Bytes content;
    // Offsets have 15 bits in this command, hence the limit. Blocks are 128 octets: a file of 300
    // is asked for at 0, 128 and 256.
    while (content.size() < std::min<size_t>(size, 0x8000)) {
        const Answer part = Transmit(Bytes{0x00, 0xB0, static_cast<uint8_t>(content.size() >> 8),
                                           static_cast<uint8_t>(content.size()), 0x80});
        if (!part.ok() && part.status != endOfFile) return {};
        content.insert(content.end(), part.data.begin(), part.data.end());
        // An empty part would otherwise repeat the same offset for ever.
        if (part.status == endOfFile || part.data.empty()) break;
    }
    return content;
}

std::string CSmartCard::GetSerialNumber() {
    constexpr size_t length = 19;
    std::string number;
    if (SelectPath({masterFile, 0x2F02})) {
        const Bytes content = ReadFile();
        // Skips the first two octets; ten more give 20 digits, of which 19 are kept.
        for (size_t i = 2; i < content.size() && number.size() < length; ++i) {
            char digits[3];
            std::snprintf(digits, sizeof digits, "%02x", content[i]);
            number += digits;
        }
    }
    SelectFolder(masterFile);
    return number.empty() ? std::string(length, '0') : number.substr(0, length);
}

bool CSmartCard::IsTerminalKeyPresent() {
    const Bytes own = platform::terminalModulus();
    // An empty modulus is refused first, because comparing nothing would come out as equal.
    if (own.empty() || !SelectFolder(masterFile) || !SelectPath({masterFile, 0x4500})) return false;
    const Answer record = Transmit(Bytes{0x00, 0xB2, 0x05, 0x04, 0x00});
    return record.data.size() >= own.size() && std::equal(own.begin(), own.end(), record.data.begin());
}

CSmartCard::PinState CSmartCard::GetPinState() {
    SelectPath({masterFile, 0x2F02});
    // Without PIN data the command only asks for the state and uses up no try. 63C2 means two
    // left, 63C0 none.
    const int status = Transmit(Bytes{0x00, 0x20, 0x00, 0x00}).status;
    if ((status & 0xFFF0) == 0x63C0) {
        const int tries = status & 0x0F;
        return {tries ? PinState::Usable : PinState::Blocked, tries};
    }
    switch (status) {
        case 0:
            return {PinState::NoAnswer, {}};
        case 0x9000:
            return {PinState::Usable, 3};
        case 0x6985:
            return {PinState::Initial, {}};
        case 0x6983:
        case 0x6984:
            return {PinState::Blocked, 0};
        default:
            return {PinState::Usable, {}};
    }
}

bool CSmartCard::VerifyPin(const std::string& pin) {
    // The length has to fit into the one octet before the PIN. Folder DF01 stays selected for
    // WriteTerminalKey.
    if (pin.size() > 255 || !SelectFolder(masterFile) || !SelectPath({masterFile, 0xDF01, 0xC000}))
        return false;
    return Transmit(platform::joined({Bytes{0x00, 0x20, 0x00, 0x00, static_cast<uint8_t>(pin.size())},
                                      platform::bytesOf(pin)}))
        .ok();
}

bool CSmartCard::WriteTerminalKey() {
    // The fixed lengths below fit a modulus of 128 octets: ten before it, 128 and the five of the
    // exponent make 143, the 8F in the header.
    const Bytes modulus = platform::terminalModulus();
    if (m_type != TCOS30 || modulus.empty()) return false;
    // The cards want this length of the template (89), one more than its objects have.
    return Transmit(platform::joined({Bytes{0x00, 0x22, 0x81, 0xA4, 0x8F, 0x83, 0x01, 0x77, 0x7F, 0x49, 0x81,
                                            0x89, 0x81, 0x81, 0x80},
                                      modulus, Bytes{0x82, 0x03, 0x01, 0x00, 0x01}}))
        .ok();
}
