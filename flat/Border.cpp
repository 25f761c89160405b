/*
 * Turns the exception being handled into a log line and perhaps a code, and copies results into
 * buffers with a given room.
 */
#include "flat/Border.h"

#include <algorithm>
#include <cstring>
#include <exception>

namespace api {

std::optional<int> failed(const char* name) noexcept {
    try {
        // Throws the current exception again to sort it by type, so this may only be called while
        // one is being handled; otherwise the program ends here.
        throw;
    } catch (const platform::KeyRefused& refusal) {
        logger.error(name, ": ", refusal.what());
        return refusal.code();
    } catch (const std::exception& error) {
        logger.error(name, ": ", error.what());
    } catch (...) {
        logger.error(name, ": unknown exception");
    }
    return {};
}

int copyText(const std::string& text, char* buffer, size_t room) {
    // One place is kept for the terminator: with a room of 10, a text of 12 characters is cut to
    // 9.
    auto length = std::min(text.size(), room - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = '\0';
    return static_cast<int>(length);
}

void copyField(const std::optional<std::string>& value, char* text, int* length) {
    if (!value || !text) return;
    const int count = copyText(*value, text, cordelapi_room::certificateField);
    if (length) *length = count;
}

bool copyBytes(platform::ByteView bytes, unsigned char* buffer, uint32_t* length, size_t room) {
    if (!buffer || !length || bytes.size() > room) return false;
    std::copy(bytes.begin(), bytes.end(), buffer);
    *length = static_cast<uint32_t>(bytes.size());
    return true;
}

}
