/*
 * Keeps one proxy setting for the library, replaced as a whole by each call.
 */
#include "crypto-ssl/Proxy.h"

#include "api-ssl/cordelapissl.h"
#include "flat/Border.h"

using api::textOf;

bool SetProxySSL(bool activated, const char* proxy, const char* user, const char* password,
                 const char* userAgent, int) {
    return api::guarded(__func__, false, [&] {
        // An empty or null proxy stays inactive even with activated set; the call still returns
        // true.
        CordelCryptoSSL::proxy() = {activated && proxy && *proxy, textOf(proxy), textOf(user),
                                    textOf(password), textOf(userAgent)};
        return true;
    });
}

bool ResetProxySSL() {
    CordelCryptoSSL::proxy() = {};
    return true;
}
