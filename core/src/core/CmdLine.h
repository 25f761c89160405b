#pragma once

#include <wx/string.h>

#include <vector>

namespace Quillmark::Cmdline {

// A host's command line for the core: "/CONFIGFILE=... /READERS=... /PROFILES=... /ID=... /LOGGING=true",
// names in any case. A "/" always begins the next piece, so folders are separated by "\".
class CCmdLine {
public:
    CCmdLine(const char* data, const wxString& appId);

    // Without its quotes; empty when the name is missing. The first of several counts.
    wxString getValue(const wxString& name) const;

    wxString getConfigFilename() const { return getValue("CONFIGFILE"); }
    wxString getReaderList() const { return getValue("READERS"); }
    wxString GetProfile() const { return getValue("PROFILES"); }
    wxString GetAppId() const;
    bool IsExtendedLogging() const { return getValue("LOGGING").IsSameAs("true", false); }

private:
    struct Element {
        wxString parameter, value;
    };
    std::vector<Element> m_elements;
    wxString m_appId;
};

}
