#pragma once
// Small settings outside the configuration file: a machine-wide and a per-user store, each one text file
// ("[key]" lines, below them name = 12 or name = "text"). Numbers and texts are kept apart.
// What the machine's store lacks comes from the settings that these libraries were installed with, whatever
// program uses them: xml/settings.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

enum class Hive { machine, user };

// Only the lowest byte of a number counts: 300 reads as 44. Of a text it is the first character.
std::optional<uint8_t> readNumber(Hive hive, std::string_view key, std::string_view name);
std::optional<std::string> readText(Hive hive, std::string_view key, std::string_view name);

// Always to the user's store.
bool writeNumber(std::string_view key, std::string_view name, uint32_t value);
bool writeText(std::string_view key, std::string_view name, std::string_view value);

// For tests; the usual places are /etc/quillmark/settings and quillmark/settings in the settings home.
void setHiveFile(Hive hive, const std::filesystem::path& file);

}
