#pragma once

#include "platform/Bytes.h"

#include <algorithm>
#include <vector>

// Bytes that stand in several places and are read one after the other. What also stands together in memory,
// as strips mostly do, is one piece.
class CPieces {
public:
    void append(platform::ByteView bytes) {
        if (bytes.empty()) return;
        m_size += bytes.size();
        if (!m_views.empty() && m_views.back().data() + m_views.back().size() == bytes.data())
            m_views.back() = {m_views.back().data(), m_views.back().size() + bytes.size()};
        else
            m_views.push_back(bytes);
    }
    const std::vector<platform::ByteView>& views() const { return m_views; }
    uint64_t size() const { return m_size; }
    void copyTo(uint8_t* to) const {
        for (platform::ByteView view : m_views) to = std::ranges::copy(view, to).out;
    }
    platform::Bytes joined() const {
        platform::Bytes bytes(m_size);
        copyTo(bytes.data());
        return bytes;
    }

private:
    std::vector<platform::ByteView> m_views;
    uint64_t m_size = 0;
};
