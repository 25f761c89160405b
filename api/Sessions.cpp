#include "crypto/CertHandler.h"
#include "flat/Border.h"

using CordelCrypto::CCertHandler;

// With a PIN request a test signature is made at once, so that a wrong PIN shows here and not at the first
// document.
SignSessionHandle OpenSignSessionEx(int certIndex, int hashAlgorithm, bool requestPin) {
    SignSessionHandle session = nullptr;
    api::guarded("OpenSignSessionEx", -1, [&] {
        session = CCertHandler::GetEntryPINHandle("MY", certIndex, requestPin, hashAlgorithm);
        return session ? 0 : -1;
    });
    return session;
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
    return api::guarded("CloseSignSession", -1,
                        [&] { return CCertHandler::ReleaseHandle(session) ? 0 : -1; });
}
API_ALIAS(CloseSignSession);
