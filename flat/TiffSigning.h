#pragma once

#include "crypto/SignMessage.h"

namespace api {

/// Signs each page of a TIFF file. Without a date (as PDF writes it) the signing time is now.
int signTiff(const char* inputPath, const char* outputPath, const char* date, const platform::Signer& signer,
             CordelCrypto::SignOptions options);

}
