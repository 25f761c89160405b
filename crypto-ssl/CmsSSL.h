#pragma once

#include <optional>

#include "platform/Bytes.h"

namespace CordelCryptoSSL {

// A piece of a message: a whole element.
class CCmsDataContent {
public:
    explicit CCmsDataContent(platform::ByteView data) : m_data(data.begin(), data.end()) {}
    const platform::Bytes& getPbCmsData() const { return m_data; }

private:
    platform::Bytes m_data;
};

// A CMS message together with what its owner knows of its content: at first the type that the message names.
class CCms {
public:
    static constexpr int noContentType = 1000;

    explicit CCms(platform::ByteView message);
    int getError() const { return m_error; }  // 0 or noContentType
    const platform::Bytes& getPbCms() const { return m_message; }

    const std::optional<CCmsDataContent>& getDataContent() const { return m_content; }
    void setDataContent(std::optional<CCmsDataContent> content) { m_content = std::move(content); }
    int getDataContentType() const { return m_contentType; }  // the owner's own number, 0 until he sets it
    void setDataContentType(int type) { m_contentType = type; }

    // What a message carries. 0, or -1 when there is nothing.
    static int GetData(platform::ByteView message, platform::Bytes& data);

private:
    platform::Bytes m_message;
    std::optional<CCmsDataContent> m_content;
    int m_contentType = 0;
    int m_error = 0;
};

}
