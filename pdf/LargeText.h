#pragma once

#include <cstddef>
#include <string>

// Makes room for a whole document. Asks for large memory pages: touching 100 MB in small ones for the first
// time takes longer than everything else that is done with them.
void reserveLarge(std::string& text, size_t size);
