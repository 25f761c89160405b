#pragma once

#include <string>

// Embeds files into a document.
class CPdfAttach {
public:
    // 0 and the whole new document, or a code of PdfError.h.
    static int AttachFileToPDF(const std::string& pdfPath, const std::string& filePath, std::string& newPdf);
};

// A file's name without its folders, as strings of a PDF.
struct PdfFileName {
    explicit PdfFileName(const std::string& path);
    std::string latin1;   // for /F and /Desc
    std::string unicode;  // for /UF; UTF-16 when the other one lacks a letter
};
