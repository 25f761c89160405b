#include "der/Asn1Base.h"

#include "der/TextEncoding.h"
#include "der/TokHelp.h"

#include <charconv>
#include <ctime>

#include "platform/Bytes.h"
#include "platform/Time.h"

void CAsn1Base::load(std::span<const uint8_t> encoding) {
    m_data.assign(encoding.begin(), encoding.end());
    if (m_data.empty() || !decode()) m_status = Broken;
}

bool CAsn1Base::begin(CASN1::Cursor& cursor, int tag) {
    cursor = CASN1::Cursor(m_data);
    if (cursor.tag() != tag) return fail();
    m_elementLength = static_cast<int>(cursor.length());
    return true;
}

bool CAsn1Base::fail() {
    m_status = Broken;
    return false;
}

std::vector<uint8_t> hexTextToOctets(std::string_view hex) {
    std::string digits;
    for (const char c : hex)
        if (c != ' ' && c != ':') digits += c;
    return CTokHelp::hexToBin(digits);
}

bool CAsn1_BitString::decode() {
    CASN1::Cursor c;
    return begin(c, CASN1::BitString);
}

std::span<const uint8_t> CAsn1_BitString::getValue() const {
    return CASN1::getBitStringValue(cursor()).bits;
}

CAsn1_OctetString CAsn1_OctetString::of(std::span<const uint8_t> value) {
    return CAsn1_OctetString(std::span<const uint8_t>(
        CASN1::encodeElement(CASN1::OctetString, {value}, CASN1::Lengths::Steps128)));
}

bool CAsn1_OctetString::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::OctetString)) return false;
    m_tag = CASN1::OctetString;
    return true;
}

CAsn1_Int::CAsn1_Int(int32_t value) : CAsn1Base(CASN1::Integer), m_value(value) {
    encode();
}

bool CAsn1_Int::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Integer)) return false;
    m_value = CASN1::getIntValue(c);
    return true;
}

bool CAsn1_Int::encode() {
    m_data = CASN1::encodeInt(m_value);
    return true;
}

CAsn1_Oid::CAsn1_Oid(std::string dotted, std::string name)
    : CAsn1Base(CASN1::ObjectIdentifier), m_text(std::move(dotted)), m_name(std::move(name)) {
    encode();
}

bool CAsn1_Oid::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::ObjectIdentifier)) return false;
    m_elementLength = static_cast<int>(c.content().size());
    m_text = CASN1::oidToText(c);
    m_name = CASN1::getOIDDescr(m_text);
    return true;
}

bool CAsn1_Oid::encode() {
    std::vector<uint32_t> arcs;
    arcs.reserve(m_text.size() / 2 + 1);
    const char* position = m_text.data();
    const char* const end = position + m_text.size();
    while (true) {
        uint32_t arc = 0;
        const auto [stop, error] = std::from_chars(position, end, arc);
        if (error != std::errc()) return false;
        arcs.push_back(arc);
        if (stop == end) break;
        if (*stop != '.') return false;
        position = stop + 1;
    }
    if (arcs.size() < 3 || arcs[0] > 2 || arcs[1] > 39) return false;

    std::vector<uint8_t> content;
    content.reserve(5 * arcs.size());
    content.push_back(static_cast<uint8_t>(40 * arcs[0] + arcs[1]));
    for (size_t i = 2; i < arcs.size(); ++i) {
        int shift = 28;
        while (shift && !(arcs[i] >> shift)) shift -= 7;
        for (; shift; shift -= 7) content.push_back(static_cast<uint8_t>(0x80 | (arcs[i] >> shift & 0x7F)));
        content.push_back(arcs[i] & 0x7F);
    }
    m_data = CASN1::encodeElement(CASN1::ObjectIdentifier, {content});
    return true;
}

namespace {

enum class Zone { Utc, Local };

int64_t readUtcTime(const CASN1::Cursor& time, Zone zone) {
    const size_t length = time.content().size();
    if (length < 11 || length > 19) return 0;
    const std::string digits = CASN1::getDateTimeText(time);
    const auto field = [&](size_t start, size_t count) { return std::stoi(digits.substr(start, count)); };
    std::tm calendar{};
    calendar.tm_year = field(0, 4) - 1900;
    calendar.tm_mon = field(4, 2) - 1;
    calendar.tm_mday = field(6, 2);
    calendar.tm_hour = field(8, 2);
    calendar.tm_min = field(10, 2);
    calendar.tm_sec = field(12, 2);
    return zone == Zone::Utc ? platform::fromUtc(calendar) : platform::fromLocal(calendar);
}

}  // namespace

CAsn1_UtcTime::CAsn1_UtcTime(int64_t secondsSince1970) : CAsn1Base(CASN1::UtcTime), m_time(secondsSince1970) {
    encode();
}

CAsn1_UtcTime CAsn1_UtcTime::fromLocalText(std::string_view text) {
    const auto element = CASN1::encodeElement(CASN1::UtcTime, {platform::bytesOf(text)});
    return CAsn1_UtcTime(readUtcTime(CASN1::Cursor(element), Zone::Local));
}

bool CAsn1_UtcTime::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::UtcTime)) return false;
    m_time = readUtcTime(c, Zone::Utc);
    return true;
}

bool CAsn1_UtcTime::encode() {
    const std::tm calendar = platform::utcTime(m_time);
    uint8_t text[14];
    strftime(reinterpret_cast<char*>(text), sizeof text, "%y%m%d%H%M%SZ", &calendar);
    m_data = CASN1::encodeElement(CASN1::UtcTime, {std::span(text, 13)});
    return true;
}

bool CAsn1_GeneralizedTime::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::GeneralizedTime)) return false;
    m_text = CASN1::getDateTimeText(c);
    return true;
}

bool CAsn1_IA5String::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::Ia5String)) return false;
    m_text = CASN1::getContentText(c);
    return true;
}

bool CAsn1_BmpString::decode() {
    CASN1::Cursor c;
    if (!begin(c, CASN1::BmpString)) return false;
    m_text = utf16ToWindows1252(CASN1::getBmpText(c));
    return true;
}
