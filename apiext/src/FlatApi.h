#pragma once

#include <mutex>

#include "api-ssl/cordelapissl_functions.h"
#include "api/cordelapi_functions.h"

// The two flat signing APIs, opened by name when first used and never released. A function that a library
// doesn't export leaves its cell null: test a cell before calling it. Without either library the process
// ends.
namespace cordelapi {

#define CELL(Name) decltype(&::Name) Name = nullptr;
struct FlatApi {
    CORDELAPI_FUNCTIONS(CELL)
};
struct FlatApiSSL {
    CORDELAPISSL_FUNCTIONS(CELL)
};
#undef CELL

const FlatApi& api();
const FlatApiSSL& apiSSL();

// The result of the function in a cell, or the other value when the cell is null.
template <class Result, class... Parameters, class... Arguments>
Result callOr(Result otherwise, Result (*function)(Parameters...), Arguments... arguments) {
    return function ? function(arguments...) : otherwise;
}

// Held around every call that signs, checks, or opens or closes a key: the libraries keep settings of the
// process.
std::recursive_mutex& signingLock();

}

// The version of this library's own interface.
extern "C" int GetCordelAPIExtVersion();
