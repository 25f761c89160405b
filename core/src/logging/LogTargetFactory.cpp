#include "core/src/logging/LogTargetFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/logging/RollingFileLogger.h"

std::unique_ptr<ILogTarget> CLogTargetFactory::GetLogger(int type) {
    using Quillmark::Configuration::CConfiguration;
    return type == CConfiguration::ROLLINGFILE ? std::make_unique<CRollingFileLogger>() : nullptr;
}
