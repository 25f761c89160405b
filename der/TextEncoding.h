#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Character sets that texts of certificates and documents come in. What Windows-1252 lacks becomes the
// nearest plain letter, "Żółty" "Zólty", so that such texts can be compared; where there is none, and for a
// lone surrogate, '?'.
void appendWindows1252(std::string& text, char32_t c);
std::string utf16ToUtf8(std::u16string_view text);
std::string utf16ToWindows1252(std::u16string_view text);
std::string utf8ToWindows1252(std::string_view text);
// The character set of texts in PDFs that name none.
std::string utf8ToPdfDocEncoding(std::string_view text);
std::u16string windows1252ToUtf16(std::string_view text);
std::u16string utf16FromBytes(std::span<const uint8_t> bigEndian);
