#pragma once

#include "crypto/SignMessage.h"

namespace api {

/// What the signing functions for all kinds of documents are told by their callers.
inline CordelCrypto::SignOptions signOptions(int certIndex, int hashAlgorithm = 0,
                                             const _ASN1_CERT_BLOB* chain = nullptr, int chainLength = 0) {
    CordelCrypto::SignOptions options{.certIndex = certIndex, .hashAlgorithm = hashAlgorithm};
    if (chain && chainLength > 0) options.chain = {chain, static_cast<size_t>(chainLength)};
    return options;
}

}
