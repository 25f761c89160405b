#pragma once

#include "platform/Algorithms.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

// A running message digest. Feed it with AddData, take the digest with FinalDigest; after that it is ready
// for the next message.
class IMessageDigest {
public:
    virtual ~IMessageDigest() = default;
    virtual void AddData(std::span<const uint8_t> data) = 0;
    virtual void FinalDigest(uint8_t* out) = 0;  // writes getDigestLength() octets, at most 64
    virtual void Reset() = 0;
    virtual int getDigestLength() const = 0;

    // The digest of what was fed so far.
    std::vector<uint8_t> finish();
};

// What the digest classes share: they hand the work to an engine.
class CDigest : public IMessageDigest {
public:
    void AddData(std::span<const uint8_t> data) override { m_engine->AddData(data); }
    void FinalDigest(uint8_t* out) override { m_engine->FinalDigest(out); }
    void Reset() override { m_engine->Reset(); }
    int getDigestLength() const override { return m_engine->getDigestLength(); }

protected:
    explicit CDigest(std::unique_ptr<IMessageDigest> engine) : m_engine(std::move(engine)) {}

private:
    std::unique_ptr<IMessageDigest> m_engine;
};

class CSHA : public CDigest {
public:
    explicit CSHA(int method = 0);  // 1 SHA-256, 2 SHA-384, 3 SHA-512, any other SHA-1
};

class CRIPEMD : public CDigest {
public:
    explicit CRIPEMD(int method);  // 0 RIPEMD-128, any other RIPEMD-160
};

class CMD5 : public CDigest {
public:
    CMD5();
};

// By HashNumber. An unknown number gives null, no octets, the empty text.
std::unique_ptr<IMessageDigest> makeDigest(int algorithm);
std::vector<uint8_t> digest(int algorithm, std::span<const uint8_t> data);
std::string hexDigest(int algorithm, std::span<const uint8_t> data);  // upper case
