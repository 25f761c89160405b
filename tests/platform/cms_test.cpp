/*
 * Checks the reading of CMS messages and the sealing and opening of envelopes by taking turns with
 * the openssl program: what openssl signs or encrypts is read here, and what is sealed here is
 * decrypted by openssl. Messages pass between both through files in the lab's folder. Damaged
 * messages are made by cutting or overwriting bytes of good ones, and reading them must end
 * without a crash. Unsealing uses the lab's own keys and must not ask for a PIN that it doesn't
 * need.
 */
#include "platform/Cms.h"

#include "platform/Files.h"
#include "platform/Prompt.h"
#include "tests/lab/Lab.h"

using namespace platform;

namespace {

const std::string text(5000, 't');

// A message that openssl signs; `how` are its further arguments.
Bytes signedBy(const std::string& signer, const std::vector<std::string>& how) {
    lab::Lab& lab = lab::get();
    writeFile(lab.file("text"), bytesOf(text));
    std::vector<std::string> command = {"openssl",  "cms",
                                        "-sign",    "-binary",
                                        "-in",      lab.file("text"),
                                        "-signer",  lab.file(signer + ".pem"),
                                        "-inkey",   lab.file(signer + ".key"),
                                        "-outform", "DER",
                                        "-out",     lab.file("message")};
    // Further arguments come last, so a second -signer and -inkey add another signer to the same
    // message.
    command.insert(command.end(), how.begin(), how.end());
    EXPECT_EQ(lab::run(command).code, 0);
    return readFile(lab.file("message")).value();
}

}

TEST(Cms, ReadsSignedMessages) {
    lab::Lab& lab = lab::get();
    struct Case {
        const char* signer;
        std::vector<std::string> how;
        const char* signature;
    };
    for (const Case& c : std::vector<Case>{
             {"rsa", {"-nodetach"}, "1.2.840.113549.1.1.1"},
             {"rsa",
              {"-nodetach", "-keyopt", "rsa_padding_mode:pss", "-keyopt", "rsa_pss_saltlen:digest"},
              "1.2.840.113549.1.1.10"},
             {"p521", {"-nodetach", "-md", "sha512"}, "1.2.840.10045.4.3.4"},
             {"p256", {"-nodetach", "-noattr"}, "1.2.840.10045.4.3.2"},
             {"p384", {"-nodetach", "-keyid", "-certfile", lab.file("ca.pem")}, "1.2.840.10045.4.3.2"},
             {"rsa", {"-nodetach", "-stream", "-indef"}, "1.2.840.113549.1.1.1"}}) {
        SCOPED_TRACE(c.signer + (" " + c.how.back()));
        Bytes bytes = signedBy(c.signer, c.how);
        bytes.resize(bytes.size() + 100);  // as a reserved place in a document ends
        auto message = readCms(bytes);
        ASSERT_TRUE(message);
        EXPECT_EQ(message->contentType, "1.2.840.113549.1.7.1");
        EXPECT_EQ(textOf(message->content.value()), text);
        ASSERT_EQ(message->signers.size(), 1u);
        // For ECDSA the OID names the hash too: 1.2.840.10045.4.3.2 is with SHA-256, ending in 4
        // with SHA-512. The plain RSA one is that of the key and says nothing about the hash.
        EXPECT_EQ(message->signers[0].signatureOid, c.signature);
        // In the case with ca.pem the message has two certificates, and the signer is named by key
        // identifier. The right one has to be chosen, not simply the first.
        ByteView cert = signerCertificate(*message, 0);
        EXPECT_EQ(Bytes(cert.begin(), cert.end()), lab.der(c.signer));
    }
    Bytes detached = signedBy("rsa", {"-signer", lab.file("p256.pem"), "-inkey", lab.file("p256.key")});
    auto message = readCms(detached);
    ASSERT_TRUE(message);
    // Without -nodetach the text isn't in the message. That is different from an empty text, so
    // content has no value.
    EXPECT_FALSE(message->content);
    EXPECT_EQ(message->signers.size(), 2u);
    EXPECT_EQ(message->certificates.size(), 2u);
    EXPECT_EQ(message->signers[1].signedAttributes.size(), 4u);

    // Beside what is no certificate, and a signer whose issuer can't be read
    const Bytes nothing = {0x30, 0}, unreadable = {0x30, 2, 5, 0};
    message->certificates.insert(message->certificates.begin(), nothing);
    message->signers.push_back(message->signers[0]);
    // A copy of the first signer that differs in nothing but its issuer, so that no certificate
    // can match.
    message->signers.back().id.issuer = unreadable;
    std::vector<Bytes> found;
    for (ByteView each : signerCertificates(*message)) found.emplace_back(each.begin(), each.end());
    // One entry for each signer, in their order and empty where there is no certificate. The p256
    // signer comes before rsa although it was given second, because DER sorts a set by its
    // encoding.
    EXPECT_EQ(found, (std::vector<Bytes>{lab.der("p256"), lab.der("rsa"), {}}));

    // Each beginning of the message, from no bytes to all but the last, has to be refused.
    for (size_t n = 0; n < detached.size(); n++) EXPECT_FALSE(readCms(ByteView(detached).first(n)));
    for (size_t n = 0; n < detached.size(); n++) {  // nothing to expect but that it ends
        Bytes odd = detached;
        // As a length, 0x80 means that the end is marked later, which sends a reader looking for
        // an end that may not come.
        odd[n] = 0x80;
        if (auto read = readCms(odd)) signerCertificate(*read, 0);
    }
    // An envelope with a recipient that is cut short
    const uint8_t cut[] = {0x30, 29, 6, 9, 0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 1, 7,    3, 0xA0, 16, 0x30,
                           14,   2,  1, 0, 0x31, 7,    0xA1, 5,    2,    1,    3, 0xA0, 5, 0x30, 0};
    // The envelope can still be read; just the recipient that is cut short is left out.
    EXPECT_TRUE(readCms(cut)->recipients.empty());
}

TEST(Cms, SealsForOthersAndUnsealsWithOwnKeys) {
    lab::Lab& lab = lab::get();
    auto envelope = seal({lab.der("rsa"), lab.der("p256")}, bytesOf(text));
    ASSERT_TRUE(envelope);
    EXPECT_EQ(readCms(*envelope)->recipients.size(), 2u);
    writeFile(lab.file("envelope"), *envelope);
    // Each recipient can open the envelope with his own key alone.
    for (std::string name : {"rsa", "p256"}) {
        EXPECT_EQ(
            lab::run({"openssl", "cms", "-decrypt", "-binary", "-inform", "DER", "-in", lab.file("envelope"),
                      "-recip", lab.file(name + ".pem"), "-inkey", lab.file(name + ".key")})
                .text,
            text);
    }
    // The key of `pin` is not asked for, since it is no recipient's.
    setSecretPrompt([](const std::string&) -> std::optional<std::string> {
        ADD_FAILURE() << "asked for a PIN";
        return {};
    });
    EXPECT_EQ(unseal(*envelope), Bytes(text.begin(), text.end()));
    // "-binary" is merely given twice and leaves openssl's usual way to name a recipient, by
    // issuer and serial number. "-keyid" names the key instead, and unseal has to find p384 by
    // either.
    for (const char* naming : {"-binary", "-keyid"}) {
        lab::run({"openssl", "cms", "-encrypt", "-binary", naming, "-in", lab.file("text"), "-outform", "DER",
                  "-aes256", "-out", lab.file("envelope"), lab.file("p384.pem")});
        EXPECT_EQ(unseal(readFile(lab.file("envelope")).value()), Bytes(text.begin(), text.end())) << naming;
    }
    // Sealing needs just the certificate, so it works for "ca", but unseal finds no key for it.
    EXPECT_FALSE(unseal(seal({lab.der("ca")}, bytesOf(text)).value()));
    // A recipient that is no certificate makes the whole sealing fail.
    EXPECT_FALSE(seal({Bytes{1, 2, 3}}, bytesOf(text)));
    // Otherwise the prompt would report a failure in later tests that do need the PIN.
    setSecretPrompt({});
}
