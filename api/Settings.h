#pragma once

#include <string>

namespace api {

/// What callers set for all following calls. Stays until the process ends.
struct Settings {
    std::string tsServerUrl;
    int cadesLevel = 2;
    int revocationTimeout = 10'000;  // milliseconds; 0 means the same
};
Settings& settings();

}
