#include "der/SigningCertificate.h"

#include "der/MessageDigest.h"

CAsn1_IssuerSerial::CAsn1_IssuerSerial(const CAsn1_Cert& certificate) : CAsn1Base(CASN1::Sequence) {
    const auto directoryName = CASN1::encodeElement(0xA4, {certificate.getIssuer()});
    const auto names = CASN1::encodeElement(0x30, {directoryName});
    m_data = CASN1::encodeElement(0x30, {names, certificate.getSerialNumber()});
}

CAsn1_EssCertIdV2::CAsn1_EssCertIdV2(const CAsn1_Cert& certificate) : CAsn1Base(CASN1::Sequence) {
    CSHA sha256(1);
    sha256.AddData(certificate.getEncoding());
    const auto hash = CAsn1_OctetString::of(sha256.finish());
    // SHA-256 is the default and could be left out, but always was written.
    const CAsn1_AlgoIdent algorithm(CAsn1_Oid("2.16.840.1.101.3.4.2.1"));
    const CAsn1_IssuerSerial issuerSerial(certificate);

    const auto certificateId =
        CASN1::encodeElement(0x30, {algorithm.getEncoding(), hash.getEncoding(), issuerSerial.getEncoding()});
    const auto certificates = CASN1::encodeElement(0x30, {certificateId});
    m_data = CASN1::encodeElement(0x30, {certificates});
}
