#pragma once

#include <memory>
#include <string>

class IMessageDigest;

namespace cordelapi::hash {

// A running message digest that answers misuse with a std::runtime_error, unlike its namesake below, which
// does the work. After FinalDigest it is ready for the next message.
class IMessageDigest {
public:
    virtual ~IMessageDigest() = default;
    virtual void AddData(const unsigned char* data, int length) = 0;
    virtual void FinalDigest(unsigned char* out) = 0;  // writes GetDigestLength() bytes
    virtual void Reset() = 0;
    virtual int GetDigestLength() const = 0;

    // The digest of a whole file, whatever was fed before.
    void DigestFile(const std::string& file, unsigned char* out);
};

// What the three families share.
class CCheckedDigest : public IMessageDigest {
public:
    ~CCheckedDigest() override;
    void AddData(const unsigned char* data, int length) override;
    void FinalDigest(unsigned char* out) override;
    void Reset() override;
    int GetDigestLength() const override;

protected:
    CCheckedDigest(const char* name, bool needsData, std::unique_ptr<::IMessageDigest> digest);

private:
    const char* m_name;
    bool m_needsData;  // FinalDigest refuses when AddData was never called
    bool m_dataAdded = false;
    std::unique_ptr<::IMessageDigest> m_digest;
};

class CMD5 : public CCheckedDigest {
public:
    CMD5();
};

class CRIPEMD : public CCheckedDigest {
public:
    explicit CRIPEMD(int method);  // 0 RIPEMD-128, 1 RIPEMD-160
};

class CSHA : public CCheckedDigest {
public:
    explicit CSHA(int method);  // 0 SHA-1, 1 SHA-256, 2 SHA-384, 3 SHA-512
};

}
