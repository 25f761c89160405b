#include "platform/OwnPlaces.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <memory>
#include <mutex>

namespace platform {

namespace {

using Places = std::vector<std::string>;

std::atomic<std::shared_ptr<const Places>> places;  // read with each document, changed at the start

}

void keepToOurselves(const Path& place) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    std::error_code error;
    const Path real = std::filesystem::weakly_canonical(place, error);
    if (place.empty() || error) return;
    const auto known = places.load();
    Places all = known ? *known : Places();
    all.push_back(real.has_filename() ? real : real.parent_path());
    if (!known || !std::ranges::count(*known, all.back()))
        places = std::make_shared<const Places>(std::move(all));
}

bool isOurOwn(int openFolder, const std::string& name) {
    const auto known = places.load();
    if (!known) return false;
    char folder[PATH_MAX];
    const ssize_t size =
        ::readlink(("/proc/self/fd/" + std::to_string(openFolder)).c_str(), folder, sizeof folder);
    if (size < 0) return false;
    const std::string file = std::string(folder, size_t(size)) + "/" + name;
    return std::ranges::any_of(*known, [&](const std::string& own) {
        return file.starts_with(own) && (file.size() == own.size() || file[own.size()] == '/');
    });
}

}
