#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "crypto-ssl/TrustStore.h"
#include "crypto/VerifyMsg.h"

namespace CordelCryptoSSL {

// Judges signatures by authorities in files instead of the certificate store. Findings and checks are those
// of the other library; a message that can't be read is a bad signature.
class CVerifyMsg : public CordelCrypto::CVerifyMsg {
public:
    // Where to ask about revocation. The first that is set counts.
    enum Source : uint32_t {
        storedLists = 1,         // in the folder of authorities
        distributionPoints = 2,  // nothing is fetched
        listFolder = 4,          // *.crl in the folder `location`
        ocsp = 8                 // the responder `location`, else the certificate's
    };

    struct Options {
        uint32_t checks = integrity;
        uint32_t sources = 0;
        std::string location = {};
        std::optional<platform::FileTime> when = {};  // none: what the signature says
        bool chainModel = false;  // an issuer must have been valid when it issued, not at the signing time
        std::filesystem::path caFile = {}, caFolder = {};  // see TrustStore::open
    };

    // A message beside its content, or without `content` one that carries it.
    static int CheckSignDetached(platform::ByteView message, std::optional<platform::ByteView> content,
                                 const Options& options);

private:
    // Of a bad signature the periods of validity tell nothing more.
    static uint32_t CheckSigner(platform::ByteView signer, platform::FileTime when, bool isBad,
                                const TrustStore& trusted, const Options& options);
    static bool Check_TimeNested_CA(const std::vector<platform::Bytes>& chain, platform::FileTime when,
                                    bool chainModel);
    static uint32_t Check_CRL(platform::ByteView certificate, platform::FileTime when,
                              const TrustStore& trusted, const Options& options);
};

}
