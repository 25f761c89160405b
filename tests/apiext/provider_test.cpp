/*
 * Drives the signature provider through whole jobs against the lab, which supplies the certificate
 * store, key files, a time-stamp server and responders. The fixture loads the error catalogue,
 * attaches it and lists the store; tests then change settings on their own provider, open a
 * session and sign, often through the helper sign(). Results are checked with tools such as
 * openssl, qpdf and pdftotext, not only by the returned status. The lab is shared between tests,
 * so what a test adds to its store has to be removed again.
 */
#include <gtest/gtest.h>

#include <sys/resource.h>

#include <thread>
#include <utility>

#include "apiext/src/CryptProvider.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "platform/Files.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

using namespace cordelapi;
using namespace cordelapi::core;

namespace {

class Provider : public testing::Test {
protected:
    Provider() {
        // The result isn't used: the lab has to be there before the certificates are listed,
        // because the store is the lab's.
        lab::get();
        m_codes.Initialize("resources/ERRORCODES-EN.xml");
        m_provider.AttachErrorCodeResolver(&m_codes);
        m_certificates = m_provider.GetCertificates(false);
    }

    // The index is the position in the current list, and at() throws when there is no such entry.
    // The pointer is borrowed from m_certificates, so it must not be used after that list is
    // replaced or cleared.
    const CCertRaw* signer(lab::Signer index) { return m_certificates.at(size_t(index)).get(); }

    wxString document(const std::string& name, std::string_view content = "a document") {
        lab::writeFile(lab::get().file(name), platform::bytesOf(content));
        return path(name);
    }
    static wxString path(const std::string& name) { return text::fromUtf8(lab::get().file(name).string()); }

    // Signs with hash algorithm 1 and a session of its own, which ends on return. The time-stamp
    // address is set for each kind, but only kinds with TIMESTAMPED ask the server. Whether the
    // session has opened isn't checked here, so a test sees only what SignDocument makes of it.
    CSignatureStatus sign(const wxString& input, const wxString& output, int kind,
                          lab::Signer index = lab::rsa) {
        CSignatureDescriptor descriptor;
        descriptor.setProperties(kind);
        descriptor.setSignatureHashAlgo(1);
        descriptor.setTimestampURL(lab::get().tsaUrl());
        const auto session = m_provider.OpenSignSession(signer(index), "");
        return m_provider.SignDocument(input, output, &descriptor, signer(index), session.get());
    }

    // Declared before the provider and so destroyed after it, because the provider is given a
    // pointer to it.
    XMLErrorCodeResolver m_codes;
    CSignatureProvider m_provider;
    CCertRaw::List m_certificates;
};

}

TEST_F(Provider, ListsTheStoreInItsOrder) {
    ASSERT_EQ(m_certificates.size(), 7u);
    EXPECT_EQ(signer(lab::rsa)->getDisplayname(), "Test Signer RSA");
    // The values of lab::Signer are the positions in the store, and the listed certificates carry
    // the same number as their ID.
    EXPECT_EQ(signer(lab::p256)->getCryptoApiID(), lab::p256);
    const auto found = m_provider.GetCertificate(signer(lab::p384)->getSerialNum());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->getCryptoApiID(), lab::p384);
    EXPECT_FALSE(m_provider.GetCertificate("no such number"));

    // A copy without the key is no other signer.
    const auto copy = lab::get().store() / "MY/rsa copy.crt";
    lab::writeFile(copy, lab::get().der("rsa"));
    EXPECT_EQ(m_provider.GetCertificates(false).size(), 7u);
    // The store outlives this test, and the others count on its seven certificates and their
    // order.
    std::filesystem::remove(copy);
}

TEST_F(Provider, SignsWithAKeyFile) {
    EXPECT_EQ(m_provider.GetSignCSPMode(), CSignatureProvider::CERTIFICATE_STORE);
    const auto keyFile = text::fromUtf8(lab::get().pkcs12("p256").string());
    // Setting a key file succeeds even with a wrong password. The password is tried later:
    // CheckP12File reports -1421, and the list of certificates stays empty.
    ASSERT_TRUE(m_provider.SetSignCSPMode_PKCS12File(keyFile, "wrong"));
    EXPECT_EQ(m_provider.CheckP12File().getErrorCode(), -1421);
    EXPECT_TRUE(m_provider.GetCertificates(false).empty());

    // The password can be corrected alone, without naming the file again.
    m_provider.setSoftcertPassword(text::fromUtf8(lab::Lab::pkcs12Password));
    EXPECT_TRUE(m_provider.CheckP12File().wasSuccesful());
    m_certificates = m_provider.GetCertificates(false);
    ASSERT_EQ(m_certificates.size(), 1u);
    EXPECT_EQ(m_certificates[0]->getSubject("commonName"), text::fromUtf8("Test Prüferin P-256"));
    EXPECT_TRUE(m_provider.GetCertificate(m_certificates[0]->getSerialNum()));
    // A key file lists one certificate, so its signer has index 0 whatever its place in the store,
    // and lab::p256 would be out of range.
    const auto key = lab::Signer(0);
    const auto file = [](const char* name) { return lab::get().file(name); };

    ASSERT_TRUE(
        sign(document("letter"), path("letter.p7s"), CSignatureDescriptor::TIMESTAMPED, key).wasSuccesful());
    EXPECT_TRUE(lab::cmsVerifies(file("letter.p7s"), file("letter"), {"-cades"}));
    EXPECT_TRUE(lab::isTimestamped(lab::readFile(file("letter.p7s"))));

    ASSERT_EQ(
        lab::run({"openssl", "dgst", "-sha256", "-binary", "-out", file("digest"), file("letter")}).code, 0);
    // In this kind the input file is taken as the finished hash and isn't hashed again, which is
    // why openssl can check the signature with the digest file as its input.
    ASSERT_TRUE(sign(path("digest"), path("digest.sig"), CSignatureDescriptor::DIGEST, key).wasSuccesful());
    EXPECT_EQ(lab::run({"openssl", "pkeyutl", "-verify", "-certin", "-inkey", file("p256.pem"), "-in",
                        file("digest"), "-sigfile", file("digest.sig"), "-pkeyopt", "digest:sha256"})
                  .code,
              0);
    // The letter has 10 octets and a SHA-256 digest has 32, so it can't be signed as one.
    EXPECT_EQ(sign(path("letter"), path("none.sig"), CSignatureDescriptor::DIGEST, key).getErrorCode(),
              CSignatureStatus::NOT_AVAILABLE);

    m_provider.SetAddDSSInformationToPDF(true);
    EXPECT_EQ(sign(document("page.pdf", lab::onePagePdf("page")), path("proven.pdf"),
                   CSignatureDescriptor::PDF | CSignatureDescriptor::TIMESTAMPED, key)
                  .getErrorCode(),
              0);
    EXPECT_TRUE(lab::pdfSignaturesValid(file("proven.pdf")));
    // After a signature with a time stamp, the provider holds the certificate of the server that
    // issued it.
    ASSERT_TRUE(m_provider.GetTimeStampSignCert());
    EXPECT_EQ(m_provider.GetTimeStampSignCert()->getDisplayname(), "Test Tsa");

    const auto session = m_provider.OpenSignSession(m_certificates[0].get(), "");
    CSignHashResult result;
    EXPECT_TRUE(
        m_provider.SignData({platform::bytesOf("data"), 1, 0}, *m_certificates[0], result, session.get())
            .wasSuccesful());
    EXPECT_FALSE(result.GetSignatureData().empty());
    // The signer has a P-256 key, which can sign but can't undo RSA encryption, so the call has to
    // report failure.
    platform::Bytes plain;
    EXPECT_FALSE(m_provider.RSADecrypt(result.GetSignatureData(), *m_certificates[0], plain, session.get())
                     .wasSuccesful());
}

TEST_F(Provider, OpensNoKeyOfAnotherCertificate) {
    const auto renewed = lab::get().pkcs12("rsa"), keyFile = lab::get().file("replaced.p12");
    std::filesystem::copy(lab::get().pkcs12("p256"), keyFile);
    ASSERT_TRUE(
        m_provider.SetSignCSPMode_PKCS12File(path("replaced.p12"), text::fromUtf8(lab::Lab::pkcs12Password)));
    m_certificates = m_provider.GetCertificates(false);
    EXPECT_TRUE(m_provider.OpenSignSession(signer(lab::Signer(0)), "")->isSessionOpen());
    // The path stays the same, but the file now holds the RSA key while the list still has the
    // P-256 certificate. The key must therefore be compared with the certificate when a session
    // opens, or signatures would not fit the certificate beside them.
    std::filesystem::copy(renewed, keyFile, std::filesystem::copy_options::overwrite_existing);
    // A refused session is still an object, closed and with an error code, not a null pointer.
    const auto session = m_provider.OpenSignSession(signer(lab::Signer(0)), "");
    EXPECT_FALSE(session->isSessionOpen());
    EXPECT_EQ(session->getErrorCode(), -28);
}

// Never "the connection to the key is lost", which would make a server look for it and end.
TEST_F(Provider, TellsKeysThatDontSignWithAHashAlgorithm) {
    constexpr int ripemd160 = 4, unfit = -300;
    const CCertRaw* curve = signer(lab::p256);
    const auto session = m_provider.OpenSignSession(curve, "");
    ASSERT_TRUE(session->isSessionOpen());
    CSignatureDescriptor detached;
    // Here the algorithm comes from the descriptor, so the session opens and the refusal comes
    // with the document.
    detached.setSignatureHashAlgo(ripemd160);
    EXPECT_EQ(m_provider.SignDocument(document("letter"), path("none.p7s"), &detached, curve, session.get())
                  .getErrorCode(),
              unfit);
    // Set on the provider, the algorithm is known earlier, and the session itself is refused with
    // the same code. The RSA signer opens under the same setting, so it is the kind of key that
    // decides.
    m_provider.setSignHashAlgo(ripemd160);
    EXPECT_EQ(m_provider.OpenSignSession(curve, "")->getErrorCode(), unfit);
    EXPECT_TRUE(m_provider.OpenSignSession(signer(lab::rsa), "")->isSessionOpen());
}

TEST_F(Provider, SessionsCarryTheChainThatWasAskedFor) {
    // No certificate gives a closed session, which callers can ask for its state without a check
    // for null.
    EXPECT_FALSE(m_provider.OpenSignSession(nullptr, "")->isSessionOpen());
    m_provider.SetAddCertChainToSignature(true);
    auto session = m_provider.OpenSignSessionSilent(signer(lab::rsa), "", "");
    EXPECT_TRUE(session->isSessionOpen());
    // The two certificates are the authorities above the signer.
    EXPECT_EQ(session->getCertificateChainListSize(), 2);
    m_certificates.clear();  // a session must not need its certificate to close
    // The session is handed over with the call, and 0 reports that it closed without an error.
    EXPECT_EQ(m_provider.CloseSignSession(std::move(session)), 0);
}

TEST_F(Provider, TakesAuthoritiesFromTheConfiguredFolder) {
    const auto folder = lab::get().file("authorities");
    std::filesystem::create_directory(folder);
    m_provider.SetAddCertChainToSignature(true);
    // From here on this folder replaces the store as the source of authorities, and it starts out
    // empty.
    m_provider.setCApath(path("authorities"));
    // The value -1 keeps a session that didn't open apart from an open one with an empty chain,
    // which would give 0.
    const auto chain = [&] {
        const auto session = m_provider.OpenSignSessionSilent(signer(lab::rsa), "", "");
        return session->isSessionOpen() ? session->getCertificateChainListSize() : -1;
    };
    m_provider.SetAddDSSInformationToPDF(true);
    const wxString page = document("page.pdf", lab::onePagePdf("Hello"));
    const auto proven = [&] {
        return sign(page, path("proven.pdf"), CSignatureDescriptor::PDF).wasSuccesful();
    };
    // Although the store has them.
    EXPECT_EQ(chain(), -1);
    EXPECT_FALSE(proven());
    // Both authorities are copied, since the chain from the signer up to the root needs the two of
    // them.
    for (const char* authority : {"ca.pem", "root.pem"})
        std::filesystem::copy(lab::get().file(authority), folder / authority);
    EXPECT_EQ(chain(), 2);
    EXPECT_TRUE(proven());
}

TEST_F(Provider, SignsFilesDetachedAndEnveloped) {
    // Names as people give them, and a process without a locale.
    const wxString input = document("Prüfung 'A' & \"B\".txt");
    const std::string content = text::path(input);
    const auto detached = sign(input, path("Größe.p7s"), CSignatureDescriptor::DETACHED);
    EXPECT_EQ(detached.getErrorCode(), 0) << text::utf8(detached.getErrorDescription());
    EXPECT_TRUE(lab::cmsVerifies(lab::get().file("Größe.p7s"), content));
    EXPECT_TRUE(sign(input, path("b.p7m"), CSignatureDescriptor::ENVELOPED, lab::p256).wasSuccesful());
    // An enveloped signature contains its document, so the check needs no second file, unlike the
    // detached one above.
    EXPECT_TRUE(lab::cmsVerifies(lab::get().file("b.p7m")));
}

TEST_F(Provider, SignsPdfDocumentsWithAllTheirTexts) {
    const wxString input = document("page.pdf", lab::onePagePdf("Hello"));

    CSignatureFormFieldElement line;
    line.setContent("SIG:DATEUTC");
    line.setWidth(200);
    line.setHeight(20);
    CSignatureFormField fields;
    fields.addElement(&line);
    fields.setSignature(&line);
    // The same object is filled anew for the second line, so the test relies on addElement and
    // setSignature having taken its values at the time of the call.
    line.setContent("SIG:LOCATION");
    line.setYPosition(25);
    fields.addElement(&line);
    CSignatureDescriptor descriptor;
    descriptor.setSignatureHashAlgo(1);
    descriptor.setReason(wxString::FromUTF8("Prüfung"));
    descriptor.setLocation(wxString::FromUTF8("Groß–Gerau\nOst"));  // in single octets it could be UTF-8
    descriptor.setContactInfo("help desk");
    descriptor.setTimestampURL(lab::get().tsaUrl());
    descriptor.setFormfields(&fields);
    descriptor.setFormfieldOrigin(1, 50, 50, 200, 50);

    const auto output = lab::get().file("signed.pdf");
    const auto session = m_provider.OpenSignSession(signer(lab::p256), "");
    // Visible and invisible, without and with a time stamp.
    for (int kind : {1, 3, 5, 7}) {
        descriptor.setProperties(kind);
        const auto status =
            m_provider.SignDocument(input, path("signed.pdf"), &descriptor, signer(lab::p256), session.get());
        ASSERT_EQ(status.getErrorCode(), 0) << kind << " " << text::utf8(status.getErrorDescription());
        EXPECT_TRUE(lab::pdfSignaturesValid(output)) << kind;
        EXPECT_TRUE(lab::pdfSound(output)) << kind;
        const platform::Bytes bytes = lab::readFile(output);
        const std::string_view pdf(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        // The literals are split after \xFC because a hex escape takes in all hex digits that
        // follow, and the f of the next letters is one. The location is expected as UTF-16 with
        // its mark feff, where 2013 is the dash and 000a the line break.
        for (const char* entry :
             {"(Pr\xFC"
              "fung)",
              "<feff00470072006f00df201300470065007200610075000a004f00730074>", "(help desk)",
              "(Test Pr\xFC"
              "ferin P-256)"}) {
            EXPECT_NE(pdf.find(entry), pdf.npos) << kind << " " << entry;
        }
        const std::string page = lab::run({"pdftotext", output, "-"}).text;
        // The location is always in the signature's entries, but its text is drawn on the page
        // only for a visible signature. The line break in it comes out as a space.
        EXPECT_EQ(page.find("Groß–Gerau Ost") != page.npos, (kind & CSignatureDescriptor::VISIBLE) != 0)
            << page;
    }
}

// Certificates and answers of responders travel with the document.
TEST_F(Provider, SignedPdfsCarryTheirProof) {
    const wxString input = document("page.pdf", lab::onePagePdf("Hello"));
    const std::string output = lab::get().file("proven.pdf").string();
    m_provider.SetAddDSSInformationToPDF(true);
    m_provider.SetAddCACertDSSInformationToPDF(true);
    const int stamped = CSignatureDescriptor::PDF | CSignatureDescriptor::TIMESTAMPED;
    const auto status = sign(input, path("proven.pdf"), stamped);
    ASSERT_EQ(status.getErrorCode(), 0) << text::utf8(status.getErrorDescription());
    EXPECT_TRUE(lab::pdfSignaturesValid(output));

    // What the store holds, read by others: the first object of each list.
    const std::string json = lab::run({"qpdf", "--json", output}).text;
    // Finds the name of the list, then the next bracket and the first quoted entry after it. An
    // entry such as "12 0 R" is cut at its first space, which leaves the object number 12 for
    // qpdf. The decoded stream goes to one file that each call overwrites, so a result must be
    // used before the next call.
    const auto stream = [&](const std::string& list) {
        const size_t at = json.find('"', json.find('[', json.find(list))) + 1;
        const std::string number = json.substr(at, json.find(' ', at) - at);
        const std::string content =
            lab::run({"qpdf", "--show-object=" + number, "--filtered-stream-data", output}).text;
        lab::writeFile(lab::get().file("stored"), platform::bytesOf(content));
        return lab::get().file("stored").string();
    };
    EXPECT_EQ(lab::run({"openssl", "x509", "-noout", "-in", stream("/Certs")}).code, 0);
    const auto answer = lab::run({"openssl", "ocsp", "-noverify", "-respin", stream("/OCSPs"), "-text"});
    EXPECT_NE(answer.text.find("Cert Status: good"), std::string::npos) << answer.text;

    // The document is signed all the same, but it isn't what was asked for.
    const auto revoked = sign(input, path("revoked.pdf"), CSignatureDescriptor::PDF, lab::revoked);
    EXPECT_TRUE(CVerificationError::IscrlCheckFailed(revoked.getErrorCode()));
    EXPECT_TRUE(lab::pdfWholeAndSigned(lab::get().file("revoked.pdf")));
}

// A signer whose certificate is a moment old, below an authority that names a responder, too.
TEST_F(Provider, NoProofWithoutThatOfTheAuthority) {
    auto& lab = lab::get();
    const std::string url = lab.server.url();
    // The function issue makes a P-256 key and a certificate signed by the named authority, with
    // the given responder path and extensions. Both certificates get serial 5, so either index
    // file fits either of them; the two differ in the status, V for good and R for revoked. With
    // -e the script stops at the first command that fails, and the check below shows its output.
    const auto made = lab::run({"bash", "-ec",
                                "cd " + lab.file("").string() + R"(
        issue() {  # NAME AUTHORITY RESPONDER
            openssl req -config /dev/null -new -nodes -subj "/O=Test Lab/CN=$1" -newkey ec \
                -pkeyopt ec_paramgen_curve:P-256 -keyout $1.key -out $1.csr
            printf "$4\nauthorityInfoAccess=OCSP;URI:)" +
                                    url + R"($3\n" > $1.ext
            openssl x509 -req -in $1.csr -CA $2.pem -CAkey $2.key -set_serial 5 -extfile $1.ext -out $1.pem
        }
        issue new-ca root /of-root 'basicConstraints=critical,CA:true\nkeyUsage=keyCertSign,cRLSign'
        issue new-signer new-ca /of-new-ca 'keyUsage=digitalSignature'
        cp new-ca.pem store/CA
        printf 'V\t400101000000Z\t\t05\tunknown\t/CN=a\n' > good.txt
        printf 'R\t400101000000Z\t200101000000Z\t05\tunknown\t/CN=a\n' > bad.txt)"});
    ASSERT_EQ(made.code, 0) << made.text;
    const auto answerOf = [&](const std::string& authority, const std::string& known) {
        // The handler is called long after answerOf has returned, so it keeps its own copies of
        // the two names. The answer is made by openssl for the request at hand and signed with the
        // authority's own key.
        return [&lab, authority, known](const lab::Request& request) {
            const auto certificate = lab.file(authority + ".pem");
            return lab::Response{lab.reply(
                request, {"openssl", "ocsp", "-index", lab.file(known), "-CA", certificate, "-rsigner",
                          certificate, "-rkey", lab.file(authority + ".key"), "-ndays", "1", "-reqin"})};
        };
    };
    lab.server.on("/of-new-ca", answerOf("new-ca", "good.txt"));

    m_provider.SetSignCSPMode_PKCS12File(text::fromUtf8(lab.pkcs12("new-signer").string()),
                                         text::fromUtf8(lab::Lab::pkcs12Password));
    m_certificates = m_provider.GetCertificates(false);
    m_provider.SetAddDSSInformationToPDF(true);
    m_provider.SetAddCACertDSSInformationToPDF(true);
    const wxString page = document("page.pdf", lab::onePagePdf("Hello"));
    const auto signedWith = [&] {
        return uint32_t(
            sign(page, path("fresh.pdf"), CSignatureDescriptor::PDF, lab::Signer(0)).getErrorCode());
    };
    // The question about the signer is answered as good, but /of-root has no handler yet. The
    // missing answer about the authority alone is enough to make the result an error.
    EXPECT_EQ(signedWith(), CVerificationError::OCSP_COMM_ERROR);
    bool isBusy = true;  // and is asked again
    lab.server.on("/of-root", [&](const lab::Request& request) {
        // The exchange yields true once, so the first request gets the busy answer and the next
        // one a real answer. Only a second question can therefore lead to REVOKED.
        return std::exchange(isBusy, false) ? lab::Response{"\x30\x03\x0A\x01\x03"}
                                            : answerOf("root", "bad.txt")(request);
    });
    EXPECT_EQ(signedWith(), CVerificationError::REVOKED);
    // The new authority would otherwise stay in the store that later tests use.
    std::filesystem::remove(lab.store() / "CA/new-ca.pem");
}

// Time stamps and questions about certificates take one way, whatever kind of key signs.
TEST_F(Provider, LogsInToTheProxy) {
    auto& lab = lab::get();
    // The lab's server answers for itself when it is asked as a proxy.
    std::string asked;
    const std::string stamps = "http://tsa.invalid/", ocsp = lab.ocspUrl();
    for (const std::string& url : {stamps, ocsp})
        lab.server.on(url, [&](const lab::Request& request) {
            const bool hasLogin = request.headers.find("Basic dXNlcjpwQHNzOndvcmQ=") != std::string::npos;
            // A request without the expected login is noted with a question mark, which makes the
            // comparison with both fail.
            asked += request.path + (hasLogin ? " " : "? ");
            // The failing answer is intended: the test looks at the way the requests take, and so
            // both operations are expected not to succeed.
            return lab::Response{"no answer", 502};
        });
    const wxString page = document("page.pdf", lab::onePagePdf("Hello"));
    CSignatureDescriptor stamp;
    stamp.setTimestampURL(stamps);
    m_provider.SetAddDSSInformationToPDF(true);
    CProxySettings proxy;
    proxy.setActivated(true);
    proxy.setHost("127.0.0.1");
    proxy.setPort(lab.server.port());
    proxy.setUsername("user");
    proxy.setPassword("p@ss:word");
    const auto keyFile = text::fromUtf8(lab.pkcs12("rsa").string());
    const std::string both = stamps + " " + ocsp + " " + ocsp + " ";  // a responder is asked again
    for (const auto& [type, isInFile] : {std::pair{CProxySettings::BOTH, false},
                                         {CProxySettings::WINDOWS, false},
                                         {CProxySettings::BOTH, true},
                                         {CProxySettings::OPENSSL, true}}) {
        // Once set, the key file stays in use for the turns that follow, so the rows that sign
        // from the store have to come first. The list is read again because its certificates
        // depend on that mode.
        if (isInFile) m_provider.SetSignCSPMode_PKCS12File(keyFile, text::fromUtf8(lab::Lab::pkcs12Password));
        m_certificates = m_provider.GetCertificates(false);
        proxy.setProxyType(type);
        m_provider.SetProxySettings(&proxy);
        asked.clear();
        EXPECT_FALSE(m_provider.TimestampDocument(page, path("stamp"), &stamp).wasSuccesful());
        EXPECT_FALSE(sign(page, path("proven.pdf"), CSignatureDescriptor::PDF).wasSuccesful());
        // In each turn the time stamp accounts for the first request and the signature's proof for
        // the two to the responder.
        EXPECT_EQ(asked, both) << type << isInFile;
    }
    m_provider.SetProxySettings(nullptr);
}

TEST_F(Provider, RefusesWhatCannotBeSigned) {
    const wxString input = document("a.txt");
    const auto expired = sign(input, path("never.p7s"), CSignatureDescriptor::DETACHED, lab::expired);
    EXPECT_EQ(expired.getErrorCode(), 8002);
    EXPECT_EQ(expired.getSeverity(), 4);
    // The detail in brackets is German even though the fixture loads the English catalogue.
    EXPECT_TRUE(expired.getErrorDescription().Contains("[Das Zertifikat ist"));
    EXPECT_EQ(sign(input, path("never.p7s"), CSignatureDescriptor::DIGEST).getErrorCode(), 8003);
    CSignatureDescriptor stamped;  // by nobody
    stamped.setProperties(CSignatureDescriptor::TIMESTAMPED);
    const auto session = m_provider.OpenSignSession(signer(lab::rsa), "");
    EXPECT_EQ(m_provider.SignDocument(input, path("never.p7s"), &stamped, signer(lab::rsa), session.get())
                  .getErrorCode(),
              -91);
    EXPECT_EQ(sign(path("missing"), path("never.p7s"), CSignatureDescriptor::DETACHED).getErrorCode(), -1012);
    EXPECT_EQ(sign(document("empty", ""), path("never.p7s"), CSignatureDescriptor::DETACHED).getErrorCode(),
              -1025);
    // Each attempt above named this output, so its absence shows that none of the refusals left a
    // file behind.
    EXPECT_FALSE(std::filesystem::exists(lab::get().file("never.p7s")));
}

TEST_F(Provider, TimestampsAFile) {
    const wxString input = document("stamped.txt");
    CSignatureDescriptor descriptor;
    descriptor.setSignatureHashAlgo(1);
    descriptor.setTimestampURL(lab::get().tsaUrl());
    EXPECT_EQ(m_provider.TimestampDocument(input, path("stamped.tst"), &descriptor).getErrorCode(), 0);
    EXPECT_TRUE(lab::tokenVerifies(lab::get().file("stamped.tst"), lab::get().file("stamped.txt")));
    EXPECT_TRUE(m_provider.GetTimeStampSignCert());
    // Input and output may not be the same file, since writing the time stamp would replace the
    // document it belongs to.
    EXPECT_EQ(m_provider.TimestampDocument(input, input, &descriptor).getErrorCode(), -35);
    // The failed call also drops the certificate that the successful one had left, so a caller
    // can't take it for the result of the last call.
    EXPECT_FALSE(m_provider.GetTimeStampSignCert());
}

TEST_F(Provider, MessagesOpenForTheirRecipientsOnly) {
    CCryptProvider sender, receiver;
    EXPECT_EQ(sender.EncryptMessage(lab::rsa), CCryptProvider::NO_MESSAGE);
    sender.setMessage(platform::bytesOf("secret"));
    EXPECT_EQ(sender.EncryptMessage(99), CCryptProvider::NO_RECIPIENT);
    for (int time = 0; time < 2; ++time) {  // the message stays for further recipients
        ASSERT_EQ(sender.EncryptMessage(lab::rsa), 0);
        // The number stays 1 in the second round, so each encryption starts a new message for its
        // one recipient and doesn't add to the previous result.
        ASSERT_EQ(sender.getCipherCertNum(), 1);
        EXPECT_EQ(sender.getCipherCert(0)->getSerialNum(), signer(lab::rsa)->getSerialNum());
    }
    // Without an encrypted message there is nothing that a key could be found for, and the answer
    // is NO_KEY.
    EXPECT_EQ(receiver.DecryptMessage(), CCryptProvider::NO_KEY);
    receiver.setEncryptedMessage(sender.getEncryptedMessage());
    EXPECT_EQ(receiver.DecryptMessage(), 0);
    EXPECT_EQ(platform::textOf(receiver.getMessage()), "secret");
    // Decryption leaves the plain message in the receiver and clears the encrypted one.
    EXPECT_TRUE(receiver.getEncryptedMessage().empty());
}

// The address of the time-stamp server is a setting of the process: without the lock, documents of one thread
// would get the time stamps of another.
TEST_F(Provider, ThreadsDoNotMixTheirTimestamps) {
    const wxString input = document("threads.txt");
    // The server also counts the requests of earlier tests, so only the difference says something
    // about this one.
    const int before = lab::get().server.requests();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&, i] {
            // Threads 1 and 3 ask for time stamps and threads 0 and 2 don't. With five documents
            // each, that makes 2 times 5, or 10 requests. A lower or higher number means that a
            // setting has passed from one thread to another.
            const int kind = i % 2 ? CSignatureDescriptor::TIMESTAMPED : CSignatureDescriptor::DETACHED;
            for (int n = 0; n < 5; ++n) {
                EXPECT_TRUE(sign(input, path("thread" + std::to_string(i)), kind).wasSuccesful());
            }
        });
    }
    // Destroying the threads joins them. The number of requests is final only after that, and the
    // captured locals must outlive the threads.
    threads.clear();
    EXPECT_EQ(lab::get().server.requests() - before, 10);
}

// The numbers come from a small file beside the document, where others may write.
TEST_F(Provider, RemoteSignatureTakesNoMoreRoomThanWasPrepared) {
    const auto memory = [] {
        // The figure is the peak of resident memory, which Linux gives in kilobytes.
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024;  // MB
    };
    const wxString file = document("prepared.pdf", "some bytes");
    const auto before = memory();
    // The signature has 8 octets, but the size given beside it is 300'000'000. The call has to
    // fail before it fills a buffer of that size.
    EXPECT_FALSE(
        m_provider.SignDocumentRemoteComplete(file, platform::Bytes(8), 300'000'000, 3).wasSuccesful());
    // A filled buffer of that size would take about 286 MB, well above this limit, while ordinary
    // work stays far below it.
    EXPECT_LT(memory() - before, 100);
}
