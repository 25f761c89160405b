// Pictures to put into documents, and what a page looks like when another program draws it.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace samples {

using Colour = std::array<int, 3>;
// About the same.
testing::AssertionResult near(const Colour& actual, const Colour& expected);

// 16 by 16 pixels of one colour. CMYK is inverted, as common programs store it.
std::string jpeg(const std::vector<uint8_t>& colour);

// The first page with a pixel for each point.
class Drawing {
public:
    explicit Drawing(const std::string& pdf);
    int width() const { return m_width; }
    int height() const { return m_height; }
    // From the lower left corner, as a signature is placed.
    Colour at(int x, int y) const;
    bool operator==(const Drawing&) const = default;

private:
    std::string m_file;
    int m_width = 0;
    int m_height = 0;
    size_t m_pixels = 0;
};

}
