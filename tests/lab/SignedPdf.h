// Documents as other programs sign them, in all the forms that there are.
#pragma once

#include <functional>
#include <string>

#include "platform/Bytes.h"

namespace lab {

// Makes the signature over these bytes, as it stands in /Contents.
using Signing = std::function<platform::Bytes(const std::string& signedBytes)>;

// `entries` go into the signature's dictionary. The unsigned ones stand behind /Contents, where no signature
// covers them.
std::string signedPdf(const std::string& subFilter, const std::string& entries, const Signing& sign,
                      const std::string& unsignedEntries = "");

}
