/*
 * Turns passwords into the text that is stored in XML and back: unchanged, as base64, or XORed
 * with a repeating key and written as hex. Both directions of the key form run through applyKey,
 * so the coder must hold the same key for reading as for writing. The encoding's name is
 * translated separately, for the caller to keep beside the stored text.
 */
#include "apiext/src/XMLPasswordCoder.h"

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "platform/Log.h"
#include "platform/Settings.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CXMLPasswordCoder");

// Indexed by the Encoding values, so the order must match the enum.
const char* const names[] = {"none", "base64", "appkey"};

// What one program stores the others must be able to read, so the key is a setting of the machine.
const std::string& installationKey() {
    // Read once per process, on first use; a later change of the setting needs a restart.
    static const std::string key = [] {
        const auto setting = platform::readText(platform::Hive::machine, "passwords", "appkey");
        if (!setting || setting->empty()) logger.error("setting missing: [passwords] appkey");
        return text::latin1(text::fromBytes(setting.value_or("")));
    }();
    return key;
}

}

CXMLPasswordCoder::CXMLPasswordCoder(const wxString& key) : m_key(text::latin1(key)) {}

void CXMLPasswordCoder::AssignPasswordKey(const wxString& key) {
    m_key = text::latin1(key);
}

// Nothing without a key: a PIN that was read wrongly would cost the card a try, and none is stored in the
// clear.
std::string CXMLPasswordCoder::applyKey(std::string bytes) const {
    const std::string& key = m_key.empty() ? installationKey() : m_key;
    if (key.empty()) return {};
    // XOR undoes itself, so the same call encodes and decodes.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= key[i % key.size()];
    return bytes;
}

wxString CXMLPasswordCoder::EncodePassword(const wxString& password, int encoding) const {
    if (encoding == BASE64) return Base64Coder::encodeBase64Str(password);
    if (encoding != APPKEY) return password;
    wxString stored;
    // Each byte takes four digits: "A" (0x41) under the key byte 0x01 becomes 0x40 and is stored
    // as 0040.
    for (const unsigned char byte : applyKey(text::utf8(password))) stored += wxString::Format("%04X", byte);
    return stored;
}

wxString CXMLPasswordCoder::DecodePassword(const wxString& stored, int encoding) const {
    if (encoding == BASE64) return Base64Coder::decodeBase64Str(stored);
    if (encoding != APPKEY) return stored;
    std::string bytes;
    // A group that is no hex number ends the reading, and a rest of fewer than four digits is
    // dropped.
    for (size_t i = 0; i + 4 <= stored.length(); i += 4) {
        unsigned long value;
        if (!stored.Mid(i, 4).ToULong(&value, 16)) break;
        bytes.push_back(char(value));
    }
    return text::fromBytes(applyKey(bytes));
}

wxString CXMLPasswordCoder::encodePasswordEncoding(int encoding) {
    return names[encoding == BASE64 || encoding == APPKEY ? encoding : NONE];
}

int CXMLPasswordCoder::decodePasswordEncoding(const wxString& name) {
    for (int encoding : {BASE64, APPKEY}) {
        if (name.IsSameAs(names[encoding], false)) return encoding;
    }
    return NONE;
}

}
