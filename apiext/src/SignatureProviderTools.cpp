// Services for other programs: kinds of files, attachments and collections of PDFs, and signatures with a
// certificate of the store that need no settings.
#include <wx/filename.h>

#include <array>

#include "apiext/src/FlatApi.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

// Log messages of these calls carry the class's name, the same as those of its checks of
// signatures.
const platform::Logger logger("CordelAPIExt.CSignatureProvider");

// The server of the last time-stamped document is still set, and nobody asked for a time stamp here.
template <class Function, class... Arguments>
CSignatureStatus signPlainly(const CSignatureProvider& provider, const char* name, Function* function,
                             Arguments... arguments) {
    // Held until the status has been made, so whoever else takes this lock can't set a server
    // between the reset below and the signing call.
    const std::lock_guard lock(signingLock());
    platform::LogScope scope(logger, name, platform::LogLevel::info);
    // Must come before the signing call: a server address left from earlier would otherwise still
    // apply to this signature.
    callOr(0, api().setTsServerUrl, nullptr);
    // The raw code goes to the log first and then becomes a status with its description.
    // NOT_AVAILABLE (8003) is the fallback for the call.
    return provider.status(
        scope.result(callOr(int(CSignatureStatus::NOT_AVAILABLE), function, arguments...)));
}

}

// The cheap test of the name comes first, so a file with another extension isn't opened at all.
// Both comparisons ignore case: "a.PDF" that starts with "%PDF-1.7" passes, "a.txt" with the same
// content doesn't. The mark must stand at offset 0; a file with other bytes before it is refused.
bool CSignatureProvider::isPDFDocument(const wxString& file) {
    std::array<uint8_t, 4> start{};
    return wxFileName(file).GetExt().IsSameAs("pdf", false) &&
           platform::RandomAccessFile(text::path(file)).read(0, start) &&
           text::fromLatin1(platform::textOf(start)).IsSameAs("%PDF", false);
}

bool CSignatureProvider::isDeMailFile(const wxString& file) {
    // The API wants room for the version, but only its return code decides here; the text is
    // dropped.
    char version[cordelapi_room::deMailVersion] = {};
    return callOr(-1, api().getDeMailVersion, text::path(file).c_str(), version) == 0;
}

bool CSignatureProvider::isPkcs7mFile(const wxString& file) {
    // The fallback -1 differs from 0, so it counts as "no", just like an error while reading.
    return callOr(-1, api().PKCS7_isPkcs7mFile, text::path(file).c_str()) == 0;
}

bool CSignatureProvider::isTimestampFile(const wxString& file) {
    return callOr(-1, api().PKCS7_isTimestampFile, text::path(file).c_str()) == 0;
}

// Hands the API's code on as it is, where the neighbouring methods reduce it to a bool. The length
// travels as 32 bits, so a message has to be smaller than 4 GiB.
int CSignatureProvider::VerifyPKCS7(platform::ByteView message) {
    // Callers see 2 here, not the 8003 of CSignatureStatus.
    constexpr int notAvailable = 2;
    return callOr(notAvailable, api().PKCS7_Verify, message.data(), uint32_t(message.size()));
}

bool CSignatureProvider::AttachFile(const wxString& pdfFile, const wxString& file) {
    platform::LogScope scope(logger, "AttachFile", platform::LogLevel::info);
    // The log gets the full code; the caller learns only whether it was 0.
    return scope.result(callOr(-1, api().AttachFileToPDF, text::path(pdfFile).c_str(),
                               text::path(file).c_str(), 0)) == 0;
}

// Paths are passed on as the caller encoded them, without the conversion by text::path that the
// wxString methods do.
int CSignatureProvider::CreatePdfCollection(const char* output, const char* cover, const char* document,
                                            const char* signature, const char* xml, const char* secondPdf,
                                            const char* xmlTimestamp, const char* secondPdfTimestamp,
                                            int unused, bool coverActive) {
    return callOr(int(CSignatureStatus::NOT_AVAILABLE), api().CreatePdfCollection, output, cover, document,
                  signature, xml, secondPdf, xmlTimestamp, secondPdfTimestamp, unused, coverActive);
}

// The caller owns count and hits; both pointers go straight to the API. The text to look for is
// sent as UTF-8.
int CSignatureProvider::SearchSigPosInPDF(const wxString& pdfFile, int* count, SigPosStruct* hits,
                                          const wxString& text) {
    return callOr(int(CSignatureStatus::NOT_AVAILABLE), api().SearchSigPos_PDFDocument,
                  text::path(pdfFile).c_str(), count, hits, text::utf8(text).c_str());
}

CSignatureStatus CSignatureProvider::CreateDetachedSignature(const wxString& inputFile,
                                                             const CCertRaw& certificate) const {
    // The signature lands beside the input, with the ending added to the whole name: "a.pdf" gives
    // "a.pdf.p7s". The strings behind c_str() are temporaries that live until this statement ends,
    // which covers all of signPlainly, but no pointer may be kept longer.
    return signPlainly(*this, "CreateDetachedSignature", api().SignDocumentDetached,
                       text::path(inputFile).c_str(), text::path(inputFile + ".p7s").c_str(),
                       certificate.getCryptoApiID(), nullptr);
}

CSignatureStatus CSignatureProvider::CreateEmbeddedSignature(const wxString& inputFile,
                                                             const wxString& outputFile,
                                                             const wxString& reason, const wxString& location,
                                                             const CCertRaw& certificate,
                                                             const CSignSession* session) const {
    // Null pointers have to be written as nullptr: these arguments pass through a template, where
    // a plain 0 would become an int that no longer converts to a pointer. Without a session the
    // handle is null.
    return signPlainly(*this, "CreateEmbeddedSignature", api().SignPDFDocument, text::path(inputFile).c_str(),
                       text::path(outputFile).c_str(), certificate.getCryptoApiID(),
                       text::forPdf(reason).c_str(), text::forPdf(location).c_str(), nullptr, nullptr,
                       session ? session->getSessionHandle() : nullptr);
}

CSignatureStatus CSignatureProvider::CreateEmbeddedVisSignature(const wxString& inputFile,
                                                                const wxString& outputFile,
                                                                const wxString& reason,
                                                                const wxString& location, int anchor, int x,
                                                                int y, const CCertRaw& certificate) const {
    // Callers choose just the anchor and the position; page and size of the visible field are
    // fixed.
    constexpr int firstPage = 0, width = 250, height = 50;
    return signPlainly(*this, "CreateEmbeddedSignature", api().SignPDFDocumentVisible,
                       text::path(inputFile).c_str(), text::path(outputFile).c_str(), firstPage, anchor, x, y,
                       width, height, certificate.getCryptoApiID(), 0, text::forPdf(reason).c_str(),
                       text::forPdf(location).c_str(), text::forPdf(certificate.getDisplayname()).c_str(),
                       nullptr, nullptr, 0);
}

}
