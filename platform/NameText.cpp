// Names and algorithms as people read them.
#include <openssl/objects.h>

#include <array>
#include <cctype>

#include "platform/Ssl.h"

namespace platform {

namespace {

struct Label {
    std::string_view oid, text;
};

constexpr std::array attributeLabels = std::to_array<Label>({
    {"2.5.4.3", "CN"},
    {"2.5.4.4", "SN"},
    {"2.5.4.5", "SERIALNUMBER"},
    {"2.5.4.6", "C"},
    {"2.5.4.7", "L"},
    {"2.5.4.8", "S"},
    {"2.5.4.9", "STREET"},
    {"2.5.4.10", "O"},
    {"2.5.4.11", "OU"},
    {"2.5.4.12", "T"},
    {"2.5.4.42", "G"},
    {"2.5.4.43", "I"},
    {"1.2.840.113549.1.9.1", "E"},
    {"0.9.2342.19200300.100.1.25", "DC"},
});

// `algorithmName` looks here only after the digests and their RSA signatures, which it names from
// `digestFacts`.
constexpr std::array algorithmLabels = std::to_array<Label>({
    {"1.2.840.113549.1.1.1", "RSA"},
    {rsaPssOid, "RSASSA-PSS"},
    {"1.2.840.10045.2.1", "ECC"},
    {"1.2.840.10045.4.1", "sha1ECDSA"},
    {"1.2.840.10045.4.3.2", "sha256ECDSA"},
    {"1.2.840.10045.4.3.3", "sha384ECDSA"},
    {"1.2.840.10045.4.3.4", "sha512ECDSA"},
    {"1.2.840.10040.4.1", "DSA"},
    {"1.2.840.10040.4.3", "sha1DSA"},
});

// The result points into a constant table, so it stays valid. It is empty for an unknown OID.
template <size_t N>
std::string_view find(const std::array<Label, N>& labels, std::string_view oid) {
    for (const Label& label : labels) {
        if (label.oid == oid) return label.text;
    }
    return {};
}

std::string oidText(const X509_NAME_ENTRY* entry) {
    char text[128] = "";
    // The last argument asks for numbers even where OpenSSL knows a name, because the tables are
    // searched by number. Text that doesn't fit the buffer is cut off.
    OBJ_obj2txt(text, sizeof text, X509_NAME_ENTRY_get_object(entry), 1);
    return text;
}

std::string stringText(const ASN1_STRING* value) {
    unsigned char* utf8 = nullptr;
    // A negative size means that the value is no string or is wrongly encoded. Otherwise OpenSSL
    // has allocated the text, and it must be freed here.
    int size = ASN1_STRING_to_UTF8(&utf8, value);
    if (size >= 0) {
        std::string text(reinterpret_cast<char*>(utf8), static_cast<size_t>(size));
        OPENSSL_free(utf8);
        return text;
    }
    if (value->type == V_ASN1_UTF8STRING) {  // some authorities wrote ISO-8859-1 into these
        // OpenSSL reads this type as one character per octet, so FC becomes "ü". The copy has
        // another type than the original, so the function calls itself at most once.
        const ssl::Owned<ASN1_STRING, ASN1_STRING_free> latin1(ASN1_STRING_type_new(V_ASN1_T61STRING));
        ASN1_STRING_set(latin1.get(), value->data, value->length);
        return stringText(latin1.get());
    }
    // What can't be read as text appears as its octets: 05 A0 gives "#05A0".
    std::string hex = "#";
    for (int i = 0; i < value->length; i++) {
        constexpr char digits[] = "0123456789ABCDEF";
        hex += {digits[value->data[i] >> 4], digits[value->data[i] & 15]};
    }
    return hex;
}

std::string valueText(const X509_NAME_ENTRY* entry) {
    return stringText(X509_NAME_ENTRY_get_data(entry));
}

std::string quoted(const std::string& value) {
    // Quotes keep a value from being read as several parts: `A, B` becomes `"A, B"`. A quote
    // inside is doubled. The test for an empty value must come first, as `front` and `back` need a
    // character.
    bool plain = !value.empty() && value.find_first_of(",+=\"\n<>#;") == std::string::npos &&
                 value.front() != ' ' && value.back() != ' ';
    if (plain) return value;
    std::string text = "\"";
    for (char c : value) text.append(c == '"' ? 2 : 1, c);
    return text + '"';
}

}

// Keeps the order of the encoding and repeated attributes. A name that can't be parsed gives an
// empty list.
std::vector<NamePart> nameParts(ByteView der) {
    const ssl::Name name = ssl::name(der);
    std::vector<NamePart> parts;
    for (int i = 0; name && i < X509_NAME_entry_count(name.get()); i++) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name.get(), i);
        parts.push_back({oidText(entry), valueText(entry)});
    }
    return parts;
}

std::string x500Text(ByteView der) {
    ssl::Name name = ssl::name(der);
    std::string text;
    int set = -1;
    for (int i = 0; name && i < X509_NAME_entry_count(name.get()); i++) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name.get(), i);
        // Entries with the same set number form one part of the name and are joined by a plus, as
        // in "CN=a + OU=b, O=c".
        if (i) text += X509_NAME_ENTRY_set(entry) == set ? " + " : ", ";
        set = X509_NAME_ENTRY_set(entry);
        std::string oid = oidText(entry);
        std::string_view label = find(attributeLabels, oid);
        // An attribute without a label is written with its number, as "OID.1.2.3=value".
        text += (label.empty() ? "OID." + oid : std::string(label)) + "=" + quoted(valueText(entry));
    }
    return text;
}

std::string displayName(ByteView der) {
    // Takes a whole certificate, unlike the functions above, which take a name. The subject
    // belongs to `cert`, which must therefore live until the text has been copied.
    std::shared_ptr<X509> cert = ssl::cert(der);
    const X509_NAME* name = cert ? X509_get_subject_name(cert.get()) : nullptr;
    if (!name || X509_NAME_entry_count(name) == 0) return {};
    for (int wanted :
         {NID_commonName, NID_organizationalUnitName, NID_organizationName, NID_pkcs9_emailAddress}) {
        // Starting at -1 searches from the first entry, so the first of several equal attributes
        // wins. A subject with none of the four shows its first entry.
        int at = X509_NAME_get_index_by_NID(name, wanted, -1);
        if (at >= 0) return valueText(X509_NAME_get_entry(name, at));
    }
    return valueText(X509_NAME_get_entry(name, 0));
}

std::string algorithmName(std::string_view oid) {
    for (const HashAlg algorithm :
         {HashAlg::sha1, HashAlg::sha256, HashAlg::sha384, HashAlg::sha512, HashAlg::md5}) {
        const DigestAlgorithm& digest = digestFacts(algorithm);
        // Each digest has two OIDs, one for itself and one for its RSA signature. With the plain
        // name "SHA256" they give "sha256" and "sha256RSA".
        if (oid != digest.oid && oid != digest.rsaOid) continue;
        std::string name = digest.plainName;
        for (char& c : name) c = char(std::tolower(c));
        return oid == digest.oid ? name : name + "RSA";
    }
    // Empty when the table doesn't know the OID either.
    return std::string(find(algorithmLabels, oid));
}

}
