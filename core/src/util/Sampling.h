#pragma once

#include <random>

// True for `percent` of all documents, at random: they are shown to an operator before they are signed.
inline bool IsSampled(int percent) {
    thread_local std::mt19937 generator{std::random_device()()};
    return std::uniform_int_distribution(0, 99)(generator) < percent;
}
