#include "pdf/PdfDoc.h"

#include "pdf/Concat.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfFieldContainer.h"
#include "pdf/PdfHelper.h"

namespace {
int openSigned(CPdf& pdf, const std::string& path) {
    const int error = pdf.Open(path);
    return error == 0 && pdf.PdfGetNumSignatures() == 0 ? PdfError::noSignatures : error;
}

int read(const std::string& path, int index, std::string& der, int (CPdf::*reader)(int, std::string&)) {
    der.clear();
    CPdf pdf;
    const int error = openSigned(pdf, path);
    return error ? error : (pdf.*reader)(index, der);
}
}

int CPdfDoc::GetSignatureBlob(const std::string& path, int index, std::string& bytes) {
    bytes.clear();
    CPdf pdf;
    std::array<std::string_view, 2> ranges;
    int error = openSigned(pdf, path);
    if (!error) error = pdf.GetSignatureBlob(index, ranges);
    if (!error) bytes.append(ranges[0]).append(ranges[1]);
    return error;
}

int CPdfDoc::GetSignPKCS1(const std::string& path, int index, std::string& der) {
    return read(path, index, der, &CPdf::GetSignaturePKCS1);
}

int CPdfDoc::GetSignPKCS7(const std::string& path, int index, std::string& der) {
    return read(path, index, der, &CPdf::GetSignaturePKCS7);
}

int CPdfDoc::GetSignPKCS1Cert(const std::string& path, int index, int certIndex, std::string& der) {
    der.clear();
    if (index < 0 || certIndex < 0) return PdfError::badArgument;
    CPdf pdf;
    const int error = openSigned(pdf, path);
    return error ? error : pdf.GetSignaturePKCS1Cert(index, certIndex, der);
}

int CPdfDoc::GetSignPKCS1CertNum(const std::string& path, int index) {
    CPdf pdf;
    if (const int error = openSigned(pdf, path)) return error;
    if (!pdf.GetPdfObjBySigIndex(index)) return PdfError::noSuchSignature;
    return static_cast<int>(pdf.GetSignatureCertificates(index).size());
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
