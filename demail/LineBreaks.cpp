/*
 * Copies text line by line and completes bare LFs, so "a\nb" becomes "a\r\nb"; a CR without an LF
 * stays as it is.
 */
#include "demail/LineBreaks.h"

std::string checkCRLF(std::string_view text, char& previous) {
    std::string result;
    result.reserve(text.size() + text.size() / 32);
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        result += line;
        // An empty line keeps the old value, so an LF that opens a piece still sees the CR that
        // closed the last one.
        if (!line.empty()) previous = line.back();
        text.remove_prefix(line.size());
        if (text.empty()) break;
        if (previous != '\r') result += '\r';
        result += previous = '\n';
        text.remove_prefix(1);
    }
    return result;
}
