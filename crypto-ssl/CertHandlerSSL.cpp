/*
 * Turns the fields of an X.509 certificate into texts and gathers them in a CCertInfo record. A
 * table leads from a keyword to the function that makes its text, and the record is filled through
 * the same lookup, so both give the same texts. Certificates from a key folder and from a signed
 * message end up in the one GetEntrySSL that takes octets. Each lookup parses the certificate
 * anew, so nothing is kept between calls.
 */
#include "crypto-ssl/CertHandlerSSL.h"

#include <openssl/x509v3.h>

#include "crypto-ssl/PKCS7SSL.h"
#include "der/Asn1.h"
#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "platform/Ssl.h"

namespace CordelCryptoSSL {

namespace {

namespace ssl = platform::ssl;

// "C=DE, O=Test Lab, CN=Test Signer"
std::string nameText(const X509_NAME* name) {
    // RFC 2253 escapes octets above 127; without that flag they stay UTF-8, as the conversion
    // below needs them. The separator flag puts ", " between the parts, which keep the order of
    // the certificate.
    constexpr unsigned long flags = (ASN1_STRFLGS_RFC2253 & ~ASN1_STRFLGS_ESC_MSB) | XN_FLAG_SEP_CPLUS_SPC;
    const ssl::Io out(BIO_new(BIO_s_mem()));
    X509_NAME_print_ex(out.get(), name, 0, flags);
    char* text = nullptr;
    // The text belongs to the BIO and has no zero at its end, so it goes on with its size, while
    // the BIO still lives.
    const long size = BIO_get_mem_data(out.get(), &text);
    return utf8ToWindows1252({text, static_cast<size_t>(size)});
}

std::string subject(X509* certificate) {
    return nameText(X509_get_subject_name(certificate));
}

std::string issuer(X509* certificate) {
    return nameText(X509_get_issuer_name(certificate));
}

std::string commonName(X509* certificate) {
    const X509_NAME* const name = X509_get_subject_name(certificate);
    // Starting at -1 includes the first entry. Of several common names the first one counts.
    const int at = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    if (at < 0) return {};
    unsigned char* utf8 = nullptr;
    const int size = ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
    if (size < 0) return {};
    const std::string text(reinterpret_cast<char*>(utf8), static_cast<size_t>(size));
    // OpenSSL allocated this buffer, so its own function has to free it; the text above is already
    // a copy.
    OPENSSL_free(utf8);
    return utf8ToWindows1252(text);
}

std::string version(X509* certificate) {
    // The number as it is encoded, which counts from 0: a version 3 certificate gives "2".
    return std::to_string(X509_get_version(certificate));
}

std::string serialNumber(X509* certificate) {
    const ssl::Owned<BIGNUM, BN_free> number(
        ASN1_INTEGER_to_BN(X509_get0_serialNumber(certificate), nullptr));
    // Hexadecimal with capitals and whole octets: 10 gives "0A".
    const ssl::Owned<char, [](char* text) { OPENSSL_free(text); }> text(BN_bn2hex(number.get()));
    return text.get();
}

// "1f 03 … "
std::string fingerprint(X509* certificate) {
    // SHA-1 over the whole DER encoding. Each octet is followed by a blank, the last one too,
    // which a comparison with other fingerprints has to allow for.
    std::string text;
    for (const uint8_t octet : platform::digest(platform::HashAlg::sha1, ssl::encode<i2d_X509>(certificate)))
        text += CTokHelp::toLower(CASN1::toHex({&octet, 1})) + ' ';
    return text;
}

std::string keyUsage(X509* certificate) {
    const uint32_t usage = X509_get_key_usage(certificate);
    // The bits as one decimal number: digitalSignature (128) with nonRepudiation (64) gives "192".
    return std::to_string(usage == UINT32_MAX ? 0 : usage);  // without such a list, which allows all
}

// UTC, but an hour more in summer: so these texts have always been.
std::string dateText(const ASN1_TIME* time, const char* form = "%Y.%m.%d %H:%M:%S") {
    const int64_t seconds = platform::toSeconds(ssl::fileTime(time));
    const std::tm shown = platform::localTime(platform::fromLocal(platform::utcTime(seconds), 0));
    char text[64];
    // strftime answers the length without the zero, or 0 when the text doesn't fit, which gives an
    // empty text. A longer form may need a larger buffer.
    return {text, std::strftime(text, sizeof text, form, &shown)};
}

std::string validFrom(X509* certificate) {
    return dateText(X509_get0_notBefore(certificate));
}

std::string validUntil(X509* certificate) {
    return dateText(X509_get0_notAfter(certificate));
}

// The names of day and month follow the C locale of the process.
constexpr const char* longDate = "%A, %B %d, %Y, %Hh %Mmin %Ssec";

// Keywords must be in small letters here, because the lookup lowers the wanted one before it
// compares: "DisplayName" finds "displayname".
constexpr struct {
    std::string_view keyword;
    std::string (*text)(X509*);
} fields[] = {
    {"version", version},
    {"serialnumber", serialNumber},
    {"fingerprint", fingerprint},
    {"keyusage", keyUsage},
    {"user", subject},
    {"displayname", commonName},
    {"issuer", issuer},
    {"validfrom", validFrom},
    {"validuntil", validUntil},
};

}

// Nothing and an empty text differ: a certificate without a common name has a DISPLAYNAME, but an
// empty one.
std::optional<std::string> CCertHandler::GetCertFieldX509(platform::ByteView certificate,
                                                          std::string_view keyword) {
    const auto read = ssl::cert(certificate);
    const std::string wanted = CTokHelp::toLower(keyword);
    for (const auto& field : fields)
        if (read && field.keyword == wanted) return field.text(read.get());
    return {};
}

std::string CCertHandler::GetSignatureAlgSSL(platform::ByteView certificate) {
    const auto read = ssl::cert(certificate);
    // OpenSSL's long name; for an algorithm that it doesn't know this is "undefined".
    return read ? OBJ_nid2ln(X509_get_signature_nid(read.get())) : "";
}

std::string CCertHandler::GetNotBeforeSSL(platform::ByteView certificate) {
    const auto read = ssl::cert(certificate);
    return read ? dateText(X509_get0_notBefore(read.get()), longDate) : "";
}

std::string CCertHandler::GetNotAfterSSL(platform::ByteView certificate) {
    const auto read = ssl::cert(certificate);
    return read ? dateText(X509_get0_notAfter(read.get()), longDate) : "";
}

std::optional<CCertInfo> CCertHandler::GetEntrySSL(const std::filesystem::path& folder,
                                                   const std::string& prefix) {
    const auto file = folder / (prefix + ".cert.pem");
    const auto certificate = CCertInfo::ReadX509(file);
    auto entry = certificate ? GetEntrySSL(*certificate) : std::nullopt;
    if (!entry) return {};
    // Joining with an empty name adds the separator at the end: "keys" becomes "keys/".
    entry->SSLdir(folder / "");
    entry->SSLprefix(prefix);
    entry->SSLcertfilename(file);
    // The key file is only named, not opened, so a record doesn't prove that there is a key.
    entry->SSLpkeyfilename(folder / (prefix + ".key"));
    return entry;
}

std::optional<CCertInfo> CCertHandler::GetEntrySSL(platform::ByteView certificate) {
    CCertInfo entry;
    if (entry.SetX509Cert(certificate) != 0) return {};
    const auto field = [&](const char* keyword) {
        // A field that can't be had stays empty and doesn't prevent the record.
        return GetCertFieldX509(certificate, keyword).value_or("");
    };
    entry.SetCertVersion(field("VERSION"));
    entry.SetSerialNumber(field("SERIALNUMBER"));
    entry.SetSignatureAlg(GetSignatureAlgSSL(certificate));
    entry.NotBefore(GetNotBeforeSSL(certificate));
    entry.NotAfter(GetNotAfterSSL(certificate));
    // The raw forms put the year first, "2026.07.04 12:00:00", and have no names that depend on a
    // locale.
    entry.NotBeforeRaw(field("VALIDFROM"));
    entry.NotAfterRaw(field("VALIDUNTIL"));
    entry.SetSubject(field("USER"));
    entry.DisplayName(field("DISPLAYNAME"));
    entry.SetIssuer(field("ISSUER"));
    entry.SetFingerPrint(field("FINGERPRINT"));
    return entry;
}

std::optional<CCertInfo> CCertHandler::GetCertFromPKCS7(platform::ByteView message) {
    return GetEntrySSL(CPKCS7SSL::GetSignerCertEx(message, 0));
}

}
