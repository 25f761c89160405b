#include "der/Asn1.h"

#include "der/OidNames.h"
#include "der/TextEncoding.h"
#include "der/TokHelp.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace {

void appendNumber(std::string& text, int value, size_t width) {
    const std::string digits = std::to_string(value);
    if (digits.size() < width) text.append(width - digits.size(), '0');
    text += digits;
}

struct Moment {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
};

// Reads as many fields as there are digits; the others stay 0.
Moment readTime(const CASN1::Cursor& time) {
    const auto content = time.content();
    const char* position = reinterpret_cast<const char*>(content.data());
    const char* end = position + content.size();
    const auto take = [&](int digits) {
        int value = 0;
        if (end - position < digits) return 0;
        const auto [stop, error] = std::from_chars(position, position + digits, value);
        position = error == std::errc() && stop == position + digits ? stop : end;
        return position == stop && value > 0 ? value : 0;
    };
    Moment m;
    if (time.tag() == CASN1::UtcTime) {
        m.year = take(2);
        m.year += m.year < 50 ? 2000 : 1900;
    } else {
        m.year = take(4);
    }
    for (int Moment::*field : {&Moment::month, &Moment::day, &Moment::hour, &Moment::minute, &Moment::second})
        m.*field = take(2);
    return m;
}

bool isText(const CASN1::Cursor& c) {
    switch (c.tag()) {
        case CASN1::Utf8String:
        case CASN1::PrintableString:
        case CASN1::Ia5String:
        case CASN1::T61String:
        case CASN1::BmpString:
            return true;
        default:
            return false;
    }
}

int lookUp(std::string_view dotted, std::span<const std::pair<std::string_view, int>> rows) {
    for (const auto& [oid, number] : rows)
        if (oid == dotted) return number;
    return 0;
}

}  // namespace

std::string CASN1::getNameText(Cursor name) {
    const uint8_t* limit = name.end();
    std::string text;
    bool first = true;
    const auto separate = [&] {
        if (!first) text += ", ";
        first = false;
    };

    if (name.tag() == Sequence) name.into();
    if (name.tagClass() == 0x80) {  // GeneralNames
        for (; name.tagClass() == 0x80 && name.before(limit); name.next()) {
            separate();
            text += getContentText(name);
        }
        return text;
    }
    // One walk through sets, attributes and values: behind the last value stands the next attribute or set.
    while (name.tag() == Set && name.before(limit)) {
        name.into();
        while (name.tag() == Sequence && name.before(limit)) {
            name.into();
            separate();
            if (name.tag() == ObjectIdentifier) text += getOIDDescrOrOID(oidToText(name)) + "=";
            name.next();
            if (name.tag() == Sequence) name.into();
            for (first = true; isText(name) && name.before(limit); name.next()) {
                separate();
                if (name.tag() == BmpString) {
                    const std::u16string value = getBmpText(name);
                    text += utf16ToUtf8(value.substr(0, value.find(u'\0')));
                } else {
                    text += getContentText(name);
                }
            }
        }
    }
    return text;
}

std::string CASN1::getContentText(const Cursor& element) {
    const auto content = element.content();
    return std::string(content.begin(), std::find(content.begin(), content.end(), 0));
}

std::string CASN1::getDateText(const Cursor& time, char separator) {
    const Moment m = readTime(time);
    std::string text;
    appendNumber(text, m.day, 2);
    text += separator;
    appendNumber(text, m.month, 2);
    text += separator;
    appendNumber(text, m.year, 4);
    return text;
}

std::string CASN1::getDateTimeText(const Cursor& time) {
    const Moment m = readTime(time);
    std::string text;
    appendNumber(text, m.year, 4);
    for (const int field : {m.month, m.day, m.hour, m.minute, m.second}) appendNumber(text, field, 2);
    return text;
}

std::u16string CASN1::getBmpText(const Cursor& bmpString) {
    return utf16FromBytes(bmpString.content());
}

std::string CASN1::toHex(std::span<const uint8_t> bytes) {
    return CTokHelp::binToHex(bytes, "0123456789ABCDEF");
}

std::string CASN1::contentToHex(const Cursor& element) {
    return toHex(element.content());
}

std::string CASN1::bitStringToHex(const Cursor& element) {
    const auto content = element.content();
    return content.empty() ? std::string() : toHex(content.subspan(1));
}

std::string CASN1::oidToText(const Cursor& oid) {
    return oidContentToText(oid.content());
}

std::string CASN1::oidContentToText(std::span<const uint8_t> content) {
    if (content.empty() || content.back() & 0x80) return {};
    std::string text;
    uint64_t number = 0;
    for (const uint8_t octet : content) {
        if (number >> 57) return {};
        number = number << 7 | (octet & 0x7F);
        if (octet & 0x80) continue;
        if (text.empty()) {  // the first number holds two arcs
            const uint64_t top = std::min<uint64_t>(number / 40, 2);
            text = std::to_string(top);
            number -= top * 40;
        }
        text += "." + std::to_string(number);
        number = 0;
    }
    return text;
}

std::string CASN1::getOIDDescr(std::string_view dotted) {
    const auto row = std::ranges::find(oidNames, dotted, &OidName::dotted);
    return row == std::end(oidNames) ? std::string() : std::string(row->name);
}

std::string CASN1::getOIDDescrOrOID(std::string_view dotted) {
    std::string name = getOIDDescr(dotted);
    return name.empty() ? std::string(dotted) : name;
}

int CASN1::getExtensionType(std::string_view dotted) {
    static constexpr std::pair<std::string_view, int> types[] = {
        {"2.5.29.35", 1},               // authority key identifier
        {"2.5.29.14", 2},               // subject key identifier
        {"2.5.29.15", 3},               // key usage
        {"2.5.29.31", 4},               // CRL distribution points
        {"1.3.6.1.5.5.7.1.1", 5},       // authority information access
        {"2.5.29.32", 6},               // certificate policies
        {"1.3.6.1.5.5.7.1.3", 7},       // QC statements
        {"1.3.36.8.3.8", 10},           // restriction
        {"1.3.36.8.3.15", 10},          // additional information
        {"2.5.29.17", 12},              // subject alternative name
        {"2.5.29.18", 13},              // issuer alternative name
        {"1.3.6.1.5.5.7.48.1.5", 16},   // OCSP no check
        {"2.16.840.1.113730.1.2", 17},  // certificate base URL
        {"2.16.840.1.113730.1.8", 18},  // CA policy URL
        {"2.5.29.37", 19},              // extended key usage
        {"1.3.36.8.3.3", 20},           // admission
        {"1.3.36.8.3.6", 21},           // ICCSN
    };
    return lookUp(dotted, types);
}

int CASN1::getAttributeType(std::string_view dotted) {
    static constexpr std::pair<std::string_view, int> types[] = {
        {"1.3.36.8.3.1", 1},    // date of certificate generation
        {"1.3.36.8.3.4", 2},    // monetary limit
        {"0.4.0.1862.1.2", 2},  // QC limit value
        {"1.3.36.8.3.2", 3},    // procuration
        {"1.3.36.8.3.3", 4},    // admission
        {"1.3.36.8.3.5", 5},    // declaration of majority
        {"1.3.36.8.3.6", 7},    // ICCSN
        {"1.3.36.8.3.8", 8},    // restriction
        {"1.3.36.8.3.15", 8},   // additional information
        {"2.5.29.9", 9},        // subject directory attributes
    };
    return lookUp(dotted, types);
}
