/*
 * Wraps the digest implementations of the global namespace so that misuse ends in an exception.
 * The base class forwards each call to the digest it owns and keeps one flag, whether data has
 * arrived since the last start. The constructors choose the implementation, and DigestFile drives
 * the same virtual calls in the order Reset, AddData per block, FinalDigest.
 */
#include "apiext/src/MessageDigest.h"

#include <fstream>
#include <stdexcept>
#include <vector>

#include "apiext/src/DoubleBuffering.h"
#include "der/MessageDigest.h"

namespace cordelapi::hash {

namespace {

[[noreturn]] void refuse(const std::string& reason) {
    throw std::runtime_error("FileDigest ERROR: in " + reason);
}

// Hands the number back so that it can be checked inside a constructor's argument, before a digest
// is built: CSHA(4) exceeds the last method 3 and throws.
int checkedMethod(const std::string& name, int method, int last) {
    if (method < 0 || method > last)
        refuse(name + "() Constructor, Illegal Method " + std::to_string(method) + "!");
    return method;
}

}

// Keeps the pointer to the name, not a copy, so callers pass string literals.
CCheckedDigest::CCheckedDigest(const char* name, bool needsData, std::unique_ptr<::IMessageDigest> digest)
    : m_name(name), m_needsData(needsData), m_digest(std::move(digest)) {}

CCheckedDigest::~CCheckedDigest() = default;

// A negative length must stop here, as the cast to size_t would make it huge. A length of 0 passes
// and counts as added data.
void CCheckedDigest::AddData(const unsigned char* data, int length) {
    if (length < 0) refuse(std::string(m_name) + "::AddData(), Data Length should be >= 0!");
    m_digest->AddData({data, size_t(length)});
    m_dataAdded = true;
}

void CCheckedDigest::FinalDigest(unsigned char* out) {
    if (m_needsData && !m_dataAdded)
        refuse(std::string(m_name) + "::FinalDigest(), No data Added before call!");
    m_digest->FinalDigest(out);
    m_dataAdded = false;
}

void CCheckedDigest::Reset() {
    m_digest->Reset();
    m_dataAdded = false;
}

int CCheckedDigest::GetDigestLength() const {
    return m_digest->getDigestLength();
}

CMD5::CMD5() : CCheckedDigest("CMD5", true, std::make_unique<::CMD5>()) {}

CRIPEMD::CRIPEMD(int method)
    : CCheckedDigest("CRIPEMD", true, std::make_unique<::CRIPEMD>(checkedMethod("CRIPEMD", method, 1))) {}

CSHA::CSHA(int method)
    : CCheckedDigest("CSHA", false, std::make_unique<::CSHA>(checkedMethod("CSHA", method, 3))) {}

// An empty file never reaches AddData, so FinalDigest refuses it for CMD5 and CRIPEMD, while CSHA
// gives the digest of an empty message.
void IMessageDigest::DigestFile(const std::string& file, unsigned char* out) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) refuse("IMessageDigest::DigestFile(): Cannot open File " + file + "!");
    // Comes after the opening, so a file that can't be opened leaves the running message
    // untouched.
    Reset();
    std::vector<char> buffer(64 * 1024);
    std::vector<char> block(buffer.size() / 2);
    CDoubleBuffering reader(stream, buffer.data(), int(buffer.size()), int(block.size()));
    while (const int count = reader.GetData(block.data()))
        AddData(reinterpret_cast<const unsigned char*>(block.data()), count);
    // The digest of the part that could be read would pass for the file's.
    if (stream.bad()) refuse("IMessageDigest::DigestFile(): Cannot read File " + file + "!");
    FinalDigest(out);
}

}
