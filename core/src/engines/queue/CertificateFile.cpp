/*
 * Writes a certificate to a file and tells whether a file is one, taking no empty certificate and
 * giving the read a limit of 1 << 20 = 1,048,576 bytes.
 */
#include "core/src/engines/queue/CertificateFile.h"

#include "platform/Certificates.h"
#include "platform/TargetFile.h"

bool SaveCertificate(const platform::Path& file, platform::ByteView certificate) {
    const platform::TargetFile place(file.parent_path(), file);
    return place && !certificate.empty() && platform::writeFile(place.path(), certificate);
}

bool IsCertificateFile(const platform::Path& file) {
    const auto content = platform::readFile(file, 1 << 20);
    return content && platform::certFacts(*content);
}
