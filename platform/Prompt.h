#pragma once
// Where a key's PIN or a file's password comes from: a host with an operator installs a function.

#include <functional>
#include <optional>
#include <string>

namespace platform {

using SecretPrompt = std::function<std::optional<std::string>(const std::string& label)>;

void setSecretPrompt(SecretPrompt prompt);
std::optional<std::string> askSecret(const std::string& label);  // nothing without a host that can ask

}
