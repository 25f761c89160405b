#pragma once

#include <wx/string.h>

#include <string>

namespace cordelapi::core {

// Stored form of the passwords in XML files. "appkey" only keeps them from being read at a glance.
class CXMLPasswordCoder {
public:
    enum Encoding { NONE = 0, BASE64 = 1, APPKEY = 2 };

    // An empty key means the key that every program of the installation uses.
    explicit CXMLPasswordCoder(const wxString& key = wxString());
    void AssignPasswordKey(const wxString& key);

    wxString EncodePassword(const wxString& password, int encoding) const;
    wxString DecodePassword(const wxString& stored, int encoding) const;

    static wxString encodePasswordEncoding(int encoding);
    static int decodePasswordEncoding(const wxString& name);

private:
    std::string applyKey(std::string bytes) const;

    std::string m_key;
};

}
