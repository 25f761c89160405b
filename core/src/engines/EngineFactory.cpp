/*
 * Turns an operation mode number into a freshly built engine, which the caller owns through the
 * returned pointer. Nothing is kept between calls, so two calls with one mode give two independent
 * engines.
 */
#include "core/src/engines/EngineFactory.h"

#include "core/src/config/Configuration.h"
#include "core/src/engines/capturexml/CaptureXmlEngine.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/engines/kodak/KodakEngine.h"
#include "core/src/engines/kofax/KofaxEngine.h"
#include "core/src/engines/network/NetworkConnectorEngine.h"
#include "core/src/engines/node/QmProEngine.h"
#include "core/src/engines/queue/SOAPEngine.h"

using Quillmark::Configuration::CConfiguration;

std::unique_ptr<ISignatureEngine> CEngineFactory::GetEngine(int mode) {
    switch (mode) {
        case CConfiguration::FILESTORE:
            return std::make_unique<FilestoreEngine>();
        case CConfiguration::KOFAX:
            return std::make_unique<CKofaxEngine>();
        case CConfiguration::SOAP:
        // Both modes share one engine class, and its constructor isn't told which of them was
        // asked for.
        case CConfiguration::SMTP:
            return std::make_unique<CSOAPEngine>();
        case CConfiguration::QMPRO:
            return std::make_unique<CQmProEngine>();
        case CConfiguration::NETWORK:
            return std::make_unique<NetworkConnectorEngine>();
        case CConfiguration::KODAK:
            return std::make_unique<CKodakEngine>();
        case CConfiguration::KOFAX_XML:
            return std::make_unique<CCaptureXmlEngine>();
        // An unknown mode gives a null pointer and no exception or log entry, so callers must test
        // the result.
        default:
            return nullptr;
    }
}
