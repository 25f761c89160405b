#include "apiext/src/FileHash.h"

#include <fstream>
#include <memory>

#include "apiext/src/Text.h"
#include "der/MessageDigest.h"
#include "platform/Log.h"

namespace cordelapi::hash {

namespace {

const platform::Logger logger("CordelAPIExt.CFileHash");

std::unique_ptr<IMessageDigest> makeDigest(int algorithm) {
    switch (algorithm) {
        case 0:
            return std::make_unique<CMD5>();
        case 1:
        case 2:
        case 3:
        case 4:
            return std::make_unique<CSHA>(algorithm - 1);
        case 5:
        case 6:
            return std::make_unique<CRIPEMD>(algorithm - 5);
        default:
            return nullptr;
    }
}

}

std::optional<std::vector<unsigned char>> CFileHash::getRawHash(const wxString& file, int algorithm) const {
    logger.info("entering CFileHash::getRawHash(file=", text::utf8(file), ", algo=", algorithm, ")");
    const auto digest = makeDigest(algorithm);
    if (!digest) return std::nullopt;
    std::ifstream stream(text::path(file), std::ios::binary);
    std::vector<char> block(64 * 1024);
    bool empty = true;
    while (stream) {
        stream.read(block.data(), std::streamsize(block.size()));
        const auto count = size_t(stream.gcount());
        if (count == 0) break;
        digest->AddData({reinterpret_cast<const uint8_t*>(block.data()), count});
        empty = false;
    }
    if (stream.bad()) logger.error("critical error while hashing ", text::utf8(file));
    if (empty || stream.bad()) return std::nullopt;
    return digest->finish();
}

wxString CFileHash::getHashString(const wxString& file, int algorithm) const {
    const auto hash = getRawHash(file, algorithm);
    return hash ? bin2Hex(hash->data(), int(hash->size())) : wxString();
}

wxString CFileHash::bin2Hex(const void* data, int count) const {
    const char digits[] = "0123456789ABCDEF";
    const auto* bytes = static_cast<const unsigned char*>(data);
    std::string hex;
    for (int i = 0; i < count; ++i) hex.append({digits[bytes[i] >> 4], digits[bytes[i] & 15]});
    return hex;
}

}
