/*
 * Keeps the record of one certificate: its bytes, and the texts that the setters put into one
 * array. Reading goes two ways over the same array: GetCertFieldSSL goes by keyword, GetDetails by
 * the field numbers of CCertRecord, which also gives the titles and splits a text into parts.
 * SetX509Cert touches the bytes only, so the texts don't follow a new certificate by themselves.
 */
#include "crypto-ssl/CertInfoSSL.h"
#include "crypto/CertRecord.h"

namespace CordelCryptoSSL {

using CordelCrypto::CCertRecord;

int CCertInfo::SetX509Cert(platform::ByteView certificate) {
    const bool readable = platform::certFacts(certificate).has_value();
    // For an unreadable certificate the range is empty, so the one held before is dropped, not
    // kept.
    m_certificate.assign(certificate.begin(), readable ? certificate.end() : certificate.begin());
    return readable ? 0 : noCertificate;
}

std::optional<std::string> CCertInfo::GetCertFieldSSL(std::string_view keyword) const {
    // The two validity keywords give the short times; the lists show the long ones.
    static constexpr std::pair<std::string_view, Text> keywords[] = {{"VERSION", CertVersion},
                                                                     {"SERIALNUMBER", SerialNumber},
                                                                     {"VALIDFROM", NotBeforeShort},
                                                                     {"VALIDUNTIL", NotAfterShort},
                                                                     {"USER", Subject},
                                                                     {"ISSUER", Issuer},
                                                                     {"DISPLAYNAME", CommonName},
                                                                     {"CERTID", CertID},
                                                                     {"FINGERPRINT", FingerPrint}};
    for (const auto& [word, text] : keywords)
        if (word == keyword) return m_texts[text];
    return {};
}

int CCertInfo::GetNumberOfFields() {
    return CCertRecord::GetNumberOfFields();
}

std::string CCertInfo::GetFieldName(int field) {
    return CCertRecord::GetFieldName(field);
}

int CCertInfo::GetNumberOfDetails(int field) const {
    return CCertRecord::CountDetails(field, m_texts[SubPubKey]);
}

std::string CCertInfo::GetDetails(int field, int part) const {
    if (field < 0 || field >= GetNumberOfFields()) return {};
    // The field number is the index into m_texts, so the first entries of Text must keep the order
    // of CCertRecord: field 4 is SerialNumber.
    return CCertRecord::GetDetail(field, part, m_texts[static_cast<size_t>(field)]);
}

}
