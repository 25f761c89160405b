#include "flat/Border.h"
#include "platform/Http.h"

// For everything that this process fetches: time stamps, revocation lists, OCSP.
bool SetProxy(const char* proxy) {
    return api::guarded(__func__, false, [&] { return proxy && *proxy && platform::setProxy(proxy); });
}

// Direct access, whatever the environment says.
bool ResetProxy() {
    return api::guarded(__func__, false, [] { return platform::setProxy(""); });
}
