/*
 * Reads BER and DER elements in place and writes new ones. A cursor stands on one element of a
 * buffer and moves to the next one or into its content; the functions for certificates are fixed
 * walks made of such moves. A cursor of length 0 stands for no element, and moves from it fail
 * without reading, so a walk can be written without a check after each step. Cursors and the spans
 * they give point into the caller's buffer, which has to outlive them.
 */
#include "der/Asn1.h"

#include "platform/Algorithms.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>
#include <utility>

namespace {

constexpr int MaxNesting = 64;  // of elements of indefinite length

struct Extent {
    size_t header = 0;
    size_t total = 0;  // 0: no whole element
    bool indefinite = false;
};

Extent measure(const uint8_t* data, const uint8_t* end);

// Runs over the elements inside one of indefinite length up to its own end-of-contents octets.
size_t measureIndefinite(const uint8_t* data, const uint8_t* end) {
    const uint8_t* position = data;
    // Counts the open elements of indefinite length, the outermost included, as the run starts at
    // its header. Counting replaces recursion here, so deep nesting costs no stack. In 30 80 02 01
    // 05 00 00 the depth becomes 1, the INTEGER is passed over as a whole, and the two zeros close
    // the element with a total of 7.
    int depth = 0;
    while (end - position >= 2) {
        if (position[0] == 0 && position[1] == 0) {
            position += 2;
            if (--depth == 0) return static_cast<size_t>(position - data);
        } else if (position[1] == 0x80) {
            position += 2;
            if (++depth > MaxNesting) return 0;
        } else {
            // An element of definite length is skipped whole, so zeros in its content are not
            // taken for end-of-contents octets.
            const Extent inner = measure(position, end);
            if (!inner.total) return 0;
            position += inner.total;
        }
    }
    return 0;
}

Extent measure(const uint8_t* data, const uint8_t* end) {
    const size_t available = data ? static_cast<size_t>(end - data) : 0;
    if (available < 2) return {};
    const uint8_t first = data[1];
    // Has to come before the long form, as 0x80 would otherwise be read as a length of no octets.
    if (first == 0x80) return {2, measureIndefinite(data, end), true};

    size_t header = 2;
    size_t content = first;
    if (first > 0x80) {
        const size_t count = first & 0x7F;
        header += count;
        if (count > 4 || available < header) return {};
        content = 0;
        // The length is big-endian: 04 82 01 00 has two length octets, which makes a header of 4,
        // a content of 256 and a total of 260.
        for (size_t i = 2; i < header; ++i) content = content << 8 | data[i];
    }
    // Compared by subtraction, which cannot wrap, as the header is known to fit by now.
    if (content > available - header) return {};
    return {header, header + content, false};
}

}  // namespace

CASN1::Cursor::Cursor(const uint8_t* data, const uint8_t* bufferEnd) : m_data(data), m_bufferEnd(bufferEnd) {
    const Extent extent = measure(data, bufferEnd);
    // The length is kept in 32 bits; a larger one would be cut and point into the middle of the
    // element.
    if (extent.total > UINT32_MAX) return;
    m_length = static_cast<uint32_t>(extent.total);
    m_header = static_cast<uint8_t>(extent.header);
    m_indefinite = extent.indefinite;
}

std::span<const uint8_t> CASN1::Cursor::content() const {
    if (!m_length) return {};
    // With indefinite length the last two octets are the end-of-contents mark and not content.
    return element().subspan(m_header, m_length - m_header - (m_indefinite ? 2 : 0));
}

int CASN1::Cursor::tag() const {
    const int octet = identifier();
    // For universal tags the constructed bit is dropped, so 0x30 gives 0x10. The other classes
    // keep the whole octet: 0xA0 stays 0xA0 and differs from 0x80.
    return octet & 0xC0 ? octet : octet & 0x1F;
}

// Knows the end of the buffer but not that of the enclosing element, so after the last child it
// goes on to whatever follows the parent. Callers that list children have to note the parent's end
// first; some walks below rely on this to leave a structure.
bool CASN1::Cursor::next() {
    if (!m_length) return false;
    const uint8_t* following = end();
    // The end-of-contents octets of an enclosing element of indefinite length
    if (m_length - m_header > 2 && m_bufferEnd - following >= 2 && following[0] == 0 && following[1] == 0)
        following += 2;
    *this = Cursor(following, m_bufferEnd);
    // What follows the last element may be padding.
    if (m_length && (*m_data == 0x00 || *m_data == 0xFF)) m_length = 0;
    return m_length != 0;
}

bool CASN1::Cursor::into() {
    if (!m_length) return false;
    const std::span<const uint8_t> inside = content();
    const size_t skipped = *m_data == BitString ? 1 : 0;  // the octet of unused bits
    if (inside.size() <= skipped) {
        // An empty element can be entered, but the cursor then has length 0 and next() cannot lead
        // on from it.
        m_data = inside.data() + inside.size();
        m_length = 0;
        return true;
    }
    *this = Cursor(inside.data() + skipped, m_bufferEnd);
    // The child was measured against the end of the buffer, so one that claims more than its
    // parent holds is rejected here. The result stays true: it says that there was something to
    // enter, not that a child was found.
    if (m_length > inside.size() - skipped) m_length = 0;
    return true;
}

CASN1::Cursor CASN1::getCertField(std::span<const uint8_t> certificate, int field) {
    Cursor c(certificate);
    c.into();
    c.into();  // the part to be signed
    // The version stands in an explicit tag and is left out in version 1 certificates. An INTEGER
    // in first place is therefore already the serial number, and there is no version to give.
    if (c.tag() != Integer) {
        if (field == VersionField) return c;
        c.next();
    } else if (field == VersionField) {
        return {};
    }
    // These fields are mandatory and come in this order, so counting steps is enough and their
    // tags are not looked at.
    for (const int fixed : {SerialNumberField, SignatureAlgorithmField, IssuerField, ValidityField,
                            SubjectField, PublicKeyField}) {
        if (field == fixed) return c;
        c.next();
    }
    constexpr std::pair<int, int> optional[] = {
        {IssuerUniqueIdField, 1}, {SubjectUniqueIdField, 2}, {ExtensionsField, 3}};
    for (const auto& [code, number] : optional) {
        // Optional fields are recognised by their context tag and passed over only when present.
        // The cursor given stands on the tag itself; the value is one step inside.
        if (field == code) return c.isContext(number) ? c : Cursor();
        if (c.isContext(number)) c.next();
    }
    return {};
}

namespace {

enum class Step { Take, Over, Stay };

// Looks at up to three optional elements of a list; true when one was taken.
template <typename Decide>
bool scan(CASN1::Cursor& c, const uint8_t* limit, Decide decide) {
    // Stay does not move the cursor, so the same element is looked at again until the three rounds
    // are over. When all were passed over, the cursor has left the list and stands on what comes
    // after it.
    for (int i = 0; i < 3 && c.before(limit); ++i) {
        const Step step = decide(c);
        if (step == Step::Take) return true;
        if (step == Step::Over) c.next();
    }
    return false;
}

Step takeOrPass(bool wanted) {
    return wanted ? Step::Take : Step::Over;
}

}  // namespace

// Holder and issuer come in several forms (version 1 and 2, with and without explicit tags); all are
// accepted.
CASN1::Cursor CASN1::getAttrCertField(std::span<const uint8_t> certificate, int field) {
    Cursor c(certificate);
    if (c.tag() != Sequence) return {};
    c.into();
    c.into();
    if (c.tag() == Integer) {
        if (field == VersionField) return c;
        c.next();
    }
    if (c.isContext(0)) {  // the holder as an explicitly tagged identifier of its certificate
        c.into();
        c.into();
        const uint8_t* limit = c.end();
        c.into();
        const bool found = scan(c, limit, [&](const Cursor& e) {
            if (e.isContext(4)) return takeOrPass(field == IssuerField);
            return e.isContext(0) || e.isContext(1) ? Step::Over : Step::Stay;
        });
        // The names have been passed over by now, so the cursor stands on the serial number that
        // follows them.
        if (found || field == HolderSerialField) return c;
        c.next();
    }

    if (c.tag() != Sequence) return {};
    // If nothing is taken from this list, the scan runs out of it and the checks below go on with
    // the element behind it.
    const uint8_t* limit = c.end();
    c.into();
    if (scan(c, limit, [&](const Cursor& e) {
            if (e.isContext(1) || e.isContext(4)) return takeOrPass(field == SubjectField);
            return e.isContext(0) || e.isContext(2) ? Step::Over : Step::Stay;
        }))
        return c;

    if (c.isContext(0)) {  // the issuer of version 2
        limit = c.end();
        c.into();
        if (scan(c, limit, [&](const Cursor& e) {
                if (e.tag() == Sequence) return takeOrPass(field == IssuerField);
                return e.isContext(0) || e.isContext(1) ? Step::Over : Step::Stay;
            }))
            return c;
    }

    if (c.tag() != Sequence) return {};
    if (field == SignatureAlgorithmField) return c;
    c.next();
    if (c.tag() != Integer) return {};
    for (const int fixed : {SerialNumberField, ValidityField, AttributesField}) {
        if (field == fixed) return c;
        c.next();
    }
    const auto leads = [&](int tag) {  // the element itself, or the first one inside a SEQUENCE
        // Works on a copy, so looking inside does not move the cursor of the walk.
        Cursor inner = c;
        if (inner.tag() == Sequence) inner.into();
        return inner.tag() == tag;
    };
    if (field == AttrCertIssuerUniqueIdField) return leads(BitString) ? c : Cursor();
    if (leads(BitString)) c.next();
    // Without extensions the cursor may already stand on the signature algorithm outside the
    // signed part. That SEQUENCE begins with an OID and not with a SEQUENCE, so it is not mistaken
    // for them.
    return field == ExtensionsField && leads(Sequence) ? c : Cursor();
}

CASN1::Cursor CASN1::getCmsField(std::span<const uint8_t> message, int field) {
    if (field != ContentTypeField) return {};
    Cursor c(message);
    c.into();
    return c;
}

std::span<const uint8_t> CASN1::getTbsCertificate(std::span<const uint8_t> certificate) {
    Cursor c(certificate);
    c.into();
    // Includes the header of the element, as the signature of a certificate is made over its
    // complete encoding.
    return c.element();
}

int CASN1::countSequences(Cursor list) {
    // Taken before entering, so that a SEQUENCE behind the list is not counted. 30 04 30 00 30 00
    // gives 2, and a cursor on anything but a SEQUENCE gives 0.
    const uint8_t* limit = list.end();
    if (list.tag() == Sequence) list.into();
    int count = 0;
    for (; list.tag() == Sequence && list.before(limit); list.next()) ++count;
    return count;
}

int CASN1::getIntValue(const Cursor& integer) {
    uint32_t value = 0;
    // Big-endian, so 01 00 gives 256. No content gives 0, and of more than four octets the last
    // four remain.
    for (const uint8_t octet : integer.content()) value = value << 8 | octet;
    return static_cast<int>(value);
}

bool CASN1::getBool(const Cursor& boolean) {
    const auto content = boolean.content();
    // Any octet other than zero means true, as BER allows; a missing or empty element is false.
    return !content.empty() && content[0] != 0;
}

std::vector<uint8_t> CASN1::encodeHeader(uint8_t identifier, uint64_t length, Lengths lengths) {
    constexpr int mostOctets = 4;
    if (length >> 8 * mostOctets) throw std::length_error("an element is too long");
    std::vector<uint8_t> out;
    out.reserve(2 + mostOctets);
    // The constructed bit is added just for these two bare tag numbers. Other identifiers are
    // written as given, so a constructed context tag has to bring the bit along, as 0xA0 does.
    const bool isConstructed = identifier == Sequence || identifier == Set;
    out.push_back(isConstructed ? identifier | 0x20 : identifier);
    if (length < 0x80) {
        out.push_back(static_cast<uint8_t>(length));
        return out;
    }
    // The step decides how soon another length octet is spent. A length of 128 is 81 80 with a
    // step of 256 but 82 00 80 with 128; measure() reads both alike. Encodings that are hashed or
    // compared depend on this choice.
    const uint64_t step = lengths == Lengths::Der ? 256 : lengths == Lengths::Steps128 ? 128 : 255;
    int octets = 1;
    for (uint64_t rest = length / step; rest && octets < mostOctets; rest /= step) ++octets;
    out.push_back(static_cast<uint8_t>(0x80 | octets));
    while (octets--) out.push_back(static_cast<uint8_t>(length >> 8 * octets));
    return out;
}

std::vector<uint8_t> CASN1::encodeElement(uint8_t identifier,
                                          std::initializer_list<std::span<const uint8_t>> parts,
                                          Lengths lengths) {
    size_t length = 0;
    for (const auto& part : parts) length += part.size();
    std::vector<uint8_t> out = encodeHeader(identifier, length, lengths);
    out.reserve(out.size() + length);
    for (const auto& part : parts) out.insert(out.end(), part.begin(), part.end());
    return out;
}

std::vector<uint8_t> CASN1::encodeInt(int64_t value) {
    std::array<uint8_t, 8> octets;
    for (int i = 0; i < 8; ++i) octets[i] = static_cast<uint8_t>(value >> 8 * (7 - i));
    const uint8_t sign = value < 0 ? 0xFF : 0x00;
    size_t first = 0;
    // A leading octet is dropped when the next one still shows the sign.
    while (first < 7 && octets[first] == sign && (octets[first + 1] & 0x80) == (sign & 0x80)) ++first;
    return encodeElement(Integer, {std::span(octets).subspan(first)});
}

namespace {

// Looks at direct children only and compares the whole identifier octet, the constructed bit
// included.
CASN1::Cursor findChild(std::span<const uint8_t> sequence, int identifier) {
    CASN1::Cursor c(sequence);
    if (c.identifier() != 0x30) return {};
    const uint8_t* limit = c.end();
    for (c.into(); c.before(limit); c.next())
        if (c.identifier() == identifier) return c;
    return {};
}

bool findText(std::span<const uint8_t> sequence, int identifier, std::string& text) {
    const CASN1::Cursor found = findChild(sequence, identifier);
    // Without a match the text keeps its old value. An element that is there but empty clears it
    // and still counts as found.
    if (found) text.assign(found.content().begin(), found.content().end());
    return bool(found);
}

}  // namespace

bool CASN1::getUtf8String(std::span<const uint8_t> sequence, std::string& text) {
    return findText(sequence, Utf8String, text);
}

bool CASN1::getContextString(std::span<const uint8_t> sequence, std::string& text) {
    return findText(sequence, 0x80, text);
}

bool CASN1::getOctetString(std::span<const uint8_t> sequence, std::vector<uint8_t>& value) {
    constexpr size_t offset = 28, length = 16;
    if (const Cursor found = findChild(sequence, OctetString)) {
        value.assign(found.content().begin(), found.content().end());
        return true;
    }
    if (sequence.size() >= offset + length && sequence[1] != 0) {
        const auto fixed = sequence.subspan(offset, length);
        value.assign(fixed.begin(), fixed.end());
    }
    return false;
}

CASN1::BitStringValue CASN1::getBitStringValue(const Cursor& bitString) {
    const auto content = bitString.content();
    if (bitString.tag() != BitString || content.empty()) return {};
    // The first content octet tells how many bits of the last one are unused; it is handed out
    // separately and is not part of the value.
    return {content.subspan(1), content[0]};
}

CASN1::BitStringValue CASN1::getCertSignatureValue(std::span<const uint8_t> certificate) {
    Cursor c(certificate);
    c.into();
    // Inside a certificate the signed part comes first, then the algorithm, then the signature, so
    // two steps lead there.
    c.next();
    c.next();
    return getBitStringValue(c);
}

int CASN1::getCertSignatureKind(std::span<const uint8_t> certificate) {
    Cursor algorithm = getCertField(certificate, SignatureAlgorithmField);
    algorithm.into();
    const std::string oid = oidToText(algorithm);
    constexpr int pss = 7;
    // This OID does not tell the digest, which stands in the parameters, so it gets a number of
    // its own before the table is searched.
    if (oid == platform::rsaPssOid) return pss;
    // Digests without an RSA signature OID have a null pointer there, which must not reach the
    // comparison.
    for (const auto& digest : platform::digestAlgorithms)
        if (digest.rsaOid && oid == digest.rsaOid) return digest.number;
    return HashNumber::unknown;
}

std::optional<CASN1::Block> CASN1::findPkcs1DigestInfo(Block signature) {
    constexpr std::ptrdiff_t shortestPadding = 8;
    if (signature.size() < 2 || signature[0] != 0 || signature[1] != 1) return {};
    const Block rest = signature.subspan(2);
    const auto end = std::ranges::find_if(rest, [](uint8_t octet) { return octet != 0xFF; });
    // At least eight FF octets and a closing zero are required. 00 01, eight times FF, 00 and 30
    // gives a block that begins at the 30, while seven times FF gives nothing. The end is tested
    // before it is read, as the padding may fill the whole block. The result is a view into the
    // signature and has not been parsed.
    if (end - rest.begin() < shortestPadding || end == rest.end() || *end != 0) return {};
    return Block(end + 1, rest.end());
}

std::optional<CASN1::Block> CASN1::unpadPkcs1Type2(Block encrypted) {
    if (encrypted.size() < 2 || encrypted[0] != 0 || encrypted[1] != 2) return {};
    const Block rest = encrypted.subspan(2);
    const auto end = std::ranges::find(rest, 0);
    if (end == rest.end()) return {};
    return Block(end + 1, rest.end());
}

std::vector<uint8_t> CASN1::reverseBytes(std::span<const uint8_t> bytes) {
    return {bytes.rbegin(), bytes.rend()};
}

std::vector<uint8_t> CASN1::toMinimalBytes(uint32_t value) {
    std::vector<uint8_t> bytes;
    // The lowest octet is taken first and each later one goes in front, which gives big-endian
    // order: 0x010001 becomes 01 00 01. Zero gives an empty vector, not a single 00.
    for (; value; value >>= 8) bytes.insert(bytes.begin(), static_cast<uint8_t>(value));
    return bytes;
}
