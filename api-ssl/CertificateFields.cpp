// Sets the prefix ssl and the class CCertInfo for the included certificate field definitions.
#define FLAVOUR(Name) ssl##Name
#define FIELDS CordelCryptoSSL::CCertInfo
#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/CertInfoSSL.h"

#include "flat/CertificateFields.inc"
