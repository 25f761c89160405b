#include "apiext/src/RevokationCache.h"

#include <algorithm>

#include "apiext/src/CertRaw.h"
#include "apiext/src/FlatApi.h"
#include "apiext/src/Text.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using Error = CVerificationError;

const platform::Logger logger("CordelAPIExt.CRevokationCache");

// Where the flat functions copy an answer to. The room is generous, its pages cost nothing until used.
struct Buffer {
    explicit Buffer(size_t size)
        : room(size), bytes(std::make_unique_for_overwrite<unsigned char[]>(size)), data(bytes.get()) {}

    platform::Bytes take() const { return {data, data + std::min<size_t>(length, room)}; }

    size_t room;
    std::unique_ptr<unsigned char[]> bytes;
    unsigned char* data;  // as the functions want it: they take its address
    uint32_t length = 0;
};

std::shared_ptr<const platform::Bytes> shared(const Buffer& buffer) {
    return buffer.length ? std::make_shared<const platform::Bytes>(buffer.take()) : nullptr;
}

}

template <class Ask>
RevokationAnswer CRevokationCache::answer(bool isCrl, const wxString& key, const wxDateTime& signingTime,
                                          Ask ask) {
    const wxDateTime oldest = wxDateTime::Now() - wxTimeSpan::Seconds(getValitidy());
    std::erase_if(m_entries, [&](const Entry& entry) { return entry.fetched < oldest; });
    const auto known = std::ranges::find_if(m_entries, [&](const Entry& entry) {
        return entry.isCrl == isCrl && entry.key.IsSameAs(key, false);
    });
    if (known != m_entries.end() && !(signingTime.IsValid() && signingTime > known->fetched)) {
        logger.debug("known answer for ", text::utf8(key));
        return known->answer;
    }
    const RevokationAnswer fresh = ask();
    logger.debug("answer for ", text::utf8(key), ": ", fresh.result);
    // Who didn't answer is asked again next time.
    const bool isAnswer = isCrl
                              ? fresh.result == 0
                              : !fresh.has(Error::OCSP_COMM_ERROR) && !fresh.has(Error::OCSP_WRONG_RESPONSE);
    if (!isAnswer) return fresh;
    if (known != m_entries.end()) m_entries.erase(known);
    m_entries.push_back({isCrl, key, wxDateTime::Now(), fresh});
    // Lists can be large; the newest answers stay.
    size_t room = 64 << 20;
    const auto isKept = [&](const Entry& entry) {
        const size_t size = entry.answer.response ? entry.answer.response->size() : 0;
        room = size > room ? 0 : room - size;
        return room > 0;
    };
    const auto gone = std::find_if_not(m_entries.rbegin(), m_entries.rend(), isKept);
    m_entries.erase(m_entries.begin(), gone.base());
    return fresh;
}

RevokationAnswer CRevokationCache::checkOCSP(const wxString& url, const CCertRaw& certificate,
                                             const CCertRaw& issuer, const wxDateTime& signingTime,
                                             const wxString& proxy) {
    return answer(false, certificate.getHashSHA256(), signingTime, [&] {
        Buffer response(cordelapi_room::ocspResponse), responder(cordelapi_room::ocspCertificate);
        RevokationAnswer answer;
        const auto ask = [&](auto function, auto... more) {
            return callOr(int(Error::OCSP_COMM_ERROR), function, text::latin1(url).c_str(),
                          certificate.getCertblob(), uint32_t(certificate.getCertsize()),
                          issuer.getCertblob(), uint32_t(issuer.getCertsize()), &response.data,
                          &response.length, &answer.revocationTime, more..., &responder.data,
                          &responder.length);
        };
        answer.result =
            uint32_t(isSSLActive() && !isNoOpnSSL() ? ask(apiSSL().sslCRL_CheckOCSP)
                                                    : ask(api().CRL_CheckOCSP, text::latin1(proxy).c_str()));
        answer.response = shared(response);
        answer.responderCert = responder.take();
        return answer;
    });
}

RevokationAnswer CRevokationCache::loadCRL(const CrlRequest& request, const wxDateTime& signingTime) {
    return answer(true, request.url, signingTime, [&] {
        Buffer list(cordelapi_room::crl);
        RevokationAnswer answer;
        const int result =
            callOr(-1, api().CRL_loadCRL, text::latin1(request.url).c_str(), &list.data, &list.length,
                   text::latin1(request.user).c_str(), text::latin1(request.password).c_str(),
                   text::latin1(request.domain).c_str(), text::latin1(request.proxy).c_str());
        if (result == 0) answer.response = shared(list);
        answer.result = answer.response ? 0 : uint32_t{Error::CRL_UNREADABLE};
        return answer;
    });
}

}
