#pragma once

#include <string>

#include "apiext/src/Setting.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

// What a bare signature is wanted for: a digest, or data that is still to be digested.
class CSignHashInput {
public:
    CSignHashInput() = default;
    CSignHashInput(platform::ByteView data, int hashAlgorithm, int padding)
        : m_data(data.begin(), data.end()) {
        SetHashAlgorithm(hashAlgorithm);
        SetRASSignatuePadding(padding);
    }

    platform::ByteView GetDataValue() const { return m_data; }
    bool IsRASSignatuePadding() const { return GetRASSignatuePadding() != 0; }

    // False unless the file is as long as a digest of this algorithm, which a negative number doesn't ask
    // for.
    bool LoadFromFile(const std::string& path, int hashAlgorithm);

    // 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512, 4 RIPEMD-160, 5 MD5
    CONFIG_SETTING(int, GetHashAlgorithm, SetHashAlgorithm, 1);
    CONFIG_SETTING(int, GetRASSignatuePadding, SetRASSignatuePadding, 0);

private:
    platform::Bytes m_data;
};

class CSignHashResult {
public:
    void AssignData(platform::ByteView signature) { m_signature.assign(signature.begin(), signature.end()); }
    const platform::Bytes& GetSignatureData() const { return m_signature; }
    bool SaveToFile(const std::string& path) const;  // false, and no file, without a signature

private:
    platform::Bytes m_signature;
};

}
