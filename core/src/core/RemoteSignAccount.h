#pragma once

#include <optional>
#include <vector>

#include "core/src/remotesign/RemoteSignRecords.h"

class CRemoteSignDescriptor;
class QuillmarkCore;
namespace Quillmark::Configuration {
class CConfiguration;
}

// Which certificates the server may use at the remote signing service, for those who select one.
namespace remotesign {

// The tasks of the database queue may name their signer themselves; then nobody selects a certificate.
bool IsSignerNamedByTask(const Quillmark::Configuration::CConfiguration& config);
// Stands for the certificate that the service picks then.
CRemoteSignCertInfo AnyCertificate(const CRemoteSignDescriptor& settings);

// The configured account; none when the operator is to log on.
std::optional<CRemoteSignLogin> ConfiguredLogin(const CRemoteSignDescriptor& settings);

struct Offer {
    bool available = false;  // else the error says why
    wxString error;
    std::vector<CRemoteSignCertInfo> certificates;
    bool isAway = false;  // nobody answered
};
// Also tells the core what the service can do. Nothing when there is no connector to it.
std::optional<Offer> AskService(QuillmarkCore& core, const CRemoteSignLogin& login, bool forCertificates);

}
