#pragma once

#include <wx/string.h>

#include "api-ssl/cordelapissl.h"

namespace cordelapi::core {

// A program that asks for the PINs of cards itself.
class CPINDialogEventHandler {
public:
    virtual ~CPINDialogEventHandler() = default;
    // Called on the thread that needs the PIN. False: not shown, or cancelled.
    virtual bool handlePINDialog(CPINDialogCallbackParams* params) = 0;
};

// Front of the smart-card module. Without the module every question has the answer of an empty reader.
class CSmartcardModule {
public:
    // How the PIN may be entered.
    enum PinInput { AnyInput = 0, OnlyPinPad = 1, OnlyDialog = 2 };

    // Settings of the module; -1 without it.
    static bool SetLanguage(int language);
    static int GetLanguage();
    static void SetLogLevel(int level);
    static int GetLogLevel();
    static bool InitLogging(const wxString& file, int level);

    // Of the card in a reader; each call reads it anew.
    static int GetCardType(int reader);
    static bool IsSmartCardPresent(int reader);
    static bool IsSmartCardSupported(int reader);
    static bool IsSmartCardSignHashAlgoSupported(int reader, int hashAlgorithm);
    static int GetSmartCardProfileType(int reader);  // 0 unknown, -1 no card
    static int GetSmartCardPACEType(int reader);
    static wxString GetSmartCardSerialNum(int reader);
    static wxString getSmartCardName(int reader);
    static int GetSmartCardMaxSignCount(int reader);  // for each PIN entry; -1 no limit
    static bool IsSmartCardMultiSign(int reader);
    static int GetAllowedPINInputMethod(int reader);  // a PinInput
    static bool GetReaderPINPADSupport(int reader);
    static bool IsSmartCardPACEDirect(int reader);
    static int GetSmartCardPACEPinLen(int reader);
    static bool IsSmartCardValiedPACEPin(int reader, const wxString& pin);
    static bool CheckTCOSIFDPubkey(int reader);
    static bool ChangePIN(int reader, const char* oldPin, const char* newPin);

    // The same of what was read once.
    static bool LoadSmartCardInfos(int reader, FSmartCardInfos* infos);
    static wxString GetReaderName(const FSmartCardInfos* infos);
    static bool IsSmartCardPresent(const FSmartCardInfos* infos);
    static bool IsSmartCardSupported(const FSmartCardInfos* infos);
    // Always true: only the card itself knows.
    static bool IsSmartCardSignHashAlgoSupported(const FSmartCardInfos* infos, int hashAlgorithm);
    static int GetSmartCardProfileType(const FSmartCardInfos* infos);
    static int GetSmartCardPACEType(const FSmartCardInfos* infos);
    static wxString GetSmartCardSerialNum(const FSmartCardInfos* infos);
    static wxString GetSmartCardName(const FSmartCardInfos* infos);
    static int GetSmartCardMaxSignCount(const FSmartCardInfos* infos);
    static bool IsSmartCardMultiSign(const FSmartCardInfos* infos);
    static int GetAllowedPINInputMethod(const FSmartCardInfos* infos);
    static bool GetReaderPINPADSupport(const FSmartCardInfos* infos);
    static bool IsSmartCardPACECAN(const FSmartCardInfos* infos);
    static bool IsSmartCardPACEDirect(const FSmartCardInfos* infos);
    static int GetSmartCardPACEPinLen(const FSmartCardInfos* infos);
    static bool IsSmartCardValiedPACEPin(const FSmartCardInfos* infos, const wxString& pin);

    // Of a kind of card.
    static wxString getCardProfileName(int profileType);  // empty: unknown
    static int GetCardProfileMaxSignCount(int profileType);
    static bool isMultiSignCardProfile(int profileType);
    static wxString EncodePACEType(int paceType);

    // Who asks for PINs. The handler stays its owner's; null: the module asks itself.
    static void SetPINDialogEventHandler(CPINDialogEventHandler* handler);
    static CPINDialogEventHandler* GetPINDialogEventHandler();
    // The same for a plain function, which is called only when it is both set and switched on.
    static void SetPINDialogCallbackFunc(PINDialogCallback function);
    static PINDialogCallback GetPINDialogCallbackFunc();
    static void SetUsePINDialogCallback(bool use);
    static bool IsUsePINDialogCallback();
    static bool DoUsePINDialogCallback();

private:
    static CPINDialogEventHandler* m_dialogeventhandler;
};

}
