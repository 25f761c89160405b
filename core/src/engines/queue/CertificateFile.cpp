#include "core/src/engines/queue/CertificateFile.h"

#include "platform/Certificates.h"

bool SaveCertificate(const platform::Path& file, platform::ByteView certificate) {
    return !certificate.empty() && platform::writeFile(file, certificate);
}

bool IsCertificateFile(const platform::Path& file) {
    const auto content = platform::readFile(file, 1 << 20);
    return content && platform::certFacts(*content);
}
