/*
 * Fetches revocation lists and checks certificates against them. LoadCrl picks the way by the
 * address, from a file, over HTTP or over LDAP, and turns Base64 into DER; LoadFolder goes through
 * it for its files. GetCrl instead picks the newest fitting list from the platform's stores.
 * FindCertInCrl hands a given list to the platform's revocation check and adds the stored ones
 * only when needed. GetCrlPoints and GetOcspPoints cut addresses out of the text of an extension.
 */
#include "crypto/Crl.h"

#include <algorithm>
#include <cctype>
#include <memory>

#include "crypto/CertInfo.h"
#include "crypto/Http.h"
#include "crypto/LDAPClient.h"
#include "crypto/Smb.h"
#include "der/TokHelp.h"
#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Log.h"
#include "platform/RevocationList.h"

namespace CordelCrypto {

namespace {

using platform::Bytes;
using platform::ByteView;
using platform::RevocationList;
using platform::textOf;

const platform::Logger logger("CordelCrypto.CCrl");

// A PEM list, or its Base64 alone, as DER; empty for anything else.
Bytes fromBase64(std::string_view text) {
    if (const auto begin = text.find("-----BEGIN"); begin != text.npos) {
        // Drops the rest of the BEGIN line. Without a line break find gives npos, and min keeps
        // remove_prefix within the text, which is then empty.
        text.remove_prefix(std::min(text.find('\n', begin), text.size()));
        text = text.substr(0, text.find("-----END"));
    }
    std::string digits(text);
    // Takes out line breaks, also the carriage returns of Windows files, ahead of the decoder.
    // isspace needs an unsigned char: negative values other than EOF are undefined.
    std::erase_if(digits, [](unsigned char c) { return std::isspace(c); });
    const std::string der = base64_decode(digits);
    return der.starts_with('\x30') ? Bytes(der.begin(), der.end()) : Bytes();
}

// The result counts when nothing came.
int loadHttp(const std::string& url, const CCrl::Access& access, Bytes& crl) {
    platform::HttpRequest request;
    request.url = url;
    request.headers = {"Cache-Control: no-cache"};  // a proxy may hold a list that has been replaced
    request.proxy = access.proxy;
    request.stallTimeout = CHttp::patience(access.timeout);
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
        // Base scope reads just the entry that the address names. If several values come, the last
        // one stays.
        for (const auto& found : client.Search(address->lud_dn ? address->lud_dn : "", LDAP_SCOPE_BASE, {},
                                               {"certificateRevocationList"}, false, std::chrono::seconds(5)))
            for (const auto& attribute : found.attributes)
                if (!attribute.values.empty()) crl = attribute.values.back();
    } catch (const LDAPException& e) {
        logger.debug("LDAPException : ", e.what());
    }
    return crl.empty() ? CCrl::notLoaded : 0;
}

// The addresses in an extension as its text shows them: "URI={…}, reasons={…}, URI={…}".
std::vector<std::string> addresses(ByteView certificate, std::string_view extension) {
    constexpr std::string_view start = "URI={";
    std::vector<std::string> found;
    const std::string text = CCertInfo::getExtensionByOid(certificate, extension);
    // at moves on past each find, so the search goes forward and ends. "URI={a}, reasons={b},
    // URI={c}" gives a and c.
    for (size_t at = 0; (at = text.find(start, at)) != text.npos;) {
        at += start.size();
        found.push_back(text.substr(at, text.find('}', at) - at));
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
        result = loadHttp(url, access, crl);
    } else if (scheme == "ldap://" || scheme == "LDAP://") {
        result = loadLdap(url, access, crl);
    }
    if (crl.empty()) {
        logger.error("no revocation list at ", url);
        return result;
    }
    // Octets that are neither DER nor Base64 of it stay as they came and still give 0, so a caller
    // learns only by reading the list whether it is one.
    if (crl[0] != 0x30)
        if (auto decoded = fromBase64(textOf(crl)); !decoded.empty()) crl = std::move(decoded);
    return 0;
}

std::vector<Bytes> CCrl::LoadFolder(const std::string& folder) {
    std::vector<Bytes> lists;
    if (folder.empty()) return lists;
    for (const auto& file : platform::listFolder(folder, platform::Listing::files)) {
        if (CTokHelp::toLower(file.extension().string()) != ".crl") continue;
        if (Bytes list; LoadCrl("file://" + file.string(), {}, list) == 0) lists.push_back(std::move(list));
    }
    return lists;
}

int CCrl::GetCrl(ByteView authority, Bytes& crl) {
    const auto facts = platform::certFacts(authority);
    if (!facts) return notLoaded;
    std::optional<platform::FileTime> newest;
    const auto take = [&](ByteView der) {
        const auto list = RevocationList::read(der);
        // The dates are compared before isWholeListOf, so an older list is turned down without
        // that check. Of two lists with the same date the first one visited stays.
        if (!list || (newest && list->thisUpdate() <= *newest) || !list->isWholeListOf(authority))
            return false;
        newest = list->thisUpdate();
        crl.assign(der.begin(), der.end());
        return true;
    };
    for (const char* name : {"CA", "ROOT"})
        if (const auto store = platform::CertStore::open(name)) store->visitCrls(facts->subject, take);
    return newest ? 0 : notLoaded;
}

bool CCrl::IsFor(ByteView certificate, ByteView crl) {
    const auto list = RevocationList::read(crl);
    return list && list->isFor(certificate);
}

bool CCrl::CheckCrlTime(ByteView crl) {
    const auto list = RevocationList::read(crl);
    const auto now = platform::fileTimeNow();
    // A list without nextUpdate has no end: now stands in for it, and now <= now holds.
    return list && list->thisUpdate() <= now && now <= list->nextUpdate().value_or(now);
}

int CCrl::FindCertInCrl(ByteView certificate, ByteView crl, int64_t& revocationTime,
                        const platform::Authorities& authorities) {
    if (!RevocationList::read(crl) || !platform::certFacts(certificate)) return -1;
    platform::Authorities known = authorities;
    // Works on a copy, so the caller's authorities keep their own lists. In this first round the
    // given list is the only one to be found.
    known.visitLists = [&](ByteView, const std::function<bool(ByteView)>& take) { take(crl); };
    auto found = platform::revocationOf(certificate, known);
    // It counts, but others may know better.
    if (!found.otherSigner.empty()) {
        // In the second round the given list still comes first, then those that the authorities
        // have.
        known.visitLists = [&](ByteView name, const std::function<bool(ByteView)>& take) {
            take(crl);
            authorities.visitLists(name, take);
        };
        found = platform::revocationOf(certificate, known);
    }
    if (!found.isKnown) return notLoaded;
    // Known but without a date means not revoked; revocationTime is then left alone.
    if (!found.since) return 0;
    revocationTime = platform::toSeconds(*found.since);
    return 1;
}

int CCrl::FindCertInCrl(ByteView certificate, ByteView crl, platform::FileTime& revocationTime) {
    int64_t seconds = 0;
    const int result = FindCertInCrl(certificate, crl, seconds);
    if (result == 1) revocationTime = platform::toFileTime(seconds);
    return result;
}

int CCrl::GetCrlIdpNum(ByteView crl) {
    const auto list = RevocationList::read(crl);
    // An unreadable list gives 0 too.
    return list && list->isPartial();
}

std::vector<std::string> CCrl::GetCrlPoints(ByteView certificate) {
    return addresses(certificate, "2.5.29.31");
}

std::vector<std::string> CCrl::GetOcspPoints(ByteView certificate) {
    constexpr std::string_view method = "1.3.6.1.5.5.7.48.1=";
    std::vector<std::string> responders;
    // An address here is the method, "=" and the location. Lower case serves only the comparison;
    // the location is cut from the original text, since paths may depend on case. "http" lets
    // https through as well.
    for (const auto& address : addresses(certificate, "1.3.6.1.5.5.7.1.1"))
        if (CTokHelp::toLower(address).starts_with(std::string(method) + "http"))
            responders.push_back(address.substr(method.size()));
    return responders;
}

}
