/*
 * Keeps a process-wide list of resolved paths and compares files in opened folders with it. Adding
 * copies the list under a mutex and swaps in the longer one; isOurOwn takes the current list
 * without that mutex and holds it while it compares.
 */
#include "platform/OwnPlaces.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <memory>
#include <mutex>

namespace platform {

namespace {

using Places = std::vector<std::string>;

// Read with each document, changed at the start. Those that end with a slash are for files only.
std::atomic<std::shared_ptr<const Places>> places;

void add(const Path& place, const char* end) {
    static std::mutex mutex;
    // Held from load to store, so two additions can't both copy the same old list and lose one.
    const std::lock_guard lock(mutex);
    std::error_code error;
    const Path real = std::filesystem::weakly_canonical(place, error);
    if (place.empty() || error) return;
    const auto known = places.load();
    Places all = known ? *known : Places();
    all.push_back((real.has_filename() ? real : real.parent_path()).native() + end);
    if (!known || !std::ranges::count(*known, all.back()))
        places = std::make_shared<const Places>(std::move(all));
}

}

void keepToOurselves(const Path& place) {
    add(place, "");
}

void keepFilesToOurselves(const Path& folder) {
    add(folder, "/");
}

bool isOurOwn(int openFolder, const std::string& name) {
    const auto known = places.load();
    if (!known) return false;
    char folder[PATH_MAX];
    const ssize_t size = ::readlink(pathOf(openFolder).c_str(), folder, sizeof folder);
    if (size < 0) return false;
    const std::string file = std::string(folder, size_t(size)) + "/" + name;
    return std::ranges::any_of(*known, [&](const std::string& own) {
        if (!file.starts_with(own)) return false;
        // With "/q/" this is true for /q/a but not for /q/d/a.
        if (own.ends_with('/')) return file.find('/', own.size()) == std::string::npos;
        // With "/q" it is true for /q and /q/a; the slash keeps /qq out.
        return file.size() == own.size() || file[own.size()] == '/';
    });
}

}
