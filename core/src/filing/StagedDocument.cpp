#include "core/src/filing/StagedDocument.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <random>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Log.h"
#include "platform/Time.h"

namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.StagedDocument");

constexpr const char* ending = ".processing";

// Of new files: group and others. Asked while no other thread runs that could make one meanwhile.
const mode_t usualReaders = [] {
    const mode_t mask = ::umask(077);
    ::umask(mask);
    return 0044 & ~mask;
}();

// Whether somebody could read a new file in this folder who can't read the document.
bool HasOtherReaders(const platform::Path& folder, const platform::FileFacts& document) {
    if ((usualReaders & ~document.mode) != 0) return true;
    if ((document.mode & S_IROTH) != 0 || (usualReaders & S_IRGRP) == 0) return false;
    return platform::groupOfNewFiles(folder).value_or(document.group) != document.group;
}

}

// Short, since signing takes paths up to a certain length only.
platform::Path StagingPath(const platform::Path& folder) {
    static const unsigned process = std::random_device()();  // several servers may share the folder
    static std::atomic<unsigned> count = 0;
    char name[48];
    std::snprintf(name, sizeof name, ".%08x-%u%s", process, ++count, ending);
    return folder / name;
}

StagedDocument::StagedDocument(const TaskDocumentDescriptor& document, wxString target)
    : copy(StagingPath(text::path(target.BeforeLast('/')))),
      source(document.getSourcefile()),
      target(std::move(target)),
      root(text::path(document.getDestdir() + "/")) {
    const bool isConverted = !document.getOriginfile().empty();
    const platform::SourceFile& original = isConverted ? document.getOrigin() : document.getSource();
    const platform::Path file =
        isConverted ? platform::Path(text::path(document.getOriginfile())) : document.getSourcePath();
    std::optional<platform::Rights> rights;
    if (original && platform::isSameFile(file.parent_path(), copy.parent_path())) {
        m_original = file;
        m_signed = UsedFile(original);
        const bool replacesIt = platform::Path(text::path(this->target)).filename() == file.filename();
        // Who may not read the one may not read the other.
        const platform::Rights own = original.rights();
        if (replacesIt || own.hasList() || HasOtherReaders(copy.parent_path(), original.opened()))
            rights = own;
    }
    m_awaited = std::make_unique<platform::AwaitedFile>(copy, rights);
}

bool StagedDocument::IsCurrent() const {
    return m_original.empty() || m_signed.IsAt(m_original);
}

bool StagedDocument::Move(const platform::Path& from, const platform::Path& to) const {
    return m_awaited ? m_awaited->move(from, to) : platform::moveFile(from, to);
}

StagedDocument& StagedDocument::operator=(StagedDocument&& other) noexcept {
    std::swap(isPromised, other.isPromised);
    std::swap(copy, other.copy);
    std::swap(source, other.source);
    std::swap(target, other.target);
    std::swap(root, other.root);
    std::swap(onPlaced, other.onPlaced);
    std::swap(m_original, other.m_original);
    std::swap(m_signed, other.m_signed);
    std::swap(m_awaited, other.m_awaited);
    return *this;
}

void StagedDocument::Drop() {
    if (!copy.empty() && !isPromised)
        if (const platform::TargetFile place = Open(); !m_awaited || !m_awaited->isReplaced(place.path()))
            ::unlink(place.path().c_str());
    copy.clear();
}

platform::TargetFile StagedDocument::Open() const {
    return {root.empty() ? copy.parent_path() : root, copy};
}

void DropAbandoned(const platform::Path& folder, std::chrono::minutes age) {
    const int64_t oldest = platform::now().time - std::chrono::seconds(age).count();
    for (const platform::Path& file : platform::hiddenFiles(folder, ending)) {
        const auto facts = platform::fileFacts(file);
        if (facts && facts->modified < oldest && ::unlink(file.c_str()) != 0)
            logger.warn("Error on removing old processing outputfile: ", file.native());
    }
}
