/*
 * Keeps the rules for a set of headers and records which of them turned up. A list is filled from
 * a version's column of the table here or from rules handed in; then the found names are marked
 * one by one, and after that the verdict and the lists of offending names can be asked for. Asking
 * earlier would report each mandatory header as missing.
 */
#include "demail/HeaderHashingRequirement.h"

#include <algorithm>

#include "demail/DeMailVersion.h"

namespace {

using enum HeaderHashingRequirement::REQUIREMENT;

// The headers that the digest covers, by version; no others are allowed.
constexpr struct {
    const char* name;
    // One column for each entry of DeMailVersion::versions, in the same order. If a version is
    // added there and a row here stays short, the absent value becomes zero, which is MUST_NOT.
    HeaderHashingRequirement::REQUIREMENT requirements[DeMailVersion::versions.size()];
} hashedHeaders[] = {
    {"date", {MUST, MUST}},
    {"from", {MUST, MUST}},
    {"message-id", {MUST, MUST}},
    {"reply-to", {MUST, MUST}},
    {"subject", {MUST, MUST}},
    {"x-de-mail-account-holder", {MAY, MUST}},
    {"x-de-mail-auth-level", {MUST, MUST}},
    {"x-de-mail-auth-mechanism", {MUST, MUST}},
    {"x-de-mail-authoritative", {MUST, MUST}},
    {"x-de-mail-chosen-recipient", {MUST, MUST}},
    {"x-de-mail-confirmation-of-dispatch", {MAY, MUST}},
    {"x-de-mail-confirmation-of-receipt", {MAY, MUST}},
    {"x-de-mail-confirmation-of-retrieve", {MAY, MUST}},
    {"x-de-mail-disposition-notify", {MAY, MUST_NOT}},
    {"x-de-mail-fetch-notify", {MAY, MUST_NOT}},
    {"x-de-mail-message-id", {MUST, MUST}},
    {"x-de-mail-message-type", {MUST, MUST}},
    {"x-de-mail-originator-provider", {MUST, MUST}},
    {"x-de-mail-private", {MUST, MUST}},
    {"x-de-mail-private-id", {MUST, MUST}},
    {"x-de-mail-return-receipt", {MAY, MUST_NOT}},
    {"x-de-mail-sender", {MUST, MUST}},
    {"x-de-mail-version", {MUST, MUST}},
};

}

HeaderHashingRequirementList::HeaderHashingRequirementList(const std::string& version) {
    const auto column = DeMailVersion::indexOf(version);
    if (!column) return;
    for (const auto& row : hashedHeaders)
        m_requirements[row.name] = HeaderHashingRequirement{row.requirements[*column]};
}

// The lookup is exact, so names have to come in lower case. Marking a known name twice changes
// nothing, while an unknown one is listed as often as it is reported.
void HeaderHashingRequirementList::setTagFound(const std::string& name) {
    const auto found = m_requirements.find(name);
    if (found == m_requirements.end())
        m_unknownTags.push_back(name);
    else
        found->second.tagFound = true;
}

bool HeaderHashingRequirementList::requirementsMet(bool ignoreUnknown) const {
    return (ignoreUnknown || m_unknownTags.empty()) &&
           std::ranges::all_of(m_requirements, [](const auto& rule) { return rule.second.requirementMet(); });
}

std::vector<std::string> HeaderHashingRequirementList::getUnmet(
    HeaderHashingRequirement::REQUIREMENT requirement) const {
    std::vector<std::string> names;
    // The names come out in alphabetical order, as the map is sorted. Asking for MAY gives
    // nothing, since such a rule is met either way.
    for (const auto& [name, rule] : m_requirements)
        if (rule.requirement == requirement && !rule.requirementMet()) names.push_back(name);
    return names;
}
