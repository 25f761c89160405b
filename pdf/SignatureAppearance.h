#pragma once

#include <string>
#include <vector>

struct CPdfSignature;

// What a signature field shows on its page: the bodies of form objects and pictures that refer to each
// other. The first one gets the number firstObjNum, the others follow.
struct SignatureAppearance {
    SignatureAppearance(const CPdfSignature& signature, int pageRotation, int firstObjNum);

    std::vector<std::string> objects;
    int normal;  // number of the object that the widget names
};
