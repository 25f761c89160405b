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

// For data that come in pieces. Much slower than encode().
class Encoder {
public:
    Encoder();
    ~Encoder();
    Encoder(const Encoder&) = delete;

    void add(std::string_view data) { put(data, false); }
    size_t size() const { return m_result.size(); }  // so far
    std::string finish();

private:
    void put(std::string_view data, bool isLast);

    std::unique_ptr<z_stream_s> m_stream;
    std::string m_result;
};
}
