#pragma once

#include <string>

// Embeds files into a document.
class CPdfAttach {
public:
    // 0 and the whole new document; or codes of CPdf::Open, -1007 path longer than 256 characters, -1171 a
    // file that cannot be read, -1172 an empty one, -1173 an unknown kind of file.
    static int AttachFileToPDF(const std::string& pdfPath, const std::string& filePath, std::string& newPdf);
};

// The last part of a path, escaped for a text in a PDF.
std::string pdfFileName(const std::string& path);
