#include "crypto/CertHandler.h"
#include "flat/Border.h"

using api::logger;
using CordelCrypto::CCertHandler;

// With a PIN request a test signature is made at once, so that a wrong PIN shows here and not at the first
// document.
SignSessionHandle OpenSignSessionEx(int certIndex, int hashAlgorithm, bool requestPin) {
    platform::LogScope scope(logger, "OpenSignSessionEx");
    return CCertHandler::GetEntryPINHandle("MY", certIndex, requestPin, hashAlgorithm);
}
API_ALIAS(OpenSignSessionEx);

SignSessionHandle OpenSignSession(int certIndex) {
    return OpenSignSessionEx(certIndex, 0, false);
}
API_ALIAS(OpenSignSession);

SignSessionHandle OpenSignSessionWithPIN(int certIndex) {
    return OpenSignSessionEx(certIndex, 0, true);
}
API_ALIAS(OpenSignSessionWithPIN);

SignSessionHandle OpenSignSessionWithPINEx(int certIndex, int hashAlgorithm) {
    return OpenSignSessionEx(certIndex, hashAlgorithm, true);
}
API_ALIAS(OpenSignSessionWithPINEx);

int CloseSignSession(SignSessionHandle session) {
    platform::LogScope scope(logger, "CloseSignSession");
    return scope.result(CCertHandler::ReleaseHandle(session) ? 0 : -1);
}
API_ALIAS(CloseSignSession);
