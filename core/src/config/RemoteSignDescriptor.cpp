#include "core/src/config/RemoteSignDescriptor.h"

#include "core/src/config/Keywords.h"

using namespace Quillmark::Configuration;

wxString CRemoteSignDescriptor::EncodeConnectorType(int type) {
    return keywords::remoteConnector.encode(type);
}

wxString CRemoteSignDescriptor::EncodeSignatureType(int type) {
    return keywords::remoteSignature.encode(type);
}
