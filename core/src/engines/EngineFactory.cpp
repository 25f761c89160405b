#include "core/src/engines/EngineFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/network/NetworkConnectorEngine.h"
#include "core/src/engines/queue/SOAPEngine.h"

using Quillmark::Configuration::CConfiguration;

std::unique_ptr<ISignatureEngine> CEngineFactory::GetEngine(int mode) {
    switch (mode) {
        case CConfiguration::FILESTORE:
            return std::make_unique<FilestoreEngine>();
        case CConfiguration::SOAP:
        case CConfiguration::SMTP:
            return std::make_unique<CSOAPEngine>();
        case CConfiguration::NETWORK:
            return std::make_unique<NetworkConnectorEngine>();
        default:
            return nullptr;
    }
}
