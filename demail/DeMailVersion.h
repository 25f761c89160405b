#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "demail/HeaderHashingRequirement.h"

// The versions and types of messages, and which headers they ask for.
class DeMailVersion {
public:
    static constexpr std::array<std::string_view, 2> versions{"1.0", "1.1"};
    // Types with the same rules
    enum Group { normal, confirmation, notification, identification, groups };

    static std::optional<size_t> indexOf(std::string_view version);
    static std::optional<Group> groupOf(std::string_view type);

    // Nothing for an unknown version or type.
    static HeaderHashingRequirementList::Rules generateReqMap(std::string_view version,
                                                              std::string_view type);
};
