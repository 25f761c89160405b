#include "apiext/src/SmartcardModule.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"

namespace cordelapi::core {

namespace {

enum PaceType { NO_PACE = 0, CAN = 2 };

const int unlimited = -1;

const struct Profile {
    int type;
    const char* name;
    int maxSignCount = 1;  // for each PIN entry
} profiles[] = {
    {1, "TELESEC"},
    {2, "DTRUST 1K"},
    {3, "TELESEC 3"},
    {4, "TELESEC 3 M", unlimited},
    {5, "SIGNTRUST"},
    {6, "SIGNTRUST 2K"},
    {7, "DATEV"},
    {8, "STRUST"},
    {9, "SETCOS 441"},
    {10, "MEDISIGN 1K"},
    {11, "MEDISIGN 2K"},
    {12, "STRUST MS", unlimited},
    {13, "SIGNTRUST 2K M", unlimited},
    {14, "SIGNTRUST 2K M100", 100},
    {15, "QUOVADIS 1K"},
    {20, "VORLOS 43B", unlimited},
    {21, "QUOVADIS 2K"},
    {22, "DTRUST MS", unlimited},
    {23, "DTRUST MC", unlimited},
    {24, "DTRUST SS"},
    {25, "DTRUST SC"},
    {26, "TCTRUST MS", unlimited},
    {27, "TCTRUST SS"},
    {28, "D-TRUST multicard 2.0 2ce"},
    {29, "D-TRUST card 2.4 2ce"},
    {30, "SIGNTRUST 2K 9"},
    {31, "SIGNTRUST 2K 9 M100", 100},
    {32, "SIGNTRUST 2K 9 M", unlimited},
    {40, "SUISSID"},
    {41, "SUISSIDEIDI V"},
    {50, "LIVINGDATA"},
    {51, "QUOVADIS 44"},
    {60, "DTRUST 30 ADV"},
    {61, "D-TRUST Card V3.0 standard"},
    {62, "D-TRUST Card V3.0 batch100", 100},
    {63, "D-TRUST Card V3.0 multicard", unlimited},
    {70, "SIGNTRUST 35 S"},
    {71, "SIGNTRUST 35 M", unlimited},
    {72, "SIGNTRUST 35 M100", 100},
    {74, "BNotK Signaturkarte 3.5", 100},
    {75, "TCOS3 V2"},
    {76, "SIGNTRUST 35 DGN"},
    {77, "D-TRUST Card V3.1 standard"},
    {78, "D-TRUST Card V3.1 batch100", 100},
    {79, "D-TRUST Card V3.1 multicard", unlimited},
    {80, "D-TRUST Card V3.4 standard"},
    {81, "D-TRUST Card V3.4 multicard", unlimited},
    {82, "D-TRUST Card 4.1 Std. RSA"},
    {83, "D-TRUST Card 4.1 M100 ECC", 100},
    {84, "D-TRUST Card 4.1 Multi ECC", unlimited},
    {85, "D-TRUST Card 4.4 Std. RSA"},
    {86, "D-TRUST Card 4.4 Multi ECC", unlimited},
    {89, "DGN Signaturkarte 4.0", 250},
    {90, "D-TRUST Card 5.1 Std. RSA"},
    {91, "D-TRUST Card 5.1 M100 ECC", 100},
    {92, "D-TRUST Card 5.1 Multi ECC", unlimited},
    {93, "D-TRUST Card 5.4 Std. RSA"},
    {94, "D-TRUST Card 5.4 Multi ECC", unlimited},
    {95, "D-TRUST Card 6.1 Std. RSA"},
    {96, "D-TRUST Card 6.1 M100 ECC", 100},
    {97, "D-TRUST Card 6.1 Multi ECC", unlimited},
    {98, "D-TRUST Card 6.4 Std. RSA"},
    {99, "D-TRUST Card 6.4 Multi ECC", unlimited},
    {100, "TCOS Signature Card 3.0 V3 Std."},
    {101, "TCOS Signature Card 3.0 V3 Multi", unlimited},
};

Profile profileOf(const FSmartCardInfos* infos) {
    const Profile unknown{0, ""};
    if (!CSmartcardModule::IsSmartCardPresent(infos)) return unknown;
    const auto found = std::find_if(std::begin(profiles), std::end(profiles), [&](const Profile& profile) {
        return profile.type == infos->profileType;
    });
    return found == std::end(profiles) ? unknown : *found;
}

int paceTypeOf(const FSmartCardInfos* infos) {
    return CSmartcardModule::IsSmartCardPresent(infos) ? infos->paceType : NO_PACE;
}

template <size_t size>
wxString textOf(const char (&field)[size]) {
    return text::fromBytes(std::string_view(field, strnlen(field, size)));
}

}

bool CSmartcardModule::SetLanguage(int language) {
    return callOr(false, apiSSL().SC_SetLanguage, language);
}

void CSmartcardModule::SetLogLevel(int level) {
    if (apiSSL().SC_SetLogLevel) apiSSL().SC_SetLogLevel(level);
}

bool CSmartcardModule::InitLogging(const wxString& file, int level) {
    return callOr(false, apiSSL().SC_InitLogging, text::path(file).c_str(), level);
}

int CSmartcardModule::GetCardType(int reader) {
    return callOr(-1, apiSSL().SC_GetCardType, reader);
}

bool CSmartcardModule::IsSmartCardPresent(int reader) {
    return callOr(false, apiSSL().SC_IsSmartCardPresent, reader);
}

bool CSmartcardModule::CheckTCOSIFDPubkey(int reader) {
    return callOr(false, apiSSL().SC_CheckTCOSIFDPubkey, reader);
}

bool CSmartcardModule::LoadSmartCardInfos(int reader, FSmartCardInfos* infos) {
    return infos && callOr(false, apiSSL().SC_LoadSmartCardInfos, reader, infos);
}

wxString CSmartcardModule::GetReaderName(const FSmartCardInfos* infos) {
    return infos ? textOf(infos->readerName) : wxString();
}

wxString CSmartcardModule::GetSmartCardSerialNum(const FSmartCardInfos* infos) {
    return infos ? textOf(infos->serialNumber) : wxString();
}

wxString CSmartcardModule::GetSmartCardName(const FSmartCardInfos* infos) {
    return profileOf(infos).name;
}

bool CSmartcardModule::IsSmartCardPresent(const FSmartCardInfos* infos) {
    return infos && infos->present;
}

bool CSmartcardModule::IsSmartCardMultiSign(const FSmartCardInfos* infos) {
    return profileOf(infos).maxSignCount != 1;
}

int CSmartcardModule::GetSmartCardMaxSignCount(const FSmartCardInfos* infos) {
    return profileOf(infos).maxSignCount;
}

int CSmartcardModule::GetAllowedPINInputMethod(const FSmartCardInfos* infos) {
    if (!infos) return AnyInput;
    if (IsSmartCardPACEDirect(infos)) return OnlyPinPad;
    return paceTypeOf(infos) == NO_PACE && infos->hasPinPad ? AnyInput : OnlyDialog;
}

bool CSmartcardModule::GetReaderPINPADSupport(const FSmartCardInfos* infos) {
    return infos && infos->hasPinPad;
}

bool CSmartcardModule::IsSmartCardPACECAN(const FSmartCardInfos* infos) {
    return paceTypeOf(infos) == CAN;
}

bool CSmartcardModule::IsSmartCardPACEDirect(const FSmartCardInfos* infos) {
    return paceTypeOf(infos) != NO_PACE && infos->takesPacePin;
}

int CSmartcardModule::GetSmartCardPACEPinLen(const FSmartCardInfos* infos) {
    return infos ? infos->pacePinLength : 6;
}

bool CSmartcardModule::IsSmartCardValiedPACEPin(const FSmartCardInfos* infos, const wxString& pin) {
    return !pin.empty() && int(pin.length()) == GetSmartCardPACEPinLen(infos);
}

}
