#pragma once

#include <string>
#include <vector>

#include "apiext/src/Setting.h"
#include "der/TokHelp.h"
#include "platform/Bytes.h"

namespace cordelapi::core {

// What a signed PDF shall carry to prove a certificate when its authority is gone. What is empty is left out.
class CDSSCertItem {
public:
    std::string GetCertdataBase64String() const { return base64_encode(m_GetCertdata); }
    std::string GetOCSPRespdataBase64String() const { return base64_encode(m_GetOCSPRespdata); }
    std::string GetX509CRLdataBase64String() const { return base64_encode(m_GetX509CRLdata); }

    CONFIG_SETTING(int, GetSignatureIndex, SetSignatureIndex, -1);  // from 0; -1 is the last signature
    CONFIG_SETTING(platform::Bytes, GetCertdata, SetCertdata);
    CONFIG_SETTING(platform::Bytes, GetOCSPRespdata, SetOCSPRespdata);
    CONFIG_SETTING(platform::Bytes, GetX509CRLdata, SetX509CRLdata);
};
using CDSSCertItemList = std::vector<CDSSCertItem>;

}
