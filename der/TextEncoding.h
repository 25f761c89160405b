#pragma once

#include <string>
#include <string_view>

// Character sets that DER texts come in. A lone surrogate, and a character that Windows-1252 lacks, become
// '?'.
std::string utf16ToUtf8(std::u16string_view text);
std::string utf16ToWindows1252(std::u16string_view text);
std::string utf8ToWindows1252(std::string_view text);
