#pragma once
// The log file of everything that goes to and from cards. Callers mask what is secret.

#include <sstream>
#include <string>
#include <string_view>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// 1 operations, 2 transport and errors, 3 selections, 5 commands and answers, 9 the rest
bool isModuleLogOn(int level);
void writeModuleLine(std::string_view line);

template <class... Parts>
void WriteModuleLog(int level, const Parts&... parts) {
    if (!isModuleLogOn(level)) return;
    std::ostringstream line;
    (line << ... << parts);
    writeModuleLine(line.view());
}
void WriteModuleLogHex(int level, std::string_view label, platform::ByteView bytes);

// Stands in every line from now on.
void SetLogCardName(std::string_view name);

// "--entering NAME" and "--leaving NAME"
class ModuleLogScope {
public:
    explicit ModuleLogScope(const char* name, int level = 1) : name_(name), level_(level) {
        WriteModuleLog(level_, "--entering ", name_);
    }
    ~ModuleLogScope() { WriteModuleLog(level_, "--leaving ", name_); }
    ModuleLogScope(const ModuleLogScope&) = delete;
    ModuleLogScope& operator=(const ModuleLogScope&) = delete;

private:
    const char* name_;
    int level_;
};

}
