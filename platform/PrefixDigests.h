#pragma once
// Digests of texts that all begin like one content, as the signatures of a document do that has grown with
// each of them.

#include <memory>
#include <vector>

#include "platform/Certificates.h"

namespace platform {

class PrefixDigests {
public:
    explicit PrefixDigests(ByteView content) : content_(content) {}  // must outlive this object

    // Of the first `length` octets and what follows them. Asked for in rising order, the beginning is hashed
    // only once for all.
    Bytes digest(HashAlg, size_t length, ByteView rest);

private:
    struct Running {
        HashAlg alg;
        size_t length;
        std::shared_ptr<void> state;
    };

    ByteView content_;
    std::vector<Running> running_;
};

}
