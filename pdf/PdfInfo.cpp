#include "pdf/PdfInfo.h"

#include "pdf/SignedFile.h"

int CPdfInfo::CheckEncryption(const std::string& path) {
    return CPdf().Open(path);
}

int CPdfInfo::GetNumSignature(const std::string& path) {
    const CPdfSignedFile file(path);
    return file.error() ? file.error() : static_cast<int>(file.signatures().size());
}

int CPdfInfo::GetSignatureField(const std::string& path, int index, CPdf::SignatureField field,
                                std::string& value) {
    const CPdfSignedFile file(path);
    if (file.error()) return file.error();
    const auto* signature = file.find(index);
    value = signature ? signature->value(field) : "";
    return 0;
}

void CPdfInfo::clearSigFieldList() {
    CPdfSignedFile::Forget();
}
