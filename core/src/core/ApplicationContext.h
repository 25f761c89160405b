#pragma once

#include <wx/string.h>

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

    const wxString& GetApplicationName() const { return m_applicationName; }
    const wxString& GetAppname() const { return m_applicationName; }
    const wxString& GetVersion() const { return m_version; }

    const wxString& GetInstanceId() const { return m_instanceId; }
    void SetInstanceId(const wxString& id) { m_instanceId = id; }

    // The homes only: the paths below them, computed by the constructor, stay as they are.
    const wxString& GetApplicationHome() const { return m_applicationHome; }
    void SetApplicationHome(const wxString& home) { m_applicationHome = home; }
    const wxString& GetSettingsHome() const { return m_settingsHome; }
    void SetSettingsHome(const wxString& home) { m_settingsHome = home; }

    const wxString& GetConfigfile() const { return m_configfile; }
    void SetConfigfile(const wxString& file) { m_configfile = file; }
    const wxString& GetReaderConfigLocation() const { return m_readerConfigLocation; }
    void SetReaderConfigLocation(const wxString& file) { m_readerConfigLocation = file; }
    // A folder, with its last separator.
    const wxString& GetRessourcePath() const { return m_resourcePath; }
    void SetRessourcePath(const wxString& folder) { m_resourcePath = folder; }
    // The name of the policy file below the resource path.
    const wxString& GetAlgorithmSuitability() const { return m_algorithmSuitability; }
    void SetAlgorithmSuitability(const wxString& name) { m_algorithmSuitability = name; }

    // "DE", "EN" or "PL".
    const wxString& GetLanguage() const { return m_language; }
    void SetLanguage(const wxString& code) { m_language = code; }
    const wxString& GetHostname() const { return m_hostname; }
    void SetHostname(const wxString& name) { m_hostname = name; }
    const wxString& GetSignMeServiceName() const { return m_signMeServiceName; }
    void SetSignMeServiceName(const wxString& name) { m_signMeServiceName = name; }

private:
    wxString m_applicationName, m_version, m_instanceId, m_applicationHome, m_settingsHome;
    wxString m_configfile, m_readerConfigLocation, m_resourcePath;
    wxString m_algorithmSuitability = "AlgorithmSuitabilityPolicy.xml";
    wxString m_language = "DE";
    wxString m_hostname, m_signMeServiceName;
};
