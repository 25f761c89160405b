/*
 * Lets memory run out at one allocation after another within each listed call and fails if an
 * exception comes out. The global operator new is replaced by one that counts down untilFailure
 * and throws when it reaches 0. The test sets that counter, makes the call and moves the failure
 * further back until the call gets through without reaching it. What the calls return is not
 * examined.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <new>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"

// No exception leaves a flat function, wherever the memory runs out. Those that list folders are not asked:
// without memory the standard library ends the process there.

namespace {
// With 3, two allocations succeed, the third throws and later ones succeed again. Being per
// thread, it leaves other threads' allocations alone.
thread_local int untilFailure = 0;  // allocations; 0: none fails
}

void* operator new(size_t size) {
    if (untilFailure > 0 && --untilFailure == 0) throw std::bad_alloc();
    // malloc may return null for a size of 0, which would look like a lack of memory.
    if (void* block = std::malloc(size ? size : 1)) return block;
    throw std::bad_alloc();
}
// Has to match the replaced operator new, whose blocks come from malloc.
void operator delete(void* block) noexcept {
    std::free(block);
}
void operator delete(void* block, size_t) noexcept {
    std::free(block);
}

using Call = std::pair<const char*, std::function<void()>>;
// Keeps the expression's text as the name for failure messages. The lambda refers to the test's
// local variables, so it must not outlive them.
#define CALL(...) Call(#__VA_ARGS__, [&] { (void)(__VA_ARGS__); })

TEST(Exceptions, StayInside) {
    const auto path = [](const char* name) { return lab::get().file(name).string(); };
    const std::string letter = path("letter"), signature = path("letter.p7s");
    lab::writeFile(letter, platform::bytesOf("a letter of some length, longer than short texts"));
    ASSERT_EQ(SignDocumentEnveloped2008(letter.c_str(), signature.c_str(), lab::rsa, nullptr, 1, nullptr, 0),
              0);
    const auto certificate = lab::get().der("rsa"), message = lab::readFile(signature);
    const unsigned char *const c = certificate.data(), *const m = message.data();
    const auto cs = static_cast<uint32_t>(certificate.size()), ms = static_cast<uint32_t>(message.size());
    platform::Bytes room(100'000);
    unsigned char* out = room.data();
    uint32_t length = 0;
    int number = 0;
    char report[3 * cordelapi_room::report];
    timeb time{};

    const Call calls[] = {
        CALL(CERT_getSubject(c, cs)),
        CALL(CERT_getExtensionValue(c, cs, 0)),
        CALL(CERT_getNotBefore(c, cs)),
        CALL(CERT_getFingerprint(c, cs, 1)),
        CALL(CERT_checkCertSignature(c, cs, c, cs)),
        CALL(ASN1_getOIDDescr("2.5.4.3")),
        CALL(CertStore_EncryptMsg(c, cs, c, cs, out, &length)),
        CALL(PKCS7_GetVersion(m, ms)),
        CALL(PKCS7_GetCertNum(m, ms)),
        CALL(PKCS7_GetCert(m, ms, 0, &out, &length)),
        CALL(PKCS7_GetData(m, ms, nullptr, &length)),
        CALL(PKCS7_GetHashAlgo(m, ms, 0, &length)),
        CALL(PKCS7_GetHashValue(m, ms, &length)),
        CALL(PKCS7_GetSigningTime(m, ms)),
        CALL(PKCS7_IsTimestamp(m, ms)),
        CALL(PKCS7_Verify(m, ms)),
        CALL(PKCS7_isPkcs7mFile(signature.c_str())),
        CALL(GetHashFromPKCS1Signature(c, 256, c, cs, &length, &number)),
        CALL(convertPDFTime("D:20260704120000+02'00'", &time)),
        CALL(setTsServerUrl("http://tsa.example.org/a/path/that/is/long")),
        CALL(setTsServerUrl(nullptr)),
        CALL(M_Deflate(m, ms, out, &length)),
        CALL(CheckDetachedSignature(letter.c_str(), signature.c_str(), 1, 0, nullptr, report)),
        CALL(getDeMailHeaderMap(letter.c_str())),
    };
    for (const auto& [name, call] : calls) {
        call();  // what is read once for all, such as folders, which the standard library can't without
                 // memory
        bool wentWrong = true;
        // Tries each allocation up to the 8th, then goes on in growing steps: 10, 12, 14, 16, 19.
        for (int allocation = 1; wentWrong; allocation += 1 + allocation / 8) {
            untilFailure = allocation;
            try {
                call();
            } catch (...) {
                // Disarmed first, since reporting the failure allocates memory itself.
                untilFailure = 0;
                ADD_FAILURE() << name << " throws";
                break;
            }
            // Reads what is left and disarms the counter in one step. 0 means that an allocation
            // failed; a call with 5 allocations leaves 1 of 6, which ends the loop.
            wentWrong = std::exchange(untilFailure, 0) == 0;
        }
    }
}
