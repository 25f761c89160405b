#pragma once

#include "api-ssl/cordelapissl.h"
#include "platform/Bytes.h"

namespace api {

/// What a certificate handle points to. Empty for a null handle.
inline platform::ByteView der(X509Handle certificate) {
    return certificate ? *static_cast<const platform::Bytes*>(certificate) : platform::ByteView();
}

}
