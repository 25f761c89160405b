#include <algorithm>

#include "pdf/PdfHelper.h"

std::string CPdfHelper::CreateLiteralEscapeSeq(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (c == '(' || c == ')' || c == '\\') result += '\\';
        result += c;
    }
    return result;
}

std::string CPdfHelper::RemoveLiteralEscapeSeq(std::string_view text) {
    std::string result(text);
    std::erase(result, '\\');
    return result;
}

bool CPdfHelper::IsEscSequence(std::string_view text) {
    return text.size() > 1 && text[0] == '\\' && std::string_view("()\\bfnrt").find(text[1]) != text.npos;
}
