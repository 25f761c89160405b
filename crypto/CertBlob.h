#pragma once

#include <cstdint>

// One DER certificate of the chain that a signature shall carry; the bytes stay the caller's.
struct _ASN1_CERT_BLOB {
    const unsigned char* data;
    int32_t length;
};
