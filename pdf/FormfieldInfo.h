#pragma once

#include <cstdint>

// Describes a form field or a text line of a visible signature. Arrays of it cross the flat functions, so
// the layout is fixed. Texts end with a zero byte. Positions and sizes are in 1/72 inch.
struct FormfieldInfo_tag {
    int32_t kind;          // 0 text field or text line, 1 image field
    char name[256];        // field name, or the line's label (empty: none)
    char value[256];       // text, or the path of a JPEG file
    int32_t page;          // from 0; -1 or too large: the last one. Only the first record's is read
    int32_t positionCode;  // 0 percentages, corner: 1 bottom left, 2 top left, 3 bottom right, 4 top right
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
    // For text lines only:
    int32_t alignment;   // 0 left, 1 right, 2 centred
    int32_t fontSize;    // 1 to 1000
    int32_t fontFamily;  // 0 Helvetica, 1 Times, 2 Courier, 3 Arial
    int32_t fontStyle;   // 0 regular, 1 bold, 2 italic, 3 bold italic
    int32_t boxFlag;     // 1: white box with a red border behind the text
};
static_assert(sizeof(FormfieldInfo_tag) == 560);
