#include "pdf/PdfDoc.h"

#include <fstream>

#include "pdf/Concat.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfFieldContainer.h"
#include "pdf/PdfHelper.h"
#include "pdf/SignedFile.h"

namespace {
// Nothing when the file has no such signature; then the error says why.
const CPdfSignedFile::Signature* find(const CPdfSignedFile& file, int index, int& error) {
    error = file.error();
    if (!error && file.signatures().empty()) error = PdfError::noSignatures;
    const auto* signature = file.find(index);
    if (!error && !signature) error = PdfError::noSuchSignature;
    return signature;
}
}

int CPdfDoc::GetSignatureBlob(const std::string& path, int index, std::string& bytes) {
    bytes.clear();
    int error;
    const CPdfSignedFile file(path);
    const auto* signature = find(file, index, error);
    if (!signature) return error;
    if (signature->rangesError) return signature->rangesError;
    const auto [length1, start2, length2] = signature->ranges;
    bytes.resize(length1 + length2);
    std::ifstream content(path, std::ios::binary);
    content.read(bytes.data(), static_cast<std::streamsize>(length1));
    content.seekg(static_cast<std::streamoff>(start2));
    content.read(bytes.data() + length1, static_cast<std::streamsize>(length2));
    return content ? 0 : PdfError::unreadable;
}

int CPdfDoc::GetSignPKCS1(const std::string& path, int index, std::string& der) {
    int error;
    const CPdfSignedFile file(path);
    const auto* signature = find(file, index, error);
    der = signature ? signature->pkcs1 : "";
    return signature ? signature->pkcs1Error : error;
}

int CPdfDoc::GetSignPKCS7(const std::string& path, int index, std::string& der) {
    int error;
    const CPdfSignedFile file(path);
    const auto* signature = find(file, index, error);
    der = signature ? signature->pkcs7 : "";
    return signature ? signature->pkcs7Error : error;
}

int CPdfDoc::GetSignPKCS1Cert(const std::string& path, int index, int certIndex, std::string& der) {
    der.clear();
    if (index < 0 || certIndex < 0) return PdfError::badArgument;
    int error;
    const CPdfSignedFile file(path);
    const auto* signature = find(file, index, error);
    if (!signature) return error;
    if (certIndex >= std::ssize(signature->certificates)) return PdfError::noCertificate;
    der = signature->certificates[certIndex];
    return 0;
}

int CPdfDoc::GetSignPKCS1CertNum(const std::string& path, int index) {
    int error;
    const CPdfSignedFile file(path);
    const auto* signature = find(file, index, error);
    return signature ? static_cast<int>(signature->certificates.size()) : error;
}

int CPdfDoc::MergePKCS7PDF(CPdf& pdf, const std::string& authority, const std::string& date) {
    if (!CPdfHelper::IsValidDateString(date) || date.size() < 10) return PdfError::badArgument;
    CPdfFieldContainer fields(pdf);
    fields.SetNewValue("stampDate",
                       concat(date.substr(8, 2), "-", date.substr(6, 2), "-", date.substr(2, 4)));
    fields.SetNewValue("stampAuthority", authority);
    pdf.WriteOld2ByteStream();
    if (fields.IsChanged()) {
        CPdfUpdate update(pdf);
        fields.UpdateChangedFields(update);
        update.Write(false);
    }
    return 0;
}
