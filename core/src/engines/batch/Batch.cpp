/*
 * Recognizes a file that was used before by its facts and, where these leave doubt, by its SHA-256
 * digest.
 */
#include "core/src/engines/batch/Batch.h"

#include "apiext/src/Text.h"
#include "platform/Algorithms.h"

using platform::Path;

bool HasExtension(const Path& file, const char* extension) {
    return cordelapi::text::fromBytes(file.extension().native()).IsSameAs(extension, false);
}

UsedFile::UsedFile(const platform::SourceFile& source) {
    const auto read = platform::digestFile(platform::HashAlg::sha256, source.content());
    // Without facts, Is answers false for whatever it is compared with.
    if (!read) return;
    facts = source.opened();
    digest = read->value;
}

bool UsedFile::IsAt(const Path& file) const {
    return Is(platform::fileFacts(file), file);
}

bool UsedFile::Is(const platform::SourceFile& source) const {
    return source && Is(source.opened(), source.content());
}

bool UsedFile::Is(const std::optional<platform::FileFacts>& now, const Path& content) const {
    if (!facts || !now || !now->isSameFile(*facts) || now->size != facts->size) return false;
    // The content is read only when the time differs and there is a digest, so a file that was
    // merely touched still counts as the same.
    if (now->modifiedNanoseconds == facts->modifiedNanoseconds || digest.empty()) return true;
    const auto read = platform::digestFile(platform::HashAlg::sha256, content);
    return read && read->value == digest;
}
