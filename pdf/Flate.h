#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct z_stream_s;

namespace flate {
// Nothing when the data are damaged, incomplete or need more than the room. What was unpacked is taken from
// the room in any case.
std::optional<std::string> decode(std::string_view data, size_t& room);
std::string encode(std::string_view data);

// For data that come in pieces. Much slower than encode(), unless they are runs of equal bytes.
class Encoder {
public:
    explicit Encoder(bool hasRuns);
    ~Encoder();
    Encoder(const Encoder&) = delete;

    void add(std::string_view piece);
    void addAgain();                                 // the last piece, which costs next to nothing
    size_t size() const { return m_result.size(); }  // so far
    std::string finish();

private:
    std::unique_ptr<z_stream_s> m_stream;
    std::string m_result;
    size_t m_last = 0;  // where the last piece begins in there
    size_t m_lastLength = 0;
    unsigned long m_lastSum = 1, m_sum = 1;  // check values
};
}
