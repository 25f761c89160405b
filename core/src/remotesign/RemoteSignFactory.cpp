/*
 * Makes the connector for a configured service type: the caller owns it, and a type not listed
 * gives null, for which CRemoteSignProcessor::Initialize returns EngineUnsupported.
 */
#include "core/src/config/RemoteSignDescriptor.h"
#include "core/src/remotesign/signme/SignMeConnector.h"
#include "core/src/remotesign/swisscom/SwisscomConnector.h"

std::unique_ptr<IRemoteSignConnector> CRemoteSignFactory::GetConnector(int type) {
    switch (type) {
        case CRemoteSignDescriptor::SIGNME:
            return std::make_unique<CSignMeConnector>();
        case CRemoteSignDescriptor::SWISSCOM:
            return std::make_unique<CSwisscomConnector>();
        default:
            return nullptr;
    }
}
