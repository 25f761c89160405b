#pragma once

#include "apiext/src/Setting.h"

// What is done with each kind of file, and how its signature is checked afterwards.
class CSignatureModeDescriptor {
public:
    enum Mode {
        IGNORED = 0,
        SMIME_DETACHED = 10,
        SMIME_EMBEDDED = 11,
        PDF_SIG = 20,
        PDF_TIMESTAMP_SIG = 21,
        PDF_VISIBLE_SIG = 22,
        PDF_VISIBLE_TIMESTAMP_SIG = 23,
        XML_DETACHED = 30,
        XML_ENVELOPED = 31,
        XML_ENVELOPING = 32,
        CONVERT_IMAGE = 40,
        CONVERT_XML = 41,
        SMIME_TIMESTAMP = 50,
        MOVE = 60,
        COPY = 61,
        TIFF_EMBEDDED = 70,
        TIFF_EMBEDDED_TIMESTAMP = 71,
        DIGEST_PKCS1 = 80,
        BINARY_MODE = 81
    };

    CONFIG_SETTING(int, GetPDFMode, SetPDFMode, IGNORED);
    CONFIG_SETTING(int, GetImageMode, SetImageMode, IGNORED);
    CONFIG_SETTING(int, GetXMLMode, SetXMLMode, IGNORED);
    CONFIG_SETTING(int, GetBinaryMode, SetBinaryMode, IGNORED);
    CONFIG_SETTING(int, GetDigestMode, SetDigestMode, BINARY_MODE);
    CONFIG_SETTING(bool, IsCheckSignature, SetCheckSignature, true);
    CONFIG_SETTING(bool, IsCheckOnlyLastSignature, SetCheckOnlyLastSignature, false);
    CONFIG_SETTING(bool, IsAddCertChainToSignature, SetAddCertChainToSignature, false);
    CONFIG_SETTING(wxString, GetSSLCAPath, SetSSLCAPath);  // where the chain's certificates are looked for
};
