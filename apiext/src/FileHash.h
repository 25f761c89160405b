#pragma once

#include <wx/string.h>

#include <optional>
#include <vector>

namespace cordelapi::hash {

// Digest of a file: 0 MD5, 1 SHA-1, 2 SHA-256, 3 SHA-384, 4 SHA-512, 5 RIPEMD-128, 6 RIPEMD-160.
// An unknown algorithm, an unreadable and an empty file have none.
class CFileHash {
public:
    std::optional<std::vector<unsigned char>> getRawHash(const wxString& file, int algorithm) const;
    wxString getHashString(const wxString& file, int algorithm) const;  // upper-case hexadecimal
    wxString bin2Hex(const void* data, int count) const;
};

}
