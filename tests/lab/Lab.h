// The surroundings of a signing server for tests: certificates, a certificate store, a time-stamp authority,
// an OCSP responder and revocation lists, all served by openssl, and programs that judge what was signed.
// Made when first asked for, once for each test program, in a folder of its own, gone at its end.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

#include "platform/Bytes.h"
#include "tests/lab/HttpServer.h"
#include "tests/lab/Run.h"

namespace lab {

// The positions of the signers in the store "MY". The key of `pin` is encrypted.
enum Signer : int { rsa, p256, p384, p521, expired, revoked, pin };
inline constexpr const char* pinText = "1234";

// Of the processor, for tests of what something costs. Sanitizers make it slower.
#ifdef __SANITIZE_ADDRESS__
inline constexpr std::clock_t second = 10 * CLOCKS_PER_SEC;
#else
inline constexpr std::clock_t second = CLOCKS_PER_SEC;
#endif

class Lab {
public:
    Lab();
    ~Lab();
    Lab(const Lab&) = delete;

    // Files as make-ca.sh names them: "rsa.pem", "root.pem", "ca.crl"; also a place for a test's own files.
    std::filesystem::path file(const std::string& name) const { return folder_ / name; }
    platform::Bytes der(const std::string& name) const;  // the certificate "rsa", "ca", "root" ...
    std::filesystem::path store() const { return folder_ / "store"; }  // what $QUILLMARK_STORE names

    std::string tsaUrl() const { return server.url("/tsa"); }
    std::atomic<bool> tsaWorks = true;  // else it answers 503
    std::string ocspUrl() const { return server.url("/ocsp"); }
    std::string crlUrl() const { return server.url("/ca.crl"); }

    // A key file (PKCS#12) of this name: the signer "rsa", "p256" ... or, with options for openssl's -newkey,
    // a new one below "ca". `more` are further arguments for openssl pkcs12.
    std::filesystem::path pkcs12(const std::string& name, const std::vector<std::string>& newKey = {},
                                 const std::vector<std::string>& more = {});
    static constexpr const char* pkcs12Password = "Schlüssel";

    std::filesystem::path nssFolder();  // for pdfsig: whom it trusts, and the key "rsa" to sign with
    std::filesystem::path deMail(const std::string& name);  // what demail.py makes, when first asked for

    HttpServer server;  // free for more paths

    // For such paths: what `openssl ts` or `openssl ocsp` answers. The command ends before the request's
    // name.
    std::string reply(const Request&, const std::vector<std::string>& command);

private:
    std::filesystem::path folder_;
    std::mutex mutex_;
    int replies_ = 0;
};

// The laboratory of this test program. Points $QUILLMARK_STORE at its store.
Lab& get();

platform::Bytes readFile(const std::filesystem::path&);
void writeFile(const std::filesystem::path&, platform::ByteView);

// What other people's programs say. `more` are further arguments for openssl, such as -cades.
using testing::AssertionResult;
AssertionResult cmsVerifies(const std::filesystem::path& message, const std::filesystem::path& content = {},
                            const std::vector<std::string>& more = {});
AssertionResult tokenVerifies(const std::filesystem::path& token, const std::filesystem::path& data);
// Whether the first signature of a CMS message has a time stamp, and it belongs to this signature.
AssertionResult isTimestamped(platform::ByteView message);
AssertionResult isPdfTimestamped(const std::filesystem::path& pdf);
AssertionResult pdfSignaturesValid(const std::filesystem::path& pdf, int signatures = 1);
// The last signature as a CMS message over what it covers.
AssertionResult pdfMessageVerifies(const std::filesystem::path& pdf);
// The same, and that it covers the whole file. By openssl's library: for many files, since programs take
// their time.
AssertionResult pdfWholeAndSigned(const std::filesystem::path& pdf);
AssertionResult pdfSound(const std::filesystem::path& pdf);

}
