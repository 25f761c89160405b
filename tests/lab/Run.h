// Runs a program without a shell and collects what it says.
#pragma once

#include <string>
#include <vector>

namespace lab {

struct Output {
    int code = -1;     // exit code; 128 + signal if it was killed; 127 if it could not start
    std::string text;  // standard output, then what the program wrote to standard error
};
Output run(const std::vector<std::string>& command);

}
