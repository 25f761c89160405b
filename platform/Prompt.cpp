#include "platform/Prompt.h"

#include <mutex>

namespace platform {

namespace {
std::mutex lock;
SecretPrompt current;
}

void setSecretPrompt(SecretPrompt prompt) {
    std::scoped_lock guard(lock);
    current = std::move(prompt);
}

std::optional<std::string> askSecret(const std::string& label) {
    SecretPrompt prompt;
    {
        std::scoped_lock guard(lock);
        prompt = current;
    }
    return prompt ? prompt(label) : std::nullopt;
}

}
