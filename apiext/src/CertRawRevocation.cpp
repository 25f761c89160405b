// Whether a certificate has been revoked.
#include <chrono>
#include <thread>

#include "apiext/src/CertRaw.h"
#include "apiext/src/FlatApi.h"
#include "apiext/src/RevokationCache.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/VerifySettings.h"
#include "platform/Chain.h"
#include "platform/Log.h"
#include "platform/RevocationList.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CCertRaw");

// Extensions that name where revocation lists and responders are found; locations() reads the
// addresses from their texts.
const char distributionPoints[] = "2.5.29.31";
const char authorityAccess[] = "1.3.6.1.5.5.7.1.1";
// The identifier of the OCSP access method, with "=" because it precedes the address in the
// location text.
const wxString ocspAccess = "1.3.6.1.5.5.7.48.1=";

using Error = CVerificationError;
using Method = CVerificationDescriptor::VerificationMethod;
using Answer = RevokationAnswer;

}

// Extension texts name locations like this: "URI={…}, URI={…}, reasons={…}".
std::vector<wxString> CCertRaw::locations(const char* extensionOID) const {
    // Each round looks for the next opening mark and moves behind it, so the search always
    // advances. "URI={abc}, URI={def}" yields "abc" and "def"; parts without the mark, such as the
    // reasons, are passed over.
    const wxString begin = "URI={";
    std::vector<wxString> found;
    for (const CCertExtension& extension : m_extensions) {
        if (extension.getOID() != extensionOID) continue;
        const wxString text = extension.getValue();
        for (size_t at = 0; (at = text.find(begin, at)) != wxString::npos;) {
            at += begin.length();
            // Without a closing brace the rest of the text is taken, since substr cuts an
            // oversized length at the end.
            found.push_back(text.substr(at, text.find('}', at) - at));
        }
    }
    return found;
}

int CCertRaw::GetCrlNum() const {
    return int(locations(distributionPoints).size());
}

// Valid indexes run from 0 to GetCrlNum() - 1; others give an empty text.
wxString CCertRaw::GetCrlUri(int index) const {
    const auto found = locations(distributionPoints);
    return index >= 0 && size_t(index) < found.size() ? found[size_t(index)] : wxString();
}

// The same extension can name other services too, so the access method must match. The position
// found in the lower-case copy then cuts the original, which keeps the address in its own
// spelling.
wxString CCertRaw::GetOcspUri() const {
    for (const wxString& location : locations(authorityAccess)) {
        const size_t http = location.Lower().find("http");
        if (location.StartsWith(ocspAccess) && http != wxString::npos) return location.Mid(http);
    }
    return {};
}

// The certificate is on the list, or not, or this is no list for it.
uint32_t CCertRaw::findInList(const wxString& url, const CRevokation::Response& list) {
    // Returns 0 if the certificate isn't listed, REVOKED if it is, and CRL_UNREADABLE if the list
    // can't decide. Only the first two store the list in m_revokation, which CheckRevocation takes
    // as the sign that there was an answer.
    const auto length = uint32_t(m_der.size()), listLength = uint32_t(list->size());
    int64_t time = 0;
    // The certificate store needn't know an authority from the folder of the SSL flavour.
    const int found =
        m_source.ssl && GetCaCert(this)
            ? callOr(-1, apiSSL().sslCRL_FindCertInCrl, m_der.data(), length, list->data(), listLength, &time,
                     text::path(m_caPath).c_str())
            : callOr(-1, api().CRL_FindCertInCrl, m_der.data(), length, list->data(), listLength, &time);
    // 0 means not listed and 1 listed; anything else, including the -1 handed to callOr, decides
    // nothing.
    if (found != 0 && found != 1) return Error::CRL_UNREADABLE;
    // Stored lists are as new as their keeper wants them.
    const bool isFromServer = !url.empty();
    // Only a miss needs this test against the signature time; a hit counts whatever the list's
    // age. An empty URL marks a stored list, which skips it.
    if (found == 0 && isFromServer &&
        !platform::RevocationList::read(*list)->clearsAt(platform::toFileTime(toSeconds(m_signatureTime))))
        return Error::CRL_UNREADABLE;
    m_revokation.emplace(CRevokation::CRL, url, list);
    if (found == 0) return 0;
    m_revokation->setStatus(CRevokation::REVOKED);
    m_revokation->setDate(fromSeconds(time));
    return Error::REVOKED;
}

// The list in the certificate store or in the folder of the SSL flavour that decides; null without one.
CRevokation::Response CCertRaw::storedList(bool ssl) const {
    const auto issuer = GetCaCert(this);
    if (!issuer) return nullptr;
    if (!ssl) {
        auto list = platform::storedList(m_der, issuer->der());
        return list ? std::make_shared<const platform::Bytes>(std::move(*list)) : nullptr;
    }
    // Asked twice: the first call, without room, only yields the length, the second fills a buffer
    // of that size. The length is written again by the second call, hence the resize afterwards.
    uint32_t length = 0;
    const auto ask = [&](unsigned char** room) {
        return callOr(-1, apiSSL().sslCRL_getCRL, m_der.data(), uint32_t(m_der.size()), room, &length,
                      text::path(m_caPath).c_str());
    };
    if (ask(nullptr) != 0) return nullptr;
    platform::Bytes list(length);
    unsigned char* room = list.data();
    if (ask(&room) != 0) return nullptr;
    list.resize(length);
    return std::make_shared<const platform::Bytes>(std::move(list));
}

uint32_t CCertRaw::checkLists(int method, const RevocationCheck& check, CRevokationCache& cache) {
    // Starts with the caller's address and login. The CRL case replaces both for each address
    // named in the certificate, while domain and proxy stay.
    CrlRequest request{check.url, check.user, check.password, check.domain, check.proxy};
    switch (method) {
        case Method::CRL_URL:
        case 16:
        case 32: {
            // The newest one, whatever is known.
            const Answer answer = CRevokationCache().loadCRL(request, m_signatureTime);
            return answer.response ? findInList(request.url, answer.response) : answer.result;
        }
        case Method::CRL: {
            const auto named = locations(distributionPoints);
            // check.method is still CRL in this call, so an empty store then yields CRL_UNREADABLE
            // and not 0.
            if (named.empty()) return checkLists(Method::CRL_STORE, check, cache);
            for (const wxString& url : named) {
                // A foreign certificate has no say in which files are read here.
                if (url.Lower().StartsWith("file:")) continue;
                // An address without a host is the own domain's; the login is for nobody else.
                const bool own = url.Lower().StartsWith("ldap:///");
                request.url = url;
                request.user = own ? check.user : wxString();
                request.password = own ? check.password : wxString();
                const Answer answer = cache.loadCRL(request, m_signatureTime);
                // A failed download isn't final, as the next address may still deliver a list.
                if (!answer.response) continue;
                const uint32_t result = findInList(url, answer.response);
                // The first list that decides ends the search, whether the certificate is on it or
                // not; an unusable one passes the turn to the next address.
                if (result != Error::CRL_UNREADABLE) return result;
            }
            return Error::CRL_UNREADABLE;
        }
        case Method::CRL_STORE: {
            const auto list = storedList(m_source.ssl && !check.noOpenSSL);
            if (list) return findInList({}, list);
            // Whoever asks for nothing else is content when there is none.
            return check.method == Method::CRL_STORE ? 0 : uint32_t{Error::CRL_UNREADABLE};
        }
        default:
            return method == 0 ? 0 : uint32_t{Error::CRL_UNREADABLE};
    }
}

// An address given by the caller goes before the one in the certificate. Each early return leaves
// m_revokation empty, which lets CheckRevocation turn to the fallback method.
uint32_t CCertRaw::askResponder(const RevocationCheck& check, CRevokationCache& cache) {
    const wxString url = check.url.empty() ? GetOcspUri() : check.url;
    if (url.empty()) return Error::NO_OCSP_URL;
    logger.debug("OcspURL: ", text::utf8(url));
    const auto issuer = GetCaCert(this);
    if (!issuer) return Error::CA_CERT_NOT_FOUND;
    Answer answer = cache.checkOCSP(url, *this, *issuer, m_signatureTime, check.proxy);
    // One more try after a second, only for a failed connection; the calling thread waits that
    // long.
    if (answer.has(Error::OCSP_COMM_ERROR)) {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        answer = cache.checkOCSP(url, *this, *issuer, m_signatureTime, check.proxy);
    }
    // These results bring no usable answer, so they must return before m_revokation is set.
    if (answer.has(Error::OCSP_COMM_ERROR) || answer.has(Error::OCSP_WRONG_RESPONSE) ||
        answer.has(Error::NO_OCSP_URL))
        return answer.result;
    m_revokation.emplace(CRevokation::OCSPSTORE, url, answer.response);
    m_revokation->setDate(fromSeconds(answer.revocationTime));
    // Both count as revoked here; whether it happened after the signature can only be told from
    // the returned result.
    if (answer.result == Error::REVOKED || answer.result == Error::REVOKED_AFTER_SIGN)
        m_revokation->setStatus(CRevokation::REVOKED);
    if (!answer.responderCert.empty())
        m_revokation->setResponseCert(
            std::make_shared<CCertRaw>(answer.responderCert, CERT, m_source.ssl, m_caPath));
    return answer.result;
}

int CCertRaw::CheckRevocation(const RevocationCheck& check, wxDateTime* revocationTime) {
    platform::LogScope scope(logger, "CheckRevocation");
    // An answer from an earlier check would otherwise suppress the fallback below and be reported
    // as the new one.
    m_revokation.reset();
    CRevokationCache ownCache;
    // With a shared cache, answers can outlast this call; without one they are gone when it ends.
    CRevokationCache& cache = m_revocationCache ? *m_revocationCache : ownCache;
    cache.setSSLActive(m_source.ssl);
    cache.setNoOpnSSL(check.noOpenSSL);
    if (check.method != Method::CRL_STORE) {  // others may be waiting for a server at that time
        callOr(0, api().CRL_SetTimeOut, int(check.timeout));
        if (m_source.ssl) callOr(0, apiSSL().CRL_SetTimeOutSSL, int(check.timeout));
    }

    uint32_t result =
        check.method == Method::OCSP ? askResponder(check, cache) : checkLists(check.method, check, cache);
    const int other = check.fallbackMethod;
    // The fallback is used only if the responder gave no answer. A certificate it reports as
    // revoked stays so, whatever a list would say.
    if (check.method == Method::OCSP && !m_revokation && other != 0 && other != Method::OCSP) {
        // A certificate that names no responder is no failure once another method is asked. With
        // NO_OCSP_URL and a list that doesn't name the certificate, the result is 0.
        const uint32_t silence = result == Error::NO_OCSP_URL ? 0 : result;
        result = checkLists(other, check, cache);
        // If the fallback has no answer either, both errors are reported together; an answer from
        // it drops the responder's error.
        if (!m_revokation) result |= silence;
    }
    // Without an answer the caller gets the time of second 0, not an invalid date.
    if (revocationTime) *revocationTime = m_revokation ? m_revokation->getDate() : fromSeconds(0);
    return scope.result(int(result));
}

}
