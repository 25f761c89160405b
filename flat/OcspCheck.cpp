#include "flat/OcspCheck.h"

#include "flat/Border.h"

int api::checkOcsp(CordelCrypto::COCSPClient client, platform::ByteView certificate,
                   platform::ByteView issuer, const OcspFindings& findings) {
    const int result = client.Check(certificate, issuer);
    if (findings.revocationTime && client.getRevocationTime())
        *findings.revocationTime = client.getRevocationTime();
    if (findings.response && !client.getResponse().empty())
        copyBytes(client.getResponse(), *findings.response, findings.responseLength,
                  cordelapi_room::ocspResponse);
    if (findings.responderCertificate && !client.getResponderCertificate().empty())
        copyBytes(client.getResponderCertificate(), *findings.responderCertificate,
                  findings.responderCertificateLength, cordelapi_room::ocspCertificate);
    return result;
}
