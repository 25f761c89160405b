#pragma once

#include <string>

class CPdf;

// Reads a piece of one signature from a file, which is opened for the one question. Indexes count from 0.
// All return 0, codes of CPdf::Open, -113 for a file without signatures, or what stands beside them.
class CPdfDoc {
public:
    // The signed bytes: -1 no such signature, -22 ranges outside the file.
    static int GetSignatureBlob(const std::string& path, int index, std::string& bytes);
    // The raw signature value of /adbe.x509.rsa_sha1, an OCTET STRING: also -117 when there is none.
    static int GetSignPKCS1(const std::string& path, int index, std::string& der);
    // The CMS object: also -114 when the reserved space was never filled, -115 when damaged.
    static int GetSignPKCS7(const std::string& path, int index, std::string& der);
    // One of the certificates beside a raw signature value: -1008 for a negative index, -118 when there is
    // none.
    static int GetSignPKCS1Cert(const std::string& path, int index, int certIndex, std::string& der);
    // How many there are, or -1 for no such signature.
    static int GetSignPKCS1CertNum(const std::string& path, int index);

    // Fills the form fields "stampDate" and "stampAuthority". The document's output stream then is the whole
    // new file, or the old one when it has no such fields. -1008 for a date that is none.
    static int MergePKCS7PDF(CPdf& pdf, const std::string& authority, const std::string& date);
};
