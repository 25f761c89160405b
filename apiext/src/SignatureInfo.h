#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <memory>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "apiext/src/MailBoxItem.h"
#include "apiext/src/Pkcs7Info.h"
#include "apiext/src/Time.h"
#include "apiext/src/VerifySettings.h"
#include "platform/Files.h"

class CPdf;

namespace cordelapi::core {

class IProgressMonitor;

// One signature of a document: who made it, when, and whether it belongs to what it covers.
class CSignatureInfoItem {
public:
    enum Type {
        PDF_PKCS7 = 1,
        DETACHED = 2,
        PDF_PKCS1 = 4,       // a bare RSA signature beside its certificate
        PDF_PKCS7_SHA1 = 5,  // the message holds a SHA-1 value of the document
        ENVELOPED = 7,       // the message holds the document
        TIFF = 8,
        DEMAIL = 9,  // judged by the flat signing API
        PDF_CADES = 10
    };

    int getSignaturenNum() const { return m_number; }  // from 0
    int getSigType() const { return m_type; }
    bool isEmbedded() const { return m_embedded; }  // in a PDF
    bool sigCoversDoc() const { return m_coversDoc; }

    // The document and the file that holds the signature, which is none of its own in a PDF; as they were
    // when the signature was read. Without a file all numbers and times are 0.
    wxString getDocFilename() const { return m_document.name; }
    wxString getSigFilename() const { return m_signatureFile.name; }
    uint64_t getFilesize() const { return m_document.facts.size; }
    uint64_t getSigFilesize() const { return m_signatureFile.facts.size; }
    wxDateTime getDtCreated() const { return fromSeconds(m_document.facts.created); }
    wxDateTime getDtLastChanged() const { return fromSeconds(m_document.facts.modified); }
    wxDateTime getDtSigCreated() const { return fromSeconds(m_signatureFile.facts.created); }
    wxDateTime getDtSigLastChanged() const { return fromSeconds(m_signatureFile.facts.modified); }

    const CPkcs7info* getPkcs7Info() const { return m_pkcs7.get(); }  // null: unreadable, or a bare signature
    const CPkcs1info* getPkcs1Info() const { return m_pkcs1.get(); }  // null: unreadable, or a CMS message
    // Null when it isn't with the signature.
    const std::shared_ptr<CCertRaw>& getSignerCert() const { return m_signer; }
    int getDigestAlgo() const { return m_digestAlgo; }  // by HashNumber, 0 unknown
    bool isRSASSA_PSS() const { return m_pkcs7 && m_pkcs7->isRSASSA_PSS(); }

    // What the dictionary of a PDF signature says.
    wxString getReason() const { return m_reason; }
    wxString getLocation() const { return m_location; }
    wxString getSignername() const { return m_signerName; }
    wxString getSignercontact() const { return m_signerContact; }
    wxString getSubFilter() const { return m_subFilter; }
    wxString getByteRange() const { return m_byteRange; }  // "[0 840 16986 512]"
    wxString getDateString() const;  // "D:20200615120000+02'00'"; without one, the time of signing

    // What the signature says, else the PDF or the file's own date.
    wxDateTime getDate() const;
    wxDateTime getDateFromPDF() const;  // as the dictionary has it; 1970 for none
    bool isDateFromTimestamp() const { return m_pkcs7 && m_pkcs7->isTimestampSigningTime(); }

    // The digest of the document as the signature has it, and as it is: "0F 3A ...".
    wxString getSignedHashStr() const { return inPairs(m_signedHash); }
    wxString getCalculatedHashStr() const { return inPairs(m_calculatedHash); }
    const platform::Bytes& getCalculatedHash() const { return m_calculatedHash; }

    // These two may be large, so they are read from the document when somebody asks: the room for a PDF
    // signature in hexadecimal, and what the signature covers.
    wxString getContents() const;
    platform::Bytes getSignedHash() const;

    bool CheckIntegrity() const { return m_intact; }
    bool CheckPerson() const;  // passes without a name to compare
    // Whether the signer's certificate was valid then: at the time of signing, unless another is given.
    bool CheckTime(const wxDateTime& time = wxDateTime()) const;

private:
    friend class CSignatureInfo;
    struct File {
        wxString name;
        platform::FileFacts facts{};
        File() = default;
        explicit File(const wxString& name);
    };
    CSignatureInfoItem(Type type, const File& document, const File& signatureFile)
        : m_type(type), m_document(document), m_signatureFile(signatureFile) {}
    // Null when its ranges are wrong.
    static std::shared_ptr<CSignatureInfoItem> ofPdf(CPdf& pdf, int index, const File& document,
                                                     const CVerificationDescriptor& settings);
    // Roughly. Reports describe a signature at each place that shows it.
    size_t sizeInReport() const;
    static wxString inPairs(platform::ByteView digest);
    void takeMessage(platform::Bytes message, const CVerificationDescriptor& settings);
    void compareWith(const CordelCrypto::CPKCS7::Digests& digestOfDocument);
    void takeSignature(platform::ByteView signature, platform::ByteView certificate,
                       const CVerificationDescriptor& settings,
                       const CordelCrypto::CPKCS7::Digests& digestOfDocument);

    Type m_type;
    File m_document, m_signatureFile;
    int m_number = 0;
    bool m_embedded = false;
    bool m_coversDoc = true;
    std::shared_ptr<const CPkcs7info> m_pkcs7;
    std::shared_ptr<const CPkcs1info> m_pkcs1;
    std::shared_ptr<CCertRaw> m_signer;
    int m_digestAlgo = 0;
    wxString m_reason, m_location, m_signerName, m_signerContact, m_subFilter, m_dateText, m_byteRange;
    wxDateTime m_fileDate{time_t(0)};  // of the signature file, or of the message
    platform::Bytes m_signedHash, m_calculatedHash;
    bool m_intact = false;
};

// The signatures of one document, read in one go. The unreadable ones are left out, and leave their error.
class CSignatureInfo {
public:
    // The settings choose the last signature only, and the flavour that handles certificates.
    static CSignatureInfo ofPdf(const wxString& file, const CVerificationDescriptor& settings,
                                IProgressMonitor* monitor = nullptr);
    static CSignatureInfo ofTiff(const wxString& file, const CVerificationDescriptor& settings);
    // A signature or time stamp in a file of its own, which may hold the document as well: then both names
    // are the same.
    static CSignatureInfo ofFile(const wxString& document, const wxString& signature,
                                 const CVerificationDescriptor& settings);
    // The message of the part, or the whole file.
    static CSignatureInfo ofDeMail(const wxString& file, const CMailBoxItem* part,
                                   const CVerificationDescriptor& settings);

    int getSignaturesNum() const { return int(m_items.size()); }
    std::shared_ptr<const CSignatureInfoItem> getSignature(int index) const;  // null beyond the last one
    int getError() const { return m_error; }

private:
    std::vector<std::shared_ptr<const CSignatureInfoItem>> m_items;
    int m_error = 0;
};

}
