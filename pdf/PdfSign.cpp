/*
 * Signs a PDF in two steps around a signature value made by the caller. SignPDFFile has
 * CPdfReservation build the update and keeps the prepared bytes with the position and size of the
 * gap. SaveSignature fills that gap and writes the output, so it needs a successful SignPDFFile on
 * the same object.
 */
#include "pdf/PdfSign.h"

#include <exception>

#include "der/Asn1.h"
#include "pdf/Concat.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfReservation.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdfSign");
}

int CPdfSign::SignPDFFile(const std::string& path, const CPdfSignature& signature) {
    platform::LogScope scope(logger, "CPdfSign::SignPDFFile");
    if (path.size() > 256) return scope.result(PdfError::tooLong);
    try {
        CPdf pdf;
        // Set before the reservation runs, which picks /SubFilter by it.
        pdf.setUserETSISubFilter(true);
        if (const int error = pdf.Open(path)) return scope.result(error);
        if (pdf.IsLocked()) return scope.result(PdfError::locked);
        CPdfReservation reservation(pdf, signature);
        if (const int error = reservation.Run()) return scope.result(error);
        // Taken only after success, so the three values belong to the same reservation.
        m_prepared = reservation.TakePrepared();
        m_contentsPosition = reservation.GetContentsPosition();
        m_reservedSize = signature.reservedSize;
        return scope.result(0);
    } catch (const PdfBudget::Exceeded& e) {
        logger.warn(e.what());
        return scope.result(PdfError::damaged);
    } catch (const std::exception& e) {
        logger.error("cannot reserve a signature: ", e.what());
        return scope.result(PdfError::unreadable);
    }
}

std::string CPdfSign::buildSignContent(std::span<const uint8_t> value, size_t reservedSize) {
    // Can't be mistaken for a result, which has at least its two brackets.
    if (value.size() > reservedSize) return {};
    std::string text = "<" + CASN1::toHex(value);
    text.reserve(2 * reservedSize + 2);
    // Readers know this padding; the value's own length tells where it ends.
    for (size_t i = value.size(); i < reservedSize; ++i) text += "31";
    return text += ">";
}

std::string CPdfSign::TextBehindRoom(uint64_t position, uint64_t reservedSize, uint64_t preparedSize) {
    // The prepared bytes lack the gap, so all behind position is the second range: 1700, 50 and
    // 2098 give "0 1700 1802 398".
    return concat("\r\n/ByteRange [ 0 ", position, " ", position + 2 * reservedSize + 2, " ",
                  preparedSize - position, " ");
}

int CPdfSign::SaveSignature(const std::string& outputPath, std::span<const uint8_t> value) const {
    platform::LogScope scope(logger, "CPdfSign::SaveSignature");
    const std::string contents = buildSignContent(value, m_reservedSize);
    if (value.empty() || contents.empty() || m_prepared.empty()) return scope.result(PdfError::notWritten);
    const std::string_view prepared = m_prepared;
    platform::PendingFile file(outputPath);
    // The value goes between the two ranges at its full reserved width, so the offsets already
    // written in the update stay right.
    file.write(prepared.substr(0, m_contentsPosition));
    file.write(contents);
    file.write(prepared.substr(m_contentsPosition));
    return scope.result(file.commit() ? 0 : PdfError::notWritten);
}
