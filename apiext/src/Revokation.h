#pragma once

#include <wx/object.h>

namespace cordelapi::core {

// Revocation status of one certificate. Nothing is checked yet, so no record carries one.
class CRevokation : public wxObject {};

// Keeps the answers of revocation servers for a while. Nothing asks them yet: it stays empty.
class CRevokationCache {
public:
    explicit CRevokationCache(bool sslActive = false) : m_sslActive(sslActive) {}
    virtual ~CRevokationCache() = default;

    int getValitidy() const { return m_validity; }  // seconds
    void setValitidy(int seconds) { m_validity = seconds; }
    bool isSSLActive() const { return m_sslActive; }

private:
    int m_validity = 300;
    bool m_sslActive;
};

}
