#include "tests/lab/VirtualCard.h"

#include <algorithm>

#include "platform/Certificates.h"
#include "tests/lab/Lab.h"

namespace lab {

namespace {

constexpr uint16_t done = 0x9000, notFound = 0x6A82, unknownCommand = 0x6D00, notAllowed = 0x6982,
                   wrongPin = 0x6300, blocked = 0x6983, wrongOffset = 0x6B00, noRecord = 0x6A83,
                   isRecordFile = 0x6981, noFile = 0x6986;

}

Bytes fromHex(const std::string& text) {
    Bytes bytes;
    std::string digits;
    for (const char c : text)
        if (c != ' ') digits += c;
    for (size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes.push_back(static_cast<uint8_t>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    return bytes;
}

std::string toHex(ByteView bytes) {
    std::string text;
    for (const uint8_t octet : bytes) {
        text += "0123456789ABCDEF"[octet >> 4];
        text += "0123456789ABCDEF"[octet & 15];
    }
    return text;
}

Bytes VirtualCard::status(uint16_t word, ByteView data) {
    Bytes answer(data.begin(), data.end());
    answer.push_back(static_cast<uint8_t>(word >> 8));
    answer.push_back(static_cast<uint8_t>(word));
    return answer;
}

std::vector<std::string> VirtualCard::commands() const {
    const std::lock_guard lock(m_mutex);
    return m_commands;
}

void VirtualCard::forget() {
    const std::lock_guard lock(m_mutex);
    m_commands.clear();
}

Bytes VirtualCard::answer(ByteView octets) {
    const std::lock_guard lock(m_mutex);
    const std::string& hex = m_commands.emplace_back(toHex(octets));
    for (const auto& [start, reply] : answers)
        if (hex.starts_with(start)) return fromHex(reply);
    if (octets.size() < 4) return status(unknownCommand);

    Command command{octets[0], octets[1], octets[2], octets[3], {}, 0};
    ByteView body = octets.subspan(4);
    const size_t width = body.size() > 2 && body[0] == 0 ? 2 : 1;
    if (width == 2) body = body.subspan(1);
    const auto take = [&] {
        size_t value = 0;
        for (size_t i = 0; i < width; ++i) value = value << 8 | body[i];
        body = body.subspan(width);
        return value;
    };
    if (body.size() > width) {
        const size_t length = take();
        if (length > body.size()) return status(0x6700);
        command.data.assign(body.begin(), body.begin() + length);
        body = body.subspan(length);
    }
    if (body.size() == width) {
        command.le = take();
        if (!command.le) command.le = width == 1 ? 0x100 : 0x10000;
    }

    return perform(command);
}

Bytes VirtualCard::perform(const Command& command) {
    if (auto reply = handle(command)) return *reply;
    switch (command.ins) {
        case 0xA4:
            return select(command);
        case 0xB0:
        case 0xB2:
            return read(command);
        default:
            return status(unknownCommand);
    }
}

Bytes VirtualCard::select(const Command& command) {
    const std::string name = toHex(command.data);
    const auto exists = [&](const std::string& folder) {
        const auto isBelow = [&](const auto& entry) {
            return entry.first.size() > folder.size() && entry.first.starts_with(folder);
        };
        return std::ranges::any_of(files, isBelow) || std::ranges::any_of(records, isBelow);
    };
    const std::string path = m_folder + name;
    if (command.p1 == 0x04) {
        const auto found = applications.find(name);
        if (found == applications.end()) return status(notFound);
        m_folder = found->second;
        m_file.clear();
    } else if (command.p1 == 0x00) {
        m_folder = "3F00";
        m_file.clear();
    } else if (command.p1 != 0x01 && (files.contains(path) || records.contains(path))) {
        m_file = path;
    } else if (command.p1 != 0x02 && exists(path)) {
        m_folder = path;
        m_file.clear();
    } else {
        return status(notFound);
    }

    const size_t size = files.contains(m_file) ? files[m_file].size() : records.contains(m_file) ? 1 : 0;
    const auto high = static_cast<uint8_t>(size >> 8), low = static_cast<uint8_t>(size);
    const Bytes told = oldStyle ? Bytes{0x6F, 0x0B, 0x81, 2, high, low, 0x85, 2, high, low, 0x82, 1, 1}
                                : Bytes{0x62, 0x07, 0x80, 2, high, low, 0x82, 1, 1};
    return status(done, told);
}

Bytes VirtualCard::read(const Command& command) const {
    if (const auto found = records.find(m_file); found != records.end()) {
        if (command.ins == 0xB0) return status(isRecordFile);
        const auto& list = found->second;
        return command.p1 && command.p1 <= list.size() ? status(done, list[command.p1 - 1])
                                                       : status(noRecord);
    }
    const auto found = files.find(m_file);
    if (found == files.end()) return status(noFile);
    const ByteView file = found->second;
    const size_t offset = command.p1 << 8 | command.p2;
    if (offset > file.size()) return status(wrongOffset);
    return status(done, file.subspan(offset, std::min(command.le, file.size() - offset)));
}

SignatureCard::SignatureCard(const std::string& atr, const std::string& label) : VirtualCard(atr) {
    Bytes info = fromHex("30 2E 02 01 00 04 08 01 02 03 04 05 06 07 08 80 19");
    info.insert(info.end(), label.begin(), label.end());
    const Bytes flags = fromHex("03 02 04 10");
    info.insert(info.end(), flags.begin(), flags.end());
    info[1] = static_cast<uint8_t>(info.size() - 2);
    files["3F0001045032"] = info;
    files["3F0001030201"] = get().der("rsa");
    files["3F0001010001"] = {};  // the key's folder
}

std::optional<Bytes> SignatureCard::handle(const Command& command) {
    switch (command.header()) {
        case 0xCA01:
            return status(done, fromHex("00 00 00 00 00 00 00 00 01 02 03 04 05 06 07 08"));
        case 0x2000:
            return command.p2 == 0x87 && m_folder == "3F000101" ? verify(command.data) : status(0x6A88);
        case 0x22F3:
            m_environment = command.p2;
            return status(done);
        case 0x2A9E:
            return m_folder == "3F000101" ? sign(command.data) : status(0x6A88);
        default:
            return {};
    }
}

Bytes SignatureCard::verify(const Bytes& given) {
    if (!m_triesLeft) return status(blocked);
    m_isVerified = platform::textOf(given) == pin;
    m_triesLeft = m_isVerified ? 3 : m_triesLeft - 1;
    return status(m_isVerified ? done : wrongPin);
}

Bytes SignatureCard::sign(const Bytes& digest) {
    using platform::HashAlg;
    if (!std::exchange(m_isVerified, false)) return status(notAllowed);
    const HashAlg hash = m_environment == 0x1B   ? HashAlg::sha512
                         : m_environment == 0x1A ? HashAlg::sha384
                                                 : HashAlg::sha256;
    const auto key = platform::CertStore::open("MY")->key(rsa);
    const auto signature = key->sign(platform::Pad::pss, hash, digest);
    return signature ? status(done, *signature) : status(0x6A80);
}

}
