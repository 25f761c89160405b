#pragma once

#include <wx/string.h>

#include <charconv>
#include <stdexcept>
#include <string>
#include <string_view>

#include "apiext/src/Text.h"
#include "platform/Files.h"

// What notes about documents consist of: fields that each end with a NUL, the one octet that no path holds.
class NoteWriter {
public:
    void add(std::string_view field) { m_text.append(field).push_back('\0'); }
    void add(const wxString& field) { add(std::string_view(cordelapi::text::path(field))); }
    void add(int64_t number) { add(std::string_view(std::to_string(number))); }
    void add(const platform::FileFacts& facts) {
        add(int64_t(facts.inode));
        add(int64_t(facts.size));
        add(facts.modifiedNanoseconds);
    }
    const std::string& text() const { return m_text; }

private:
    std::string m_text;
};

class NoteReader {
public:
    explicit NoteReader(std::string_view text) : m_rest(text) {}

    std::string_view field() {
        const size_t end = m_rest.find('\0');
        if (end == m_rest.npos) throw std::runtime_error("a note about documents is cut short");
        const std::string_view found = m_rest.substr(0, end);
        m_rest.remove_prefix(end + 1);
        return found;
    }
    bool isAtEnd() const { return m_rest.empty(); }
    int64_t number() {
        const std::string_view digits = field();
        int64_t value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        return value;
    }
    // Without the device, whose number changes with each start of the machine.
    platform::FileFacts facts() {
        platform::FileFacts facts{};
        facts.inode = uint64_t(number());
        facts.size = uint64_t(number());
        facts.modifiedNanoseconds = number();
        return facts;
    }

private:
    std::string_view m_rest;
};
