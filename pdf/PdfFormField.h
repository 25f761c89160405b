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
    // 0 and the whole new file; or codes of CPdf::Open, -1004 a form or page that cannot be read, -1007 path
    // longer than 256 characters, -1024 a page with a missing annotation, -1027 a field beyond the page,
    // -1028 a picture that cannot be read, -1009 damaged metadata.
    static int AddFormFields(const std::string& path, std::span<const FormfieldInfo_tag> fields,
                             const Origin& origin, std::string& newFile);
};
