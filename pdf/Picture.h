#pragma once

#include <optional>
#include <string>
#include <string_view>

// Pictures as PDF objects. A JPEG file is taken as it is.

struct JpegHeader {
    int width = 0;
    int height = 0;
    int components = 0;
    bool isAdobe = false;  // such files hold CMYK inverted
    bool isShown = false;  // PDF has no 12 bits, arithmetic coding or pictures without loss
};
// Nothing when no frame header precedes the picture's data.
std::optional<JpegHeader> ScanJPEGFileHead(std::string_view file);

// The body of an image object. moreEntries: for its dictionary, such as "/SMask 7 0 R".
std::string JpegImage(const JpegHeader& header, std::string_view file, std::string_view moreEntries = "");

// A picture for the background of a signature, from a JPEG or PNG file.
struct Picture {
    // With its mask, white and transparent places of a PNG with transparency show the page.
    static std::optional<Picture> Load(const std::string& path, bool ignoreTransparency);

    JpegHeader header;
    std::string jpeg;
    std::string mask;  // body of the soft mask's object, or empty
};
