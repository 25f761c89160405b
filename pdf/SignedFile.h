#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "pdf/Pdf.h"
#include "platform/Files.h"

// All signatures of a file, for the time of one question or check. Checkers ask call by call for many values
// of each signature, so what they say, and the digests of what they cover, are kept until another file is
// asked for or this one changes; the document itself is not. One caller at a time.
class CPdfSignedFile {
public:
    struct Signature {
        std::array<std::string, CPdf::CONTACTINFO> values;  // field code 1 is the first
        std::string signer;                     // the name with all its letters, in UTF-8 if it has others
        std::vector<std::string> certificates;  // beside a raw signature value, in DER
        int rangesError = 0;                    // each 0 or a code of PdfError.h
        std::array<size_t, 3> ranges{};         // length of the first, start and length of the second
        int pkcs7Error = 0;
        std::string pkcs7;  // the CMS object
        int pkcs1Error = 0;
        std::string pkcs1;  // the raw signature value, an OCTET STRING

        const std::string& value(CPdf::SignatureField field) const { return values[field - 1]; }
    };

    explicit CPdfSignedFile(const std::string& path);
    static void Forget();

    // 0, or a code of CPdf::Open; then there are no signatures.
    int error() const { return m_error; }
    // Fields that show one signature share what was read of it.
    using Signatures = std::vector<std::shared_ptr<const Signature>>;
    const Signatures& signatures() const { return m_record->signatures; }
    // Null when there is none with this index.
    const Signature* find(int index) const;
    // Of the bytes that a signature covers; empty when its ranges are wrong or the file has changed since.
    platform::Bytes Digest(size_t index, platform::HashAlg algorithm);

private:
    struct Record {
        std::string path;
        std::optional<platform::FileFacts> facts;
        Signatures signatures;
        std::map<platform::HashAlg, std::vector<platform::Bytes>> digests;
    };

    static std::shared_ptr<Record> s_last;
    std::shared_ptr<Record> m_record;
    std::unique_ptr<CPdf> m_pdf;  // null while the record has all the answers
    int m_error = 0;
};
