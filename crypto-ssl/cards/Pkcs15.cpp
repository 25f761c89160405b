/*
 * Finds the PKCS#15 application on a card and reads what the card says of itself. The constructor
 * tries the known places in a fixed order and takes the first that exists. It keeps the list of
 * directories undecoded in m_odf, which ReadObjects() goes through later. Where a file is missing
 * it stops early and leaves the remaining members empty.
 */
#include "crypto-ssl/cards/Pkcs15.h"

#include "der/Asn1.h"

namespace CordelCryptoSSL {

namespace {

constexpr uint8_t applicationTemplate = 0x61, aidTag = 0x4F, labelTag = 0x50, pathTag = 0x51, label0 = 0x80;

// The application of this name in the card's list. Without it what the last ones say is all there is.
CPkcs15EfDir findApplication(ByteView list, std::string_view aid) {
    CPkcs15EfDir found;
    for (CASN1::Cursor record(list); record.identifier() == applicationTemplate; record.next()) {
        bool isIt = false;
        // A copy goes into the record, so `record` itself can still move on to the next one.
        CASN1::Cursor field = record;
        for (field.into(); field.before(record.end()); field.next()) {
            if (field.identifier() == labelTag) found.label = CASN1::getContentText(field);
            if (field.identifier() == pathTag) found.path = CASN1::contentToHex(field);
            if (field.identifier() == aidTag) {
                found.aid = CASN1::contentToHex(field);
                isIt = found.aid == aid;
            }
        }
        if (isIt) break;
    }
    return found;
}

std::optional<CPkcs15DfTi> tokenInfo(const std::optional<Bytes>& file) {
    if (!file) return {};
    CASN1::Cursor field(*file);
    if (field.tag() != CASN1::Sequence) return {};
    // Taken before into(), after which the cursor stands on a field and no longer knows the end of
    // the whole.
    const uint8_t* const end = field.end();
    CPkcs15DfTi info;
    field.into();  // the version
    field.next();
    // A file with nothing behind the version still counts as token information, only with empty
    // fields.
    if (!field.before(end)) return info;
    info.serialNumber = CASN1::contentToHex(field);
    field.next();
    if (field.before(end) && field.tag() == CASN1::Utf8String) {
        info.manufacturerID = CASN1::getContentText(field);
        field.next();
    }
    if (field.before(end) && field.identifier() == label0) info.label = CASN1::getContentText(field);
    return info;
}

}

CPkcs15::CPkcs15(CSC_Profile_Base& card) : m_card(card) {
    const auto read = [&](const std::string& path) -> std::optional<Bytes> {
        if (!card.SelectPath(path, CSC_Profile_Base::force | CSC_Profile_Base::reselect)) return {};
        return card.ReadFile();
    };
    const auto exists = [&](const char* path) {
        return card.SelectPath(path, CSC_Profile_Base::force | CSC_Profile_Base::reselect);
    };
    const CardType type = card.GetCardType();
    const bool hasInfoOnly =
        type == CardType::CardOS54 || type == CardType::CardOS60 || type == CardType::StarCos37DTrust;

    std::string folder;
    // The check also selects the file, so ReadFile() needs no path.
    if (exists(hasInfoOnly ? "3F0001045032" : "3F002F00")) {
        const auto file = card.ReadFile();
        if (hasInfoOnly) {
            m_tokenInfo = tokenInfo(file);
            return;
        }
        // Once the list file exists, the other places aren't tried, even when it can't be read or
        // begins differently.
        if (!file || file->empty() || file->front() != applicationTemplate) return;
        folder = findApplication(*file, "A000000063504B43532D3135").path;
        m_eSignEFDir = findApplication(*file, "A000000167455349474E");
    } else if (exists("3F0050155031")) {
        folder = "3F005015";
    } else if (exists("3F00")) {
        // `folder` stays empty here, so 5031 and 5032 are looked for without a folder before them.
        m_relativePaths = true;
    } else {
        return;
    }
    auto odf = read(folder + "5031");
    // Without the list of directories the token information isn't read either.
    if (!odf) return;
    m_odf = std::move(*odf);
    m_tokenInfo = tokenInfo(read(folder + "5032"));
}

}
