#pragma once

#include <memory>

class ILogTarget;

class CLogTargetFactory {
public:
    // A new target for a logger type of the configuration; none for a type that has no target.
    static std::unique_ptr<ILogTarget> GetLogger(int type);
};
