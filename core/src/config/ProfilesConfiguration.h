#pragma once

#include <vector>

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// One of several configurations of an installation, for hosts that offer a choice.
class ProfileConfig {
public:
    enum Language { KEEP = -1, GERMAN = 0, ENGLISH = 1 };
    int GetLanguageID() const;

    CONFIG_SETTING(wxString, GetName, SetName);
    CONFIG_SETTING(wxString, GetDescription, SetDescription);
    CONFIG_SETTING(wxString, GetLocation, SetLocation);  // its main configuration file
    CONFIG_SETTING(wxString, GetHomePath, SetHomePath);  // its settings folder
    CONFIG_SETTING(wxString, GetLanguage, SetLanguage);
};

// A named group of them.
class ProfileSection {
public:
    std::vector<ProfileConfig>& GetConfigs() { return m_configs; }
    const std::vector<ProfileConfig>& GetConfigs() const { return m_configs; }
    void AddConfig(const ProfileConfig& config) { m_configs.push_back(config); }

    CONFIG_SETTING(wxString, GetName, SetName);

private:
    std::vector<ProfileConfig> m_configs;
};

// The profiles file, which only people write.
class CProfilesConfiguration {
public:
    // True when the file holds at least one section.
    bool loadConfig(const wxString& file);
    bool isValidCfg() const { return !m_sections.empty(); }

    const wxString& getConfigFile() const { return m_file; }  // empty when it is no profiles file
    const std::vector<ProfileSection>& getProfiles() const { return m_sections; }
    int getDefLanguage() const { return m_language; }  // until a profile is chosen; never KEEP

private:
    wxString m_file;
    std::vector<ProfileSection> m_sections;
    int m_language = ProfileConfig::GERMAN;
};

}
