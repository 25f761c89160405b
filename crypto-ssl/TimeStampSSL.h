#pragma once

#include "crypto/TimeStamp.h"

namespace CordelCryptoSSL {

// The same requests for both libraries.
using CTimeStampSSL = CordelCrypto::CTimeStamp;

}
