#include "der/Certificate.h"

std::span<const uint8_t> CAsn1_Cert::getIssuer() const {
    return CASN1::getCertField(m_data, CASN1::IssuerField).element();
}

std::span<const uint8_t> CAsn1_Cert::getSerialNumber() const {
    return CASN1::getCertField(m_data, CASN1::SerialNumberField).element();
}

CAsn1_PublicKey CAsn1_Cert::getPublicKey() const {
    return CAsn1_PublicKey(CASN1::getCertField(m_data, CASN1::PublicKeyField).element());
}
