#pragma once

#include "apiext/src/Setting.h"

// Names and paths of one installation. The host builds it, may adjust it, and keeps it alive as long as the
// core that reads it.
class ApplicationContext {
public:
    // Without a home: files are looked for in the working folder until the host sets them.
    explicit ApplicationContext(const wxString& applicationName)
        : ApplicationContext(applicationName, "", "") {}
    // The user's own home, whatever the arguments say.
    ApplicationContext(const wxString&, const wxString&);
    ApplicationContext(const wxString& applicationName, const wxString& version, const wxString& home)
        : ApplicationContext(applicationName, version, home, home) {}
    ApplicationContext(const wxString& applicationName, const wxString& version,
                       const wxString& applicationHome, const wxString& settingsHome);

    wxString GetApplicationName() const { return m_applicationName; }
    wxString GetAppname() const { return m_applicationName; }
    wxString GetVersion() const { return m_version; }

    CONFIG_SETTING(wxString, GetInstanceId, SetInstanceId);
    CONFIG_SETTING(wxString, GetHostname, SetHostname);
    CONFIG_SETTING(wxString, GetSignMeServiceName, SetSignMeServiceName);
    CONFIG_SETTING(wxString, GetLanguage, SetLanguage, "DE");  // or "EN", "PL"

    // The homes only: the paths below them, computed by the constructor, stay as they are.
    CONFIG_SETTING(wxString, GetApplicationHome, SetApplicationHome);
    CONFIG_SETTING(wxString, GetSettingsHome, SetSettingsHome);

    CONFIG_SETTING(wxString, GetConfigfile, SetConfigfile);
    CONFIG_SETTING(wxString, GetReaderConfigLocation, SetReaderConfigLocation);
    CONFIG_SETTING(wxString, GetRessourcePath, SetRessourcePath);  // a folder, with its last separator
    // The name of the policy file below the resource path.
    CONFIG_SETTING(wxString, GetAlgorithmSuitability, SetAlgorithmSuitability,
                   "AlgorithmSuitabilityPolicy.xml");

private:
    wxString m_applicationName, m_version;
};
