#pragma once

#include <string>
#include <vector>

#include "pdf/SigPos.h"

class CPdf;

// Finds where a text is printed, to put a signature there. "@" stands for any character, but not at the
// beginning. 0, or -1004 without pages, -1200 a damaged page, -1201 a page whose first font has more than 256
// characters: such text cannot be searched. The hits of the pages before are given then.
int SearchSigPos_PDFFile(CPdf& pdf, const std::string& text, std::vector<SigPosStruct>& hits);
