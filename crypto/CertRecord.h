#pragma once

#include "platform/Bytes.h"
#include "platform/Certificates.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace CordelCrypto {

// One certificate with its fields as callers show them. Texts are in Windows-1252.
class CCertRecord {
public:
    // Nothing if the certificate cannot be read.
    static std::optional<CCertRecord> of(platform::ByteView certificate);

    std::string GetFingerPrint() const;  // SHA-1
    std::string GetSubPubKey() const;
    std::string GetSubPubKeyAlg() const;
    std::string GetSubject() const;  // "CN=Test Signer, O=Example, C=DE"
    std::string GetIssuer() const;
    std::string GetNotAfter() const;  // "2023.07.01 14:05:09", local time
    std::string GetNotBefore() const;
    std::string GetSignatureAlg() const;
    std::string GetCertVersion() const;   // "2" for version 3
    std::string GetSerialNumber() const;  // least significant octet first
    std::string GetDisplayName() const;
    std::string GetRestriction() const;
    std::string GetCSP() const { return {}; }  // keys in files have no provider
    uint32_t GetKeyUsage() const;
    uint32_t GetCertLength() const { return static_cast<uint32_t>(m_certificate.size()); }

    // By keyword, in any case: VERSION, SERIALNUMBER (most significant octet first), FINGERPRINT, KEYUSAGE,
    // USER, DISPLAYNAME, ISSUER, VALIDFROM, VALIDUNTIL, RESTRICTION, CSP. Nothing for another keyword.
    std::optional<std::string> GetCertField(std::string_view keyword) const;

    // For lists of all fields with their titles. Subject and issuer come in parts ("CN=Test Signer"), the
    // others have one.
    static int GetNumberOfFields();
    static std::string GetFieldName(int field);
    int GetNumberOfDetails(int field) const;
    std::string GetDetails(int field, int part) const;
    // The same for fields that others have the texts of.
    static int CountDetails(int field, std::string_view publicKey);
    static std::string GetDetail(int field, int part, const std::string& text);

private:
    CCertRecord(platform::ByteView certificate, platform::CertFacts facts)
        : m_certificate(certificate.begin(), certificate.end()), m_facts(std::move(facts)) {}

    platform::Bytes m_certificate;
    platform::CertFacts m_facts;
};

}
