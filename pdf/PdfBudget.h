#pragma once

#include <cstddef>
#include <limits>
#include <stdexcept>

// What may be read because of one document, in bytes. A few of its bytes can ask for gigabytes, or for the
// same long text thousands of times, so whatever a file can ask for repeatedly is charged here. Who goes
// beyond it reads no further: a part that is missed could be a signature or a lock.
class PdfBudget {
public:
    struct Exceeded : std::runtime_error {
        Exceeded() : std::runtime_error("the file asks for far more than it holds") {}
    };

    // Far more than any sound file needs.
    void Open(size_t fileSize) { m_room = (64u << 20) + 50 * fileSize; }
    // Texts that are unpacked or copied.
    void Spend(size_t bytes) {
        if (bytes >= m_room) {
            m_room = 0;
            throw Exceeded();
        }
        m_room -= bytes;
    }
    // A text that is only looked through, as every object is many times.
    void SpendLook(size_t bytes) { Spend(bytes / 16 + 1); }
    size_t Room() const { return m_room; }

private:
    size_t m_room = std::numeric_limits<size_t>::max();  // documents that are built read themselves only
};
