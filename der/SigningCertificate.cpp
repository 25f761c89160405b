/*
 * Builds the value of the signing-certificate-v2 attribute from a certificate. The constructors
 * work from the inside out, encoding each inner element before the sequence around it, and store
 * the result straight in m_data.
 */
#include "der/SigningCertificate.h"

#include "platform/Certificates.h"

using platform::HashAlg;

CAsn1_IssuerSerial::CAsn1_IssuerSerial(const CAsn1_Cert& certificate) : CAsn1Base(CASN1::Sequence) {
    // Context tag 4, the directoryName choice of GeneralName. The issuer's own sequence stays
    // whole inside it.
    const auto directoryName = CASN1::encodeElement(0xA4, {certificate.getIssuer()});
    const auto names = CASN1::encodeElement(CASN1::Sequence, {directoryName});
    m_data = CASN1::encodeElement(CASN1::Sequence, {names, certificate.getSerialNumber()});
}

// SHA-256 is the default and its name could be left out, but always was written.
CAsn1_EssCertIdV2::CAsn1_EssCertIdV2(const CAsn1_Cert& certificate)
    : CAsn1_EssCertIdV2(CAsn1_AlgoIdent(CAsn1_Oid(platform::hashOid(HashAlg::sha256))),
                        CAsn1_OctetString::of(platform::digest(HashAlg::sha256, certificate.getEncoding())),
                        CAsn1_IssuerSerial(certificate)) {}

CAsn1_EssCertIdV2::CAsn1_EssCertIdV2(const CAsn1_AlgoIdent& hashAlgorithm, const CAsn1_OctetString& hash,
                                     const CAsn1_IssuerSerial& issuerSerial)
    : CAsn1Base(CASN1::Sequence) {
    const auto certificateId = CASN1::encodeElement(
        CASN1::Sequence, {hashAlgorithm.getEncoding(), hash.getEncoding(), issuerSerial.getEncoding()});
    // One sequence is the list of certificates, the next the attribute value around it; a single
    // certificate needs both.
    const auto certificates = CASN1::encodeElement(CASN1::Sequence, {certificateId});
    m_data = CASN1::encodeElement(CASN1::Sequence, {certificates});
}
