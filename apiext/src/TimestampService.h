#pragma once

#include <wx/string.h>

#include "crypto/TimeStamp.h"

// A time-stamp client by itself, for programs that have nothing but a SHA-1 value. Documents are time-stamped
// by the signature provider.
namespace cordelapi::timestamp {

namespace entities {

class URL {
public:
    URL(const wxString& scheme, const wxString& host, int port, const wxString& path)
        : m_scheme(scheme), m_host(host), m_path(path), m_port(port) {}
    explicit URL(const wxString& uri);

    wxString getHost() const { return m_host; }
    wxString getPath() const { return m_path; }  // without its first slash
    int getPort() const { return m_port; }
    wxString getText() const;

private:
    wxString m_scheme;
    wxString m_host;
    wxString m_path;
    int m_port;
};

}

// Asks the server at once.
class CTimestampService {
public:
    CTimestampService(const entities::URL& server, platform::ByteView sha1);

    int getError() const { return m_exchange.getError(); }  // 0 or a code of CTimeStamp
    const platform::Bytes& getResponse() const { return m_exchange.getResponse(); }
    const platform::Bytes& getTimeStamp() const { return m_exchange.getTimeStamp(); }

private:
    CordelCrypto::CTimeStamp m_exchange;
};

}
