#pragma once

#include <map>
#include <string>
#include <vector>

// Whether a header has to be there, and whether it is.
struct HeaderHashingRequirement {
    enum REQUIREMENT { MUST_NOT, MAY, MUST };

    REQUIREMENT requirement;
    bool tagFound = false;

    bool requirementMet() const { return requirement == MAY || tagFound == (requirement == MUST); }
};

// Rules for headers by their names in lower case, and how a message follows them.
class HeaderHashingRequirementList {
public:
    using Rules = std::map<std::string, HeaderHashingRequirement>;

    explicit HeaderHashingRequirementList(Rules rules) : m_requirements(std::move(rules)) {}
    // Which headers the digest of a message covers. An unknown version has no rules.
    explicit HeaderHashingRequirementList(const std::string& version);

    void setTagFound(const std::string& name);

    bool requirementsMet(bool ignoreUnknown = false) const;
    std::vector<std::string> getUnmetMust() const { return getUnmet(HeaderHashingRequirement::MUST); }
    std::vector<std::string> getUnmetMustNot() const { return getUnmet(HeaderHashingRequirement::MUST_NOT); }
    const std::vector<std::string>& getUnknownTags() const { return m_unknownTags; }  // found without a rule

private:
    std::vector<std::string> getUnmet(HeaderHashingRequirement::REQUIREMENT requirement) const;

    Rules m_requirements;
    std::vector<std::string> m_unknownTags;
};
