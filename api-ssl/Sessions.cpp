/*
 * Opens and closes the sessions whose key the signing functions use. The key comes from a PKCS#12
 * file or from a card, and the caller hands the session to CloseSignSessionSSL when done.
 */
#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/SignMessageSSLM.h"
#include "flat/Border.h"

using CordelCryptoSSL::CSignMessage;

SignSessionHandle OpenSignSessionSSL(int reader, int slot, const char*, const char* p12Path,
                                     const char* p12Password, const char* pin, const char* pacePin, int,
                                     int* error) {
    constexpr int notOpened = -1414;
    SignSessionHandle session = nullptr;
    const int result = api::guarded("OpenSignSessionSSL", notOpened, [&] {
        // Starts as a failure, so an opener that sets no reason doesn't look like a success.
        int reason = notOpened;
        // A path that isn't null selects the file, even an empty one; reader, slot and both PINs
        // then have no effect.
        session =
            p12Path ? CSignMessage::OpenSSLKey_P12(p12Path, p12Password, reason)
                    : CSignMessage::OpenSSLKey(reader, slot, api::textOf(pin), api::textOf(pacePin), reason);
        return reason;
    });
    if (error) *error = result;
    return session;
}

SignSessionHandle OpenSignSessionWithPINSSL(int reader, int slot, const char* certId, const char* p12Path,
                                            const char* p12Password, const char* pin, const char* pacePin,
                                            int hashAlgorithm, int* error) {
    return OpenSignSessionSSL(reader, slot, certId, p12Path, p12Password, pin, pacePin, hashAlgorithm, error);
}

int CloseSignSessionSSL(SignSessionHandle session) {
    return api::guarded("CloseSignSessionSSL", -1,
                        [&] { return CSignMessage::CloseSSLKey(session) ? 0 : -1; });
}
