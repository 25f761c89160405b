#include "core/src/remotesign/IRemoteSignConnector.h"

std::unique_ptr<IRemoteSignConnector> CRemoteSignFactory::GetConnector(int) {
    return nullptr;
}
