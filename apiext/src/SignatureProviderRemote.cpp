// The two steps around a signature that a remote service makes.
#include <algorithm>

#include "apiext/src/FlatApi.h"
#include "apiext/src/Guarded.h"
#include "apiext/src/RemoteSignCertificate.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/VisibleSignature.h"
#include "pdf/PdfError.h"
#include "pdf/PdfSign.h"

namespace cordelapi::core {

namespace {

// Splits the signing of a PDF in two, so that the signature itself can be made elsewhere. The
// first step checks the certificate, has the flat API write a PDF with room for a signature, and
// reports where that room is. The second puts the finished signature there, after making sure that
// the file really has such a room at this place. The caller has to keep the offset and the
// reserved size between the two calls and hand both back unchanged. Each step holds the signing
// lock only for itself, so other signatures may be made in between.
const platform::Logger logger("CordelAPIExt.CSignatureProvider");

// Clocks differ, and the service looks at its own.
constexpr int toleratedMinutes = 10;

// The numbers come from a file that others may write, too.
bool hasRoom(const std::string& path, uint64_t position, uint64_t size) {
    // The text expected for a room of this size, in a file of this length, is compared with what
    // stands in the file. A read that fails counts as no room, so a wrong offset or size ends the
    // second step before anything is written.
    const platform::RandomAccessFile file(path);
    const std::string behind = CPdfSign::TextBehindRoom(position, size, file.size());
    platform::Bytes there(behind.size());
    return file.read(position, there) && platform::textOf(there) == behind;
}

}

CSignatureStatus CSignatureProvider::SignDocumentRemotePrepare(
    const wxString& inputFile, const wxString& outputFile, const CSignatureDescriptor& descriptor,
    const CRemoteSignCertificate& certificate, unsigned long reservedSize, uint32_t& insertionOffset) {
    const std::lock_guard lock(signingLock());
    platform::LogScope scope(logger, "SignDocumentRemotePrepare", platform::LogLevel::info);
    // The offset moves the time forward only: 120 gives two minutes from now, while -30 is taken
    // as 0 and gives the present. Both the validity of the certificate and a visible signature use
    // this time.
    const wxDateTime time =
        wxDateTime::Now() + wxTimeSpan::Seconds(std::max(0, certificate.getSigningTimeOffsetSecs()));
    wxString invalid;
    if (!certificate.isValidSigningTime(time, true, toleratedMinutes, &invalid)) {
        CSignatureStatus refused = status(CSignatureStatus::CERTIFICATE_NOT_VALID);
        // The reason goes behind the general text in brackets, and only if there is one.
        if (!invalid.empty())
            refused.setErrorDescription(refused.getErrorDescription() + " [" + invalid + "]");
        return refused;
    }
    const auto prepare = api().SignPDFDocument_FernSig_Step1;
    // Only embedded signatures can be prepared this way. This is tested after the certificate, so
    // an invalid certificate is reported first.
    if (!descriptor.isEmbeddedSignature() || !prepare) return status(CSignatureStatus::NOT_AVAILABLE);

    const CSignatureFormField* fields =
        descriptor.isVisibleSignature() ? descriptor.getFormfields() : nullptr;
    // A visible signature needs the form fields and a signature among them; a background counts
    // only together with these.
    const bool visible = fields && fields->getSignature(), hasBackground = visible && fields->getBackground();
    const std::string input = text::path(inputFile);
    // Kept in a variable because its characters are passed as a pointer below; an empty text is
    // passed as null.
    const std::string contact = text::forPdf(descriptor.getContactInfo());
    return status(scope.result(guarded(logger, input, [&] {
        const VisibleSignature appearance =
            visible ? buildVisibleSignature(*fields, descriptor, certificate, time)
                    : VisibleSignature{{}, PDFdate(wxDateTime::Now())};
        const std::string background =
            hasBackground ? text::path(fields->getBackground()->getContent()) : std::string();
        // An invisible signature gets page 0 and a box without width and height. The temporary
        // strings live until the call returns, so their pointers hold for the whole call. On
        // return insertionOffset has what SignDocumentRemoteComplete needs.
        return prepare(input.c_str(), text::path(outputFile).c_str(), visible ? pageIndex(descriptor) : 0,
                       descriptor.getFormfieldAnchor(), descriptor.getFormfieldXOrigin(),
                       descriptor.getFormfieldYOrigin(), visible ? descriptor.getFormfieldBoxWidth() : 0,
                       visible ? descriptor.getFormfieldBoxHeight() : 0, 0, 0,
                       text::forPdf(descriptor.getReason()).c_str(),
                       text::forPdf(descriptor.getLocation()).c_str(),
                       text::forPdf(certificate.getSubjectDisplayname()).c_str(), appearance.date.c_str(),
                       nullptr, uint32_t(reservedSize), &insertionOffset, appearance.lines.data(),
                       int(appearance.lines.size()), descriptor.isShowAdobeLayer(), hasBackground,
                       background.c_str(), descriptor.getLockAfterSignLockAction(),
                       descriptor.isIgnorePNGTransparency(), contact.empty() ? nullptr : contact.c_str());
    })));
}

CSignatureStatus CSignatureProvider::SignDocumentRemoteComplete(const wxString& file,
                                                                platform::ByteView signature,
                                                                unsigned long reservedSize,
                                                                unsigned long insertionOffset) {
    const std::lock_guard lock(signingLock());
    platform::LogScope scope(logger, "SignDocumentRemoteComplete", platform::LogLevel::info);
    const std::string path = text::path(file);
    return status(scope.result(guarded(logger, path, [&] {
        // Has to come before the write, since the second step fills the place it is told.
        if (!hasRoom(path, insertionOffset, reservedSize)) return PdfError::notWritten;
        // Viewers take nothing but zeros for unused room.
        platform::Bytes filled(signature.begin(), signature.end());
        // With 8192 octets reserved, a signature of 3000 is followed by 5192 zeros. An empty
        // signature is not filled up, as it would otherwise pass for one made of zeros, and one
        // longer than the room is not cut but passed on with its real size.
        if (!filled.empty() && filled.size() < reservedSize) filled.resize(reservedSize);
        return callOr(int(CSignatureStatus::NOT_AVAILABLE), api().SignPDFDocument_FernSig_Step2, path.c_str(),
                      uint32_t(insertionOffset), uint32_t(reservedSize), uint32_t(filled.size()),
                      filled.data());
    })));
}

}
