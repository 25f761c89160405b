#pragma once

// How callers number hash algorithms. Signing has another order, that of platform::HashAlg.
namespace HashNumber {
enum : int { unknown, sha1, ripemd160, md5, sha256, sha384, sha512 };
}
