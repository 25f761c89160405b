/*
 * Holds the picture of a card that CardProbe draws up in the constructor, and answers from it
 * which entry signs, which PIN belongs to a key and what a certificate contains. An entry's place
 * in the list is its number everywhere, also in the store of certificates that readCerts fills.
 * Certificates are read under a CardTurn, and from that store once it exists.
 */
#include "crypto-ssl/cards/Profile.h"

#include <algorithm>

#include "crypto-ssl/cards/CardProbe.h"
#include "crypto-ssl/cards/ModuleLog.h"
#include "der/Asn1.h"
#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

// Some cards wrap a certificate: SEQUENCE { userCertificate, certificate }
constexpr uint8_t userCertificate[] = {0x06, 0x03, 0x55, 0x04, 0x24};

// Tag and length octet, plus the octets that a long length takes: 30 45 gives 2, 30 82 05 10 gives
// 4. Less than two octets count as 2, so callers must compare with the size.
size_t headerLength(ByteView element) {
    return element.size() < 2 ? 2 : 2u + (element[1] & 0x80 ? element[1] & 0x0F : 0);
}

// What follows the header of a wrapping element, or the file itself.
ByteView unwrapped(ByteView file) {
    const ByteView content = file.subspan(std::min(file.size(), headerLength(file)));
    const bool isWrapped = content.size() >= sizeof userCertificate &&
                           std::ranges::equal(content.first(sizeof userCertificate), userCertificate);
    return isWrapped ? content.subspan(sizeof userCertificate) : file;
}

}

Bytes certificateIn(ByteView file) {
    const CASN1::Cursor certificate(unwrapped(file));
    if (certificate.tag() != CASN1::Sequence) return {};
    return {certificate.data(), certificate.end()};
}

// Ten octets are enough: a header of four and the five of userCertificate make nine. A plain
// certificate shows a second SEQUENCE right after its header; for a wrapped one unwrapped()
// returns a view that starts further on.
bool startsCertificate(ByteView file) {
    constexpr uint8_t sequence = 0x30;
    const size_t header = headerLength(file);
    if (file.size() <= header || file[0] != sequence) return false;
    return file[header] == sequence || unwrapped(file).data() != file.data();
}

std::string normalisePath(std::string_view path) {
    std::string result;
    for (const char c : path)
        if (c != '/' && c != '\\' && c != ':' && c != ' ')
            result += c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    return result;
}

CSC_Profile::CSC_Profile(std::unique_ptr<CSC_Profile_Base> card) : m_card(std::move(card)) {
    const CardTurn turn(m_card->link());
    CardProbe(*this).run();
    // GetPinLength depends on this copy, and until now it has worked with 0.
    m_card->cardSubType = cardSubType;
}

CSC_Profile::~CSC_Profile() = default;

const FCardKeyEntry* CSC_Profile::FindKeyEntry(int index) const {
    return index >= 0 && static_cast<size_t>(index) < entries.size() ? &entries[index] : nullptr;
}

int CSC_Profile::FindSignatureKey() {
    const auto found = std::ranges::find_if(entries, [this](const FCardKeyEntry& entry) {
        const CPinObj* pin = FindPinObject(entry.pinPath, entry.pinRef);
        return pin && pin->role == CPinObj::signature;
    });
    // Also 0 when there are no entries; FindKeyEntry(0) is then null.
    return found == entries.end() ? 0 : static_cast<int>(found - entries.begin());
}

CPinObj* CSC_Profile::FindPinObject(std::string_view pinPath, uint8_t pinReference) {
    const std::string path = normalisePath(pinPath);
    // The first match wins, so the order of pins counts. The pointer is good until pins changes.
    const auto found = std::ranges::find_if(pins, [&](const CPinObj& pin) {
        return pin.pinReference == pinReference && (!pin.isLocal || pin.pathText == path);
    });
    return found == pins.end() ? nullptr : &*found;
}

std::optional<CCertInfoSC> CSC_Profile::readCert(int index) {
    using Card = CSC_Profile_Base;
    const FCardKeyEntry* entry = FindKeyEntry(index);
    if (!entry) return {};
    // A failed read is kept as well and not tried again.
    if (!m_certificates.empty()) return m_certificates[index];
    const CardTurn turn(m_card->link());
    m_card->startAnew();
    if (!entry->appAid.empty() && !m_card->SelectPath(entry->appAid, Card::byAID)) return {};
    if (!m_card->SelectPath(entry->certPath, Card::reselect)) return {};

    const size_t offset = entry->certOffset;
    size_t length = entry->certLength;
    if (!offset && !length) {  // files are often longer than what is in them, and cards are slow
        const auto start = m_card->ReadFileOffset(0, 10);
        if (!start || start->size() < 10) return {};
        // For 30 82 05 10 the header is 4 and the content 0x0510, so 1300 octets are read. A short
        // length such as 45 is itself the content: 2 + 69 = 71.
        length = headerLength(*start);
        size_t content = length == 2 ? (*start)[1] : 0;
        for (size_t at = 2; at < length && at < start->size(); ++at) content = content << 8 | (*start)[at];
        length += content;
    }
    const auto file = m_card->ReadFileOffset(offset, length);
    CCertInfoSC certificate{entry->label, file ? certificateIn(*file) : Bytes()};
    if (certificate.data.empty()) return {};
    return certificate;
}

void CSC_Profile::readCerts() {
    if (!m_certificates.empty()) return;
    // Collected apart, because readCert answers from m_certificates as soon as that isn't empty:
    // filled directly, it would be asked for number 1 while it holds just number 0.
    std::vector<std::optional<CCertInfoSC>> certificates;
    for (size_t i = 0; i < entries.size(); ++i) certificates.push_back(readCert(static_cast<int>(i)));
    m_certificates = std::move(certificates);
}

std::string CSC_Profile::GetCardLabel() const {
    return m_pkcs15 && m_pkcs15->GetTokenInfo() ? m_pkcs15->GetTokenInfo()->label : "SmartCard";
}

bool CSC_Profile::IsHashAlgoSupported(int digest) const {
    constexpr int sha256 = 1, sha512 = 3;
    const auto isOneOf = [&](std::initializer_list<int> subTypes) {
        return std::ranges::find(subTypes, cardSubType) != subTypes.end();
    };
    switch (signAlgo) {
        case RSASSA_PSS:
            // Subtypes 77 to 81 take SHA-256 alone, others numbers 0 to 3. For ECDSA outside the
            // three subtypes below, and for plain RSA, the number isn't checked.
            return isOneOf({77, 78, 79, 80, 81}) ? digest == sha256 : digest >= 0 && digest <= sha512;
        case ECDSA:
            return !isOneOf({83, 84, 86}) || digest == sha256;
        default:
            return true;
    }
}

}
