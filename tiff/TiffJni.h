#pragma once

#include "platform/Bytes.h"

#include <string>

// TIFF files by number, for callers that can't hold objects. From one thread. An unknown number gives -1,
// false or nothing.
class CTiffJni {
public:
    static int load(const std::string& path);  // the new number; ask isValid whether the file is a TIFF
    static void cleanup(int id);

    static bool isValid(int id);
    static int getLastError(int id);
    static int getSignedPageCount(int id);
    // Empty when there is no such signature or it can't be read.
    static platform::Bytes getSignature(int id, uint32_t index);
    static platform::Bytes getSignedData(int id, uint32_t index);
};
