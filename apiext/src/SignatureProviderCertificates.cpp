// The provider's certificates, card readers and sign sessions.
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "apiext/src/FlatApi.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "crypto/CertHandler.h"
#include "crypto/SignMessage.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CSignatureProvider");

const int noSession = -1414;    // unless the SSL flavour names another reason
const size_t fieldRoom = 1024;  // certificate ids and fields of the SSL flavour

const char* orNull(const std::string& text) {
    // An empty PIN is passed as null and not as an empty text. The pointer belongs to the
    // argument, so the result may be used only within the call that makes the string.
    return text.empty() ? nullptr : text.c_str();
}

// The record of a certificate that the SSL flavour opened; the handle is released in any case.
std::unique_ptr<CCertRaw> takeX509(X509Handle handle, CCertRaw::Source source) {
    if (!handle) return nullptr;
    std::unique_ptr<CCertRaw> certificate;
    const int length = CSignatureProvider::getCertSSLRawLength(handle);
    unsigned char* der = CSignatureProvider::getCertSSLRaw(handle);
    if (der && length > 0) {
        source.ssl = true;
        source.x509 = handle;
        certificate = std::make_unique<CCertRaw>(std::span(der, size_t(length)), CCertRaw::CERT, source);
    }
    // Both go only now, because the constructor above reads the bytes and is given the handle.
    // They also go when the length was unusable and no record was made.
    if (der && apiSSL().FreeOpenSSL) apiSSL().FreeOpenSSL(der);
    if (apiSSL().FreeCertX509) apiSSL().FreeCertX509(handle);
    return certificate;
}

// What is wrong with a certificate or with its hash algorithm shows before anybody is asked for a PIN.
int faultOf(const CCertRaw& certificate, bool ssl, int hashAlgorithm) {
    using CordelCrypto::CSignMessage;
    // With the SSL flavour the signer carries the record's own bytes, so the comparison below
    // passes and just the hash algorithm is tried.
    platform::Signer signer{{certificate.der().begin(), certificate.der().end()}};
    if (!ssl) signer = CordelCrypto::CCertHandler::GetSigner(certificate.getCryptoApiID(), false);
    // Another one may lie in its file since it was selected.
    if (!std::ranges::equal(signer.certificate, certificate.der())) return CSignMessage::noCertificate;
    size_t length = 0;
    return CSignMessage::SignBlobForLength({}, signer, {.hashAlgorithm = hashAlgorithm}, length);
}

// `open` gives the handle of the key, or the reason why there is none.
template <class Open>
std::unique_ptr<CSignSession> openSession(const CSignatureProvider& provider, const CCertRaw* certificate,
                                          Open open) {
    // Held until the key is open, so while somebody types a PIN, other threads that want to sign
    // wait.
    const std::lock_guard lock(signingLock());
    const platform::LogScope scope(logger, "OpenSignSession");
    auto session = std::make_unique<CSignSession>();
    if (!certificate) return session;
    int error = faultOf(*certificate, provider.getSSLActive(), provider.getSignHashAlgo());
    // A fault keeps open from being called and goes to the session with a null handle. The handle
    // needs a statement of its own, since open writes error and the order in which arguments are
    // evaluated isn't fixed.
    const SignSessionHandle handle = error ? nullptr : open(error);
    session->openSession(certificate, handle, provider.IsAddCertChainToSignature(), provider.getCApath(),
                         error);
    return session;
}

}

int CSignatureProvider::getMaxReader() {
    return callOr(0, apiSSL().GetMaxReadersSSL);
}

int CSignatureProvider::getNumReaders() {
    return callOr(0, apiSSL().GetNumReadersSSL);
}

wxString CSignatureProvider::getReaderName(int reader) {
    if (reader < 0 || reader >= getNumReaders()) return {};
    return text::fromBytes(callOr(static_cast<const char*>(nullptr), apiSSL().GetReaderNameSSL, reader));
}

int CSignatureProvider::getNumCertSSL(int reader) {
    return callOr(0, apiSSL().GetNumCertSSL, reader);
}

int CSignatureProvider::getReaderPINPADSupport(int reader) {
    return callOr(0, apiSSL().SC_GetReaderPINPADSupport, reader);
}

unsigned char* CSignatureProvider::getCertSSLRaw(void* certificate) {
    return callOr(static_cast<unsigned char*>(nullptr), apiSSL().GetCertX509Raw, certificate);
}

int CSignatureProvider::getCertSSLRawLength(void* certificate) {
    return callOr(0, apiSSL().GetCertX509RawLength, certificate);
}

wxString CSignatureProvider::getCertFieldSSL(int reader, int index, const char* field) {
    char id[fieldRoom] = {};
    // Opening the certificate also fills in its id, so CERTID is answered from this buffer, while
    // other fields need a second call.
    const X509Handle handle = callOr(X509Handle(), apiSSL().GetCertX509, reader, index, id);
    if (!handle) return {};
    char value[fieldRoom] = {};
    int length = 0;
    const bool isId = std::string_view(field) == "CERTID";
    // A failed call may leave part of a text behind; cutting at the first byte makes the answer
    // empty.
    if (!isId && callOr(-1, apiSSL().GetCertFieldX509, handle, field, value, &length) != 0) value[0] = 0;
    if (apiSSL().FreeCertX509) apiSSL().FreeCertX509(handle);
    return text::fromBytes(isId ? id : value);
}

CCertRaw::List CSignatureProvider::GetCertificates(bool withoutCA) const {
    const platform::LogScope scope(logger, "CSignatureProvider::GetCertificates", platform::LogLevel::info);
    // The flags pick the source: the store, a PKCS#12 file, which counts as one certificate, or
    // the card in the reader. The choice in the loop must match this one, or indexes of one source
    // would be used with another.
    const int count = !m_sslActive       ? callOr(0, api().GetNumCert)
                      : m_softcertActive ? 1
                                         : getNumCertSSL(getSSLReaderID());
    CCertRaw::List certificates;
    for (int i = 0; i < count; ++i) {
        auto certificate = !m_sslActive ? GetCertificate(i)
                           : m_softcertActive
                               ? GetSoftwareCertificate(getSoftcertP12File(), getSoftcertPassword())
                               : GetCertificate(getSSLReaderID(), i);
        // An unreadable entry is left out, so places in the list aren't indexes of the source: of
        // entries 0, 1 and 2 with 1 unreadable, the list holds 0 and 2 at places 0 and 1.
        if (!certificate || (withoutCA && certificate->isCaCert())) continue;
        // Files of the store may repeat one.
        const bool isKnown = !m_sslActive && std::ranges::any_of(certificates, [&](const auto& known) {
            return std::ranges::equal(known->der(), certificate->der());
        });
        if (!isKnown) certificates.push_back(std::move(certificate));
    }
    return certificates;
}

std::unique_ptr<CCertRaw> CSignatureProvider::GetCertificate(int index) const {
    const int length = callOr(0, api().GetCertRawLength, index);
    const unsigned char* der = callOr(static_cast<const unsigned char*>(nullptr), api().GetCertRaw, index);
    if (!der || length <= 0) return nullptr;
    CCertRaw::Source source;
    source.storeIndex = index;
    return std::make_unique<CCertRaw>(std::span(der, size_t(length)), CCertRaw::CERT, source);
}

std::unique_ptr<CCertRaw> CSignatureProvider::GetCertificate(int reader, int index) const {
    char id[fieldRoom] = {};
    const X509Handle handle = callOr(X509Handle(), apiSSL().GetCertX509, reader, index, id);
    CCertRaw::Source source;
    source.readerID = reader;
    // The index is kept as the slot. OpenSignSession later hands reader, slot and id of the record
    // back to the library to find the key.
    source.slotID = index;
    source.certID = text::fromLatin1(id);
    return takeX509(handle, source);
}

std::unique_ptr<CCertRaw> CSignatureProvider::GetCertificate(const wxString& serialNumber) const {
    // CA certificates are searched too. Serial numbers are unique per issuer only, so of several
    // matches the first in the order of the source is taken.
    for (auto& certificate : GetCertificates(false))
        if (certificate->getSerialNum() == serialNumber) return std::move(certificate);
    return nullptr;
}

std::unique_ptr<CCertRaw> CSignatureProvider::GetSoftwareCertificate(const wxString& file,
                                                                     const wxString& password) const {
    if (!m_sslActive) return nullptr;
    auto certificate = takeX509(callOr(X509Handle(), apiSSL().GetCertX509_P12, text::path(file).c_str(),
                                       text::utf8(password).c_str()),
                                {});
    if (certificate) certificate->setSSLCaPath(getCApath());
    return certificate;
}

CSignatureStatus CSignatureProvider::CheckP12File() const {
    const std::lock_guard lock(signingLock());
    // Stands until the library writes its own code, so a missing function is reported as -1414.
    int error = noSession;
    const auto key =
        callOr(SignSessionHandle(), apiSSL().OpenSignSessionSSL, -1, -1, "",
               text::path(getSoftcertP12File()).c_str(), text::utf8(getSoftcertPassword()).c_str(), nullptr,
               nullptr, getSignHashAlgo(), &error);
    if (key) callOr(0, apiSSL().CloseSignSessionSSL, key);
    return status(error);
}

std::unique_ptr<CCertRaw> CSignatureProvider::GetCertificateP12(const wxString& file) {
    // A typed password stays in the settings, so it isn't asked for again and opening the key
    // finds it. The file isn't kept: sessions use getSoftcertP12File().
    if (getSoftcertPassword().empty()) setSoftcertPassword(GetPassword());
    return GetSoftwareCertificate(file, getSoftcertPassword());
}

// Without a terminal there is nobody to ask, and the answer is empty.
wxString CSignatureProvider::GetPassword() {
    termios shown;
    if (tcgetattr(STDIN_FILENO, &shown) != 0) return {};
    std::fputs("Please enter P12 Password : ", stderr);
    termios hidden = shown;
    // Without ECHO nothing typed is shown, and without ICANON each byte arrives at once instead of
    // with the whole line. TCSAFLUSH throws away what was typed before the switch.
    hidden.c_lflag &= ~tcflag_t(ECHO | ICANON);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    std::string password;
    // Ends at Enter, at the end of input or after 127 bytes, which are fewer characters where one
    // takes several bytes.
    for (char c; password.size() < 127 && read(STDIN_FILENO, &c, 1) == 1 && c != '\r' && c != '\n';)
        password += c;
    // Has to be reached before returning, or the terminal would stay without echo. Flushing drops
    // anything typed beyond the 127 bytes, which would otherwise go to the next reader.
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
    std::fputs("\n", stderr);
    return text::fromBytes(password);
}

int CSignatureProvider::InitSSLCertStore(bool addStores, bool systemStore, bool localMachine) {
    if (!m_sslActive) return 0;
    // Emptied first, so that certificates of an earlier call don't stay among the trusted ones.
    if (apiSSL().sslCleanUpCAStore) apiSSL().sslCleanUpCAStore();
    int count = getCApath().empty() ? 0 : callOr(0, apiSSL().sslInitCAStore, text::path(getCApath()).c_str());
    if (addStores && apiSSL().AddCertToSSLStore) {
        // The store's library hands its certificates to the SSL one through the function given
        // here, so both are needed. With 12 from the folder and 30 from the stores the result is
        // 42.
        count += callOr(0, api().AddCertStoreCertsToSSLStore, systemStore, localMachine,
                        apiSSL().AddCertToSSLStore);
    }
    return count;
}

int CSignatureProvider::CountSSLCertStoreCerts(bool addStores, bool systemStore, bool localMachine) const {
    if (!m_sslActive) return 0;
    int count =
        getCApath().empty() ? 0 : callOr(0, apiSSL().sslCountCAStoreCerts, text::path(getCApath()).c_str());
    if (addStores) count += callOr(0, api().CountCertStoreCertsToSSLStore, systemStore, localMachine);
    return count;
}

std::unique_ptr<CSignSession> CSignatureProvider::OpenSignSession(const CCertRaw* certificate,
                                                                  const wxString& pacePIN) {
    // Runs inside openSession, under its lock and only once the certificate is known to be there
    // and without fault, so it is used here unchecked.
    return openSession(*this, certificate, [&](int& error) {
        const SignSessionHandle none = nullptr;
        if (!m_sslActive)
            return callOr(none, api().OpenSignSessionWithPINEx, certificate->getCryptoApiID(),
                          getSignHashAlgo());
        error = noSession;
        const auto open = apiSSL().OpenSignSessionWithPINSSL;
        const int reader = certificate->getSSLReaderID();
        // Reader -1 marks a certificate from a PKCS#12 file, whose key the configured file and
        // password open; others go by reader, slot and id.
        if (reader == -1) {
            // Another file may have taken its place since the certificate was selected.
            const auto present = GetSoftwareCertificate(getSoftcertP12File(), getSoftcertPassword());
            // Null isn't taken for a change: when the file can't be opened, the call below is
            // still made and gives the reason.
            if (present && !std::ranges::equal(present->der(), certificate->der())) {
                error = CordelCrypto::CSignMessage::noCertificate;
                return none;
            }
            return callOr(none, open, -1, -1, "", text::path(getSoftcertP12File()).c_str(),
                          text::utf8(getSoftcertPassword()).c_str(), nullptr, nullptr, getSignHashAlgo(),
                          &error);
        }
        return callOr(none, open, reader, certificate->getSSLSlotID(),
                      text::latin1(certificate->getSSLCertID()).c_str(), nullptr, nullptr, nullptr,
                      orNull(text::latin1(pacePIN)), getSignHashAlgo(), &error);
    });
}

std::unique_ptr<CSignSession> CSignatureProvider::OpenSignSessionSilent(const CCertRaw* certificate,
                                                                        const wxString& pin,
                                                                        const wxString& pacePIN) {
    // pin and pacePIN matter to the SSL flavour only; the store's function isn't given them.
    return openSession(*this, certificate, [&](int& error) {
        const SignSessionHandle none = nullptr;
        if (!m_sslActive)
            return callOr(none, api().OpenSignSessionEx, certificate->getCryptoApiID(), getSignHashAlgo(),
                          false);
        error = noSession;
        return callOr(none, apiSSL().OpenSignSessionSSL, certificate->getSSLReaderID(),
                      certificate->getSSLSlotID(), text::latin1(certificate->getSSLCertID()).c_str(), nullptr,
                      nullptr, orNull(text::latin1(pin)), orNull(text::latin1(pacePIN)), getSignHashAlgo(),
                      &error);
    });
}

int CSignatureProvider::CloseSignSession(std::unique_ptr<CSignSession> session) {
    // The session is destroyed on return whatever the code, so closing can't be tried again.
    return session ? session->closeSession() : 0;
}

}
