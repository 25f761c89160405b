#include "api/Settings.h"

#include <cstring>
#include <new>

#include "flat/Border.h"

namespace api {

Settings& settings() {
    static Settings values;
    return values;
}

}

int setTsServerUrl(const char* url) {
    return api::guarded(__func__, -1, [&] {
        api::settings().tsServerUrl = api::textOf(url);
        return 0;
    });
}
API_ALIAS(setTsServerUrl);

const char* getTsServerUrl() {
    return api::settings().tsServerUrl.c_str();
}

char* getTsServerUrlA() {
    const auto& url = api::settings().tsServerUrl;
    auto* copy = static_cast<char*>(::operator new(url.size() + 1, std::nothrow));
    return copy ? std::strcpy(copy, url.c_str()) : nullptr;
}

int SetCAdESLevel(int level) {
    return api::settings().cadesLevel = level;
}

int GetCAdESLevel() {
    return api::settings().cadesLevel;
}

int CRL_SetTimeOut(int milliseconds) {
    return api::settings().revocationTimeout = milliseconds;
}

void CordelApiFreeMem(void* block) {
    ::operator delete(block);
}
