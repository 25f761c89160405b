#pragma once

#include <span>
#include <string>

// A file that goes into a portfolio.
struct CPdfCollectionListItem {
    enum Kind { CoverPage = 1, Document = 2, OtherFile = 3, ExternalSignature = 4 };

    std::string fileName;
    int kind;
    bool isActive;  // shown first
    std::string description;
};

// Makes a portfolio: a new PDF with the first page of the cover and all other files embedded.
class CPdfCollection {
public:
    // 0 or a code of PdfError.h. One item is the cover, of version 1.4 at most, and one is active.
    static int CreateCollection(const std::string& outputPath, std::span<const CPdfCollectionListItem> items);
};
