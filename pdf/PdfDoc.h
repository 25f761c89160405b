#pragma once

#include <string>

class CPdf;

// Reads a piece of one signature from a file. Indexes count from 0.
// Results are 0 or a code of PdfError.h.
class CPdfDoc {
public:
    // The signed bytes.
    static int GetSignatureBlob(const std::string& path, int index, std::string& bytes);
    // The raw signature value of /adbe.x509.rsa_sha1, an OCTET STRING.
    static int GetSignPKCS1(const std::string& path, int index, std::string& der);
    // The CMS object.
    static int GetSignPKCS7(const std::string& path, int index, std::string& der);
    // One of the certificates beside a raw signature value.
    static int GetSignPKCS1Cert(const std::string& path, int index, int certIndex, std::string& der);
    // How many there are, or an error.
    static int GetSignPKCS1CertNum(const std::string& path, int index);

    // Fills the form fields "stampDate" and "stampAuthority". The document's output stream then is the whole
    // new file, or the old one when it has no such fields.
    static int MergePKCS7PDF(CPdf& pdf, const std::string& authority, const std::string& date);
};
