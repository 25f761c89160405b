#pragma once

#include <istream>
#include <string>
#include <string_view>

// Messages travel with CR LF at the end of each line, and their digests are made of that form.

/// Puts a CR before each LF that lacks one. A text may come in pieces: `previous` is the character before
/// this one and becomes the last of it.
std::string withCrLf(std::string_view text, char& previous);

/// Whether all line breaks up to the end of the stream are CR LF.
bool hasOnlyCrLf(std::istream& stream);
