#pragma once

#include <cstdint>
#include <string>

struct tiff;

// The present page of a TIFF file as a PDF shows it.
struct TiffPage {
    uint32_t width = 0, height = 0;
    uint16_t orientation = 1;  // how the PDF must turn it, as in TIFF
    // Three samples for each pixel, compressed. Empty when the page can't be read, or when the requests of
    // this thread are to end; unfinished once it is longer than the room.
    std::string samples;
};
// About as many nanoseconds as that takes are taken from `effort`. The page can't be read when that runs out.
TiffPage readTiffPage(tiff* file, size_t room, uint64_t& effort);
