/*
 * Remembers a file's facts and SHA-256 digest as it is read. Later the cheap facts are compared
 * first, so the content is hashed again only when identity and size match but the time differs.
 */
#include "core/src/filing/UsedFile.h"

UsedFile::UsedFile(const platform::SourceFile& source) : digest(source.digest(platform::HashAlg::sha256)) {
    // Without a digest the facts stay empty, and then each later comparison fails.
    if (!digest.empty()) facts = source.opened();
}

bool UsedFile::IsAt(const platform::Path& file) const {
    return Is(platform::fileFacts(file), file);
}

bool UsedFile::Is(const platform::SourceFile& source) const {
    return source && Is(source.facts(), source.content());
}

bool UsedFile::Is(const std::optional<platform::FileFacts>& now, const platform::Path& content) const {
    if (!facts || !now || !now->isSameFile(*facts) || now->size != facts->size) return false;
    if (now->modifiedNanoseconds == facts->modifiedNanoseconds || digest.empty()) return true;
    const auto read = platform::digestFile(platform::HashAlg::sha256, content);
    return read && read->value == digest;
}
