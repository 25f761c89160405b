#pragma once

#include <memory>

class ISignatureEngine;

class CEngineFactory {
public:
    // A new engine for the operation mode of the configuration; none for a mode that has no engine.
    static std::unique_ptr<ISignatureEngine> GetEngine(int mode);
};
