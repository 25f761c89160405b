#include "apiext/src/FileHash.h"

#include <algorithm>
#include <memory>

#include "apiext/src/MessageDigest.h"
#include "apiext/src/Text.h"
#include "der/Asn1.h"
#include "platform/Files.h"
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
    const std::string path = text::path(file);
    logger.info("entering CFileHash::getRawHash(file=", path, ", algo=", algorithm, ")");
    const auto digest = makeDigest(algorithm);
    if (!digest) return std::nullopt;
    bool isEmpty = true;
    const bool whole = platform::readPieces(path, [&](platform::ByteView piece) {
        digest->AddData(piece.data(), int(piece.size()));
        isEmpty = false;
        return true;
    });
    if (!whole || isEmpty) return std::nullopt;
    std::vector<unsigned char> hash(size_t(digest->GetDigestLength()));
    digest->FinalDigest(hash.data());
    return hash;
}

wxString CFileHash::getHashString(const wxString& file, int algorithm) const {
    const auto hash = getRawHash(file, algorithm);
    const wxString hex = hash ? bin2Hex(hash->data(), int(hash->size())) : wxString();
    if (hash) logger.debug("hash value = ", text::utf8(hex));
    return hex;
}

wxString CFileHash::bin2Hex(const void* data, int count) const {
    return CASN1::toHex({static_cast<const uint8_t*>(data), size_t(std::max(count, 0))});
}

}
