/*
 * Makes the log target that belongs to a configured logger type. The target takes no events until
 * its Initialize has been called, which is left to the caller.
 */
#include "core/src/logging/LogTargetFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/logging/DatabaseLogger.h"
#include "core/src/logging/EmailLogger.h"
#include "core/src/logging/EventLogLogger.h"
#include "core/src/logging/RollingFileLogger.h"

std::unique_ptr<ILogTarget> CLogTargetFactory::GetLogger(int type) {
    using Quillmark::Configuration::CConfiguration;
    switch (type) {
        case CConfiguration::ROLLINGFILE:
            return std::make_unique<CRollingFileLogger>();
        case CConfiguration::EMAIL:
            return std::make_unique<CEmailLogger>();
        case CConfiguration::DATABASE:
            return std::make_unique<CDatabaseLogger>();
        case CConfiguration::EVENTLOG:
            return std::make_unique<EventLogLogger>();
        default:
            // Covers types without a target as well as unknown numbers, so callers must check the
            // result.
            return nullptr;
    }
}
