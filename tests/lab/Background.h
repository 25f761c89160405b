// A server of this lab, written in Python, that says its port and process number and goes on in the
// background.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace lab {

class Background {
public:
    Background(const std::string& script, const std::vector<std::string>& arguments);
    ~Background();
    Background(const Background&) = delete;

    int port() const { return m_port; }

private:
    int m_port = 0;
    pid_t m_process = 0;
};

}
