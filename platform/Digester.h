#pragma once

#include <memory>

#include "platform/Certificates.h"

struct evp_md_ctx_st;

namespace platform {

// The digest of content that comes in pieces. A copy goes on by itself from where the other one was.
class Digester {
public:
    explicit Digester(HashAlg);
    Digester(const Digester&);
    Digester& operator=(const Digester&) = delete;

    void add(ByteView data);
    Bytes finish();  // for once

private:
    const HashAlg alg_;
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> context_;
};

}
