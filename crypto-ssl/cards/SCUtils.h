#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

struct FPINDialogCallBackParams;
class CSCM_Interface;

// What applications want of a card without keeping it open. Each call reads the card anew, which takes its
// time. Readers are numbered from 0.
class CSCUtils {
public:
    static int GetNumReaders();
    static std::string GetReaderName(int reader);  // UTF-8; empty for one that doesn't exist
    // Whether PINs may be typed on the reader's own keys. Heeds settings that have changed.
    static bool getPINPADSupport(int reader);

    explicit CSCUtils(int reader = noReader) : m_reader(reader) {}
    void setReader(int reader) { m_reader = reader; }

    // The certificates and keys of the card in this reader have slots, numbered from 0. Some may be
    // unreadable.
    int GetNumCerts() const;

    struct Certificate {
        std::string id;  // the slot as text
        std::string label;
        platform::Bytes data;  // DER
    };
    // Records all that are readable, the first at position 0, and gives the number of slots.
    int GetCertIDs();
    // Of one slot, which is recorded at the position of this number. Empty: there is none.
    platform::Bytes GetX509(int slot);
    const std::map<int, Certificate>& GetCerts() const { return m_certificates; }
    std::string GetCertID(int position) const;  // empty: nothing is recorded there

    enum PinResult { accepted = 1, refused = 0, noCard = -1, noKey = -2 };  // refused: also without a reader
    // PINs that are not given are asked for.
    PinResult VerifyPIN(int slot, const std::string& pin) const;
    // Without a slot that of the card's signature key.
    PinResult ChangePIN(std::optional<int> slot, const std::string& oldPin, const std::string& newPin) const;

    // Of the process:
    static void SetIsService(bool);  // nobody is there to be asked or told anything
    static bool GetIsService();
    // The application asks for PINs itself, when both are set.
    using PINDialogCallback = bool (*)(FPINDialogCallBackParams*);
    static void SetUsePINDialogCallback(bool);
    static bool GetUsePINDialogCallback();
    static void SetPINDialogCallbackFunc(PINDialogCallback);
    static PINDialogCallback GetPINDialogCallbackFunc();
    static bool SetLanguage(int language);  // a ConfigSC::Language; false, and no change, for others
    static int GetLanguage();
    static bool InitLogging(const std::string& file, int level);
    static void SetLogLevel(int level);  // 0: no log
    static int GetLogLevel();

private:
    static constexpr int noReader = -1;

    template <class Work>
    PinResult usePin(std::optional<int> slot, Work) const;

    int m_reader;
    std::map<int, Certificate> m_certificates;  // by their positions
};

}
