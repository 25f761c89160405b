// What the checks of signatures have in common for all kinds of documents.
#pragma once

#include <string>

#include "crypto/VerifyMsg.h"

namespace api {

/// The reports differ a little in the order and the words of their reasons.
enum class Report { pdf, pdfExt, detached, detachedExt, timestamp };

/// Errors are small negative numbers, findings are bits below 0x80000000.
inline bool isError(int result) {
    return result < 0 && static_cast<uint32_t>(result) >> 28 != 8;
}

/// German text about a result, in Windows-1252. The index counts the signatures of a PDF; others have one.
std::string checkReport(Report kind, int result, int signatureIndex = -1);

/// Writes the report, if there is room for one, and gives the result back.
int report(Report kind, int result, char* buffer, int signatureIndex = -1);

/// From the arguments of a check function. Any other model is the shell model.
constexpr int chainModel = 1;
CordelCrypto::CVerifyMsg::Options checkOptions(uint32_t checks, uint32_t revocation,
                                               const char* revocationLocation,
                                               int validityModel = chainModel);

}
