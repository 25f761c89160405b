/*
 * Reads the /Index ranges of a trailer and renews its /ID.
 */
#include "pdf/PdfTrailer.h"

#include "der/Asn1.h"
#include "der/MessageDigest.h"
#include "der/TokHelp.h"
#include "pdf/Numbers.h"
#include "pdf/PdfHelper.h"
#include "platform/Bytes.h"

namespace {
// The digits of a literal or hexadecimal string.
std::string hexDigits(std::string_view text) {
    // Both kinds end as hex digits: "(AB)" becomes 4142, while "<4142>" just loses its brackets.
    if (text.starts_with('<')) return std::string(CPdfHelper::StripBrackets(text, '<', '>'));
    std::string bytes(text.substr(1, text.size() - 2));
    CTokHelp::unescapeLiteralString(bytes);
    return CASN1::toHex(platform::bytesOf(bytes));
}
}

void CPdfTrailer::SetIndex(std::string_view arrayText) {
    m_index.clear();
    arrayText = CPdfHelper::StripBrackets(arrayText, '[', ']');
    while (true) {
        // Pairs are read until a number is missing: "[0 5 10 2]" gives {0, 5} and {10, 2}.
        const auto first = numbers::take(arrayText);
        const auto count = numbers::take(arrayText);
        if (!first || !count) break;
        m_index.push_back({*first, *count});
    }
}

void CPdfTrailer::UpdateID(std::string_view update) {
    std::string_view text = CPdfHelper::StripBrackets(m_id, '[', ']');
    text.remove_prefix(CPdfHelper::SkipWhitespaces(text));
    const auto permanent = CPdfHelper::ReadString(text);
    // Without a readable first identifier, m_id stays as it is.
    if (!permanent) return;
    m_id =
        "[ <" + hexDigits(*permanent) + "> <" + hexDigest(HashNumber::md5, platform::bytesOf(update)) + "> ]";
}
