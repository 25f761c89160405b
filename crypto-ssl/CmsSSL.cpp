/*
 * Keeps a whole message and the type it names, found by stepping into the outer sequence; GetData
 * fetches the content separately.
 */
#include "crypto-ssl/CmsSSL.h"

#include "crypto/PKCS7.h"
#include "der/Asn1.h"

namespace CordelCryptoSSL {

CCms::CCms(platform::ByteView message) : m_message(message.begin(), message.end()) {
    CASN1::Cursor type(message);
    const bool isMessage = type.tag() == CASN1::Sequence;
    type.into();
    if (isMessage && type.tag() == CASN1::ObjectIdentifier)
        m_content.emplace(type.element());
    else
        m_error = noContentType;
}

int CCms::GetData(platform::ByteView message, platform::Bytes& data) {
    auto content = CordelCrypto::CPKCS7::GetData(message);
    // Empty content counts as none, and `data` stays as it was.
    if (!content || content->empty()) return -1;
    data = std::move(*content);
    return 0;
}

}
