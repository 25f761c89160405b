#include "apiext/src/SignHash.h"

#include "crypto/Hash.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CSignHashInput");

}

bool CSignHashInput::LoadFromFile(const std::string& path, int hashAlgorithm) {
    m_data = platform::readFile(path).value_or(platform::Bytes());
    const auto hash = CordelCrypto::CHash::forSigning(hashAlgorithm).value_or(platform::HashAlg::sha256);
    const bool fits = !m_data.empty() && (hashAlgorithm < 0 || m_data.size() == platform::digestSize(hash));
    if (!fits) logger.error("no digest of this kind in ", path);
    if (fits && hashAlgorithm >= 0) SetHashAlgorithm(int(hash));
    return fits;
}

bool CSignHashResult::SaveToFile(const std::string& path) const {
    return !m_signature.empty() && platform::writeFile(path, m_signature);
}

}
