// What the card's directories list: certificates, keys and PINs, and which of them belong together.
#include <utility>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Pkcs15.h"
#include "der/Asn1.h"

namespace CordelCryptoSSL {

namespace {

// Tags [0] in its primitive form, and [0] and [1] in the constructed form that wraps further
// fields.
constexpr int context0 = 0x80, constructed0 = 0xA0, constructed1 = 0xA1;

// Takes the fields of a SEQUENCE one after another; any may be missing.
class Fields {
public:
    // The end comes from the argument, which still stands on the SEQUENCE; only the copy in m_at
    // goes inside.
    explicit Fields(CASN1::Cursor sequence) : m_at(sequence), m_end(sequence.end()) { m_at.into(); }

    bool isNext(int tag) const { return m_at.before(m_end) && m_at.tag() == tag; }
    // When another tag comes next, this gives an empty cursor and stays where it is. So an
    // optional field that is missing doesn't shift those after it.
    CASN1::Cursor take(int tag) { return isNext(tag) ? take() : CASN1::Cursor(); }
    CASN1::Cursor take() {
        if (!m_at.before(m_end)) return {};
        const CASN1::Cursor field = m_at;
        m_at.next();
        return field;
    }
    std::string hex(int tag) { return CASN1::contentToHex(take(tag)); }
    int number(int tag) { return CASN1::getIntValue(take(tag)); }

private:
    CASN1::Cursor m_at;
    const uint8_t* m_end;
};

struct Path {
    std::string path;
    int index = 0, length = 0;
};

// Goes through up to two SEQUENCEs around the path, since callers pass it bare or wrapped. For a
// SEQUENCE that starts with the OCTET STRING the loop does nothing; for a directory entry that
// holds such a SEQUENCE it goes one level down.
Path readPath(CASN1::Cursor element) {
    Fields fields(element);
    for (int depth = 0; depth < 2 && fields.isNext(CASN1::Sequence); ++depth) fields = Fields(fields.take());
    Path path;
    path.path = fields.hex(CASN1::OctetString);
    path.index = fields.number(CASN1::Integer);
    // The length comes tagged [0] or as a second INTEGER; both are taken.
    path.length = fields.number(fields.isNext(context0) ? context0 : CASN1::Integer);
    return path;
}

// An entry of any directory; each kind fills its own fields.
struct Object {
    std::string label, authId;  // authId: of the PIN that guards a key, or of the PIN itself
    std::string id;
    Path path;
    int reference = 0;
    int modulusLength = 0;
};

// Takes the first field of the entry, so it must run before the caller takes any other. The BIT
// STRING between label and id is passed over.
Object readCommon(Fields& entry) {
    Fields common(entry.take());
    Object object;
    object.label = CASN1::getContentText(common.take(CASN1::Utf8String));
    common.take(CASN1::BitString);
    object.authId = common.hex(CASN1::OctetString);
    return object;
}

Object readCertificate(CASN1::Cursor element) {
    Fields entry(element);
    Object object = readCommon(entry);
    // The second field starts with the id that the matching key carries too.
    object.id = Fields(entry.take()).hex(CASN1::OctetString);
    // The third field is a wrapper; the SEQUENCE in it starts with the path.
    object.path = readPath(Fields(entry.take()).take());
    return object;
}

Object readKey(CASN1::Cursor element) {
    Fields entry(element);
    Object object = readCommon(entry);
    // The fields have a fixed order and some are optional, so each is taken by its tag, wanted or
    // not. Leaving out one of these lines would make the reference unreachable on cards that have
    // the field.
    Fields attributes(entry.take());
    object.id = attributes.hex(CASN1::OctetString);
    attributes.take(CASN1::BitString);  // what it is for
    attributes.take(CASN1::Boolean);
    attributes.take(CASN1::BitString);
    object.reference = attributes.number(CASN1::Integer);
    // An optional part before the RSA attributes; if it stayed, the next take() would find the
    // wrong tag.
    entry.take(constructed0);
    Fields rsa(Fields(entry.take(constructed1)).take());
    object.path = readPath(rsa.take(CASN1::Sequence));
    object.modulusLength = rsa.number(CASN1::Integer);
    return object;
}

Object readPin(CASN1::Cursor element) {
    constexpr int enumerated = 10;
    Fields entry(element);
    Object object = readCommon(entry);
    // Replaces what readCommon() found: a PIN's own id stands in the second field, and that is the
    // one the keys name in their authId.
    object.authId = Fields(entry.take()).hex(CASN1::OctetString);
    Fields pin(Fields(entry.take()).take());
    // Some cards wrap the PIN's attributes in one more SEQUENCE.
    if (pin.isNext(CASN1::Sequence)) pin = Fields(pin.take());
    pin.take(CASN1::BitString);
    pin.take(enumerated);
    for (int length = 0; length < 3; ++length) pin.take(CASN1::Integer);  // least, stored and most
    object.reference = pin.number(context0);
    pin.take(CASN1::OctetString);
    pin.take(CASN1::GeneralizedTime);
    object.path = readPath(pin.take(CASN1::Sequence));
    return object;
}

// The entries lie one after another with nothing around them. A file that doesn't start with a
// SEQUENCE adds nothing. `objects` is only added to, so several directories of a kind end up in
// one list.
void readDirectory(const Bytes& file, Object (*read)(CASN1::Cursor), std::vector<Object>& objects) {
    CASN1::Cursor entry(file);
    if (entry.tag() != CASN1::Sequence) return;
    // Unused octets at the end are 00 or FF.
    for (; entry && *entry.data() != 0x00 && *entry.data() != 0xFF; entry.next())
        objects.push_back(read(entry));
}

// "4331" in "3F005015" becomes "3F0050154331"; a path that starts at the master file stays as it
// is.
std::string absolute(const std::string& path, const char* folder) {
    return path.starts_with("3F00") ? path : folder + path;
}

// "Signature PIN" is the signature's: prompts add the word themselves.
std::string withoutPin(std::string label) {
    if (!label.ends_with("PIN")) return label;
    // Cuts the three letters and then the one character before them, so "Signature PIN" gives
    // "Signature" and a bare "PIN" gives an empty label.
    label.resize(label.size() - 3);
    if (!label.empty()) label.pop_back();
    return label;
}

}

// Reads the directories into separate lists first and then joins them: a certificate and a key by
// their id, a key and a PIN by the authId. Each match of the three gives one entry, so a
// certificate can appear more than once. Certificates of authorities follow at the end without
// such a match.
std::vector<CPkcs15ExportCert> CPkcs15::ReadObjects() {
    constexpr uint8_t keyList = 0xA0, certificateList = 0xA4, trustedList = 0xA5, usefulList = 0xA6,
                      pinList = 0xA8;
    const CardType type = m_card.GetCardType();
    bool skipsNext = type == CardType::SetCos441 && m_relativePaths && config().hideUnusedCerts;
    // Shared by all calls of readAll(), so their order matters: a directory of certificates or
    // authorities that can't be read keeps the PINs and keys from being read, and the result is
    // empty.
    bool hasFailed = false;

    // After one that can't be read, no more are.
    const auto readAll = [&](uint8_t list, Object (*read)(CASN1::Cursor), std::vector<Object>& objects) {
        bool isThere = false;
        // Ends at the first identifier below A0, such as the 00 of unused octets; other kinds of
        // lists in between are passed over.
        for (CASN1::Cursor entry(m_odf); entry && entry.identifier() >= keyList; entry.next()) {
            if (entry.identifier() != list || hasFailed) continue;
            // The exchange clears the flag, so only the first directory of certificates is left
            // out.
            if (list == certificateList && std::exchange(skipsNext, false)) continue;
            const std::string path = readPath(entry).path;
            const auto file = m_card.SelectPath(path) ? m_card.ReadFile() : std::nullopt;
            hasFailed = !file;
            if (file) readDirectory(*file, read, objects);
            // A directory that was read counts as there even if it lists nothing.
            isThere |= file.has_value();
        }
        return isThere;
    };
    std::vector<Object> certificates, authorities, pins, keys;
    const bool hasCertificates = readAll(certificateList, readCertificate, certificates);
    readAll(usefulList, readCertificate, authorities);
    readAll(trustedList, readCertificate, authorities);
    const bool hasPins = readAll(pinList, readPin, pins), hasKeys = readAll(keyList, readKey, keys);
    // Authorities alone aren't enough: without any one of these three directories nothing is
    // returned.
    if (!hasCertificates || !hasPins || !hasKeys) return {};

    const char* const folder = m_relativePaths ? "3F00" : "3F005015";
    std::vector<CPkcs15ExportCert> found;
    for (const Object& certificate : certificates)
        for (const Object& key : keys)
            for (const Object& pin : pins) {
                if (certificate.id != key.id || key.authId != pin.authId) continue;
                std::string keyPath = key.path.path, pinPath = pin.path.path;
                bool isSignatureKey = false;
                if (m_relativePaths) {
                    // Makes the path absolute here, because absolute() below would otherwise put
                    // the key in 5015, which these cards don't use.
                    keyPath = "3F00" + keyPath;
                    isSignatureKey = certificate.id == "02";
                } else if (pinPath.empty()) {
                    // A PIN without a path gets this fixed one.
                    pinPath = "3F0050154407";
                } else if (type == CardType::SetCos441) {
                    // Must come before the next line, which replaces one of the two paths compared
                    // here.
                    isSignatureKey = pinPath == "3F005015" || pinPath == "3F0050155016";
                    if (pinPath == "3F005015") pinPath = "3F0050155B005B01";
                }
                // This key lies directly in the master file; left as it is, the path would become
                // 3F0050154B01.
                if (type == CardType::SetCos442 && keyPath == "4B01") keyPath = "3F004B01";
                found.push_back({.certLabel = certificate.label,
                                 .certPath = absolute(certificate.path.path, folder),
                                 .certPathIndex = certificate.path.index,
                                 .certPathLength = certificate.path.length,
                                 .keyPath = absolute(keyPath, "3F005015"),
                                 .pinPath = absolute(pinPath, "3F005015"),
                                 .pinReference = pin.reference,
                                 .keyReference = key.reference,
                                 .modulusLength = key.modulusLength,
                                 .pinLabel = withoutPin(pin.label),
                                 .isSignatureKey = isSignatureKey});
            }
    // An authority has no key or PIN here, so its own path and index fill those fields, and
    // certOnly marks the entry. The modulus length is a fixed value, not read from the card.
    for (const Object& authority : authorities) {
        const std::string path = absolute(authority.path.path, "3F005015");
        found.push_back({.certLabel = authority.label,
                         .certPath = absolute(authority.path.path, folder),
                         .certPathIndex = authority.path.index,
                         .certPathLength = authority.path.length,
                         .keyPath = path,
                         .pinPath = path,
                         .pinReference = authority.path.index,
                         .keyReference = authority.path.index,
                         .modulusLength = 1024,
                         .pinLabel = withoutPin(authority.label),
                         .certOnly = true});
    }
    return found;
}

}
