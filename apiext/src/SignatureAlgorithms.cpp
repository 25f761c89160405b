#include "apiext/src/SignatureAlgorithms.h"

#include "apiext/src/AlgoSuitabilityChecker.h"
#include "apiext/src/SignatureInfo.h"
#include "apiext/src/Text.h"

namespace cordelapi::core {

SignatureAlgorithms::SignatureAlgorithms(const CSignatureInfoItem* signature, const CCertRaw* signer,
                                         const CAlgorithmSuitability* policy) {
    if (!signature || !signer) return;
    using Checker = AlgoSuitabilityChecker;
    const Checker toSign(policy, Checker::SIGNING), toCheck(policy, Checker::VERIFICATION);

    const int number = signature->getDigestAlgo();
    const auto digestEntry = toSign.getDigestAlgoSuitabilityInfo(number);
    digest = {digestEntry.fromCatalogue ? digestEntry.name : Checker::getDigestAlgoName(number),
              toSign.getDigestAlgoSuitability(number), toCheck.getDigestAlgoSuitability(number)};

    const int length = signer->getPublicKeyLen();
    const std::string oid = text::latin1(signer->getPublicKeyOID());
    const bool pss = signature->isRSASSA_PSS();
    const auto keyEntry = toSign.getCipherAlgoSuitabilityInfo(length, oid, pss);
    cipher = {keyEntry.fromCatalogue ? keyEntry.name : Checker::getCipherAlgoName(length, oid, pss),
              toSign.getCipherAlgoSuitability(length, oid, pss),
              toCheck.getCipherAlgoSuitability(length, oid, pss)};
}

}
