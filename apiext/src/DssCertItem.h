#pragma once

#include <vector>

#include "platform/Bytes.h"

namespace cordelapi::core {

// What a signed PDF shall carry to prove a certificate when its authority is gone. What is empty is left out.
struct CDSSCertItem {
    int signatureIndex = -1;  // from 0; -1 is the last signature
    platform::Bytes certificate = {};
    platform::Bytes ocspResponse = {};
    platform::Bytes crl = {};
};
using CDSSCertItemList = std::vector<CDSSCertItem>;

}
