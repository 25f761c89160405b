/*
 * Reads the signatures of a PDF, a TIFF, a De-Mail or a separate signature file and works out
 * whether each fits what it covers. A factory for each kind of source creates the items and hands
 * the signature to takeMessage if it is a CMS message, or to takeSignature if it is a bare one.
 * The document's digest comes from a callable, since the algorithm is known only once the
 * signature has been read. Integrity is settled at that point and stored, while bulky data that no
 * message holds is fetched later by file name, from the file as it is then.
 */
#include "apiext/src/SignatureInfo.h"

#include <map>

#include "apiext/src/ProgressMonitor.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/VerificationError.h"
#include "demail/CordelDemail.h"
#include "der/Asn1.h"
#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "platform/Files.h"
#include "tiff/Tiff.h"

namespace cordelapi::core {

namespace {

using CordelCrypto::CPKCS7;
using platform::Bytes;
using platform::bytesOf;
using platform::ByteView;
using platform::HashAlg;

constexpr auto noDocument = int(0x84000000);
constexpr auto noDeMailSignature = int(0x40004000);

// A document is hashed once for each algorithm, however often its digest is needed.
CPKCS7::Digests remembered(CPKCS7::Digests compute) {
    // The map lives inside the returned callable. compareWith profits from it: it asks for a
    // digest itself, and fits may ask for the same one again.
    return [compute = std::move(compute), known = std::map<HashAlg, Bytes>()](HashAlg algorithm) mutable {
        const auto found = known.find(algorithm);
        return found != known.end() ? found->second
                                    : known.emplace(algorithm, compute(algorithm)).first->second;
    };
}

CPKCS7::Digests digestsOf(ByteView content) {
    // Only the view is captured, so the bytes behind it must outlive the callable.
    return remembered([content](HashAlg algorithm) { return platform::digest(algorithm, content); });
}

CSignatureInfoItem::Type typeOf(const wxString& subFilter) {
    const struct {
        const char* name;
        CSignatureInfoItem::Type type;
    } types[] = {{"adbe.x509.rsa_sha1", CSignatureInfoItem::PDF_PKCS1},
                 {"etsi.cades.detached", CSignatureInfoItem::PDF_CADES},
                 {"adbe.pkcs7.sha1", CSignatureInfoItem::PDF_PKCS7_SHA1}};
    // Looks for the name anywhere in the lowered text: "ETSI.CAdES.detached" finds the second row.
    // Whatever matches no row, such as "adbe.pkcs7.detached", counts as an ordinary CMS message.
    for (const auto& known : types)
        if (subFilter.Lower().Contains(known.name)) return known.type;
    return CSignatureInfoItem::PDF_PKCS7;
}

bool isSet(const wxDateTime& time) {
    // Zero is 1970, which this code uses for "no time known".
    return time.IsValid() && time.GetValue() != 0;
}

}

CSignatureInfoItem::File::File(const wxString& name)
    : name(name), facts(platform::fileFacts(text::path(name)).value_or(platform::FileFacts())) {}

void CSignatureInfoItem::takeMessage(Bytes message, const CVerificationDescriptor& settings) {
    auto read =
        std::make_shared<CPkcs7info>(std::move(message), settings.isSSLActive(), settings.getSslCaPath());
    // An unreadable message leaves m_pkcs7 null, and compareWith then returns at once. The item
    // still exists, without a signer and with m_intact false.
    if (read->getError() != 0) return;
    m_pkcs7 = std::move(read);
    m_signer = m_pkcs7->getSignerCert();
    m_digestAlgo = m_pkcs7->getDigestAlgo();
}

// Needs takeMessage to have run and m_type to be set, because the type decides whether the
// message's content is itself the hash. The two stored values are for showing; the verdict comes
// from fits.
void CSignatureInfoItem::compareWith(const CPKCS7::Digests& digestOfDocument) {
    if (!m_pkcs7) return;
    const bool contentIsHash = m_type == PDF_PKCS7_SHA1;
    const SignedHash stated = m_pkcs7->getHashValue(contentIsHash);
    m_signedHash = stated.value;
    m_calculatedHash = digestOfDocument(stated.algorithm);
    m_intact = m_pkcs7->fits(digestOfDocument, contentIsHash);
}

void CSignatureInfoItem::takeSignature(ByteView signature, ByteView certificate,
                                       const CVerificationDescriptor& settings,
                                       const CPKCS7::Digests& digestOfDocument) {
    if (certificate.empty()) return;
    m_signer = std::make_shared<CCertRaw>(certificate, CCertRaw::CERT, settings.isSSLActive(),
                                          settings.getSslCaPath());
    // The hash is recovered from the signature with the certificate, so nothing can be done
    // without one. If that fails, m_pkcs1 is still set, with an empty SignedHash, and m_intact
    // stays false. It also stays false for an algorithm number that hashAlgByNumber doesn't know.
    const auto stated = CPKCS7::GetHashFromPKCS1Signature(signature, certificate);
    m_pkcs1 = std::make_shared<CPkcs1info>(signature, m_signer, stated.value_or(CPKCS7::SignedHash()));
    if (!stated) return;
    m_digestAlgo = stated->algorithm;
    const auto algorithm = platform::hashAlgByNumber(stated->algorithm);
    if (!algorithm) return;
    m_signedHash = stated->hash;
    m_calculatedHash = digestOfDocument(*algorithm);
    m_intact = m_signedHash == m_calculatedHash;
}

wxDateTime CSignatureInfoItem::getDate() const {
    if (m_pkcs7 && isSet(m_pkcs7->getSigningTime())) return m_pkcs7->getSigningTime();
    return m_embedded ? getDateFromPDF() : m_fileDate;
}

wxDateTime CSignatureInfoItem::getDateFromPDF() const {
    // A date that can't be parsed becomes 0, which isSet takes for none.
    return fromSeconds(CPdfHelper::AdobeDateString2Time(text::latin1(m_dateText)).value_or(0));
}

wxString CSignatureInfoItem::getDateString() const {
    // "D:20200615120000" has 16 characters, so a text that reaches the seconds is returned as it
    // stands, with or without a zone. A shorter one is replaced by the time from getDate, written
    // in UTC.
    constexpr size_t withoutZone = 16;
    if (m_dateText.length() >= withoutZone) return m_dateText;
    const wxDateTime time = getDate();
    return isSet(time) ? time.Format("D:%Y%m%d%H%M%S+00'00'", wxDateTime::UTC) : wxString();
}

wxString CSignatureInfoItem::inPairs(ByteView digest) {
    wxString text = text::fromLatin1(CTokHelp::binToHexColon(digest)).Upper();
    text.Replace(":", " ");
    return text;
}

wxString CSignatureInfoItem::getContents() const {
    CPdf pdf;
    std::string contents;
    if (m_embedded && pdf.Open(text::path(m_document.name)) == 0)
        pdf.GetSignatureField(m_number, CPdf::CONTENTS, contents);
    return text::fromLatin1(contents).Lower();
}

// Returns the covered bytes themselves, not a hash of them. What can't be read gives an empty
// result, and so does a De-Mail, which is neither embedded nor one of the types handled first.
Bytes CSignatureInfoItem::getSignedHash() const {
    const std::string file = text::path(m_document.name);
    if (m_type == ENVELOPED) {
        // m_pkcs7 can't be null here: ofFile sets ENVELOPED only after it has got content from the
        // message.
        const ByteView content = m_pkcs7->getDataValue().value_or(ByteView());
        return {content.begin(), content.end()};
    }
    if (m_type == DETACHED) return platform::readFile(file).value_or(Bytes());
    if (m_type == TIFF) {
        CTiff tiff(file);
        CPieces data;
        return tiff.isValid() && tiff.getSignedData(uint32_t(m_number), data) == 0 ? data.joined() : Bytes();
    }
    CPdf pdf;
    std::array<std::string_view, 2> covered;
    if (!m_embedded || pdf.Open(file) != 0 || pdf.GetSignatureBlob(m_number, covered) != 0) return {};
    // A PDF signature covers the parts before and after its own contents. They are joined in a
    // copy, which doesn't depend on pdf after the return.
    Bytes data(covered[0].begin(), covered[0].end());
    data.insert(data.end(), covered[1].begin(), covered[1].end());
    return data;
}

bool CSignatureInfoItem::CheckTime(const wxDateTime& time) const {
    // An invalid time, which is the default argument, stands for the time of signing. Without a
    // certificate the answer is false.
    return m_signer && m_signer->isValidSigningTime(time.IsValid() ? time : getDate());
}

bool CSignatureInfoItem::CheckPerson() const {
    // This test comes before the one for the certificate, so a signature without a name passes
    // even when its signer is unknown.
    if (m_signerName.empty()) return true;
    if (!m_signer) return false;
    const wxString name = m_signer->getDisplayname();
    // Signatures of ours carry it in ISO-8859-1, with what that has for other letters, others in
    // PDFDocEncoding. Neither says so, and both were read alike.
    const auto isWritten = [this](const std::string& bytes) {
        return m_signerName.IsSameAs(text::fromBytes(bytes), false);
    };
    return m_signerName.IsSameAs(name, false) || isWritten(text::latin1(name)) ||
           isWritten(utf8ToPdfDocEncoding(text::utf8(name)));
}

size_t CSignatureInfoItem::sizeInReport() const {
    constexpr size_t frame = 2'000;
    const wxString texts = m_reason + m_location + m_signerName + m_signerContact + m_subFilter + m_dateText;
    // Counts one character for each byte of the certificate. With 100 characters of text, a
    // certificate of 1,500 bytes and a wxChar of 4 bytes, that is 4 * 3,600 = 14,400 bytes.
    return sizeof(wxChar) * (frame + texts.length() + (m_signer ? m_signer->der().size() : 0));
}

std::shared_ptr<CSignatureInfoItem> CSignatureInfoItem::ofPdf(CPdf& pdf, int index, const File& document,
                                                              const CVerificationDescriptor& settings) {
    std::array<std::string_view, 2> covered;
    if (pdf.GetSignatureBlob(index, covered) != 0) return nullptr;
    const auto entry = [&](CPdf::SignatureField field) {
        std::string value;
        pdf.GetSignatureField(index, field, value, true);
        CTokHelp::unescapeLiteralString(value);
        return text::fromBytes(value);
    };
    // Read ahead of the other entries because the type follows from it, and the type decides below
    // how the signature is parsed.
    const wxString subFilter = entry(CPdf::SUBFILTER);
    const std::shared_ptr<CSignatureInfoItem> item(new CSignatureInfoItem(typeOf(subFilter), document, {}));
    item->m_embedded = true;
    item->m_subFilter = subFilter;
    item->m_reason = entry(CPdf::REASON);
    item->m_location = entry(CPdf::LOCATION);
    item->m_dateText = text::fromBytes(CPdfHelper::StandardDate(text::latin1(entry(CPdf::DATE))));
    item->m_byteRange = entry(CPdf::BYTERANGE);
    item->m_signerContact = entry(CPdf::CONTACTINFO);
    item->m_signerName = entry(CPdf::NAME);
    const std::string_view content = pdf.GetContent();
    // The covered parts are views into the PDF's content, so comparing end pointers tells whether
    // the second part reaches the end of the file. A range of [0 840 16986 512] ends at 17498: a
    // file of that size is covered, while a longer one has had something appended.
    item->m_coversDoc = covered[1].data() + covered[1].size() == content.data() + content.size();

    const auto digestOfDocument = [&](HashAlg algorithm) {
        // GetSignedDigests answers for the signatures of the file together; index picks the one
        // wanted here.
        return pdf.GetSignedDigests(algorithm)[static_cast<size_t>(index)];
    };
    std::string value;
    if (item->m_type != PDF_PKCS1) {
        if (pdf.GetSignaturePKCS7(index, value) == 0)
            item->takeMessage(Bytes(value.begin(), value.end()), settings);
        item->compareWith(digestOfDocument);
    } else if (std::string certificate; pdf.GetSignaturePKCS1(index, value) == 0 &&
                                        pdf.GetSignaturePKCS1Cert(index, 0, certificate) == 0) {
        // The bare signature is wrapped in an ASN.1 element, and takeSignature wants only what is
        // inside.
        item->takeSignature(CASN1::Cursor(bytesOf(value)).content(), bytesOf(certificate), settings,
                            digestOfDocument);
    }
    return item;
}

std::shared_ptr<const CSignatureInfoItem> CSignatureInfo::getSignature(int index) const {
    return index < 0 || index >= getSignaturesNum() ? nullptr : m_items[size_t(index)];
}

CSignatureInfo CSignatureInfo::ofPdf(const wxString& file, const CVerificationDescriptor& settings,
                                     IProgressMonitor* monitor) try {
    CSignatureInfo found;
    CPdf pdf;
    found.m_error = pdf.Open(text::path(file));
    if (found.m_error != 0) return found;
    const int count = pdf.PdfGetNumSignatures();
    const CSignatureInfoItem::File document(file);
    if (monitor) monitor->stepDone();
    // By the first field of each. Null when it can't be read.
    std::map<int, std::shared_ptr<const CSignatureInfoItem>> known;
    // With three signatures and only the last wanted, the loop starts at 2. Without any, max keeps
    // the start at 0 and the loop doesn't run.
    for (int i = settings.isCheckOnlyLastSignature() ? std::max(count - 1, 0) : 0; i < count; ++i) {
        // Several fields may show the same signature, which is then parsed only once. try_emplace
        // starts with a null entry, so a failed read is remembered too: later fields with that
        // signature set the error again without another attempt.
        const auto [place, isNew] = known.try_emplace(pdf.GetFirstWithSameSignature(i));
        if (isNew) place->second = CSignatureInfoItem::ofPdf(pdf, i, document, settings);
        if (place->second) {
            // A repeated signature costs no parsing but still takes room in a report, so its
            // estimated size is charged to the PDF's budget.
            if (!isNew) pdf.Spend(place->second->sizeInReport());
            // Each field gets an item of its own because the numbers differ. The copy shares the
            // parsed message and certificate with the first one. If fields 0 and 2 show one
            // signature, item 2 is a copy of item 0 with the number 2.
            const std::shared_ptr<CSignatureInfoItem> item(new CSignatureInfoItem(*place->second));
            item->m_number = i;
            found.m_items.push_back(item);
        } else {
            found.m_error = PdfError::badRanges;
        }
        if (monitor) monitor->stepDone();
    }
    return found;
} catch (const PdfBudget::Exceeded&) {
    // Once the budget is exceeded, the signatures found so far are dropped as well; the caller
    // gets the error and an empty list.
    CSignatureInfo none;
    none.m_error = PdfError::damaged;
    return none;
}

CSignatureInfo CSignatureInfo::ofTiff(const wxString& file, const CVerificationDescriptor& settings) {
    CSignatureInfo found;
    CTiff tiff(text::path(file));
    const int count = tiff.isValid() ? tiff.getSignatureCount() : 0;
    const CSignatureInfoItem::File both(file);
    for (int i = settings.isCheckOnlyLastSignature() ? std::max(count - 1, 0) : 0; i < count; ++i) {
        CPieces signature, data;
        int error = tiff.getSignature(uint32_t(i), signature);
        if (error == 0) error = tiff.getSignedData(uint32_t(i), data);
        if (error != 0) {
            // One unreadable signature doesn't stop the others, so an error and items can come
            // back together. The last error wins.
            found.m_error = error;
            continue;
        }
        const std::shared_ptr<CSignatureInfoItem> item(
            new CSignatureInfoItem(CSignatureInfoItem::TIFF, both, both));
        item->m_number = i;
        item->m_fileDate = item->getDtSigCreated();
        item->takeMessage(signature.joined(), settings);
        item->compareWith(remembered([&](HashAlg algorithm) { return data.digest(algorithm); }));
        found.m_items.push_back(item);
    }
    return found;
}

CSignatureInfo CSignatureInfo::ofFile(const wxString& document, const wxString& signature,
                                      const CVerificationDescriptor& settings) {
    CSignatureInfo found;
    const std::string documentPath = text::path(document), path = text::path(signature);
    auto message = platform::readFile(path);
    if (!message) {
        found.m_error = noDocument;
        return found;
    }
    // Has to be worked out before the message is moved into the item below.
    const bool isDocument = !message->empty() && platform::isSameFile(documentPath, path);
    using File = CSignatureInfoItem::File;
    const std::shared_ptr<CSignatureInfoItem> item(
        new CSignatureInfoItem(CSignatureInfoItem::DETACHED, File(document), File(signature)));
    item->m_fileDate = item->getDtSigCreated();
    item->takeMessage(std::move(*message), settings);
    const auto content = item->m_pkcs7 ? item->m_pkcs7->getDataValue() : std::nullopt;
    // The message's own content counts as the document only if both names lead to the same file.
    // Given a separate document, that file is hashed even when the message has content. A time
    // stamp is left out because its content describes the stamp, not the document.
    if (isDocument && content && !item->m_pkcs7->isTimeStamp()) {
        item->m_type = CSignatureInfoItem::ENVELOPED;
        item->compareWith(digestsOf(*content));
    } else if (platform::isReadable(documentPath)) {
        // Piece by piece, since the document may be larger than the memory.
        item->compareWith(remembered([&](HashAlg algorithm) {
            auto found = platform::digestFile(algorithm, documentPath);
            return found ? std::move(found->value) : Bytes();
        }));
    } else {
        found.m_error = noDocument;
        return found;
    }
    found.m_items.push_back(item);
    return found;
}

CSignatureInfo CSignatureInfo::ofDeMail(const wxString& file, const CMailBoxItem* part,
                                        const CVerificationDescriptor& settings) {
    CSignatureInfo found;
    const auto message =
        part && part->isRange()
            ? CCordelDemail::LoadDeMail(text::path(file), part->getPartBegin(), part->getPartEnd()).message
            : CCordelDemail::LoadDeMail(text::path(file)).message;
    if (!message || !message->getIsSigned()) {
        found.m_error = noDeMailSignature;
        return found;
    }
    const CSignatureInfoItem::File both(file);
    const std::shared_ptr<CSignatureInfoItem> item(
        new CSignatureInfoItem(CSignatureInfoItem::DEMAIL, both, both));
    // Such a signature names no time; the message does.
    wxString::const_iterator end;
    // If the date can't be parsed, the current time takes its place, and CheckTime without an
    // argument then judges the certificate as of now.
    if (!item->m_fileDate.ParseRfc822Date(text::fromBytes(message->getDeMailDate()), &end))
        item->m_fileDate = wxDateTime::Now();
    // Kept in local strings because takeSignature is given views of them.
    const std::string signature = message->getSignatureOrHeaderHash(),
                      certificate = message->getSignerCertificate();
    // What is signed is the header data, not the file. The callable holds a view of it and is used
    // only during this call, so a temporary lasts long enough.
    item->takeSignature(bytesOf(signature), bytesOf(certificate), settings,
                        digestsOf(bytesOf(message->getHeaderDataToHash())));
    found.m_items.push_back(item);
    return found;
}

}
