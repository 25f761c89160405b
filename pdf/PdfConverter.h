#pragma once

#include <string>

// Makes a PDF of a .jpg, .jpeg, .tif, .tiff or .txt file. Pictures count as scans of 300 dots per inch.
// 0, or 1 unreadable input, 2 output cannot be written, 3 other kind of file or no picture, -601 no TIFF file
// or a damaged one, 4 the requests of this thread are to end, PdfError::tooLarge a PDF that nobody could
// sign. After a failure there is no new output.
int convert_image_to_pdf(const std::string& inputPath, const std::string& outputPath);

// Whether any version of ours made this PDF of a picture. Signatures and other additions stand behind that.
bool isMadeOfPicture(const std::string& path);
