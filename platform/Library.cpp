/*
 * Opens a shared library and looks up its functions; the object owns the handle and closes it at
 * its end. A failed load leaves a null handle, a text and an error number.
 */
#include "platform/Library.h"

#include <dlfcn.h>

#include <cerrno>
#include <utility>

#include "platform/Files.h"

namespace platform {

Library::Library(const std::string& name) {
    std::string file = "lib" + name + ".so";
    std::filesystem::path beside = libraryFolder() / file;
    std::error_code unknown;
    // Otherwise an older error could be reported as the reason.
    errno = 0;
    handle_ =
        ::dlopen((std::filesystem::exists(beside, unknown) ? beside : std::filesystem::path(file)).c_str(),
                 RTLD_NOW | RTLD_LOCAL);
    if (handle_) return;
    // The loader rarely sets errno; callers end the process with this number, and 0 would mean success.
    errorNumber_ = errno ? errno : ENOENT;
    const char* text = ::dlerror();
    error_ = text ? text : "unknown error";
}

Library::~Library() {
    if (handle_) ::dlclose(handle_);
}

Library::Library(Library&& other) noexcept {
    *this = std::move(other);
}

Library& Library::operator=(Library&& other) noexcept {
    // Swapping hands the library held so far to `other`, whose destructor closes it. No handle is
    // closed twice.
    std::swap(handle_, other.handle_);
    std::swap(error_, other.error_);
    std::swap(errorNumber_, other.errorNumber_);
    return *this;
}

void* Library::find(const char* function) const {
    return handle_ ? ::dlsym(handle_, function) : nullptr;
}

}
