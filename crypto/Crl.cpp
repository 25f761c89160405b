#include "crypto/Crl.h"

#include <algorithm>
#include <cctype>
#include <memory>

#include "crypto/CertInfo.h"
#include "crypto/DecoderText.h"
#include "crypto/Http.h"
#include "crypto/LDAPClient.h"
#include "crypto/Smb.h"
#include "crypto/TimeConvert.h"
#include "der/TokHelp.h"
#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Log.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::textOf;

const platform::Logger logger("CordelCrypto.CCrl");

// A PEM list, or its Base64 alone, as DER; empty for anything else.
Bytes fromBase64(std::string_view text) {
    if (const auto begin = text.find("-----BEGIN"); begin != text.npos) {
        text.remove_prefix(std::min(text.find('\n', begin), text.size()));
        text = text.substr(0, text.find("-----END"));
    }
    std::string digits(text);
    std::erase_if(digits, [](unsigned char c) { return std::isspace(c); });
    const std::string der = base64_decode(digits);
    return der.starts_with('\x30') ? Bytes(der.begin(), der.end()) : Bytes();
}

// The result counts when nothing came.
int loadHttp(const std::string& url, const std::string& proxy, Bytes& crl) {
    platform::HttpRequest request;
    request.url = url;
    request.proxy = proxy;
    request.accept = CHttp::IsAnswer;
    auto reply = platform::http(request);
    crl = std::move(reply.body);
    switch (reply.how) {
        case platform::HttpReply::badUrl:
            return CHttp::badUrl;
        case platform::HttpReply::init:
            return CHttp::notStarted;
        case platform::HttpReply::clientCert:
            return CHttp::certificateNotChosen;
        default:  // a server that can't be reached just has no list: callers add findings to that result
            return CCrl::notLoaded;
    }
}

// The directory of a domain lies on its controller, which often has the domain's own name too.
std::string controllerOf(const std::string& domain) {
    CSmb smb;
    smb.setDomain(domain);
    smb.ReadDC();
    return smb.getDC().empty() ? domain : smb.getDC();
}

int loadLdap(std::string url, const CCrl::Access& access, Bytes& crl) {
    constexpr size_t hostStart = 7;
    url.resize(std::min(url.size(), url.find('?')));  // what to ask for is fixed anyway
    if (url.compare(hostStart, 1, "/") == 0) url.insert(hostStart, controllerOf(access.domain));
    LDAPURLDesc* parsed = nullptr;
    if (ldap_url_parse(url.c_str(), &parsed) != LDAP_URL_SUCCESS) return CCrl::notLoaded;
    const std::unique_ptr<LDAPURLDesc, decltype(&ldap_free_urldesc)> address(parsed, ldap_free_urldesc);
    try {
        LDAPClient client(address->lud_host ? address->lud_host : "", address->lud_port);
        if (!access.user.empty()) client.Login(access.user, access.password);
        for (const auto& found : client.Search(address->lud_dn ? address->lud_dn : "", LDAP_SCOPE_BASE, {},
                                               {"certificateRevocationList"}, false, std::chrono::seconds(5)))
            for (const auto& attribute : found.attributes)
                if (!attribute.values.empty()) crl = attribute.values.back();
    } catch (const LDAPException& e) {
        logger.debug("LDAPException : ", e.what());
    }
    return crl.empty() ? CCrl::notLoaded : 0;
}

// The fields of a list from its signature algorithm on; none for anything else.
CASN1::Cursor fields(ByteView crl) {
    auto c = child(child(CASN1::Cursor(crl), CASN1::Sequence), CASN1::Sequence);
    if (c.tag() == CASN1::Integer) c.next();
    return c;
}

int64_t takeTime(CASN1::Cursor& c) {
    if (c.tag() != CASN1::UtcTime && c.tag() != CASN1::GeneralizedTime) return 0;
    const int64_t time = CTimeConvert(CASN1::getDateTimeText(c)).getTime();
    c.next();
    return time;
}

// The addresses in an extension as its text shows them: "URI={…}, URI={…}".
std::vector<std::string> addresses(ByteView certificate, std::string_view extension) {
    constexpr std::string_view start = "URI={";
    std::vector<std::string> found;
    for (int i = 0; i < CCertInfo::getExtensionNum(certificate); ++i) {
        if (CCertInfo::getExtensionOID(certificate, i) != extension) continue;
        const std::string text = CCertInfo::getExtensionValue(certificate, i);
        for (size_t at = 0; (at = text.find(start, at)) != text.npos;) {
            at += start.size();
            found.push_back(text.substr(at, text.find('}', at) - at));
        }
    }
    return found;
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
        result = loadLdap(url, access, crl);
    }
    if (crl.empty()) {
        logger.error("no revocation list at ", url);
        return result;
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

bool CCrl::IsFor(ByteView certificate, ByteView crl) {
    const auto facts = platform::certFacts(certificate);
    auto c = fields(crl);
    return facts && c && c.next() && std::ranges::equal(c.element(), facts->issuer);
}

bool CCrl::CheckCrlTime(ByteView crl) {
    auto c = fields(crl);
    c.next();
    c.next();  // issuer
    const int64_t now = platform::toSeconds(platform::fileTimeNow());
    const int64_t thisUpdate = takeTime(c), nextUpdate = takeTime(c);
    return thisUpdate && thisUpdate <= now && (!nextUpdate || now <= nextUpdate);
}

int CCrl::FindCertInCrl(ByteView certificate, ByteView crl, int64_t& revocationTime) {
    const auto facts = platform::certFacts(certificate);
    auto c = fields(crl);
    if (!facts || !c) return -1;
    if (!IsFor(certificate, crl)) return 0;
    c.next();
    c.next();  // issuer
    takeTime(c);
    takeTime(c);
    for (auto entry = child(c, CASN1::Sequence); entry.tag() == CASN1::Sequence; entry.next()) {
        auto field = entry;
        field.into();
        if (!std::ranges::equal(field.content(), facts->serial)) continue;
        field.next();
        revocationTime = takeTime(field);
        return 1;
    }
    return 0;
}

int CCrl::FindCertInCrl(ByteView certificate, ByteView crl, platform::FileTime& revocationTime) {
    int64_t seconds = 0;
    const int result = FindCertInCrl(certificate, crl, seconds);
    if (result == 1) revocationTime = platform::toFileTime(seconds);
    return result;
}

int CCrl::GetCrlIdpNum(ByteView crl) {
    auto c = fields(crl);
    while (c && c.tag() != 0xA0 && c.next()) {
    }
    int count = 0;
    for (auto extension = child(child(c, 0xA0), CASN1::Sequence); extension; extension.next())
        count += CASN1::oidToText(child(extension, CASN1::Sequence)) == "2.5.29.28";
    return count;
}

std::vector<std::string> CCrl::GetCrlPoints(ByteView certificate) {
    return addresses(certificate, "2.5.29.31");
}

std::vector<std::string> CCrl::GetOcspPoints(ByteView certificate) {
    constexpr std::string_view method = "1.3.6.1.5.5.7.48.1=";
    std::vector<std::string> responders;
    for (const auto& address : addresses(certificate, "1.3.6.1.5.5.7.1.1"))
        if (address.starts_with(method) && address.compare(method.size(), 4, "http") == 0)
            responders.push_back(address.substr(method.size()));
    return responders;
}

}
