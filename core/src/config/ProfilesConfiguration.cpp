#include "core/src/config/ProfilesConfiguration.h"

#include "core/src/config/XmlSettings.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace Quillmark::Configuration {

namespace {

const platform::Logger logger("Quillmark.CProfilesConfiguration");

struct ProfilesFile {
    std::vector<ProfileSection> sections;
    std::vector<ProfileSection>& list() { return sections; }
    void add(const ProfileSection& section) { sections.push_back(section); }

    CONFIG_SETTING(wxString, GetLanguage, SetLanguage);
};

const Element& fileSchema() {
    using namespace schema;
    using File = ProfilesFile;
    using Section = ProfileSection;
    using Profile = ProfileConfig;
    static const Element root = group(
        "profiles", "",
        {value("language", &File::GetLanguage, &File::SetLanguage),
         entries("section", &File::list, &File::add, "",
                 {value("name", &Section::GetName, &Section::SetName),
                  entries("config", static_cast<std::vector<Profile>& (Section::*)()>(&Section::GetConfigs),
                          &Section::AddConfig, "",
                          {value("name", &Profile::GetName, &Profile::SetName),
                           value("description", &Profile::GetDescription, &Profile::SetDescription),
                           value("location", &Profile::GetLocation, &Profile::SetLocation),
                           value("homepath", &Profile::GetHomePath, &Profile::SetHomePath),
                           value("language", &Profile::GetLanguage, &Profile::SetLanguage)})})});
    return root;
}

}

int ProfileConfig::GetLanguageID() const {
    const wxString word = GetLanguage().Upper();
    if (word == "GERMAN" || word == "DEUTSCH") return GERMAN;
    if (word == "ENGLISH" || word == "ENGLISCH") return ENGLISH;
    return KEEP;
}

bool CProfilesConfiguration::loadConfig(const wxString& file) {
    m_file = file;
    m_sections.clear();
    if (!platform::fileFacts(SettingPath(file))) return false;
    ProfilesFile content;
    if (!ReadXmlSettings(file, fileSchema(), SettingsObject(&content))) {
        logger.debug("xml parse error, fallback to default configuration");
        m_file.clear();
        return false;
    }
    m_language =
        content.GetLanguage().IsSameAs("ENGLISH", false) ? ProfileConfig::ENGLISH : ProfileConfig::GERMAN;
    m_sections = std::move(content.sections);
    return isValidCfg();
}

}
