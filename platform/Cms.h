#pragma once
// Reads CMS (PKCS#7) messages, DER or BER, and makes and opens envelopes.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Certificates.h"

namespace platform {

struct CmsAttribute {
    std::string oid;
    std::vector<ByteView> values;  // whole elements
};

struct CmsIssuerSerial {
    ByteView issuer;  // Name; empty if the party is named by its key identifier
    ByteView serial;  // content octets of the INTEGER, most significant first
    ByteView keyIdentifier;
};

struct CmsSigner {
    CmsIssuerSerial id;
    std::string digestOid, signatureOid;
    std::string maskDigestOid;  // of an RSASSA-PSS signature, whose mask may be made with another digest
    ByteView signedAttributesElement;  // with its tag A0; hash it with 31 in that place. Empty: none
    std::vector<CmsAttribute> signedAttributes, unsignedAttributes;
    ByteView signature;

    // The first value of an attribute, a whole element; empty if there is none.
    ByteView signedValue(std::string_view oid) const;
    ByteView unsignedValue(std::string_view oid) const;
};

// One decode of a SignedData or EnvelopedData; what follows its end, such as padding, is ignored. The views
// lead into the message that was read, which must outlive them.
struct CmsMessage {
    std::string type;  // OID: 1.2.840.113549.1.7.2 signed, .3 enveloped
    int version = 0;
    std::string contentType;          // OID of what is inside
    std::optional<ByteView> content;  // none: detached. In an envelope: the encrypted octets
    std::vector<ByteView> certificates, crls;
    std::vector<Bytes> attributeCertificates;  // as they stand alone, beginning with 30
    std::vector<CmsSigner> signers;
    std::vector<CmsIssuerSerial> recipients;

    std::shared_ptr<const Bytes> joined;  // holds a content that came in pieces
};
std::optional<CmsMessage> readCms(ByteView message);

// The certificate of a signer among those of the message; empty if it is not there.
ByteView signerCertificate(const CmsMessage&, size_t signer);
// Those of all signers, in their order: a message may have many thousands of both.
std::vector<ByteView> signerCertificates(const CmsMessage&);

// EnvelopedData with Triple-DES; opened with any key of the store "MY".
std::optional<Bytes> seal(const std::vector<Bytes>& recipients, ByteView content);
std::optional<Bytes> unseal(ByteView envelope);

}
