#include "demail/DeMailVerifier.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string_view>

#include "platform/Log.h"

namespace {

const platform::Logger logger("CordelDeMail.DeMailVerifier");

constexpr std::string_view versions[] = {"1.0", "1.1"};

enum Group { normal, confirmation, notification, identification, groups };

constexpr struct {
    std::string_view name;
    Group group;
} types[] = {
    {"normal", normal},
    {"confirmation of dispatch", confirmation},
    {"confirmation of receipt", confirmation},
    {"confirmation of retrieve", confirmation},
    {"malware-acknowledge", confirmation},
    {"malware-notification", notification},
    {"notification", notification},
    {"identification", identification},
};

enum Rule { may, must, mustNot };

// The headers of a message by its group. Those that are not named here are free.
constexpr struct {
    std::string_view name;
    Rule rules[groups];
    size_t sinceVersion = 0;
} headers[] = {
    {"date", {must, must, must, must}},
    {"subject", {must, must, must, must}},
    {"x-de-mail-account-holder", {must, mustNot, mustNot, mustNot}, 1},
    {"x-de-mail-actual-recipient", {must, must, must, must}},
    {"x-de-mail-auth-level", {must, may, may, may}},
    {"x-de-mail-auth-mechanism", {must, may, may, may}},
    {"x-de-mail-authoritative", {must, mustNot, mustNot, may}},
    {"x-de-mail-chosen-recipient", {must, must, must, must}},
    {"x-de-mail-confirmation-of-dispatch", {must, mustNot, mustNot, may}},
    {"x-de-mail-confirmation-of-receipt", {must, mustNot, mustNot, may}},
    {"x-de-mail-confirmation-of-retrieve", {must, mustNot, mustNot, may}},
    {"x-de-mail-integrity", {must, must, must, must}},
    {"x-de-mail-message-id", {must, must, must, must}},
    {"x-de-mail-message-type", {must, must, must, must}},
    {"x-de-mail-originator-provider", {must, must, must, must}},
    {"x-de-mail-private", {must, must, mustNot, must}},
    {"x-de-mail-sender", {must, must, must, must}},
    {"x-de-mail-signature-certificate", {may, must, may, must}},
    {"x-de-mail-version", {must, must, must, must}},
};

// The headers that the digest covers, by version; no others are allowed.
constexpr struct {
    std::string_view name;
    Rule rules[std::size(versions)];
} hashedHeaders[] = {
    {"date", {must, must}},
    {"from", {must, must}},
    {"message-id", {must, must}},
    {"reply-to", {must, must}},
    {"subject", {must, must}},
    {"x-de-mail-account-holder", {may, must}},
    {"x-de-mail-auth-level", {must, must}},
    {"x-de-mail-auth-mechanism", {must, must}},
    {"x-de-mail-authoritative", {must, must}},
    {"x-de-mail-chosen-recipient", {must, must}},
    {"x-de-mail-confirmation-of-dispatch", {may, must}},
    {"x-de-mail-confirmation-of-receipt", {may, must}},
    {"x-de-mail-confirmation-of-retrieve", {may, must}},
    {"x-de-mail-disposition-notify", {may, mustNot}},
    {"x-de-mail-fetch-notify", {may, mustNot}},
    {"x-de-mail-message-id", {must, must}},
    {"x-de-mail-message-type", {must, must}},
    {"x-de-mail-originator-provider", {must, must}},
    {"x-de-mail-private", {must, must}},
    {"x-de-mail-private-id", {must, must}},
    {"x-de-mail-return-receipt", {may, mustNot}},
    {"x-de-mail-sender", {must, must}},
    {"x-de-mail-version", {must, must}},
};

std::optional<size_t> versionOf(const DeMail& message) {
    const auto found = std::ranges::find(versions, message.getDeMailVersion());
    if (found == std::end(versions)) return std::nullopt;
    return found - std::begin(versions);
}

std::optional<Group> groupOf(const DeMail& message) {
    const std::string type = message.getHeaderValue("x-de-mail-message-type");
    for (const auto& row : types)
        if (row.name == type) return row.group;
    return std::nullopt;
}

void judge(std::string_view name, Rule rule, bool present, DeMailVerifier::Faults& faults) {
    if (rule == must && !present) faults.push_back("missing: " + std::string(name));
    if (rule == mustNot && present) faults.push_back("not allowed: " + std::string(name));
}

DeMailVerifier::Faults told(DeMailVerifier::Faults faults) {
    for (const std::string& fault : faults) logger.debug(fault);
    return faults;
}

}

bool DeMailVerifier::shouldBeSigned(const DeMail& message) {
    const auto group = groupOf(message);
    return group == confirmation || group == identification ||
           message.getHeaderValue("x-de-mail-authoritative") == "yes";
}

bool DeMailVerifier::isVersionSupported(const DeMail& message) {
    return versionOf(message).has_value();
}

DeMailVerifier::Faults DeMailVerifier::validateHeadersForType(const DeMail& message) {
    const auto version = versionOf(message);
    const auto group = groupOf(message);
    if (!version || !group) return told({"unsupported version or type"});
    Faults faults;
    for (const auto& row : headers)
        if (*version >= row.sinceVersion)
            judge(row.name, row.rules[*group], message.getHeaderMap().contains(std::string(row.name)),
                  faults);
    return told(std::move(faults));
}

DeMailVerifier::Faults DeMailVerifier::validateIntegrityTokens(const DeMail& message) {
    const auto version = versionOf(message);
    if (!version) return told({"unsupported version"});
    const auto& names = message.getHashedHeaderNames();
    Faults faults;
    for (const auto& row : hashedHeaders)
        judge(row.name, row.rules[*version], std::ranges::find(names, row.name) != names.end(), faults);
    for (const std::string& name : names)
        if (std::ranges::find(hashedHeaders, name, [](const auto& row) { return row.name; }) ==
            std::end(hashedHeaders))
            faults.push_back("unknown: " + name);
    return told(std::move(faults));
}
