#include "demail/LineBreaks.h"

#include <vector>

std::string withCrLf(std::string_view text, char& previous) {
    std::string result;
    result.reserve(text.size() + text.size() / 32);
    for (const char c : text) {
        if (c == '\n' && previous != '\r') result += '\r';
        result += c;
        previous = c;
    }
    return result;
}

bool hasOnlyCrLf(std::istream& stream) {
    std::vector<char> block(1 << 16);
    char previous = 0;
    while (stream.read(block.data(), std::ssize(block)), stream.gcount() > 0) {
        for (const char c : std::string_view(block.data(), static_cast<size_t>(stream.gcount()))) {
            if ((c == '\n') != (previous == '\r')) return false;
            previous = c;
        }
    }
    return previous != '\r';
}
