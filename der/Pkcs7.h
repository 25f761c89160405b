#pragma once

#include "der/EnvelopedData.h"
#include "der/SignedData.h"
#include "platform/Certificates.h"

#include <optional>
#include <string>
#include <vector>

// What a new signature is made of.
struct CAsn1_SignatureInput {
    std::span<const uint8_t> certificate = {};
    CASN1::SignatureScheme scheme = CASN1::SA_RSA;
    platform::HashAlg hash = platform::HashAlg::sha256;
    std::span<const uint8_t> digest = {};  // of the content
    int64_t signingTime = 0;               // seconds since 1970
    int cadesLevel = 2;                    // 1: without signingTime, 5: without the certificate's hash
    std::vector<std::span<const uint8_t>> chain = {};  // certificates beside the signer's own
};

// A PKCS#7 (CMS) message.
//
// A signature is made in two steps around the key: createSignedData() builds the message with room for the
// signature value, the key signs the hash of getSignedAttributes(0)->getSignedForm(), setSignature() puts the
// value in. Already after the first step getLength() is what the message will need at most.
class CAsn1_Pkcs7 : public CAsn1Base {
public:
    enum Kind { Unknown, Data, Signed, Enveloped, SignedAndEnveloped, Digested, Encrypted };

    CAsn1_Pkcs7() : CAsn1Base(CASN1::Sequence) {}
    explicit CAsn1_Pkcs7(std::span<const uint8_t> encoding) : CAsn1_Pkcs7() { load(encoding); }
    bool decode() override;
    bool encode() override;

    Kind getContentKind() const;
    const CAsn1_Pkcs7_Sd* getSignedData() const { return m_signedData ? &*m_signedData : nullptr; }
    const CAsn1_Pkcs7_Ed* getEnvelopedData() const { return m_envelopedData ? &*m_envelopedData : nullptr; }
    const CAsn1_SignerInfo* getSigner(size_t index) const;
    const CAsn1_AuthAttributes* getSignedAttributes(size_t signer) const;

    // False if no signature of this kind can be made with the certificate's key.
    bool createSignedData(const CAsn1_SignatureInput& input);
    // An ECDSA value comes as keys and cards give it: its two numbers side by side, of equal length.
    void setSignature(size_t signer, std::span<const uint8_t> value);

    // What stands around the content when a message with a detached signature is to carry it. So a large
    // content needs to be copied nowhere.
    struct Enclosure {
        std::vector<uint8_t> before, after;
    };
    static Enclosure enclose(std::span<const uint8_t> message, uint64_t contentLength);

private:
    std::optional<CAsn1_Oid> m_contentType;
    std::optional<CAsn1_Pkcs7_Sd> m_signedData;
    std::optional<CAsn1_Pkcs7_Ed> m_envelopedData;
};
