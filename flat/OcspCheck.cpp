/*
 * Asks a responder about one certificate and hands out what came back, while the client's own
 * result is returned unchanged.
 */
#include "flat/OcspCheck.h"

#include "crypto/VerifyMsg.h"
#include "flat/Border.h"

int api::checkOcsp(const std::function<CordelCrypto::COCSPClient()>& makeClient,
                   platform::ByteView certificate, platform::ByteView issuer, const OcspFindings& findings) {
    constexpr auto noAnswer = static_cast<int>(0x80000000 | CordelCrypto::CVerifyMsg::noOcspAnswer);
    return guarded("checkOcsp", noAnswer, [&] {
        // Made inside the guard, so that an exception from making the client is logged and gives a
        // code too.
        auto client = makeClient();
        const int result = client.Check(certificate, issuer);
        if (findings.revocationTime && client.getRevocationTime())
            *findings.revocationTime = client.getRevocationTime();
        // copyBytes would accept an empty response and set the length to 0; skipping it leaves the
        // caller's values alone.
        if (findings.response && !client.getResponse().empty())
            copyBytes(client.getResponse(), *findings.response, findings.responseLength,
                      cordelapi_room::ocspResponse);
        if (findings.responderCertificate && !client.getResponderCertificate().empty())
            copyBytes(client.getResponderCertificate(), *findings.responderCertificate,
                      findings.responderCertificateLength, cordelapi_room::ocspCertificate);
        return result;
    });
}
