/*
 * Reads the signatures of a PDF once and lets later objects for the same file share the result.
 * The constructor either adopts the record in s_last or opens the document, fills a new record and
 * leaves it there once the file is settled. Digests are added to the shared record on demand; an
 * object that adopted a record opens the document only when one is missing.
 */
#include "pdf/SignedFile.h"

#include <chrono>

#include "der/TokHelp.h"
#include "pdf/PdfHelper.h"

namespace {
// Of a file that is written at this moment, the next change could bear the same time.
bool isSettled(const platform::FileFacts& facts) {
    using namespace std::chrono;
    constexpr nanoseconds clockTick = 20ms;
    // A change 5 ms ago gives false, and so does a time in the future, as the difference is then
    // negative.
    return system_clock::now().time_since_epoch() - nanoseconds(facts.changedNanoseconds) > clockTick;
}

std::shared_ptr<const CPdfSignedFile::Signature> read(CPdf& pdf, int index) {
    const auto result = std::make_shared<CPdfSignedFile::Signature>();
    CPdfSignedFile::Signature& signature = *result;
    for (int code = CPdf::REASON; code <= CPdf::CONTACTINFO; ++code) {
        pdf.GetSignatureField(index, static_cast<CPdf::SignatureField>(code), signature.values[code - 1]);
    }
    pdf.GetSignatureField(index, CPdf::NAME, signature.signer, true);
    for (std::string* text :
         {&signature.values[CPdf::NAME - 1], &signature.values[CPdf::DATE - 1], &signature.signer})
        CTokHelp::unescapeLiteralString(*text);
    signature.certificates = pdf.GetSignatureCertificates(index);
    // Replaces whatever the loop stored under this code.
    signature.values[CPdf::CERT - 1] = signature.certificates.empty()
                                           ? ""
                                           : CTokHelp::binToHex(platform::bytesOf(signature.certificates[0]));
    std::array<std::string_view, 2> ranges;
    signature.rangesError = pdf.GetSignatureBlob(index, ranges);
    if (!signature.rangesError) {
        // The second start is a distance between pointers into the content: content at 1000 and a
        // view at 1600 give 600. After an error all three stay 0.
        signature.ranges = {ranges[0].size(), static_cast<size_t>(ranges[1].data() - pdf.GetContent().data()),
                            ranges[1].size()};
    }
    signature.pkcs7Error = pdf.GetSignaturePKCS7(index, signature.pkcs7);
    signature.pkcs1Error = pdf.GetSignaturePKCS1(index, signature.pkcs1);
    return result;
}
}

std::shared_ptr<CPdfSignedFile::Record> CPdfSignedFile::s_last;

void CPdfSignedFile::Forget() {
    s_last.reset();
}

CPdfSignedFile::CPdfSignedFile(const std::string& path) {
    const auto facts = platform::fileFacts(path);
    if (s_last && facts && s_last->path == path && s_last->facts == facts) {
        m_record = s_last;
        return;
    }
    Forget();
    m_record =
        std::make_shared<Record>(Record{.path = path, .facts = facts, .signatures = {}, .digests = {}});
    m_pdf = std::make_unique<CPdf>();
    m_error = m_pdf->Open(path);
    if (m_error) return;
    auto& signatures = m_record->signatures;
    for (int i = 0; i < m_pdf->PdfGetNumSignatures(); ++i) {
        // This must be i or an earlier index, whose entry exists already. If fields 0 and 2 show
        // one signature, entry 2 points to what entry 0 holds.
        const int first = m_pdf->GetFirstWithSameSignature(i);
        signatures.push_back(first == i ? read(*m_pdf, i) : signatures[first]);
    }
    // A failed opening has returned before this, so whoever adopts the record can leave m_error at
    // 0.
    if (facts && isSettled(*facts)) s_last = m_record;
}

const CPdfSignedFile::Signature* CPdfSignedFile::find(int index) const {
    return index >= 0 && index < std::ssize(signatures()) ? signatures()[index].get() : nullptr;
}

platform::Bytes CPdfSignedFile::Digest(size_t index, platform::HashAlg algorithm) {
    const auto known = m_record->digests.find(algorithm);
    if (known != m_record->digests.end()) return known->second[index];
    if (!m_pdf) {
        m_pdf = std::make_unique<CPdf>();
        const bool isOpen = m_pdf->Open(m_record->path) == 0;
        if (!isOpen || platform::fileFacts(m_record->path) != m_record->facts) return {};
    }
    const auto& digests = m_pdf->GetSignedDigests(algorithm);
    // The list is kept for later calls with other indexes, so it needs an entry for each
    // signature.
    if (digests.size() != signatures().size()) return {};
    return m_record->digests.emplace(algorithm, digests).first->second[index];
}
