#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Reads and writes DER on raw bytes: walks from element to element, finds the fields of certificates,
// renders elements as text. The object classes (Asn1Base.h) and all decoders stand on it.
class CASN1 {
public:
    enum SignatureScheme { SA_RSA = 0, SA_RSASSA_PSS = 1, SA_ECDSA = 2 };

    enum Tag {
        NoElement = 0,
        Boolean = 1,
        Integer = 2,
        BitString = 3,
        OctetString = 4,
        Null = 5,
        ObjectIdentifier = 6,
        Utf8String = 12,
        Sequence = 16,
        Set = 17,
        PrintableString = 19,
        T61String = 20,
        Ia5String = 22,
        UtcTime = 23,
        GeneralizedTime = 24,
        BmpString = 30
    };

    // How lengths from 128 on are written. Only Der is minimal; the other two keep the layout that signatures
    // of this system have always had.
    enum class Lengths {
        Der,       // 81 80, 82 01 00
        Steps128,  // one octet more from each power of 128 on: 82 00 80
        Steps255   // one octet more from each power of 255 on: 82 00 FF
    };

    // Stands on one element of an encoding and knows where the encoding ends, so that no step and no accessor
    // reads behind it. A cursor that stands on no whole element is false and its tag is NoElement.
    // Leaving the last element of a SEQUENCE leads to the element after that SEQUENCE: a list is walked while
    // the cursor is before() the list's end().
    class Cursor {
    public:
        Cursor() = default;
        explicit Cursor(std::span<const uint8_t> encoding)  // on its first element
            : Cursor(encoding.data(), encoding.data() + encoding.size()) {}

        explicit operator bool() const { return m_length != 0; }
        const uint8_t* data() const { return m_data; }  // the identifier octet
        uint32_t length() const { return m_length; }    // header and content
        const uint8_t* end() const { return m_data + m_length; }
        std::span<const uint8_t> element() const { return {m_data, m_length}; }
        std::span<const uint8_t> content() const;  // without end-of-contents octets

        uint8_t identifier() const { return m_length ? *m_data : uint8_t(0); }
        int tag() const;  // the number of a universal tag, else the whole identifier octet (0xA0)
        int tagClass() const { return identifier() & 0xC0; }
        int tagNumber() const { return identifier() & 0x1F; }
        bool isContext(int number) const { return tagClass() == 0x80 && tagNumber() == number; }
        bool before(const uint8_t* limit) const { return m_length && m_data < limit; }

        // To the following element; false when there is none.
        bool next();
        // To the first element inside this one, also inside a BIT STRING. True but on no element when it is
        // empty; false when the cursor stands on no element.
        bool into();

    private:
        Cursor(const uint8_t* data, const uint8_t* bufferEnd);

        const uint8_t* m_data = nullptr;
        const uint8_t* m_bufferEnd = nullptr;
        uint32_t m_length = 0;
        uint8_t m_header = 0;
        bool m_indefinite = false;
    };

    // Fields of certificates, attribute certificates and CMS messages.
    enum Field {
        VersionField = 100,
        SubjectField = 101,  // of an attribute certificate: the holder's name
        HolderSerialField = 102,
        IssuerField = 103,
        SignatureAlgorithmField = 104,
        SerialNumberField = 105,
        ValidityField = 106,
        AttributesField = 109,
        AttrCertIssuerUniqueIdField = 110,
        ExtensionsField = 111,  // of a certificate: the [3] around them
        PublicKeyField = 112,
        IssuerUniqueIdField = 113,
        SubjectUniqueIdField = 114,
        ContentTypeField = 200
    };
    // Each returns a false cursor when the field is missing. The result points into the given bytes.
    static Cursor getCertField(std::span<const uint8_t> certificate, int field);
    static Cursor getAttrCertField(std::span<const uint8_t> certificate, int field);
    static Cursor getCmsField(std::span<const uint8_t> message, int field);
    static std::span<const uint8_t> getTbsCertificate(std::span<const uint8_t> certificate);

    // The SEQUENCEs at the head of a list: the number of extensions or attributes.
    static int countSequences(Cursor list);

    // Values. An INTEGER is read without a sign, of a long one the last four octets.
    static int getIntValue(const Cursor& integer);
    static bool getBool(const Cursor& boolean);

    // Texts. A content text ends at its first zero octet and keeps its character set.
    static std::string getNameText(Cursor name);  // or of GeneralNames: "countryName=DE, commonName=Alice"
    static std::string getContentText(const Cursor& element);
    static std::string getDateText(const Cursor& time, char separator = '.');  // dd.mm.yyyy
    static std::string getDateTimeText(const Cursor& time);                    // yyyymmddhhmmss
    static std::u16string getBmpText(const Cursor& bmpString);
    static std::string contentToHex(const Cursor& element);    // upper case
    static std::string bitStringToHex(const Cursor& element);  // without the octet of unused bits
    static std::string toHex(std::span<const uint8_t> bytes);  // upper case

    // Object identifiers as dotted text. An unreadable one gives the empty text.
    static std::string oidToText(const Cursor& oid);
    static std::string oidContentToText(std::span<const uint8_t> content);
    static std::string getOIDDescr(std::string_view dotted);       // its name, empty for an unknown one
    static std::string getOIDDescrOrOID(std::string_view dotted);  // its name, else the OID itself

    // Numbers by which the certificate getters choose a decoder; 0 for others.
    static int getExtensionType(std::string_view dotted);
    static int getAttributeType(std::string_view dotted);

    // Writing. The parts are joined to the content of one element, whose identifier octet may be a Tag.
    static std::vector<uint8_t> encodeElement(uint8_t identifier,
                                              std::initializer_list<std::span<const uint8_t>> parts,
                                              Lengths lengths = Lengths::Der);
    // Identifier and length octets, of which there are four at most: throws for content of 4 GiB and more.
    static std::vector<uint8_t> encodeHeader(uint8_t identifier, uint64_t length,
                                             Lengths lengths = Lengths::Der);
    static std::vector<uint8_t> encodeInt(int64_t value);
    static std::vector<uint8_t> encodeOctetString(std::span<const uint8_t> value) {
        return encodeElement(OctetString, {value});
    }
    static std::vector<uint8_t> encodeUtf8String(std::span<const uint8_t> text) {
        return encodeElement(Utf8String, {text});
    }

    // Small SEQUENCEs read from cards: the content of the first element of the kind.
    static bool getUtf8String(std::span<const uint8_t> sequence, std::string& text);
    static bool getContextString(std::span<const uint8_t> sequence, std::string& text);  // [0]
    // Without an OCTET STRING: false, and the 16 octets at offset 28, where some cards hold the value.
    static bool getOctetString(std::span<const uint8_t> sequence, std::vector<uint8_t>& value);

    // Signatures
    struct BitStringValue {
        std::span<const uint8_t> bits;
        int unusedBits = 0;
    };
    static BitStringValue getBitStringValue(const Cursor& bitString);
    static BitStringValue getCertSignatureValue(std::span<const uint8_t> certificate);
    // The HashNumber for RSA signatures, 7 for RSASSA-PSS, 0 for others
    static int getCertSignatureKind(std::span<const uint8_t> certificate);
    // What an opened RSA block holds behind its padding; nothing if the padding is wrong. The one of
    // signatures is checked to the last octet, since a small public exponent makes anything looser forgeable.
    using Block = std::span<const uint8_t>;
    static std::optional<Block> findPkcs1DigestInfo(Block signature);
    static std::optional<Block> unpadPkcs1Type2(Block encrypted);

    // Orders of octets
    static std::vector<uint8_t> reverseBytes(std::span<const uint8_t> bytes);
    static std::vector<uint8_t> toMinimalBytes(uint32_t value);  // most significant first; 0 gives none
    static constexpr uint16_t swap16(uint16_t word) { return static_cast<uint16_t>(word << 8 | word >> 8); }
};
