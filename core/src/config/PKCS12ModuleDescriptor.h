#pragma once

#include "apiext/src/Setting.h"

// The key file of the key source PKCS#12.
class CPKCS12ModuleDescriptor {
    CONFIG_SETTING(wxString, GetFilename, SetFilename);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
};
