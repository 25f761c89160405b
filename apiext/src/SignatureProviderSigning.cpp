// Signing and time-stamping of documents.
#include "apiext/src/FlatApi.h"
#include "apiext/src/Guarded.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "apiext/src/VisibleSignature.h"
#include "platform/Files.h"
#include "platform/Log.h"

#include <algorithm>

namespace cordelapi::core {

namespace {

// Signs and time-stamps files and data through the flat APIs, either with a key from the
// certificate store or, in the SSL flavour, with a certificate handle. SignDocument bundles its
// arguments in a Job, and the descriptor then decides which function gets them. The public methods
// that call a flat signing function hold the signing lock, because those APIs keep state such as
// the server's address between calls. The token of the last time stamp stays in m_timeStamp, from
// where the certificate of its signer can be read without that lock.
const platform::Logger logger("CordelAPIExt.CSignatureProvider");

enum : int {
    // Comes from the raw signing function; signDigest turns it into NOT_SIGNED, so that callers
    // meet one code for this case.
    NOT_BY_CARD = 255,
    NOT_SIGNED = -24,
    SAME_FILE = -35,
    OUTPUT_FILE = -36,
    NO_TIMESTAMP = -91,
    INPUT_FILE = -1012
};

// A session is optional, and null is what the flat API gets without one.
SignSessionHandle handleOf(const CSignSession* session) {
    return session ? session->getSessionHandle() : nullptr;
}

// What every signing function is told. In the SSL flavour a certificate is a handle, else its place in the
// store.
struct Job {
    std::string input;
    std::string output;
    // References and the chain pointer are borrowed from the arguments of SignDocument, so a Job
    // must not outlive that call.
    const CSignatureDescriptor& descriptor;
    const CCertRaw& certificate;
    SignSessionHandle session;
    const _ASN1_CERT_BLOB* chain;
    int chainLength;

    // `key` is what the function takes between the paths and the session.
    template <class Function, class... Key>
    int sign(const char* name, Function* function, Key... key) const {
        // The key is a pack since the functions differ in this place: most take a single store
        // index or handle, the TIFF functions take two values, one of them null.
        if (!function) return missing(name);
        return function(input.c_str(), output.c_str(), key..., session, descriptor.getSignatureHashAlgo(),
                        chain, chainLength);
    }

    // Static, so that functions without a Job can report a missing entry of the API in the same
    // way.
    static int missing(const char* name) {
        logger.error(name, " == NULL");
        return CSignatureStatus::NOT_AVAILABLE;
    }
};

// The token that a signature was given.
struct TimeStamp {
    // Not initialised: only the first length octets mean anything, and only after a successful
    // call.
    unsigned char token[cordelapi_room::timestampToken];
    uint32_t length = 0;
};

// Takes one of three ways. The SSL flavour has a function of its own for invisible signatures and
// another for visible ones; the store flavour uses its visible function for both and makes the box
// empty for an invisible one.
int signPdf(const Job& job, bool ssl, const wxDateTime& time, TimeStamp& stamp) {
    const CSignatureDescriptor& descriptor = job.descriptor;
    const CSignatureFormField* fields =
        descriptor.isVisibleSignature() ? descriptor.getFormfields() : nullptr;
    const bool visible = fields && fields->getSignature();
    // These texts are held in variables because the API gets pointers to their characters, which
    // have to last until it returns.
    const std::string reason = text::forPdf(descriptor.getReason());
    const std::string location = text::forPdf(descriptor.getLocation());
    const std::string contactText = text::forPdf(descriptor.getContactInfo());
    const char* contact = contactText.empty() ? nullptr : contactText.c_str();  // null: no such entry
    const std::string signer = text::forPdf(job.certificate.getDisplayname());
    const int hash = descriptor.getSignatureHashAlgo();
    const int lock = descriptor.getLockAfterSignLockAction();

    if (ssl && !visible) {
        const auto function = apiSSL().SignPDFDocumentSSL2008;
        if (!function) return Job::missing("SignPDFDocumentSSLEx");
        return function(job.input.c_str(), job.output.c_str(), reason.c_str(), location.c_str(),
                        signer.c_str(), PDFdate(time).c_str(), job.certificate.getSSLx509Cert(), job.session,
                        hash, job.chain, job.chainLength, stamp.token, &stamp.length, lock, contact);
    }

    // A box without extent makes an invisible signature.
    VisibleSignature appearance{{}, PDFdate(time)};
    int page = 0, width = 0, height = 0;
    std::string background;
    if (visible) {
        appearance = buildVisibleSignature(*fields, descriptor, job.certificate, time);
        page = pageIndex(descriptor);
        width = descriptor.getFormfieldBoxWidth();
        height = descriptor.getFormfieldBoxHeight();
        // The path stays empty without a background, and hasBackground tells the API whether to
        // look at it.
        if (fields->getBackground()) background = text::path(fields->getBackground()->getContent());
    }
    const int anchor = descriptor.getFormfieldAnchor();
    const int x = descriptor.getFormfieldXOrigin();
    const int y = descriptor.getFormfieldYOrigin();
    const bool hasBackground = visible && fields->getBackground();
    const int count = int(appearance.lines.size());
    // Only visible signatures get here with SSL, as the invisible ones have returned above.
    if (ssl) {
        const auto function = apiSSL().SignPDFDocumentVisibleSSL2008;
        if (!function) return Job::missing("SignPDFDocumentVisibleSSLEx");
        return function(job.input.c_str(), job.output.c_str(), page, anchor, x, y, width, height, 0,
                        reason.c_str(), location.c_str(), signer.c_str(), appearance.date.c_str(),
                        job.certificate.getSSLx509Cert(), job.session, descriptor.isShowAdobeLayer(),
                        hasBackground, background.c_str(), appearance.lines.data(), count, hash, job.chain,
                        job.chainLength, stamp.token, &stamp.length, lock,
                        descriptor.isIgnorePNGTransparency(), contact);
    }
    const auto function = api().SignPDFDocumentVisible2008;
    if (!function) return Job::missing("SignPDFDocumentVisibleEx");
    return function(job.input.c_str(), job.output.c_str(), page, anchor, x, y, width, height,
                    job.certificate.getCryptoApiID(), 0, reason.c_str(), location.c_str(), signer.c_str(),
                    appearance.date.c_str(), job.session, descriptor.isShowAdobeLayer(), hasBackground,
                    background.c_str(), appearance.lines.data(), count, hash, job.chain, job.chainLength,
                    stamp.token, &stamp.length, lock, descriptor.isIgnorePNGTransparency(), contact);
}

// What a key of the SSL flavour makes of some octets. The output is touched on success only.
template <class Function, class... More>
int rawOperation(const char* name, Function* function, platform::ByteView data, const CCertRaw& certificate,
                 SignSessionHandle session, platform::Bytes& output, More... more) {
    platform::LogScope scope(logger, name, platform::LogLevel::info);
    // The callers also pass null on purpose when the SSL flavour is off, so this is how they
    // answer NOT_AVAILABLE.
    if (!function) return Job::missing(name);
    platform::Bytes room(cordelapi_room::rawSignature);
    uint32_t length = 0;
    const int code = function(data.data(), uint32_t(data.size()), room.data(), &length,
                              certificate.getSSLx509Cert(), session, more...);
    // The reported length is limited to the room: 256 gives 256 octets, while a number beyond the
    // room gives the full room and no read past its end.
    if (code == 0) output.assign(room.begin(), room.begin() + std::min<size_t>(length, room.size()));
    return scope.result(code);
}

// Adds the hash algorithm and the choice of padding as the last arguments of the raw call. The
// result is assigned on success only, so after an error the caller still has its earlier content.
int signRaw(const char* name, decltype(&SignHashRawSSL) function, const CSignHashInput& input,
            const CCertRaw& certificate, SignSessionHandle session, CSignHashResult& result) {
    platform::Bytes signature;
    const int code = rawOperation(name, function, input.GetDataValue(), certificate, session, signature,
                                  input.GetHashAlgorithm(), int(input.IsRASSignatuePadding()));
    if (code == 0) result.AssignData(signature);
    return code;
}

int signDigest(const Job& job) {
    CSignHashInput input;
    // The hash algorithm of the descriptor is set while loading; the same input later hands it to
    // the raw function.
    if (!input.LoadFromFile(job.input, job.descriptor.getSignatureHashAlgo()))
        return CSignatureStatus::NOT_AVAILABLE;
    input.SetRASSignatuePadding(job.descriptor.getRASSignatuePadding());
    CSignHashResult signature;
    const int code =
        signRaw("SignHashRawSSL", apiSSL().SignHashRawSSL, input, job.certificate, job.session, signature);
    // A 255 from the function leaves here as -24; other codes pass unchanged.
    if (code) return code == NOT_BY_CARD ? NOT_SIGNED : code;  // as for all other kinds of signatures
    // The signature exists by now, but without its file the whole call counts as failed.
    if (signature.SaveToFile(job.output)) return 0;
    logger.error("SignHashRawSSL: error on save file: ", job.output);
    return CSignatureStatus::NOT_AVAILABLE;
}

int sign(const Job& job, bool ssl, const wxDateTime& time, TimeStamp& stamp) {
    const CSignatureDescriptor& descriptor = job.descriptor;
    // Both forms of the key are read at once, though each call uses only the one that fits its
    // flavour.
    const int storeIndex = job.certificate.getCryptoApiID();
    const X509Handle handle = job.certificate.getSSLx509Cert();
    // The kinds are tested in this order, so the first that applies wins, and a descriptor with
    // none of them gives a detached signature. Only the PDF branch hands on the time and the place
    // for a time stamp token.
    if (descriptor.isEmbeddedSignature()) return signPdf(job, ssl, time, stamp);
    if (descriptor.isTiffEmbeddedSignature()) {
        logger.info("create a embedded tiff signature(s)");
        return ssl ? job.sign("SignTIFFDocumentSSL", apiSSL().SignTIFFDocumentSSL, nullptr, handle)
                   : job.sign("SignTIFFDocument", api().SignTIFFDocument, storeIndex, nullptr);
    }
    if (descriptor.isEnvelopedSignature()) {
        logger.info("create a detached signature - aka S/MIME aka PKCS#7-Style P7M");
        return ssl ? job.sign("SignDocumentEnvelopedSSLEx", apiSSL().SignDocumentEnvelopedSSL2008, handle)
                   : job.sign("SignDocumentEnvelopedEx", api().SignDocumentEnveloped2008, storeIndex);
    }
    if (descriptor.isDigestSignature()) {
        logger.info("create a digest signature - aka PKCS#1-Style");
        // Signatures over a digest need a certificate handle, so they are made in the SSL flavour
        // only.
        if (ssl) return signDigest(job);
        logger.error("SignHashRaw not implemented");
        return CSignatureStatus::NOT_AVAILABLE;
    }
    logger.info("create a detached signature - aka S/MIME aka PKCS#7-Style");
    return ssl ? job.sign("SignDocumentDetachedSSLEx", apiSSL().SignDocumentDetachedSSL2008, handle)
               : job.sign("SignDocumentDetachedEx", api().SignDocumentDetached2008, storeIndex);
}

}

CSignatureStatus CSignatureProvider::SignDocument(const wxString& inputFile, const wxString& outputFile,
                                                  const CSignatureDescriptor* descriptor,
                                                  const CCertRaw* certificate, CSignSession* session) {
    // A unique_lock, since it has to be released before the end of the method.
    std::unique_lock lock(signingLock());
    platform::LogScope scope(logger, "SignDocument", platform::LogLevel::info);
    // Forgets the token of an earlier document first, so that no early return below leaves it to
    // be taken for the present one.
    keepTimeStamp({});
    // Taken once, so that the validity check, the date in the PDF and the later validation data
    // speak of the same moment.
    const wxDateTime signingTime = wxDateTime::Now();
    if (!descriptor || !certificate) return status(CSignatureStatus::NOT_AVAILABLE);

    wxString reason;
    if (!certificate->isValidSigningTime(signingTime, &reason)) {
        CSignatureStatus invalid = status(CSignatureStatus::CERTIFICATE_NOT_VALID);
        if (!reason.empty()) invalid.setErrorDescription(invalid.getErrorDescription() + " [" + reason + "]");
        return invalid;
    }

    // The flat signing APIs keep the server's address for all following calls.
    const auto setServer = m_sslActive ? apiSSL().setTsServerUrlSSL : api().setTsServerUrl;
    const bool timestamped = descriptor->isTimestampedSignature();
    // Refused before signing, because a signature without the requested time stamp would not be
    // what was asked for.
    if (timestamped && descriptor->getTimestampURL().empty()) return status(NO_TIMESTAMP);
    // A missing function matters only if a time stamp is wanted; without one the signing goes on.
    if (timestamped && !setServer) return status(Job::missing("setTsServerUrl"));
    // Called for signatures without a time stamp too: null clears the address that an earlier call
    // may have left behind.
    if (setServer) setServer(timestamped ? text::latin1(descriptor->getTimestampURL()).c_str() : nullptr);

    Job job{text::path(inputFile), text::path(outputFile), *descriptor, *certificate, nullptr, nullptr, 0};
    // Without a session, handle and chain stay null and the length 0. The chain points into the
    // list of the session, which must not change while the job runs.
    if (session) {
        job.session = session->getSessionHandle();
        job.chain = session->getCertificateChainList().data();
        job.chainLength = session->getCertificateChainListSize();
    }
    TimeStamp stamp;
    const int code = guarded(logger, job.input, [&] { return sign(job, m_sslActive, signingTime, stamp); });
    // If no time stamp was made, the length is 0 and an empty token is kept, which
    // GetTimeStampSignCert treats as none.
    if (code == 0) keepTimeStamp({stamp.token, stamp.length});
    lock.unlock();  // a responder may keep us waiting
    // For an embedded signature with validation data, the status is that of adding them. The
    // signed file is already at outputFile then, so an error here does not mean that there is no
    // signature.
    if (code == 0 && descriptor->isEmbeddedSignature() && IsAddDSSInformationToPDF())
        return addValidationData({outputFile, *certificate, session, signingTime});
    return status(scope.result(code));
}

CSignatureStatus CSignatureProvider::TimestampDocument(const wxString& inputFile, const wxString& outputFile,
                                                       const CSignatureDescriptor* descriptor) {
    const std::lock_guard lock(signingLock());
    platform::LogScope scope(logger, "TimestampDocument", platform::LogLevel::info);
    keepTimeStamp({});
    const std::string input = text::path(inputFile);
    const std::string output = text::path(outputFile);
    // The token is written to the output, so the same path for both would replace the document by
    // its time stamp.
    if (platform::isSameFile(input, output)) return status(SAME_FILE);
    const auto function = m_sslActive ? apiSSL().GetTimestampRFC3161SSL : api().GetTimestampRFC3161;
    if (!descriptor || !function) return status(Job::missing("GetTimestampRFC3161"));
    const auto data = platform::readFile(input);
    // The API takes the size in 32 bits, so 4294967295 octets are the most; a larger size would be
    // cut by the cast below.
    if (!data || data->size() > UINT32_MAX) return status(INPUT_FILE);

    platform::Bytes token(cordelapi_room::timestampToken);
    platform::Bytes response(cordelapi_room::timestampResponse);
    // Starts with the size of the room, while the length of the response starts with 0; after the
    // call it is the length of the token.
    auto tokenLength = uint32_t(token.size());
    uint32_t responseLength = 0;
    int code = guarded(logger, input, [&] {
        return function(
            data->data(), uint32_t(data->size()), text::latin1(descriptor->getTimestampURL()).c_str(),
            descriptor->getSignatureHashAlgo(), token.data(), &tokenLength, response.data(), &responseLength);
    });
    // Cuts the room down to the token itself, or to nothing after an error, before it is written
    // and kept.
    token.resize(code == 0 ? tokenLength : 0);
    // A failed write becomes the code of the call, and so the token is not kept either.
    if (code == 0 && !platform::writeFile(output, token)) code = OUTPUT_FILE;
    if (code == 0) keepTimeStamp(token);
    return status(scope.result(code));
}

// Puts a new constant copy in place of the old one and never changes a token already stored. A
// reader that has loaded the earlier pointer can go on using it.
void CSignatureProvider::keepTimeStamp(platform::ByteView token) {
    m_timeStamp = std::make_shared<const platform::Bytes>(token.begin(), token.end());
}

// Loads the pointer once and works on that token, even if a new signature replaces it meanwhile.
// Null means that there is no token, that it is empty, or that its content is no time stamp.
std::shared_ptr<const CCertRaw> CSignatureProvider::GetTimeStampSignCert() const {
    const auto token = m_timeStamp.load();
    if (!token || token->empty()) return nullptr;
    const CPkcs7info stamp(*token, m_sslActive, getCApath());
    return stamp.isTimeStamp() ? stamp.getSignerCert() : nullptr;
}

CSignatureStatus CSignatureProvider::SignHash(const CSignHashInput& input, const CCertRaw& certificate,
                                              CSignHashResult& result, const CSignSession* session) {
    const std::lock_guard lock(signingLock());
    // Without the SSL flavour the function is null, and signRaw answers NOT_AVAILABLE without
    // touching the key or the result.
    const auto function = m_sslActive ? apiSSL().SignHashRawSSL : nullptr;
    return status(signRaw("SignHashRawSSL", function, input, certificate, handleOf(session), result));
}

// Differs from SignHash only in the function called; the input's data, algorithm and padding are
// passed on in the same way.
CSignatureStatus CSignatureProvider::SignData(const CSignHashInput& input, const CCertRaw& certificate,
                                              CSignHashResult& result, const CSignSession* session) {
    const std::lock_guard lock(signingLock());
    const auto function = m_sslActive ? apiSSL().SignDataRawSSL : nullptr;
    return status(signRaw("SignDataRawSSL", function, input, certificate, handleOf(session), result));
}

// Uses rawOperation directly, as decryption takes no algorithm or padding here. plain keeps its
// old content unless the call succeeds.
CSignatureStatus CSignatureProvider::RSADecrypt(platform::ByteView data, const CCertRaw& certificate,
                                                platform::Bytes& plain, const CSignSession* session) {
    const std::lock_guard lock(signingLock());
    const auto function = m_sslActive ? apiSSL().RSADecryptBlobSSL : nullptr;
    return status(rawOperation("RSADecryptBlobSSL", function, data, certificate, handleOf(session), plain));
}

bool CSignatureProvider::ConvertImage(const wxString& imageFile, const wxString& pdfFile) {
    const std::lock_guard lock(signingLock());
    platform::LogScope scope(logger, "ConvertImage", platform::LogLevel::info);
    const std::string image = text::path(imageFile);
    // Only a code of 0 counts as success; the number of an error goes to the scope, and the caller
    // learns no more than false.
    return scope.result(guarded(logger, image, [&] {
        return callOr(-1, api().Image2Pdf, image.c_str(), text::path(pdfFile).c_str());
    })) == 0;
}

}
