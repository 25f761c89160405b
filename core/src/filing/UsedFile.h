#pragma once

#include <optional>

#include "platform/SourceFile.h"

// A file as it was when it was read. Some clients set its time when they have written all, and on network
// shares it changes once more by itself: where only that differs, the content decides.
struct UsedFile {
    UsedFile() = default;
    explicit UsedFile(const platform::SourceFile& source);  // before anything else is read from it

    bool IsAt(const platform::Path& file) const;
    bool Is(const platform::SourceFile& source) const;  // as it is now

    std::optional<platform::FileFacts> facts;
    platform::Bytes digest;  // empty where nobody depends on the content

private:
    bool Is(const std::optional<platform::FileFacts>& now, const platform::Path& content) const;
};
