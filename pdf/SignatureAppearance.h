#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pdf/PdfSign.h"
#include "pdf/Picture.h"

// What a signature field shows on its page: the bodies of form objects and pictures that refer to each
// other. The first one gets the number firstObjNum, the others follow.
struct SignatureAppearance {
    SignatureAppearance(const CPdfSignature& signature, const std::optional<Picture>& background,
                        int pageRotation, int firstObjNum);

    std::vector<std::string> objects;
    int normal;  // number of the object that the widget names

private:
    void AddVisible(const CPdfSignature& signature, const std::optional<Picture>& background, int quarter,
                    int firstObjNum);
};
