#pragma once

#include <string_view>
#include <vector>

#include "platform/Bytes.h"

namespace CordelCrypto {

// The user's own certificates ("MY") and his address book ("ADDRESSBOOK"), and messages encrypted for the
// people in them.
class CCertStore {
public:
    static constexpr int badCertificate = -19;
    static constexpr int noStore = -31;
    static constexpr int noCertificate = -33;
    static constexpr int noRecipient = -200;
    static constexpr int noData = -201;
    static constexpr int noBuffer = -202;
    static constexpr int notDone = -203;
    static constexpr int noMessage = -206;

    static int GetCertNum(std::string_view name);
    static int GetCert(std::string_view name, int position, platform::Bytes& certificate);

    static int EncryptMsg(platform::ByteView recipient, platform::ByteView data, platform::Bytes& message) {
        return EncryptMsgMulti({{recipient.begin(), recipient.end()}}, data, message);
    }
    static int EncryptMsgMulti(const std::vector<platform::Bytes>& recipients, platform::ByteView data,
                               platform::Bytes& message);
    static int DecryptMsg(platform::ByteView message, platform::Bytes& data);
    static int GetCipherCert(platform::ByteView message);  // for how many it is
};

}
