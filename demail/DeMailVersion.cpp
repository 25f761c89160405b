/*
 * Holds the tables of message types and of the headers they ask for, and turns a version and a
 * type into a rule list. The version becomes its index in the list of versions and the type
 * becomes a group; the index selects the rows that apply and the group selects the column within
 * them. Lookups compare the text exactly, so callers have to pass it in the spelling of the
 * tables.
 */
#include "demail/DeMailVersion.h"

#include <algorithm>

namespace {

using enum HeaderHashingRequirement::REQUIREMENT;

// Several types share a group and thereby a column of the header table. A new type with known
// rules needs just a row here.
constexpr struct {
    std::string_view name;
    DeMailVersion::Group group;
} types[] = {
    {"normal", DeMailVersion::normal},
    {"confirmation of dispatch", DeMailVersion::confirmation},
    {"confirmation of receipt", DeMailVersion::confirmation},
    {"confirmation of retrieve", DeMailVersion::confirmation},
    {"malware-acknowledge", DeMailVersion::confirmation},
    {"malware-notification", DeMailVersion::notification},
    {"notification", DeMailVersion::notification},
    {"identification", DeMailVersion::identification},
};

// The headers of a message by its group.
constexpr struct {
    const char* name;
    // The columns follow the order of the Group enumerators, whose last one, groups, serves as
    // their number. Reordering the enumerators would silently give the types each other's rules.
    HeaderHashingRequirement::REQUIREMENT requirements[DeMailVersion::groups];
    // An index into the versions, not a version number: 1 means "1.1" and later entries. New
    // versions therefore have to be appended in ascending order.
    size_t sinceVersion = 0;
} headers[] = {
    {"date", {MUST, MUST, MUST, MUST}},
    {"envelope-to", {MAY, MAY, MAY, MAY}},
    {"reply-to", {MAY, MAY, MAY, MAY}},
    {"resent-date", {MAY, MAY, MAY, MAY}},
    {"resent-from", {MAY, MAY, MAY, MAY}},
    {"resent-message-id", {MAY, MAY, MAY, MAY}},
    {"resent-to", {MAY, MAY, MAY, MAY}},
    {"subject", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-account-holder", {MUST, MUST_NOT, MUST_NOT, MUST_NOT}, 1},
    {"x-de-mail-actual-recipient", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-auth-level", {MUST, MAY, MAY, MAY}},
    {"x-de-mail-auth-mechanism", {MUST, MAY, MAY, MAY}},
    {"x-de-mail-authoritative", {MUST, MUST_NOT, MUST_NOT, MAY}},
    {"x-de-mail-chosen-recipient", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-confirmation-of-dispatch", {MUST, MUST_NOT, MUST_NOT, MAY}},
    {"x-de-mail-confirmation-of-receipt", {MUST, MUST_NOT, MUST_NOT, MAY}},
    {"x-de-mail-confirmation-of-retrieve", {MUST, MUST_NOT, MUST_NOT, MAY}},
    {"x-de-mail-integrity", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-message-id", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-message-type", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-originator-provider", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-private", {MUST, MUST, MUST_NOT, MUST}},
    {"x-de-mail-private-id", {MAY, MAY, MAY, MAY}},
    {"x-de-mail-sender", {MUST, MUST, MUST, MUST}},
    {"x-de-mail-signature-certificate", {MAY, MUST, MAY, MUST}},
    {"x-de-mail-version", {MUST, MUST, MUST, MUST}},
};

}

std::optional<size_t> DeMailVersion::indexOf(std::string_view version) {
    const auto found = std::ranges::find(versions, version);
    if (found == versions.end()) return std::nullopt;
    return found - versions.begin();
}

std::optional<DeMailVersion::Group> DeMailVersion::groupOf(std::string_view type) {
    for (const auto& row : types)
        if (row.name == type) return row.group;
    return std::nullopt;
}

HeaderHashingRequirementList::Rules DeMailVersion::generateReqMap(std::string_view version,
                                                                  std::string_view type) {
    HeaderHashingRequirementList::Rules rules;
    const auto index = indexOf(version);
    const auto group = groupOf(type);
    if (!index || !group) return rules;
    // For "1.0" the index is 0, so a row with sinceVersion 1 is left out. Its header then has no
    // rule at all, which is different from MUST_NOT: it counts as unknown instead of forbidden.
    for (const auto& row : headers)
        if (*index >= row.sinceVersion) rules[row.name] = HeaderHashingRequirement{row.requirements[*group]};
    return rules;
}
