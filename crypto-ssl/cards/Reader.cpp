#include "crypto-ssl/cards/Reader.h"

#include <map>
#include <mutex>

#include "crypto-ssl/cards/ModuleLog.h"
#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

// What those who work with the card in a reader have in common.
struct SharedProfile {
    std::mutex reading;  // one reads the card, and others may get what it has found
    std::weak_ptr<CSC_Profile> profile;

    std::shared_ptr<CSC_Profile> find() const {
        auto found = profile.lock();
        return found && found->card().link()->isAlive() ? found : nullptr;
    }
};

SharedProfile& sharedProfile(const std::string& reader) {
    static std::mutex mutex;
    static std::map<std::string, SharedProfile> profiles;
    const std::lock_guard lock(mutex);
    return profiles[reader];
}

}

CReader::CReader() : m_service(cardService()), m_readers(m_service->readers()) {}

const CardService::Reader* CReader::at(int index) const {
    return index >= 0 && index < GetNumReaders() ? &m_readers[index] : nullptr;
}

std::string CReader::GetReaderName(int index) const {
    const auto* reader = at(index);
    return reader ? reader->name : "";
}

bool CReader::IsCardPresent(int index) const {
    const auto* reader = at(index);
    return reader && !reader->atr.empty();
}

std::string CReader::GetATRString(int index) const {
    if (!IsCardPresent(index)) return "---";
    std::string text;
    for (const uint8_t octet : at(index)->atr)
        text += (text.empty() ? "" : ":") + CTokHelp::binToHex({&octet, 1}, "0123456789ABCDEF");
    return text;
}

CardType CReader::GetCardType(int index) const {
    return IsCardPresent(index) ? recogniseCard(at(index)->atr) : CardType::none;
}

bool CReader::GetPINPADSupport(int index) const {
    const auto link = at(index) ? m_service->connect(at(index)->name) : nullptr;
    return link && CSC_Pcsc(*link).hasPinPad();
}

std::shared_ptr<CSC_Profile> CReader::GetSCProfile(int index) const {
    SharedProfile& shared = sharedProfile(GetReaderName(index));
    const std::lock_guard lock(shared.reading);
    auto profile = shared.find();
    return profile ? profile : readCard(index);
}

std::shared_ptr<CSC_Profile> CReader::ShareSCProfile(int index) const {
    SharedProfile& shared = sharedProfile(GetReaderName(index));
    const std::lock_guard lock(shared.reading);
    if (auto profile = shared.find()) return profile;
    const auto profile = readCard(index, true);
    shared.profile = profile;
    return profile;
}

std::shared_ptr<CSC_Profile> CReader::readCard(int index, bool withCerts) const {
    const CardType type = GetCardType(index);
    if (!IsCardPresent(index)) return nullptr;
    SetLogCardName(cardTypeName(type));
    WriteModuleLog(1, "card in reader ", index, " (", at(index)->name, "): ", GetATRString(index));
    if (!isSupported(type)) return nullptr;
    for (int attempt = 1;; ++attempt) {
        auto link = m_service->connect(at(index)->name);
        if (!link) return nullptr;
        // Its commands don't ask for the answer's data, which only T=0 brings all the same.
        if (type == CardType::Micardo21) link->useT0();
        auto profile =
            std::make_shared<CSC_Profile>(std::make_unique<CSC_Profile_Base>(type, std::move(link)));
        if (withCerts) profile->readCerts();
        // What a card didn't tell because it was pulled out or reset looks like something that it doesn't
        // have. When it is still there the second time, it may just not answer to what it doesn't know.
        const bool isWhole = !profile->entries.empty() && !profile->card().wasEverSilent();
        const bool isThere = profile->card().link()->isAlive();
        if (isThere && (isWhole || attempt == 2)) return profile;
        if (attempt == 2) return nullptr;
    }
}

}
