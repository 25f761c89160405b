#pragma once

#include <string>
#include <vector>

// A self test that a customer's support can run where the library is installed.
class CPdfTestObj {
public:
    // Always 0; the log says how it went.
    static int TestIt();
    // The texts in which the search for a dictionary entry goes wrong.
    static std::vector<std::string> Test_ReadDictionaryEntry2();
};
