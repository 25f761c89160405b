#pragma once

#include <optional>
#include <vector>

#include "der/Attributes.h"
#include "der/Certificate.h"

// Certificates and revocation lists that an encrypted message carries for its sender.
class CAsn1_OriginatorInfo : public CAsn1Base {
public:
    explicit CAsn1_OriginatorInfo(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    const std::vector<CAsn1_Cert>& getCertificates() const { return m_certificates; }
    const std::vector<CAsn1_Universal>& getCrls() const { return m_crls; }

private:
    std::vector<CAsn1_Cert> m_certificates;
    std::vector<CAsn1_Universal> m_crls;
};

// How one recipient gets at the key of the content.
class CAsn1_RecipientInfo : public CAsn1Base {
public:
    enum Kind { Unknown, KeyTransport, KeyAgreement, KeyEncryptionKey };

    explicit CAsn1_RecipientInfo(std::span<const uint8_t> encoding) { load(encoding); }
    bool decode() override;

    Kind getKind() const { return m_kind; }
    int getVersion() const { return m_version; }  // of a key transport, else -1

private:
    Kind m_kind = Unknown;
    int m_version = -1;
};

// EnvelopedData: the encrypted content and its recipients.
class CAsn1_Pkcs7_Ed : public CAsn1Base {
public:
    explicit CAsn1_Pkcs7_Ed(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    bool decode() override;

    int getVersion() const { return m_version; }
    const CAsn1_OriginatorInfo* getOriginatorInfo() const { return m_originator ? &*m_originator : nullptr; }
    const std::vector<CAsn1_RecipientInfo>& getRecipientInfos() const { return m_recipients; }
    const CAsn1_Universal* getEncryptedContentInfo() const { return m_content ? &*m_content : nullptr; }
    const CAsn1_UnauthAttributes* getUnprotectedAttributes() const {
        return m_attributes ? &*m_attributes : nullptr;
    }

private:
    int m_version = -1;
    std::optional<CAsn1_OriginatorInfo> m_originator;
    std::vector<CAsn1_RecipientInfo> m_recipients;
    std::optional<CAsn1_Universal> m_content;
    std::optional<CAsn1_UnauthAttributes> m_attributes;
};
