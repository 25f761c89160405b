#pragma once

#include <string>
#include <string_view>

namespace CordelCryptoSSL {

// What people read: prompts, messages and the names of PINs, in the language of the settings. UTF-8.
const char* GetModuleText(int id);
// The same with a name in its place.
std::string GetModuleText(int id, std::string_view name);

}
