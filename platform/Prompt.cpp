/*
 * Answers questions for a secret, first from the one set for the current thread, else through the
 * installed function.
 */
#include "platform/Prompt.h"

#include <openssl/crypto.h>

#include <mutex>

namespace platform {

namespace {
std::mutex lock;
SecretPrompt current;
thread_local const std::string* known = nullptr;
}

void setSecretPrompt(SecretPrompt prompt) {
    std::scoped_lock guard(lock);
    current = std::move(prompt);
}

std::optional<std::string> askSecret(const std::string& label) {
    if (known) return *known;
    SecretPrompt prompt;
    {
        // Only the copying is locked, so a slow prompt blocks nobody and may itself install
        // another one.
        std::scoped_lock guard(lock);
        prompt = current;
    }
    return prompt ? prompt(label) : std::nullopt;
}

KnownSecret::KnownSecret(std::string secret) : secret_(std::move(secret)) {
    known = &secret_;
}

KnownSecret::~KnownSecret() {
    known = nullptr;
    OPENSSL_cleanse(secret_.data(), secret_.size());
}

}
