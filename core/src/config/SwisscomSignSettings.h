#pragma once

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// The signer of one document, as the Swisscom signing service wants to know them.
class CSwisscomSignSettings {
    CONFIG_SETTING(wxString, getSurename, setSurename);
    CONFIG_SETTING(wxString, getGivenname, setGivenname);
    CONFIG_SETTING(wxString, getCommonname, setCommonname);
    CONFIG_SETTING(wxString, getCountry, setCountry);
    CONFIG_SETTING(wxString, getEvidenceId, setEvidenceId);
    CONFIG_SETTING(wxString, getDistinguishedname, setDistinguishedname);
    CONFIG_SETTING(wxString, getClaimedidentity, setClaimedidentity);
    CONFIG_SETTING(wxString, getPhoneMsisdn, setPhoneMsisdn);
    CONFIG_SETTING(wxString, getPhoneMessage, setPhoneMessage);
    CONFIG_SETTING(wxString, getPhoneLanguage, setPhoneLanguage);
    CONFIG_SETTING(wxString, getPhoneSerialnumber, setPhoneSerialnumber);
};

}
