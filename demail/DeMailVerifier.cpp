/*
 * Checks a message against the header rules for its version and type, and a stream for its line
 * breaks. Both header checks work alike: they build a rule list, mark in it the names that the
 * message holds, and let one helper log the findings and give the verdict. They differ in where
 * the names come from and in whether a name without a rule counts against the message.
 */
#include "demail/DeMailVerifier.h"

#include <vector>

#include "demail/DeMailVersion.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("CordelDeMail.DeMailVerifier");

std::string typeOf(const DeMail& message) {
    return message.getHeaderValue("x-de-mail-message-type");
}

bool areMet(const HeaderHashingRequirementList& rules, bool ignoreUnknown) {
    for (const std::string& name : rules.getUnmetMust()) logger.debug("missing header: ", name);
    for (const std::string& name : rules.getUnmetMustNot()) logger.debug("header not allowed: ", name);
    if (!ignoreUnknown)
        for (const std::string& name : rules.getUnknownTags()) logger.debug("unknown header: ", name);
    return rules.requirementsMet(ignoreUnknown);
}

}

bool DeMailVerifier::isVersionSupported(const DeMail& message) {
    return DeMailVersion::indexOf(message.getDeMailVersion()).has_value();
}

bool DeMailVerifier::shouldBeSigned(const DeMail& message) {
    // An unknown type gives an empty optional, which equals no group, so the header below then
    // decides alone.
    const auto group = DeMailVersion::groupOf(typeOf(message));
    return group == DeMailVersion::confirmation || group == DeMailVersion::identification ||
           message.getHeaderValue("x-de-mail-authoritative") == "yes";
}

bool DeMailVerifier::validateHeadersForType(const DeMail& message) {
    auto rules = DeMailVersion::generateReqMap(message.getDeMailVersion(), typeOf(message));
    if (rules.empty()) {
        logger.debug("unsupported de-mail version or type: ", message.getDeMailVersion(), ", ",
                     typeOf(message));
        return false;
    }
    HeaderHashingRequirementList headers(std::move(rules));
    for (const auto& [name, line] : message.getHeaderMap()) headers.setTagFound(name);
    // A message may carry headers that the table does not list, so names without a rule do no harm
    // here.
    return areMet(headers, true);
}

bool DeMailVerifier::validateIntegrityTokens(const DeMail& message) {
    HeaderHashingRequirementList hashed(message.getDeMailVersion());
    for (const std::string& name : message.getHashedHeaderNames()) hashed.setTagFound(name);
    return areMet(hashed, false);
}

bool DeMailVerifier::validateLinebreaks(std::istream& stream) {
    std::vector<char> block(1 << 16);  // begins with the last character of the one before
    bool valid = true;
    size_t length = 0;
    do {
        stream.read(&block[1], std::ssize(block) - 1);
        length = static_cast<size_t>(stream.gcount());
        // The two tests must agree: a lone LF gives true and false, a lone CR false and true. Slot
        // 0 holds the last character of the block before, so a pair split between two reads is
        // still judged as one.
        for (size_t i = 1; i <= length; ++i) valid &= (block[i] == '\n') == (block[i - 1] == '\r');
        block[0] = block[length];
    } while (valid && length > 0);
    // A CR at the very end has no successor to be compared with in the loop, so it is caught here.
    return valid && block[0] != '\r';
}
