#pragma once

#include <optional>

#include "core/src/config/SwisscomSignSettings.h"

namespace Quillmark::Configuration {

// What one document may set for itself; an empty text and DEFAULT leave the configured value.
class CFileSignSettings {
public:
    enum LockAfterSign { LOCK_DEFAULT = 0, LOCK_NO = 1, LOCK_YES = 2 };
    enum IgnorePNGTransparency { PNG_DEFAULT = 0, PNG_NO = 1, PNG_YES = 2 };

    // Keywords in any case; a word that is none of them means DEFAULT.
    static wxString encodeLockAfterSign(int value);
    static int decodeLockAfterSign(const wxString& keyword);
    static wxString encodeIgnorePNGTransparency(int value);
    static int decodeIgnorePNGTransparency(const wxString& keyword);
    wxString getLockAfterSignStr() const { return encodeLockAfterSign(getLockAfterSign()); }
    void setLockAfterSign(const wxString& keyword) { setLockAfterSign(decodeLockAfterSign(keyword)); }
    wxString getIgnorePNGTransparencyStr() const {
        return encodeIgnorePNGTransparency(getIgnorePNGTransparency());
    }
    void setIgnorePNGTransparency(const wxString& keyword) {
        setIgnorePNGTransparency(decodeIgnorePNGTransparency(keyword));
    }

    // Null when the document names no signer.
    CSwisscomSignSettings* getSwisscomSettings() { return m_swisscom ? &*m_swisscom : nullptr; }
    void setSwisscomSettings(std::optional<CSwisscomSignSettings> settings) {
        m_swisscom = std::move(settings);
    }

    CONFIG_SETTING(wxString, getSignHashAlgo, setSignHashAlgo);
    CONFIG_SETTING(wxString, getReason, setReason);
    CONFIG_SETTING(wxString, getLocation, setLocation);
    CONFIG_SETTING(int, getLockAfterSign, setLockAfterSign, LOCK_DEFAULT);
    CONFIG_SETTING(int, getIgnorePNGTransparency, setIgnorePNGTransparency, PNG_DEFAULT);
    CONFIG_SETTING(wxString, getContactInfo, setContactInfo);

private:
    std::optional<CSwisscomSignSettings> m_swisscom;
};

// Reads the XML file that a document brings along. What it doesn't name stays as it is; false when it is no
// such file.
bool ReadFileSignSettings(const wxString& file, CFileSignSettings& settings);

}
