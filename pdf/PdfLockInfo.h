#pragma once

#include <string>

// How a new signature locks the document against later changes.
struct CPdfLockInfo {
    enum action_type { All = 1, Include, Exclude };
    enum transform_methods { DocMDP = 1, UR, FieldMDP, Identity };
    enum digest_method { MD5 = 1, SHA1 };

    action_type action = All;
    transform_methods transformMethod = FieldMDP;
    digest_method digestMethod = MD5;
    int permission = 1;  // 1: no change at all

    // The bodies of the objects that the signature's field and its reference name.
    std::string FieldLock() const;
    std::string TransformParams() const;
    // The entry of the signature dictionary. dataObjNum: what is locked.
    std::string Reference(int transformParamsObjNum, int dataObjNum) const;
};
