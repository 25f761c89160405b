#include "flat/Border.h"
#include "platform/Http.h"

// For everything that this process fetches: time stamps, revocation lists, OCSP.
bool SetProxy(const char* proxy) {
    if (!proxy) return false;
    platform::setProxy(proxy);
    return true;
}

// Back to what the environment says.
bool ResetProxy() {
    platform::setProxy({});
    return true;
}
