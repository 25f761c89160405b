/*
 * Runs a Python script, takes the port and process number from its output and kills that process
 * in the destructor.
 */
#include "tests/lab/Background.h"

#include <signal.h>

#include <sstream>
#include <stdexcept>

#include "tests/lab/Run.h"

namespace lab {

Background::Background(const std::string& script, const std::vector<std::string>& arguments) {
    std::vector<std::string> command{"/usr/bin/python3", "tests/lab/" + script};
    command.insert(command.end(), arguments.begin(), arguments.end());
    const Output output = run(command);
    // Port first, then process number; if either can't be read, the script's output explains why.
    if (!(std::istringstream(output.text) >> m_port >> m_process))
        throw std::runtime_error(script + " does not start: " + output.text);
}

Background::~Background() {
    ::kill(m_process, SIGKILL);
}

}
