#include "core/src/vocabulary/ApplicationContext.h"

#include <wx/filename.h>

#include "apiext/src/Text.h"
#include "core/src/vocabulary/Setup.h"
#include "platform/Files.h"

namespace {

const char* ConfigName() {
    switch (CSetup::APPLICATION_MODE) {
        case CSetup::Reduced:
            return "cfglite.xml";
        case CSetup::Service:
            return "config3.xml";
        default:
            return "config2.xml";
    }
}

}

ApplicationContext::ApplicationContext(const wxString&, const wxString&)
    : ApplicationContext(
          "", "", cordelapi::text::fromBytes((platform::settingsHome() / "vorlund/quillmark").native())) {}

ApplicationContext::ApplicationContext(const wxString& applicationName, const wxString& version,
                                       const wxString& applicationHome, const wxString& settingsHome)
    : m_GetApplicationHome(applicationHome),
      m_GetSettingsHome(settingsHome),
      m_GetConfigfile(wxFileName(settingsHome, ConfigName()).GetFullPath()),
      m_GetReaderConfigLocation(wxFileName(settingsHome, "readers.xml").GetFullPath()),
      m_applicationName(applicationName),
      m_version(version) {
    wxFileName resources = wxFileName::DirName(applicationHome);
    resources.AppendDir("xml");
    SetRessourcePath(resources.GetFullPath());
}
