#pragma once

#include <cstdint>

// A place in a PDF where a searched text is printed, for putting a signature there.
struct SigPosStruct {
    int32_t number;  // position of this hit in the array
    int32_t page;    // from 1
    int32_t x;
    int32_t y;
    int32_t widgetUpperY;  // corner of a signature field that is there already, else 0
    int32_t widgetUpperX;
    char label[256];
    int32_t reserved;
    int32_t hasSignature;  // 1 when there is a signature field already
};
