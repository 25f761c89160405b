#include "api/Settings.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace api {

Settings& settings() {
    static Settings values;
    return values;
}

int copyText(const std::string& text, char* buffer, size_t room) {
    auto length = std::min(text.size(), room - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = '\0';
    return static_cast<int>(length);
}

bool copyBytes(platform::ByteView bytes, unsigned char* buffer, uint32_t* length, size_t room) {
    if (!buffer || !length || bytes.size() > room) return false;
    std::copy(bytes.begin(), bytes.end(), buffer);
    *length = static_cast<uint32_t>(bytes.size());
    return true;
}

}

int setTsServerUrl(const char* url) {
    api::settings().tsServerUrl = api::textOf(url);
    return 0;
}
API_ALIAS(setTsServerUrl);

const char* getTsServerUrl() {
    return api::settings().tsServerUrl.c_str();
}

char* getTsServerUrlA() {
    const auto& url = api::settings().tsServerUrl;
    auto* copy = static_cast<char*>(::operator new(url.size() + 1));
    std::memcpy(copy, url.c_str(), url.size() + 1);
    return copy;
}

int SetCAdESLevel(int level) {
    return api::settings().cadesLevel = level;
}

int GetCAdESLevel() {
    return api::settings().cadesLevel;
}

int CRL_SetTimeOut(int milliseconds) {
    return api::settings().ocspTimeout = milliseconds;
}

void CordelApiFreeMem(void* block) {
    ::operator delete(block);
}
