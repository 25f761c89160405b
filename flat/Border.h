// The border of the flat signing APIs: what callers hand in, and what is copied into their buffers.
#pragma once

#include <optional>
#include <string>
#include <type_traits>

#include "api/cordelapi.h"
#include "crypto/SignMessage.h"
#include "platform/Log.h"

namespace api {

inline constexpr platform::Logger logger("CordelAPI.CordelAPI");

/// Results of functions for several kinds of documents. Those of the libraries below have their names there.
inline constexpr int noMemory = -58;  // for a file
inline constexpr int noContent = -115;
inline constexpr int noTimestamp = -120;
inline constexpr int notReadable = -1012;
inline constexpr int badDate = -1040;

/// Bytes of a caller; none for a null pointer.
inline platform::ByteView view(const unsigned char* data, size_t length) {
    return data ? platform::ByteView(data, length) : platform::ByteView();
}

/// A text of a caller; empty for a null pointer.
inline std::string textOf(const char* text) {
    return text ? text : "";
}

/// Copies a text into a buffer with this room, cut if need be and always terminated. Gives its length.
int copyText(const std::string& text, char* buffer, size_t room);

/// Copies the field of a certificate; writes nothing when there is none.
void copyField(const std::optional<std::string>& value, char* text, int* length);

/// Copies bytes into a buffer with this room; false, and nothing written, when they don't fit or a pointer is
/// missing.
bool copyBytes(platform::ByteView bytes, unsigned char* buffer, uint32_t* length, size_t room);

/// What all signing functions are told.
inline CordelCrypto::SignOptions signOptions(int hashAlgorithm = 0, const _ASN1_CERT_BLOB* chain = nullptr,
                                             int chainLength = 0) {
    CordelCrypto::SignOptions options{.hashAlgorithm = hashAlgorithm};
    if (chain && chainLength > 0) options.chain = {chain, static_cast<size_t>(chainLength)};
    return options;
}

/// Logs the exception that is being handled. Gives the code of a key that refused to sign.
std::optional<int> failed(const char* name) noexcept;

/// Runs a flat function: no exception leaves it. A key that refuses to sign is told by its own code.
template <class Work, class Result = std::invoke_result_t<Work>>
Result guarded(const char* name, std::type_identity_t<Result> onException, Work work) {
    try {
        platform::LogScope scope(logger, name);
        if constexpr (std::is_arithmetic_v<Result>)
            return scope.result(work());
        else
            return work();
    } catch (...) {
        const auto code = failed(name);
        if constexpr (std::is_same_v<Result, int>) return code.value_or(onException);
        return onException;
    }
}

}

/// A second name for a function of the same source file, for callers that bind the name with an "A".
#define API_ALIAS(Name) extern "C" __attribute__((alias(#Name))) decltype(Name) Name##A
