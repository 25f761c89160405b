#pragma once
// The readers of this machine and the cards in them, as far as writing the terminal's key needs them.

#include <winscard.h>

#include <optional>
#include <string>
#include <vector>

#include "platform/Bytes.h"

std::vector<std::string> ListReaders();

class CSmartCard {
public:
    enum Type { Unknown = 0, TCOS20 = 1, TCOS30 = 2, Micardo = 3, CardOS44 = 4, CardOS43 = 8 };

    explicit CSmartCard(const std::string& reader);  // without a card it is an unknown one
    ~CSmartCard();                                   // leaves the card as it is
    CSmartCard(const CSmartCard&) = delete;
    CSmartCard& operator=(const CSmartCard&) = delete;

    Type GetType() const { return m_type; }
    const char* GetCardTypeName() const;
    std::string GetSerialNumber();  // zeros when it can't be read
    bool IsTerminalKeyPresent();

    struct PinState {
        enum { Usable, Initial, Blocked, NoAnswer } kind;
        std::optional<int> tries;  // left, if the card tells
    };
    PinState GetPinState();
    bool VerifyPin(const std::string& pin);
    bool WriteTerminalKey();

private:
    struct Answer {
        platform::Bytes data;
        int status = 0;  // 0: none came
        bool ok() const { return status == 0x9000; }
    };
    Answer Transmit(platform::ByteView command);
    Answer Select(uint8_t what, uint16_t identifier);
    bool SelectFolder(uint16_t identifier);
    bool SelectPath(std::vector<uint16_t> path);
    platform::Bytes ReadFile();

    SCARDCONTEXT m_context = 0;
    SCARDHANDLE m_card = 0;
    DWORD m_protocol = SCARD_PROTOCOL_T1;
    Type m_type = Unknown;
    std::vector<uint16_t> m_folder;  // selected, from the master file on
    platform::Bytes m_selected;      // what the card told of the file
};
