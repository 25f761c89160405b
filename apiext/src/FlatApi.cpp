#include "apiext/src/FlatApi.h"

#include <unistd.h>

#include <cstdio>

#include "platform/Library.h"

namespace cordelapi {

namespace {

platform::Library& open(const char* name, const char* complaint) {
    auto* library = new platform::Library(name);  // stays for the life of the process
    if (!*library) {
        std::fprintf(stderr, "%s\nError %d: %s\n", complaint, library->errorNumber(),
                     library->error().c_str());
        // Not exit(): destructors of half-built libraries would run.
        _exit(library->errorNumber());
    }
    return *library;
}

#define BIND(Name) cells.Name = reinterpret_cast<decltype(cells.Name)>(library.find(#Name));

FlatApi bindApi() {
    static const platform::Library& library = open("cordelapi", "CordelAPI.dll wurde nicht geladen!");
    FlatApi cells;
    CORDELAPI_FUNCTIONS(BIND)
    return cells;
}

FlatApiSSL bindApiSSL() {
    static const platform::Library& library = open("cordelapissl", "CordelAPISSL.dll wurde nicht geladen!");
    FlatApiSSL cells;
    CORDELAPISSL_FUNCTIONS(BIND)
    return cells;
}

#undef BIND

}

const FlatApi& api() {
    static const FlatApi cells = bindApi();
    return cells;
}

const FlatApiSSL& apiSSL() {
    static const FlatApiSSL cells = bindApiSSL();
    return cells;
}

std::recursive_mutex& signingLock() {
    static std::recursive_mutex lock;
    return lock;
}

}

int GetCordelAPIExtVersion() {
    return 1;
}
