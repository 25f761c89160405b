#pragma once

#include <random>

// A random number from 0 to count - 1; 0 for a count of 0.
inline int RandomBelow(int count) {
    thread_local std::mt19937 generator{std::random_device()()};
    return count > 1 ? std::uniform_int_distribution(0, count - 1)(generator) : 0;
}

// True for `percent` of all documents, at random: they are shown to an operator before they are signed.
inline bool IsSampled(int percent) {
    return RandomBelow(100) < percent;
}
