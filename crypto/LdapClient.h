#pragma once

#include <string>

#include "platform/Bytes.h"

namespace CordelCrypto {

/// Reads one attribute of one entry of a directory; the last value counts. Empty when there is none, or the
/// server can't be reached; `error` then says why.
struct LdapQuery {
    std::string host;  // "name" or "name:port"
    std::string user, password;
    std::string entry;
    std::string attribute;
};
platform::Bytes readLdap(const LdapQuery& query, std::string& error);

}
