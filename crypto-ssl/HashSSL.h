#pragma once

#include "crypto/Hash.h"

namespace CordelCryptoSSL {

// The same digests under the same numbers.
using CHashSSL = CordelCrypto::CHash;

}
