#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "crypto/CertInfo.h"
#include "platform/RevocationList.h"

namespace CordelCryptoSSL {

// Certificates judged by a folder of trusted authorities instead of the certificate store. An object is the
// record of one certificate.
class CCertInfo : public CordelCrypto::CCertInfo {
public:
    // Takes in the authorities of a folder, *.crt, *.pem, *.der and *.cer, in place of all that was taken in
    // before. Gives how many: none when the folder is known already and has not changed since.
    static int InitSSL_CAStore(const std::filesystem::path& folder);
    static int CountSSL_CAStore(const std::filesystem::path& folder);  // reads only
    // Stays until another folder is taken in.
    static bool AddCertToSSL_CAStore(platform::ByteView certificate);
    static void CleanUpSSL_CAStore();

    // The first certificate of a PEM or DER file.
    static std::optional<platform::Bytes> ReadX509(const std::filesystem::path& file);

    // Those in the folder, which is taken in first; without one those that were taken in before.
    static platform::Authorities authorities(const std::filesystem::path& folder = {});

    // The issuer of a certificate in the folder; none for a self-signed one.
    static std::optional<platform::Bytes> sslGetNextChainCert(
        platform::ByteView certificate, const std::filesystem::path& folder,
        platform::FileTime when = platform::fileTimeNow());
    static int sslGetChainSize(platform::ByteView certificate, const std::filesystem::path& folder);

    // Whether a root that was taken in vouches for a certificate, and all on the way to it are valid now.
    static bool isTrusted(platform::ByteView certificate);

    // --- Fields that read in another way here: those of an unreadable certificate are empty or 0.

    static std::string getVersion(platform::ByteView certificate) {
        return platform::certFacts(certificate) ? Base::getVersion(certificate) : "";
    }
    static int64_t getNotBefore(platform::ByteView certificate) {
        return orZero(Base::getNotBefore(certificate));
    }
    static int64_t getNotAfter(platform::ByteView certificate) {
        return orZero(Base::getNotAfter(certificate));
    }
    static int64_t A_getNotBefore(platform::ByteView certificate) {
        return orZero(Base::A_getNotBefore(certificate));
    }
    static int64_t A_getNotAfter(platform::ByteView certificate) {
        return orZero(Base::A_getNotAfter(certificate));
    }
    static std::string getExtensionValue(platform::ByteView certificate, int n) {
        return Base::getExtensionValue(certificate, n, Wording::folder);
    }
    static std::string A_getAttributeValue(platform::ByteView certificate, int n) {
        return Base::A_getAttributeValue(certificate, n, Wording::folder);
    }
    static std::string A_getExtensionValue(platform::ByteView certificate, int n) {
        return Base::A_getExtensionValue(certificate, n, Wording::folder);
    }
    // Signers are also named by their certificates.
    static std::string S_getIssuerName(platform::ByteView entry) {
        return platform::certFacts(entry) ? getIssuer(entry) : Base::S_getIssuerName(entry);
    }
    static std::string S_getSerial(platform::ByteView entry) {
        return platform::certFacts(entry) ? getSerialNum(entry) : Base::S_getSerial(entry);
    }

    // --- CertRecordSSL.cpp: the record. CCertHandler fills it; callers may put other texts in their place.

    static constexpr int noCertificate = -56;
    int SetX509Cert(platform::ByteView certificate);  // 0, or noCertificate, and then it holds none
    platform::ByteView GetX509Cert() const { return m_certificate; }

    void SetSubject(std::string text) { m_texts[Subject] = std::move(text); }
    void SetIssuer(std::string text) { m_texts[Issuer] = std::move(text); }
    void NotAfter(std::string text) { m_texts[NotAfterLong] = std::move(text); }
    void NotBefore(std::string text) { m_texts[NotBeforeLong] = std::move(text); }
    void SetSerialNumber(std::string text) { m_texts[SerialNumber] = std::move(text); }
    void SetSignatureAlg(std::string text) { m_texts[SignatureAlg] = std::move(text); }
    void SetSubPubKeyAlg(std::string text) { m_texts[SubPubKeyAlg] = std::move(text); }
    void SetFingerPrint(std::string text) { m_texts[FingerPrint] = std::move(text); }
    void SetSubPubKey(std::string text) { m_texts[SubPubKey] = std::move(text); }
    void SetCertVersion(std::string text) { m_texts[CertVersion] = std::move(text); }
    void NotAfterRaw(std::string text) { m_texts[NotAfterShort] = std::move(text); }
    void NotBeforeRaw(std::string text) { m_texts[NotBeforeShort] = std::move(text); }
    void DisplayName(std::string text) { m_texts[CommonName] = std::move(text); }
    void SetCertID(std::string text) { m_texts[CertID] = std::move(text); }
    // Where an entry of a key folder comes from.
    void SSLdir(std::string text) { m_texts[Folder] = std::move(text); }
    void SSLprefix(std::string text) { m_texts[Prefix] = std::move(text); }
    void SSLcertfilename(std::string text) { m_texts[CertificateFile] = std::move(text); }
    void SSLpkeyfilename(std::string text) { m_texts[KeyFile] = std::move(text); }

    const std::string& GetSubject() const { return m_texts[Subject]; }
    const std::string& GetIssuer() const { return m_texts[Issuer]; }
    const std::string& GetNotAfter() const { return m_texts[NotAfterLong]; }
    const std::string& GetNotBefore() const { return m_texts[NotBeforeLong]; }
    const std::string& GetSerialNumber() const { return m_texts[SerialNumber]; }
    const std::string& GetSignatureAlg() const { return m_texts[SignatureAlg]; }
    const std::string& GetSubPubKeyAlg() const { return m_texts[SubPubKeyAlg]; }
    const std::string& GetFingerPrint() const { return m_texts[FingerPrint]; }
    const std::string& GetSubPubKey() const { return m_texts[SubPubKey]; }
    const std::string& GetCSP() const { return m_texts[CSP]; }  // keys in files have none
    const std::string& GetCertVersion() const { return m_texts[CertVersion]; }

    // By keyword, in capital letters: VERSION, SERIALNUMBER, VALIDFROM, VALIDUNTIL, USER, ISSUER,
    // DISPLAYNAME, CERTID, FINGERPRINT. Nothing for another one.
    std::optional<std::string> GetCertFieldSSL(std::string_view keyword) const;

    // For lists of all fields with their titles, as those of the store's certificates.
    static int GetNumberOfFields();
    static std::string GetFieldName(int field);
    int GetNumberOfDetails(int field) const;
    std::string GetDetails(int field, int part) const;

private:
    using Base = CordelCrypto::CCertInfo;
    static int64_t orZero(int64_t time) { return time == noTime ? 0 : time; }

    enum Text {
        Subject,  // up to the version in the order of the lists
        Issuer,
        NotAfterLong,
        NotBeforeLong,
        SerialNumber,
        SignatureAlg,
        SubPubKeyAlg,
        FingerPrint,
        SubPubKey,
        CSP,
        CertVersion,
        NotAfterShort,
        NotBeforeShort,
        CommonName,
        CertID,
        Folder,
        Prefix,
        CertificateFile,
        KeyFile,
        count
    };
    std::array<std::string, count> m_texts;
    platform::Bytes m_certificate;
};

}
