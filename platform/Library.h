#pragma once
// Libraries opened by name at run time, each with its symbols to itself.

#include <string>

namespace platform {

class Library {
public:
    Library() = default;
    // "cordelapi" opens libcordelapi.so beside our own libraries, else where the system looks.
    explicit Library(const std::string& name);
    ~Library();
    Library(Library&& other) noexcept;
    Library& operator=(Library&& other) noexcept;

    explicit operator bool() const { return handle_ != nullptr; }
    void* find(const char* function) const;  // null when the library has no such function
    const std::string& error() const { return error_; }
    int errorNumber() const { return errorNumber_; }  // never 0 after a failure

private:
    void* handle_ = nullptr;
    std::string error_;
    int errorNumber_ = 0;
};

}
