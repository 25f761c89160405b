#include "core/src/engines/EngineFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/engines/ISignatureEngine.h"

std::unique_ptr<ISignatureEngine> CEngineFactory::GetEngine(int) {
    return nullptr;
}
