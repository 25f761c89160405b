#pragma once

#include <wx/datetime.h>

#include <string>
#include <vector>

#include "apiext/src/CertRaw.h"
#include "apiext/src/RemoteSignCertificate.h"
#include "apiext/src/SignatureDescriptor.h"
#include "pdf/FormfieldInfo.h"

namespace cordelapi::core {

// A point in time as PDF writes it: D:20240115120000+01'00'
std::string PDFdate(const wxDateTime& time);                          // on the local clock
std::string PDFdateWithOffset(const wxDateTime& time, double hours);  // on the clock of UTC plus the hours

// From 0; -1 is the last one.
int pageIndex(const CSignatureDescriptor& descriptor);

// What a visible signature can say about the signer, from a certificate of any origin.
struct SignerTexts {
    SignerTexts() = default;
    SignerTexts(const CCertRaw& certificate);
    SignerTexts(const CRemoteSignCertificate& certificate);

    wxString name, serialNumber, issuer, organization, organizationalUnit, email, fingerprint;
};

// The text of a visible signature as the flat signing APIs take it.
struct VisibleSignature {
    std::vector<FormfieldInfo_tag> lines;
    std::string date;  // of the signature; the first line with a UTC date decides its clock
};
VisibleSignature buildVisibleSignature(const CSignatureFormField& fields,
                                       const CSignatureDescriptor& descriptor, const SignerTexts& signer,
                                       const wxDateTime& signingTime);

}
