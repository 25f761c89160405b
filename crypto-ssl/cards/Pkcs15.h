#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "crypto-ssl/cards/ProfileBase.h"

namespace CordelCryptoSSL {

// What a card says of itself.
struct CPkcs15DfTi {
    std::string serialNumber;  // hex
    std::string manufacturerID, label;
};

// An application that a card names in its list.
struct CPkcs15EfDir {
    std::string label;
    std::string path, aid;  // hex
};

// A certificate that the card's directories list, with its key and PIN.
struct CPkcs15ExportCert {
    std::string certLabel, certPath;
    int certPathIndex = 0, certPathLength = 0;  // where in the file; both 0: at its beginning
    std::string keyPath, pinPath;
    int pinReference = 0, keyReference = 0;
    int modulusLength = 0;  // bits
    std::string pinLabel;
    bool isSignatureKey = false;
    bool certOnly = false;  // of an authority, whose key lies elsewhere
};

// The card's own directory of what it holds (PKCS#15).
class CPkcs15 {
public:
    explicit CPkcs15(CSC_Profile_Base&);  // finds the application and reads what it says of the card

    const std::optional<CPkcs15DfTi>& GetTokenInfo() const { return m_tokenInfo; }
    const std::optional<CPkcs15EfDir>& GetESignEFDir() const { return m_eSignEFDir; }

    // Reads the directories; none when one of certificates, keys and PINs is missing.
    std::vector<CPkcs15ExportCert> ReadObjects();

private:
    CSC_Profile_Base& m_card;
    bool m_relativePaths = false;  // the application lies in the master file itself
    std::optional<CPkcs15DfTi> m_tokenInfo;
    std::optional<CPkcs15EfDir> m_eSignEFDir;
    Bytes m_odf;  // the list of directories
};

}
