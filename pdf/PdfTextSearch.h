#pragma once

#include <string>
#include <vector>

#include "pdf/SigPos.h"

class CPdf;

// Finds where a text is printed, to put a signature there. "@" stands for any character, but not at the
// beginning. 0 or a code of PdfError.h; at a page that cannot be searched, the hits of the pages before are
// given.
int SearchSigPos_PDFFile(CPdf& pdf, const std::string& text, size_t maxHits, std::vector<SigPosStruct>& hits);
