#define FLAVOUR(Name) ssl##Name
#include "api-ssl/cordelapissl.h"

#include "flat/CertificateFields.inc"
