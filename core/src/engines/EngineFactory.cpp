#include "core/src/engines/EngineFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/network/NetworkConnectorEngine.h"

using Quillmark::Configuration::CConfiguration;

std::unique_ptr<ISignatureEngine> CEngineFactory::GetEngine(int mode) {
    if (mode == CConfiguration::FILESTORE) return std::make_unique<FilestoreEngine>();
    if (mode == CConfiguration::NETWORK) return std::make_unique<NetworkConnectorEngine>();
    return nullptr;
}
