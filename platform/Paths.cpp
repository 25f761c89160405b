// Names of folders: joining, splitting and the places that the system sets aside for us.
#include <dlfcn.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "platform/Files.h"

namespace platform {

namespace {

Path fromEnvironment(const char* name) {
    const char* value = std::getenv(name);
    // A relative value counts as unset: it would mean another folder after each change of the
    // working directory.
    return value && *value == '/' ? Path(value) : Path();
}

Path home() {
    if (Path home = fromEnvironment("HOME"); !home.empty()) return home;
    const passwd* user = ::getpwuid(::getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

bool isOursAlone(const Path& folder) {
    struct stat facts;
    // lstat, so that a link to a folder of ours doesn't pass for one.
    return ::lstat(folder.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode) && facts.st_uid == ::geteuid() &&
           (facts.st_mode & 077) == 0;
}

}

size_t lastSeparator(std::string_view path) {
    return path.find_last_of("/\\");
}

std::string withSlashes(std::string_view path) {
    std::string result(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

std::string joinPath(std::string_view folder, std::string_view name) {
    std::string result = withSlashes(folder);
    if (!result.empty() && !result.ends_with('/')) result += '/';
    std::string rest = withSlashes(name);
    // Leading slashes of the name go when there is a folder: "a" and "/b" give a/b, while "" and
    // "/b" give /b. After a folder, a name of slashes alone adds nothing of its own.
    size_t start = result.empty() ? 0 : std::min(rest.find_first_not_of('/'), rest.size());
    return result.append(rest, start);
}

bool isBelow(const Path& folder, const Path& path) {
    // Whole components are compared, so /a/bc isn't below /a/b, nor is /a/b itself. A slash at the
    // end would be one more, empty component, which is why pathBelow takes both through
    // normalPath.
    const auto [top, rest] = std::mismatch(folder.begin(), folder.end(), path.begin(), path.end());
    return top == folder.end() && rest != path.end();
}

Path normalPath(const Path& path) {
    const Path normal = path.lexically_normal();
    return normal.has_filename() ? normal : normal.parent_path();
}

std::optional<Path> pathBelow(const Path& folder, std::string_view name) {
    if (folder.empty() || name.empty() || name.find('\0') != name.npos) return std::nullopt;
    const Path top = normalPath(folder),
               path = normalPath(name.starts_with('/') ? withSlashes(name) : joinPath(top.native(), name));
    std::error_code error, unresolved;
    const Path realTop = std::filesystem::weakly_canonical(top, error),
               real = std::filesystem::weakly_canonical(path, unresolved);
    // Both tests are needed. For the folder /d, the name "x/../../e" becomes /e and fails as text;
    // "link/f" stays below /d as text and fails only when link leads elsewhere. The path returned
    // is the unresolved one.
    if (error || unresolved || !isBelow(top, path) || !isBelow(realTop, real)) return std::nullopt;
    return path;
}

std::optional<Path> pathDirectlyIn(const Path& folder, std::string_view name) {
    auto path = pathBelow(folder, name);
    const bool isPlain = path && lastSeparator(name) == name.npos && name != ".";
    return isPlain ? path : std::nullopt;
}

Path programFolder() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error).parent_path();
}

// The address of this very function tells which file it was loaded from, be it the program or a
// shared library.
Path libraryFolder() {
    Dl_info here{};
    ::dladdr(reinterpret_cast<void*>(&libraryFolder), &here);
    std::error_code unknown;
    return here.dli_fname ? std::filesystem::absolute(here.dli_fname, unknown).parent_path() : Path();
}

Path settingsHome() {
    if (Path base = fromEnvironment("APPDATA"); !base.empty()) return base;
    if (Path base = fromEnvironment("XDG_CONFIG_HOME"); !base.empty()) return base;
    return home() / ".config";
}

Path dataHome() {
    Path base = fromEnvironment("XDG_DATA_HOME");
    return base.empty() ? home() / ".local/share" : base;
}

// Where other users have taken the usual name, there is one of this process.
Path privateTempFolder() {
    const Path base = fromEnvironment("TMPDIR");
    const Path usual = (base.empty() ? Path("/tmp") : base) / ("quillmark-" + std::to_string(::geteuid()));
    ::mkdir(usual.c_str(), 0700);
    // The result of mkdir doesn't matter: the folder may be there from an earlier run, and what
    // counts is whose it is now.
    if (isOursAlone(usual)) return usual;
    static std::mutex mutex;
    static Path other;
    const std::lock_guard lock(mutex);
    // Empty at first, which fails here, too. A folder that has been cleaned away is made anew.
    if (isOursAlone(other)) return other;
    std::string name = usual.native() + ".XXXXXX";
    return other = ::mkdtemp(name.data()) ? Path(name) : Path();
}

}
