// Readers, the cards in them, and how the card module behaves.

#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Pace.h"
#include "crypto-ssl/cards/Reader.h"
#include "crypto-ssl/cards/SCUtils.h"
#include "flat/Border.h"

using CordelCryptoSSL::config;
using CordelCryptoSSL::CReader;
using CordelCryptoSSL::CSCUtils;

int GetMaxReadersSSL() {
    return 16;
}

int GetNumReadersSSL() {
    return api::guarded("GetNumReadersSSL", 0, CSCUtils::GetNumReaders);
}

const char* GetReaderNameSSL(int reader) {
    // Keeps the characters alive after the return. Each thread has its own string, so calls on two
    // threads don't overwrite each other's name.
    thread_local std::string name;
    api::guarded("GetReaderNameSSL", -1, [&] {
        name = CSCUtils::GetReaderName(reader);
        return 0;
    });
    return name.c_str();
}

int SC_GetReaderPINPADSupport(int reader) {
    return api::guarded("SC_GetReaderPINPADSupport", 0,
                        [&] { return int{CSCUtils::getPINPADSupport(reader)}; });
}

bool SC_IsSmartCardPresent(int reader) {
    // The lambda gives an int like the 0 beside it, so 1 or 0 comes back and turns into bool.
    return api::guarded("SC_IsSmartCardPresent", 0, [&] { return int{CReader().IsCardPresent(reader)}; });
}

bool SC_IsSmartCardSupported(int reader) {
    return api::guarded("SC_IsSmartCardSupported", 0,
                        [&] { return int{isSupported(CReader().GetCardType(reader))}; });
}

bool SC_IsSmartCardHashAlgoSupported(int reader, int hashAlgorithm) {
    return api::guarded("SC_IsSmartCardHashAlgoSupported", 0, [&] {
        const auto profile = CReader().GetSCProfile(reader);
        // Without a profile the answer is no, and IsHashAlgoSupported isn't called.
        return int{profile && profile->IsHashAlgoSupported(hashAlgorithm)};
    });
}

int SC_GetSmartCardProfileType(int reader) {
    return api::guarded("SC_GetSmartCardProfileType", -1, [&] {
        const CReader readers;
        // Presence comes first, as a missing profile alone couldn't tell an empty reader from a
        // card that has none.
        if (!readers.IsCardPresent(reader)) return -1;
        const auto profile = readers.GetSCProfile(reader);
        return profile ? profile->cardSubType : 0;
    });
}

int SC_GetSmartCardPACEType(int reader) {
    return api::guarded("SC_GetSmartCardPACEType", 0, [&] {
        const auto profile = CReader().GetSCProfile(reader);
        return profile ? int{profile->paceType} : 0;
    });
}

const char* SC_GetSmartCardSerialNum(int reader) {
    thread_local std::string number;
    // Cleared first, or a reader without a profile would show the number of the card that this
    // thread asked about before.
    number.clear();
    api::guarded("SC_GetSmartCardSerialNum", -1, [&] {
        if (const auto profile = CReader().GetSCProfile(reader)) number = profile->cardNum;
        return 0;
    });
    return number.c_str();
}

bool SC_LoadSmartCardInfos(int reader, FSmartCardInfos* infos) {
    if (reader < 0 || !infos) return false;
    return api::guarded("SC_LoadSmartCardInfos", 0, [&] {
        // The structure is cleared and then filled in two steps: first what the reader tells, then
        // what the card's profile tells. One CReader serves both.
        const CReader readers;
        *infos = {};
        infos->reader = reader;
        infos->present = readers.IsCardPresent(reader);
        // keyboardPIN wins: when it is set, the reader isn't asked and the field is 0.
        infos->hasPinPad = !config().keyboardPIN && readers.GetPINPADSupport(reader);
        infos->pacePinLength = 6;
        api::copyText(readers.GetReaderName(reader), infos->readerName, sizeof infos->readerName);
        const auto profile = readers.GetSCProfile(reader);
        // Leaves with false, but the reader's part filled in above stays in the structure.
        if (!profile) return 0;
        infos->profileType = profile->cardSubType;
        infos->paceType = profile->paceType;
        // The order matters: IsPACEReader is asked only when paceType isn't 0.
        infos->takesPacePin = infos->paceType && CordelCryptoSSL::IsPACEReader(profile->card());
        api::copyText(profile->cardNum, infos->serialNumber, sizeof infos->serialNumber);
        // True needs a profile with at least one entry. A profile without entries gives false
        // although the fields are filled.
        return int{!profile->entries.empty()};
    });
}

int SC_ChangePIN(int reader, const char* oldPin, const char* newPin) {
    return api::guarded("SC_ChangePIN", -1, [&] {
        const auto result =
            CSCUtils(reader).ChangePIN(std::nullopt, api::textOf(oldPin), api::textOf(newPin));
        return result == CSCUtils::accepted ? 0 : -1;
    });
}

void SC_SetCallerIsService(bool service) {
    // Like the settings below, this goes to the class and not to a CSCUtils of one reader, so it
    // takes no index.
    CSCUtils::SetIsService(service);
}

bool SC_InitLogging(const char* path, int level) {
    return CSCUtils::InitLogging(api::textOf(path), level);
}

void SC_SetLogLevel(int level) {
    CSCUtils::SetLogLevel(level);
}

int SC_GetLogLevel() {
    return CSCUtils::GetLogLevel();
}

bool SC_SetLanguage(int language) {
    return CSCUtils::SetLanguage(language);
}

int SC_GetLanguage() {
    return CSCUtils::GetLanguage();
}

void SC_SetUsePINDialogCallback(bool use) {
    CSCUtils::SetUsePINDialogCallback(use);
}

bool SC_GetUsePINDialogCallback() {
    return CSCUtils::GetUsePINDialogCallback();
}

void SC_SetPINDialogCallbackFunc(PINDialogCallback callback) {
    CSCUtils::SetPINDialogCallbackFunc(callback);
}

PINDialogCallback SC_GetPINDialogCallbackFunc() {
    return CSCUtils::GetPINDialogCallbackFunc();
}
