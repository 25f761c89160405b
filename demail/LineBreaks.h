#pragma once

#include <string>
#include <string_view>

// Puts a CR before each LF that lacks one, as messages travel and their digests are made with CR LF. A text
// may come in pieces: `previous` is the character before this one and becomes the last of it.
std::string checkCRLF(std::string_view text, char& previous);
