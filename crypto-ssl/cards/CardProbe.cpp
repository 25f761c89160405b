/*
 * Fills a CSC_Profile with the keys and PINs found on a card. findFiles branches by card type to a
 * probe, and the helpers here serve such probes in two ways: addFound tests tables of known paths
 * for certificates, while readToken, recogniseLabel and addListed use the card's own directory.
 * Both ways append to m_found.entries. What recogniseLabel learns about key size and single
 * signatures stays in members that later calls of add and addListed read, so it has to run before
 * them.
 */
#include "crypto-ssl/cards/CardProbe.h"

#include <algorithm>

#include "crypto-ssl/cards/ModuleLog.h"
#include "crypto-ssl/cards/ModuleTexts.h"

namespace CordelCryptoSSL {

void CardProbe::run() {
    const ModuleLogScope scope("CSC_Profile::ProbeCard");
    findFiles();
    // Must come last, as it goes through the entries that findFiles has made.
    addMissingPins();
}

void CardProbe::findFiles() {
    switch (m_card.GetCardType()) {
        case CardType::TCOS20:
            return tcos2();
        case CardType::TCOS30:
            return tcos3();
        case CardType::TCOS30V2:
            return tcos3v2();
        case CardType::TCOS30V3:
            return tcos3v3();
        case CardType::StarCos30:
            return starCos30();
        case CardType::StarCos32:
            return starCos32();
        case CardType::StarCos34:
            return starCos34();
        case CardType::StarCos35:
            return starCos35();
        case CardType::StarCos37DGN:
            return starCos37();
        case CardType::StarCos37DTrust:
            return starCos37DTrust();
        case CardType::CardOS43b:
            return cardOS43();
        case CardType::CardOS44:
            return cardOS44();
        case CardType::CardOS50:
            return cardOS50();
        case CardType::CardOS54:
            return cardOS54();
        case CardType::CardOS60:
            return cardOS60();
        case CardType::Micardo21:
            return micardo21();
        case CardType::SetCos441:
        case CardType::SetCos442:
            return setCos();
        case CardType::SecCos5:
            return secCos5();
        case CardType::CardOS401a:
        case CardType::none:
            return;
    }
}

bool CardProbe::hasCert(std::string_view path, bool inApplication) {
    // Within an application the path is selected without force, and the card stays there
    // afterwards. Otherwise the selection is forced and SCSelectMF follows, whether or not the
    // file was there, so that the next path starts from a known place.
    const bool isSelected = m_card.SelectPath(path, inApplication ? 0 : Card::force | Card::reselect);
    // The first ten octets are enough to recognise a certificate, which saves reading whole files
    // while probing.
    const auto start = isSelected ? m_card.ReadFileOffset(0, 10) : std::nullopt;
    if (!inApplication) m_card.SCSelectMF();
    const bool isCert = start && startsCertificate(*start);
    WriteModuleLog(3, path, isCert ? ": certificate" : isSelected ? ": no certificate" : ": not there");
    return isCert;
}

void CardProbe::add(const CertRow& row, int profileNumber) {
    // Two values of a row can defer to the card: keyBits 0 becomes m_keySize, which is 2048 unless
    // the label said otherwise, and asCard becomes m_singleSign.
    m_found.entries.push_back(
        {.label = row.label,
         .profileNumber = profileNumber,
         .certPath = row.certPath,
         .keyPath = row.keyPath,
         .pinPath = row.pinPath,
         .pinRef = row.pinRef,
         .keyRef = row.keyRef,
         .keyBits = row.keyBits ? row.keyBits : m_keySize,
         .pinName = GetModuleText(row.pinName),
         .singleSign = row.single == CertRow::asCard ? m_singleSign : row.single == CertRow::yes,
         .decipherOption = row.decipherOption,
         .appAid = row.appAid});
}

void CardProbe::addFound(std::span<const CertRow> rows, int profileNumber, std::span<const PinRow> pins) {
    for (size_t i = 0; i < rows.size(); ++i) {
        if (!hasCert(rows[i].certPath)) continue;
        add(rows[i], profileNumber);
        // Row i belongs to PIN i, so a table of PINs that isn't empty must be at least as long as
        // that of the certificates.
        if (!pins.empty()) add(pins.subspan(i, 1));
    }
}

void CardProbe::add(std::span<const PinRow> rows) {
    for (const PinRow& row : rows)
        m_found.pins.push_back({.pinLabel = GetModuleText(row.name),
                                .role = row.role,
                                .pathText = normalisePath(row.path),
                                .pinReference = row.reference,
                                .isLocal = row.isLocal});
}

void CardProbe::addMissingPins() {
    constexpr uint8_t local = 0x80;
    for (const FCardKeyEntry& entry : m_found.entries) {
        // Entries with a certificate but no key carry noKey and need no PIN.
        if (entry.pinRef == FCardKeyEntry::noKey || m_found.FindPinObject(entry.pinPath, entry.pinRef))
            continue;
        m_found.pins.push_back({.pinLabel = entry.pinName,
                                .pathText = normalisePath(entry.pinPath),
                                .pinReference = entry.pinRef,
                                .isLocal = (entry.pinRef & local) != 0});
    }
}

const CPkcs15DfTi* CardProbe::readToken() {
    // The pointer returned leads into this object, so it is good only until the next call replaces
    // it.
    m_found.m_pkcs15 = std::make_unique<CPkcs15>(m_card);
    const auto& token = m_found.m_pkcs15->GetTokenInfo();
    return token ? &*token : nullptr;
}

void CardProbe::recogniseLabel(std::span<const LabelRow> rows) {
    // Set before the directory is read, so it also holds for a card without one or with an unknown
    // label.
    m_found.signAlgo = CSC_Profile::RSASSA_PSS;
    const CPkcs15DfTi* token = readToken();
    if (!token) return;
    m_found.cardNum = token->serialNumber.empty() ? m_card.GetCardNum() : token->serialNumber;
    // The last letter of the label gives the key size, whether or not a row below matches.
    if (token->label.ends_with('e')) m_keySize = 3072;
    // The first row that fits wins, so a longer label must stand before a shorter one that it
    // begins with.
    for (const LabelRow& row : rows) {
        if (!token->label.starts_with(row.label)) continue;
        m_found.cardSubType = row.cardSubType;
        m_found.signAlgo = row.signAlgo;
        m_singleSign = row.singleSign;
        return;
    }
    WriteModuleLog(2, "unknown kind of card: ", token->label);
}

// The card lists the keys itself, but not always under the paths that its commands want.
void CardProbe::addListed() {
    const CardType type = m_card.GetCardType();
    // Needs the object that readToken makes; without that call m_pkcs15 may be null.
    const auto listed = m_found.m_pkcs15->ReadObjects();
    // Set before the loop, because the entries take the subtype as their profile number.
    if (type == CardType::SetCos441 && !listed.empty()) m_found.cardSubType = 9;
    for (const CPkcs15ExportCert& cert : listed) {
        std::string keyPath = normalisePath(cert.keyPath), pinPath = normalisePath(cert.pinPath);
        if (type == CardType::SetCos442) {
            pinPath = keyPath;
        } else if (type == CardType::SetCos441) {
            // The key 3F0050155B005B05 serves as its own PIN path and, as it contains
            // 3F0050155B00, gets nothing appended below. For a key outside that folder a PIN path
            // 3F005015 would become 3F0050150080.
            if (keyPath == "3F0050155B005B05") pinPath = keyPath;
            if (keyPath.find("3F0050155B00") == keyPath.npos) pinPath += "0080";
        } else if (m_found.cardSubType == 20) {
            // On subtype 20 the path 3F001FFF becomes 3F001FFF0101, for PIN and key alike; the
            // next branch makes it 3F001FFFC100 on other cards, and for the PIN alone.
            if (pinPath == "3F001FFF") pinPath += "0101";
            if (keyPath == "3F001FFF" || keyPath == "3F00501550724B01") keyPath += "0101";
        } else if (pinPath == "3F001FFF") {
            pinPath += "C100";
        } else if (pinPath == "3F0050154407") {
            pinPath = keyPath;
        }
        // A key that isn't marked as a signature key can still count as single sign: its PIN label
        // must contain one of two words, and the card must not be known for allowing several
        // signatures.
        const auto isNamed = [&](const char* word) { return cert.pinLabel.find(word) != std::string::npos; };
        m_found.entries.push_back(
            {.label = cert.certLabel,
             .profileNumber = m_found.cardSubType,
             .certPath = cert.certPath,
             .certOffset = cert.certPathIndex,
             .certLength = cert.certPathLength,
             .keyPath = keyPath,
             .pinPath = pinPath,
             .pinRef = cert.certOnly ? FCardKeyEntry::noKey : static_cast<uint8_t>(cert.pinReference),
             .keyRef = cert.certOnly ? FCardKeyEntry::noKey : static_cast<uint8_t>(cert.keyReference),
             .keyBits = cert.modulusLength,
             .pinName = cert.pinLabel,
             .singleSign =
                 cert.isSignatureKey || (m_singleSign && (isNamed("Signature") || isNamed("underskrift")))});
    }
}

}
