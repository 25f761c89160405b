#pragma once

#include "crypto/SignMessage.h"

namespace api {

/// Signs each page of a TIFF file, with a time stamp if wanted. Without a date (as PDF writes it) the signing
/// time is now.
int signTiff(const char* inputPath, const char* outputPath, const char* date, const platform::Signer& signer,
             CordelCrypto::SignOptions options, bool isTimestamped);

}
