#pragma once

#include <wx/string.h>

#include "api-ssl/cordelapissl.h"

namespace cordelapi::core {

// Front of the smart-card module. Without the module every question has the answer of an empty reader.
class CSmartcardModule {
public:
    // How the PIN may be entered.
    enum PinInput { AnyInput = 0, OnlyPinPad = 1, OnlyDialog = 2 };

    static bool SetLanguage(int language);
    static void SetLogLevel(int level);
    static bool InitLogging(const wxString& file, int level);

    static int GetCardType(int reader);
    static bool IsSmartCardPresent(int reader);
    static bool CheckTCOSIFDPubkey(int reader);
    static bool LoadSmartCardInfos(int reader, FSmartCardInfos* infos);

    static wxString GetReaderName(const FSmartCardInfos* infos);
    static wxString GetSmartCardSerialNum(const FSmartCardInfos* infos);
    static wxString GetSmartCardName(const FSmartCardInfos* infos);
    static bool IsSmartCardPresent(const FSmartCardInfos* infos);
    static bool IsSmartCardMultiSign(const FSmartCardInfos* infos);
    static int GetSmartCardMaxSignCount(const FSmartCardInfos* infos);  // for each PIN entry; -1 no limit
    static int GetAllowedPINInputMethod(const FSmartCardInfos* infos);  // a PinInput
    static bool GetReaderPINPADSupport(const FSmartCardInfos* infos);
    static bool IsSmartCardPACECAN(const FSmartCardInfos* infos);
    static bool IsSmartCardPACEDirect(const FSmartCardInfos* infos);
    static int GetSmartCardPACEPinLen(const FSmartCardInfos* infos);
    static bool IsSmartCardValiedPACEPin(const FSmartCardInfos* infos, const wxString& pin);
};

}
