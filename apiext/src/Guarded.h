#pragma once

#include <exception>
#include <string>

#include "apiext/src/SignatureStatus.h"
#include "platform/Log.h"

namespace cordelapi::core {

// Runs what answers a code. An exception of a library below ends the document, not the server.
template <class Function>
int guarded(const platform::Logger& logger, const std::string& file, Function function) {
    try {
        return function();
    } catch (const std::exception& error) {
        logger.fatal("fatal execution error occured on processing document ", file, " -> ", error.what());
    } catch (...) {
        logger.fatal("fatal execution error occured on processing document ", file);
    }
    return CSignatureStatus::NOT_AVAILABLE;
}

}
