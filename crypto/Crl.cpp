#include "crypto/Crl.h"

#include <algorithm>
#include <cctype>

#include "crypto/DecoderText.h"
#include "crypto/LdapClient.h"
#include "crypto/TimeConvert.h"
#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Log.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;

const platform::Logger logger("CordelCrypto.CCrl");

std::string_view textOf(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// What the addresses of directories have escaped in practice.
std::string unescaped(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        int code = 0;
        if (text[i] == '%' && i + 2 < text.size() && std::isxdigit(static_cast<unsigned char>(text[i + 1])) &&
            std::isxdigit(static_cast<unsigned char>(text[i + 2])))
            code = std::stoi(std::string(text.substr(i + 1, 2)), nullptr, 16);
        plain += code ? static_cast<char>(code) : text[i];
        if (code) i += 2;
    }
    return plain;
}

// The base64 between the lines of a PEM file, or the whole text; empty for anything else.
Bytes fromBase64(std::string_view text) {
    if (auto begin = text.find("-----BEGIN"); begin != text.npos) {
        text.remove_prefix(std::min(text.find('\n', begin), text.size()));
        text = text.substr(0, text.find("-----END"));
    }
    constexpr std::string_view digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    Bytes bytes;
    uint32_t group = 0;
    int bits = 0;
    for (char c : text) {
        if (std::isspace(static_cast<unsigned char>(c)) || c == '=') continue;
        auto digit = digits.find(c);
        if (digit == digits.npos) return {};
        group = group << 6 | static_cast<uint32_t>(digit);
        if ((bits += 6) < 8) continue;
        bits -= 8;
        bytes.push_back(static_cast<uint8_t>(group >> bits));
    }
    return bytes;
}

int loadHttp(const std::string& url, const std::string& proxy, Bytes& crl) {
    platform::HttpRequest request;
    request.url = url;
    request.proxy = proxy;
    // An error page is no list: a long DER sequence or PEM, whatever the server's status says.
    request.accept = [](ByteView block) {
        if (block.size() > 1 && block[0] == 0x30 && block[1] & 0x80) return true;
        auto text = textOf(block);
        return text.find("BEGIN") != text.npos && text.find("CRL") != text.npos;
    };
    auto reply = platform::http(request);
    crl = std::move(reply.body);
    switch (reply.how) {
        case platform::HttpReply::badUrl:
            return -273;
        case platform::HttpReply::init:
            return -264;
        case platform::HttpReply::connect:
            return -265;
        case platform::HttpReply::clientCert:
            return -275;
        default:
            return 0;
    }
}

int loadLdap(std::string_view address, const CCrl::Access& access, Bytes& crl) {
    auto slash = address.find('/');
    if (slash == address.npos) return CCrl::notLoaded;
    std::string host(address.substr(0, slash));
    // Attribute, scope and filter of the address are fixed anyway.
    auto entry = address.substr(slash + 1);
    entry = entry.substr(0, entry.find('?'));
    std::string error;
    crl = readLdap({.host = host.empty() ? access.domain : host,
                    .user = access.user,
                    .password = access.password,
                    .entry = unescaped(entry),
                    .attribute = "certificateRevocationList"},
                   error);
    if (!error.empty()) logger.debug("LDAP: ", error);
    return crl.empty() ? CCrl::notLoaded : 0;
}

}

int CCrl::LoadCrl(const std::string& url, const Access& access, Bytes& crl) {
    crl.clear();
    int result = notLoaded;
    auto scheme = url.substr(0, 7);
    if (scheme == "file://" || scheme == "FILE://") {
        if (auto file = platform::readFile(url.substr(7))) crl = std::move(*file);
    } else if (scheme == "http://" || scheme == "HTTP://") {
        result = loadHttp(url, access.proxy, crl);
    } else if (scheme == "ldap://" || scheme == "LDAP://") {
        result = loadLdap(std::string_view(url).substr(7), access, crl);
    }
    if (crl.empty()) {
        logger.error("no revocation list at ", url);
        return result ? result : notLoaded;
    }
    if (crl[0] != 0x30)
        if (auto decoded = fromBase64(textOf(crl)); !decoded.empty()) crl = std::move(decoded);
    return 0;
}

int CCrl::GetCrl(ByteView authority, Bytes& crl) {
    auto facts = platform::certFacts(authority);
    if (!facts) return notLoaded;
    for (const char* name : {"CA", "ROOT"}) {
        auto store = platform::CertStore::open(name);
        if (!store) continue;
        auto lists = store->crls(facts->subject);
        if (lists.empty()) continue;
        crl = std::move(lists.front());
        return 0;
    }
    return notLoaded;
}

int CCrl::FindCertInCrl(ByteView certificate, ByteView crl, int64_t& revocationTime) {
    auto facts = platform::certFacts(certificate);
    auto c = child(child(CASN1::Cursor(crl), CASN1::Sequence), CASN1::Sequence);
    if (!facts || !c) return -1;
    if (c.tag() == CASN1::Integer) c.next();
    c.next();  // signature algorithm
    if (!std::ranges::equal(c.element(), facts->issuer)) return 0;
    c.next();
    c.next();  // thisUpdate
    if (c.tag() == CASN1::UtcTime || c.tag() == CASN1::GeneralizedTime) c.next();
    for (auto entry = child(c, CASN1::Sequence); entry.tag() == CASN1::Sequence; entry.next()) {
        auto field = entry;
        field.into();
        if (!std::ranges::equal(field.content(), facts->serial)) continue;
        field.next();
        revocationTime = CTimeConvert(CASN1::getDateTimeText(field)).getTime();
        return 1;
    }
    return 0;
}

}
