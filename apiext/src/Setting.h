#pragma once

#include <wx/string.h>

#include <utility>

// One setting of a class, with its getter, its setter and the value that it begins with.
#define CONFIG_SETTING(type, getter, setter, ...) \
public:                                           \
    type getter() const {                         \
        return m_##getter;                        \
    }                                             \
    void setter(type value) {                     \
        m_##getter = std::move(value);            \
    }                                             \
                                                  \
private:                                          \
    type m_##getter {                             \
        __VA_ARGS__                               \
    }
