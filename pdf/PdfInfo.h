#pragma once

#include <string>

#include "pdf/Pdf.h"

// Answers questions about the signatures of a file by its name. One caller at a time.
class CPdfInfo {
public:
    // 0, PdfError::encrypted, or another code of CPdf::Open.
    static int CheckEncryption(const std::string& path);
    // How many, or a code of CPdf::Open.
    static int GetNumSignature(const std::string& path);
    // 0, or a code of CPdf::Open. A signature or an entry that is missing gives an empty value.
    // Of CONTENTS the hexadecimal digits, of CERT those of the first certificate.
    static int GetSignatureField(const std::string& path, int index, CPdf::SignatureField field,
                                 std::string& value);
    static void clearSigFieldList();
};
