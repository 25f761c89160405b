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
    // 0, or -1300 no output path, -1301 no files, -1302 a file without name, -1303 a kind that does not
    // exist, -1304 not exactly one active file, -1305 an unreadable one, -1306 not exactly one cover, codes
    // of CPdf::Open for the cover, -1307 a linearized one, -1308 one above version 1.4 or an output that
    // cannot be written, -1004 a cover without pages.
    static int CreateCollection(const std::string& outputPath, std::span<const CPdfCollectionListItem> items);
};
