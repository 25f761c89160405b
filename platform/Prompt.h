#pragma once
// Where a key's PIN or a file's password comes from: a host with an operator installs a function.

#include <functional>
#include <optional>
#include <string>

namespace platform {

using SecretPrompt = std::function<std::optional<std::string>(const std::string& label)>;

void setSecretPrompt(SecretPrompt prompt);
std::optional<std::string> askSecret(const std::string& label);  // nothing without a host that can ask

// While it lives, its thread's questions get this answer, and the host isn't asked: for a secret that
// somebody has entered already.
class KnownSecret {
public:
    explicit KnownSecret(std::string secret);
    ~KnownSecret();
    KnownSecret(const KnownSecret&) = delete;
    KnownSecret& operator=(const KnownSecret&) = delete;

private:
    std::string secret_;
};

}
