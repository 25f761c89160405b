#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "pdf/FormfieldInfo.h"
#include "pdf/PdfLockInfo.h"

class CPdf;

// Where and how a signature appears in a document, and how much room its value gets.
// Texts are ISO-8859-1 or UTF-8, as the caller has them.
struct CPdfSignature {
    int page = 0;          // from 0; outside the document: the last one
    int positionCode = 0;  // how x and y are measured
    int x = 0;
    int y = 0;
    int width = 0;  // visible with a width and a height above 0
    int height = 0;
    std::string reason;
    std::string location;
    std::string signerName;
    std::string date;         // "D:20240115120000+01'00'"
    size_t reservedSize = 0;  // bytes for the signature value
    bool adobeLayers = false;
    bool background = false;  // draws the image, which must open
    std::string backgroundPath;
    std::span<const FormfieldInfo_tag> lines;  // the text of the appearance
    std::optional<CPdfLockInfo> lock;          // forbids later changes
    bool ignoreTransparency = false;
    std::optional<std::string> contact;

    bool IsVisible() const { return width > 0 && height > 0; }
};

// Signs one document in two steps: reserves room in an update of the file, and writes the output when the
// caller has signed the bytes around that room.
class CPdfSign {
public:
    // 0 or a code of PdfError.h. The input is never changed.
    int SignPDFFile(const std::string& path, const CPdfSignature& signature);

    // What the signature covers: the output without the signature value. Empty until reserved.
    std::string_view GetPreparedBytes() const { return m_prepared; }
    // Where the value goes, from its "<" to its ">".
    size_t GetContentsPosition() const { return m_contentsPosition; }

    // 0 or PdfError::notWritten; then there is no new output.
    int SaveSignature(const std::string& outputPath, std::span<const uint8_t> value) const;
    // A grey frame that a word processor drew to show where the signature belongs.
    struct Placeholder {
        int page = 0;              // from 0
        std::array<int, 4> box{};  // x, y, width and height
    };
    // Finds the last one: 0 or an error. Nothing when there is none.
    static int TryFindOOField(const CPdf& pdf, std::optional<Placeholder>& found);
    // The value as hexadecimal text of the full reserved width; empty when it is too long.
    static std::string buildSignContent(std::span<const uint8_t> value, size_t reservedSize);
    // What follows the room for a value in prepared bytes of this size: they say themselves where it is, and
    // how large. Any other numbers would put the value into the midst of something else.
    static std::string TextBehindRoom(uint64_t position, uint64_t reservedSize, uint64_t preparedSize);

private:
    std::string m_prepared;
    size_t m_contentsPosition = 0;
    size_t m_reservedSize = 0;
};
