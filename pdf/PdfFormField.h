#pragma once

#include <span>
#include <string>

#include "pdf/FormfieldInfo.h"

// Adds text fields with their values, and pictures that nobody can change, to a page of a document.
class CPdfFormField {
public:
    // Where the fields' positions are measured from, in percent of the page or in 1/72 inch from the corner
    // that each field names. Percentages can be switched off.
    struct Origin {
        bool ignorePercentages = false;
        int x = 0;
        int y = 0;
    };
    // 0 and the whole new file, or a code of PdfError.h.
    static int AddFormFields(const std::string& path, std::span<const FormfieldInfo_tag> fields,
                             const Origin& origin, std::string& newFile);
};
