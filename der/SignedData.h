#pragma once

#include "der/SignerInfo.h"

#include <optional>
#include <vector>

// What a message says about the content it signs, and the content itself unless the signature is detached.
class CAsn1_ContentInfo : public CAsn1Base {
public:
    explicit CAsn1_ContentInfo(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    static CAsn1_ContentInfo detached();
    bool decode() override;

    std::span<const uint8_t> getContent() const;  // empty when detached or in pieces
};

// SignedData: the content, the signers and their certificates.
class CAsn1_Pkcs7_Sd : public CAsn1Base {
public:
    explicit CAsn1_Pkcs7_Sd(std::span<const uint8_t> encoding) : CAsn1Base(CASN1::Sequence) {
        load(encoding);
    }
    // With one signer.
    CAsn1_Pkcs7_Sd(CAsn1_AlgoIdent digestAlgorithm, CAsn1_ContentInfo content,
                   std::vector<CAsn1_Cert> certificates, CAsn1_SignerInfo signer);
    bool decode() override;
    bool encode() override;

    int getVersion() const { return m_version; }
    const CAsn1_ContentInfo* getContentInfo() const { return m_content ? &*m_content : nullptr; }
    const std::vector<CAsn1_Cert>& getCertificates() const { return m_certificates; }
    const std::vector<CAsn1_Universal>& getCrls() const { return m_crls; }
    const CAsn1_SignerInfo* getSignerInfo(size_t index) const {
        return index < m_signers.size() ? &m_signers[index] : nullptr;
    }
    void setSignerSignature(size_t index, CAsn1_OctetString signature);

private:
    int m_version = 1;
    std::vector<CAsn1_AlgoIdent> m_digestAlgorithms;
    std::optional<CAsn1_ContentInfo> m_content;
    std::vector<CAsn1_Cert> m_certificates;
    std::vector<CAsn1_Universal> m_crls;
    std::vector<CAsn1_SignerInfo> m_signers;
};
