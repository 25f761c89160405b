/*
 * Answers questions about smart cards and their readers by passing them to the functions behind
 * apiSSL(), each with a substitute answer for callOr. Many questions come in two forms: by reader
 * number, which asks the module on each call, and by a record, which LoadSmartCardInfos must fill
 * first. Names and signature counts come from the table below, which both forms search by profile
 * type. The only state kept here is the static handler pointer for PIN dialogs.
 */
#include "apiext/src/SmartcardModule.h"

#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"

namespace cordelapi::core {

namespace {

enum PaceType { NO_PACE = 0, CAN = 2 };

// Lies below every real count, so comparisons must treat it apart: isMultiSignCardProfile tests
// for != 1, as > 1 would drop the unlimited cards.
const int unlimited = -1;
const int pacePinLength = 6;

// A row without a third value allows one signature. The lookup takes the first row that fits, so
// rows need no order, but a type must not occur twice. Numbers in the gaps, such as 16 or 73,
// count as unknown.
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

// A type outside the table gets a static entry with an empty name and a count of 1, so callers may
// pass 0 or the -1 of an empty reader untested. The reference stays valid, as table and entry are
// both static.
const Profile& profileOf(int type) {
    static const Profile unknown{0, ""};
    const auto found = std::ranges::find(profiles, type, &Profile::type);
    return found == std::end(profiles) ? unknown : *found;
}

// Reads a character array of a record. strnlen stops at the end of the array, so a field that is
// full and has no NUL isn't read beyond its last byte.
template <size_t size>
wxString textOf(const char (&field)[size]) {
    return text::fromBytes(std::string_view(field, strnlen(field, size)));
}

}

bool CSmartcardModule::SetLanguage(int language) {
    return callOr(false, apiSSL().SC_SetLanguage, language);
}

int CSmartcardModule::GetLanguage() {
    return callOr(-1, apiSSL().SC_GetLanguage);
}

void CSmartcardModule::SetLogLevel(int level) {
    if (apiSSL().SC_SetLogLevel) apiSSL().SC_SetLogLevel(level);
}

int CSmartcardModule::GetLogLevel() {
    return callOr(-1, apiSSL().SC_GetLogLevel);
}

bool CSmartcardModule::InitLogging(const wxString& file, int level) {
    // The converted path is a temporary, so the pointer holds only until the call returns.
    return callOr(false, apiSSL().SC_InitLogging, text::path(file).c_str(), level);
}

// By reader

int CSmartcardModule::GetCardType(int reader) {
    return callOr(-1, apiSSL().SC_GetCardType, reader);
}

bool CSmartcardModule::IsSmartCardPresent(int reader) {
    return callOr(false, apiSSL().SC_IsSmartCardPresent, reader);
}

bool CSmartcardModule::IsSmartCardSupported(int reader) {
    return callOr(false, apiSSL().SC_IsSmartCardSupported, reader);
}

bool CSmartcardModule::IsSmartCardSignHashAlgoSupported(int reader, int hashAlgorithm) {
    return callOr(false, apiSSL().SC_IsSmartCardHashAlgoSupported, reader, hashAlgorithm);
}

int CSmartcardModule::GetSmartCardProfileType(int reader) {
    return callOr(0, apiSSL().SC_GetSmartCardProfileType, reader);
}

int CSmartcardModule::GetSmartCardPACEType(int reader) {
    return callOr(0, apiSSL().SC_GetSmartCardPACEType, reader);
}

wxString CSmartcardModule::GetSmartCardSerialNum(int reader) {
    const char* const none = nullptr;
    return text::fromBytes(callOr(none, apiSSL().SC_GetSmartCardSerialNum, reader));
}

wxString CSmartcardModule::getSmartCardName(int reader) {
    return getCardProfileName(GetSmartCardProfileType(reader));
}

int CSmartcardModule::GetSmartCardMaxSignCount(int reader) {
    return GetCardProfileMaxSignCount(GetSmartCardProfileType(reader));
}

bool CSmartcardModule::IsSmartCardMultiSign(int reader) {
    return isMultiSignCardProfile(GetSmartCardProfileType(reader));
}

// A card with PACE never gets AnyInput: the PIN pad is the only way when the reader takes the PACE
// PIN itself, else the dialog is. So PACE type 2 on a reader with a pad, but without takesPacePin,
// gives OnlyDialog. Without PACE the pad decides between AnyInput and OnlyDialog.
int CSmartcardModule::GetAllowedPINInputMethod(int reader) {
    if (IsSmartCardPACEDirect(reader)) return OnlyPinPad;
    return GetSmartCardPACEType(reader) == NO_PACE && GetReaderPINPADSupport(reader) ? AnyInput : OnlyDialog;
}

bool CSmartcardModule::GetReaderPINPADSupport(int reader) {
    // Any answer but 1 counts as no PIN pad, negative ones included.
    return callOr(0, apiSSL().SC_GetReaderPINPADSupport, reader) == 1;
}

bool CSmartcardModule::IsSmartCardPACEDirect(int reader) {
    FSmartCardInfos infos{};
    return LoadSmartCardInfos(reader, &infos) && IsSmartCardPACEDirect(&infos);
}

// Fixed at 6 whatever the reader; the form by record takes the length that the record carries.
int CSmartcardModule::GetSmartCardPACEPinLen(int) {
    return pacePinLength;
}

bool CSmartcardModule::IsSmartCardValiedPACEPin(int, const wxString& pin) {
    return pin.length() == pacePinLength;
}

bool CSmartcardModule::CheckTCOSIFDPubkey(int reader) {
    return callOr(false, apiSSL().SC_CheckTCOSIFDPubkey, reader);
}

bool CSmartcardModule::ChangePIN(int reader, const char* oldPin, const char* newPin) {
    // Only 0 is success, so the substitute must differ from it: -1 turns a missing function into a
    // failed change.
    return callOr(-1, apiSSL().SC_ChangePIN, reader, oldPin, newPin) == 0;
}

// By record

bool CSmartcardModule::LoadSmartCardInfos(int reader, FSmartCardInfos* infos) {
    return infos && callOr(false, apiSSL().SC_LoadSmartCardInfos, reader, infos);
}

wxString CSmartcardModule::GetReaderName(const FSmartCardInfos* infos) {
    return infos ? textOf(infos->readerName) : wxString();
}

bool CSmartcardModule::IsSmartCardPresent(const FSmartCardInfos* infos) {
    return infos && infos->present;
}

bool CSmartcardModule::IsSmartCardSupported(const FSmartCardInfos* infos) {
    return IsSmartCardPresent(infos) && infos->profileType != 0;
}

bool CSmartcardModule::IsSmartCardSignHashAlgoSupported(const FSmartCardInfos*, int) {
    return true;
}

int CSmartcardModule::GetSmartCardProfileType(const FSmartCardInfos* infos) {
    // -1 stands for a null record or an empty reader, 0 for a card of unknown type. profileOf
    // finds neither, so both end with an empty name and a count of 1.
    return IsSmartCardPresent(infos) ? infos->profileType : -1;
}

int CSmartcardModule::GetSmartCardPACEType(const FSmartCardInfos* infos) {
    return IsSmartCardPresent(infos) ? infos->paceType : NO_PACE;
}

wxString CSmartcardModule::GetSmartCardSerialNum(const FSmartCardInfos* infos) {
    return infos ? textOf(infos->serialNumber) : wxString();
}

wxString CSmartcardModule::GetSmartCardName(const FSmartCardInfos* infos) {
    return getCardProfileName(GetSmartCardProfileType(infos));
}

int CSmartcardModule::GetSmartCardMaxSignCount(const FSmartCardInfos* infos) {
    return GetCardProfileMaxSignCount(GetSmartCardProfileType(infos));
}

bool CSmartcardModule::IsSmartCardMultiSign(const FSmartCardInfos* infos) {
    return isMultiSignCardProfile(GetSmartCardProfileType(infos));
}

int CSmartcardModule::GetAllowedPINInputMethod(const FSmartCardInfos* infos) {
    // A null record restricts nothing. With an empty reader the PACE type is NO_PACE, so there the
    // PIN pad alone decides.
    if (!infos) return AnyInput;
    if (IsSmartCardPACEDirect(infos)) return OnlyPinPad;
    return GetSmartCardPACEType(infos) == NO_PACE && infos->hasPinPad ? AnyInput : OnlyDialog;
}

bool CSmartcardModule::GetReaderPINPADSupport(const FSmartCardInfos* infos) {
    return infos && infos->hasPinPad;
}

bool CSmartcardModule::IsSmartCardPACECAN(const FSmartCardInfos* infos) {
    return GetSmartCardPACEType(infos) == CAN;
}

bool CSmartcardModule::IsSmartCardPACEDirect(const FSmartCardInfos* infos) {
    // The order matters: a null record has NO_PACE, so the right side reads infos only when it
    // isn't null.
    return GetSmartCardPACEType(infos) != NO_PACE && infos->takesPacePin;
}

int CSmartcardModule::GetSmartCardPACEPinLen(const FSmartCardInfos* infos) {
    return infos ? infos->pacePinLength : int{pacePinLength};
}

bool CSmartcardModule::IsSmartCardValiedPACEPin(const FSmartCardInfos* infos, const wxString& pin) {
    // Without the first test an empty PIN would fit a record that carries the length 0.
    return !pin.empty() && int(pin.length()) == GetSmartCardPACEPinLen(infos);
}

// By kind of card

wxString CSmartcardModule::getCardProfileName(int profileType) {
    return profileOf(profileType).name;
}

int CSmartcardModule::GetCardProfileMaxSignCount(int profileType) {
    return profileOf(profileType).maxSignCount;
}

bool CSmartcardModule::isMultiSignCardProfile(int profileType) {
    return profileOf(profileType).maxSignCount != 1;
}

wxString CSmartcardModule::EncodePACEType(int paceType) {
    static const char* const names[] = {"---", "MRZ", "CAN", "PIN", "PUK", "RAW"};
    // The position in the list is the type, in step with PaceType: 0 gives "---" and 2 gives
    // "CAN", while -1 and 6 lie outside and give "?".
    return paceType >= 0 && paceType < int(std::size(names)) ? names[paceType] : "?";
}

// PIN dialogs

CPINDialogEventHandler* CSmartcardModule::m_dialogeventhandler = nullptr;

// Ties a handler object to the plain function pointer that the module takes. The lambda captures
// nothing, as only then it converts to such a pointer, and finds the handler through the static
// member. The handler is stored before the callback is set and switched on, so a dialog that comes
// at once reaches it. Only the pointer is kept: the handler must stay alive until another one or
// null is set.
void CSmartcardModule::SetPINDialogEventHandler(CPINDialogEventHandler* handler) {
    const PINDialogCallback forward = [](CPINDialogCallbackParams* params) {
        return m_dialogeventhandler && m_dialogeventhandler->handlePINDialog(params);
    };
    m_dialogeventhandler = handler;
    SetPINDialogCallbackFunc(handler ? forward : nullptr);
    SetUsePINDialogCallback(handler);
}

CPINDialogEventHandler* CSmartcardModule::GetPINDialogEventHandler() {
    return m_dialogeventhandler;
}

void CSmartcardModule::SetPINDialogCallbackFunc(PINDialogCallback function) {
    if (apiSSL().SC_SetPINDialogCallbackFunc) apiSSL().SC_SetPINDialogCallbackFunc(function);
}

PINDialogCallback CSmartcardModule::GetPINDialogCallbackFunc() {
    return callOr(PINDialogCallback(), apiSSL().SC_GetPINDialogCallbackFunc);
}

void CSmartcardModule::SetUsePINDialogCallback(bool use) {
    if (apiSSL().SC_SetUsePINDialogCallback) apiSSL().SC_SetUsePINDialogCallback(use);
}

bool CSmartcardModule::IsUsePINDialogCallback() {
    return callOr(false, apiSSL().SC_GetUsePINDialogCallback);
}

bool CSmartcardModule::DoUsePINDialogCallback() {
    return IsUsePINDialogCallback();
}

}
