#include "api/SignerField.h"

#include "crypto/CertRecord.h"
#include "crypto/PKCS7.h"
#include "der/TokHelp.h"
#include "flat/Border.h"

#include <optional>

#include <strings.h>

using CordelCrypto::CPKCS7;

namespace {

std::optional<std::string> signerField(platform::ByteView signature, const std::string& field) {
    if (strcasecmp(field.c_str(), "HASHVALUE") == 0) return CTokHelp::binToHex(CPKCS7::GetHash(signature));
    if (strcasecmp(field.c_str(), "HASHALGO") == 0) return CPKCS7::GetHashAlgo(signature, 0);
    const auto certificate = CordelCrypto::CCertRecord::of(CPKCS7::GetSignerCertEx(signature, 0));
    return certificate ? certificate->GetCertField(field) : std::nullopt;
}

}

void api::copySignerField(platform::ByteView signature, const char* field, char* text, int* length) {
    copyField(signerField(signature, textOf(field)), text, length);
}
