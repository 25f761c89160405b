#include <algorithm>

#include "der/Asn1.h"
#include "der/TokHelp.h"
#include "pdf/PdfHelper.h"
#include "platform/Bytes.h"

std::string_view CPdfHelper::Trim(std::string_view text) {
    numbers::skipSpace(text);
    return text.substr(0, text.find_last_not_of(numbers::Space) + 1);
}

std::string_view CPdfHelper::StripBrackets(std::string_view text, char open, char close) {
    text = Trim(text);
    if (text.starts_with(open)) text.remove_prefix(1);
    if (text.ends_with(close)) text.remove_suffix(1);
    return text;
}

std::string_view CPdfHelper::StripReferenceArray(std::string_view text) {
    const size_t open = text.find('[');
    const size_t close = text.find(']', std::min(open, text.size()));
    return close == text.npos ? std::string_view() : text.substr(open, close - open + 1);
}

std::string CPdfHelper::StringToHex(std::string_view digits) {
    std::string bytes;
    bytes.reserve(digits.size() / 2 + 1);
    bool isHigh = true;
    for (const char c : digits) {
        if (!CTokHelp::isHexDigit(c)) continue;
        const int value = c <= '9' ? c - '0' : (c & 7) + 9;
        if (isHigh) {
            bytes += static_cast<char>(value << 4);
        } else {
            bytes.back() = static_cast<char>(bytes.back() | value);
        }
        isHigh = !isHigh;
    }
    return bytes;
}

size_t CPdfHelper::getSeqLength(std::string_view bytes) {
    return CASN1::Cursor(platform::bytesOf(bytes)).length();
}

uint32_t CPdfHelper::getStreamValue(std::string_view bytes) {
    uint32_t value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<uint8_t>(byte);
    return value;
}

std::optional<std::string> CPdfHelper::TransformxRef(std::string data, int predictor, size_t columns) {
    if (predictor == 1) return data;
    if ((predictor != 2 && predictor != 12) || columns == 0) return std::nullopt;
    if (predictor == 2) {  // each byte as its difference from the one before it
        for (size_t i = 0; i < data.size(); ++i)
            if (i % columns > 0) data[i] = static_cast<char>(data[i] + data[i - 1]);
        return data;
    }
    // Each row begins with the number of its PNG filter; the rows are decoded in place.
    const size_t rows = data.size() / (columns + 1);
    for (size_t row = 0; row < rows; ++row) {
        const char filter = data[row * (columns + 1)];
        const auto* in = reinterpret_cast<const uint8_t*>(data.data()) + row * (columns + 1) + 1;
        auto* out = reinterpret_cast<uint8_t*>(data.data()) + row * columns;
        for (size_t i = 0; i < columns; ++i) {
            const int left = i > 0 ? out[i - 1] : 0;
            const int up = row > 0 ? out[i - columns] : 0;
            const int upLeft = row > 0 && i > 0 ? out[i - columns - 1] : 0;
            int prediction = 0;
            switch (filter) {
                case 0:
                    break;
                case 1:
                    prediction = left;
                    break;
                case 2:
                    prediction = up;
                    break;
                case 3:
                    prediction = (left + up) / 2;
                    break;
                case 4: {
                    const int estimate = left + up - upLeft;
                    const int toLeft = std::abs(estimate - left);
                    const int toUp = std::abs(estimate - up);
                    const int toUpLeft = std::abs(estimate - upLeft);
                    prediction = toLeft <= toUp && toLeft <= toUpLeft ? left : toUp <= toUpLeft ? up : upLeft;
                    break;
                }
                default:
                    return std::nullopt;
            }
            out[i] = static_cast<uint8_t>(in[i] + prediction);
        }
    }
    data.resize(rows * columns);
    return data;
}
