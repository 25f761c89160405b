#pragma once

#include <string>

// Embeds files into a document.
class CPdfAttach {
public:
    // 0 and the whole new document, or a code of PdfError.h.
    static int AttachFileToPDF(const std::string& pdfPath, const std::string& filePath, std::string& newPdf);
};

// The last part of a path, escaped for a text in a PDF.
std::string pdfFileName(const std::string& path);
