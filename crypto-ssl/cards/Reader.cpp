#include "crypto-ssl/cards/Reader.h"

#include <map>
#include <mutex>

#include "crypto-ssl/cards/ModuleLog.h"
#include "der/TokHelp.h"

namespace CordelCryptoSSL {

namespace {

std::mutex sharedMutex;
std::map<std::string, std::weak_ptr<CSC_Profile>> sharedProfiles;  // by the names of their readers

std::shared_ptr<CSC_Profile> sharedProfile(const std::string& reader) {
    std::shared_ptr<CSC_Profile> profile;
    {
        const std::lock_guard lock(sharedMutex);
        const auto found = sharedProfiles.find(reader);
        if (found != sharedProfiles.end()) profile = found->second.lock();
    }
    return profile && profile->card().link()->isAlive() ? profile : nullptr;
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
    if (auto shared = sharedProfile(GetReaderName(index))) return shared;
    const CardType type = GetCardType(index);
    if (!IsCardPresent(index)) return nullptr;
    SetLogCardName(cardTypeName(type));
    WriteModuleLog(1, "card in reader ", index, " (", at(index)->name, "): ", GetATRString(index));
    if (!isSupported(type)) return nullptr;
    auto link = m_service->connect(at(index)->name);
    if (!link) return nullptr;
    // Its commands don't ask for the answer's data, which only T=0 brings all the same.
    if (type == CardType::Micardo21) link->useT0();
    return std::make_shared<CSC_Profile>(std::make_unique<CSC_Profile_Base>(type, std::move(link)));
}

void CReader::ShareSCProfile(int index, const std::shared_ptr<CSC_Profile>& profile) const {
    profile->readCerts();
    const std::lock_guard lock(sharedMutex);
    sharedProfiles[GetReaderName(index)] = profile;
}

}
