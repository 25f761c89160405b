/*
 * Tries keys and certificate stores on the lab's certificates and folders. A position such as
 * lab::rsa picks an entry: the store gives a certificate and its key at the same position, so what
 * the key signs can be verified with the certificate. Stores are read from folders, and the tests
 * add and delete files and open the store again to see the change. The secret prompt and the
 * unlocked keys outlive a store object, so a test that sets a prompt also takes it away.
 */
#include "platform/Certificates.h"
#include "platform/Chain.h"

#include <filesystem>
#include <thread>

#include "platform/Files.h"
#include "platform/Prompt.h"
#include "tests/lab/Lab.h"

using namespace platform;

namespace {

// The name is "My" here and "MY" elsewhere on purpose: a key unlocked through one spelling has to
// be unlocked through the other, as the PIN test checks.
std::shared_ptr<CertStore> my() {
    lab::get();
    return CertStore::open("My");
}

}

TEST(Keys, SignWhatTheirCertificatesVerify) {
    auto store = my();
    Bytes text = {'t', 'e', 'x', 't'};
    std::vector<std::pair<int, std::vector<Pad>>> signers = {{lab::rsa, {Pad::pkcs1, Pad::pss}},
                                                             {lab::p256, {Pad::ecdsa, Pad::ecdsaDer}},
                                                             {lab::p384, {Pad::ecdsa, Pad::ecdsaDer}},
                                                             {lab::p521, {Pad::ecdsa, Pad::ecdsaDer}}};
    for (const auto& [signer, pads] : signers) {
        auto key = store->key(signer);
        Bytes cert = *store->cert(signer);
        size_t size = certFacts(cert)->signatureSize;
        ASSERT_TRUE(key);
        for (Pad pad : pads) {
            // Runs from 0 up to and including md5, so it counts on md5 being the last value. An
            // algorithm added behind it would not be tried.
            for (int n = 0; n <= int(HashAlg::md5); n++) {
                HashAlg alg = HashAlg(n);
                SCOPED_TRACE(testing::Message()
                             << "signer " << signer << " pad " << int(pad) << " hash " << n);
                Bytes hash = digest(alg, text);
                auto signature = key->sign(pad, alg, hash);
                ASSERT_TRUE(signature);
                // In DER the two numbers of an ECDSA signature lose their leading zeros, so its
                // length varies from one signature to the next. The other forms have the fixed
                // size that certFacts tells.
                EXPECT_TRUE(pad == Pad::ecdsaDer || signature->size() == size);
                EXPECT_TRUE(verify(cert, pad, alg, hash, *signature));
                // With one bit of the hash changed the same signature has to fail, or verify would
                // accept anything.
                hash[0] ^= 1;
                EXPECT_FALSE(verify(cert, pad, alg, hash, *signature));
            }
        }
        // A padding that belongs to the other kind of key gives no signature rather than an
        // unusable one.
        Pad foreign = signer == lab::rsa ? Pad::ecdsa : Pad::pkcs1;
        EXPECT_FALSE(key->sign(foreign, HashAlg::sha256, digest(HashAlg::sha256, text)));
    }
    Bytes hash = digest(HashAlg::sha256, text);
    // Opening a PKCS #1 signature with the public key shows the padded block: 256 bytes for a key
    // of 2048 bits, the second being 1 for a signature, and the 32 bytes of the SHA-256 hash at
    // the very end.
    Bytes block = *PublicKey(*store->cert(lab::rsa))
                       .openRsa(*store->key(lab::rsa)->sign(Pad::pkcs1, HashAlg::sha256, hash));
    EXPECT_EQ(block.size(), 256u);
    EXPECT_EQ(block[1], 1);
    EXPECT_TRUE(std::equal(hash.begin(), hash.end(), block.end() - 32));
}

TEST(Keys, AskForThePinOnceUntilForgotten) {
    auto store = my();
    int asked = 0;
    std::string answer = "wrong", label;
    setSecretPrompt([&](const std::string& text) {
        asked++;
        label = text;
        return std::optional(answer);
    });
    // The wrong answer counts as the first question and isn't remembered, so the next call asks
    // again. That makes two; the second store asks nothing, and only forgetKey leads to the third.
    EXPECT_FALSE(store->key(lab::pin));
    answer = lab::pinText;
    EXPECT_TRUE(store->key(lab::pin));
    EXPECT_TRUE(CertStore::open("MY")->key(lab::pin));
    EXPECT_EQ(asked, 2);
    EXPECT_EQ(label, "Test Pin");
    store->forgetKey(lab::pin);
    EXPECT_TRUE(store->key(lab::pin));
    EXPECT_EQ(asked, 3);
    // Removes the lambda before the local variables that it refers to are gone. It also shows that
    // a forgotten key stays locked when there is nobody to ask.
    setSecretPrompt({});
    store->forgetKey(lab::pin);
    EXPECT_FALSE(store->key(lab::pin));
}

TEST(Keys, MayStandBesideAnotherCopyOfTheCertificate) {
    lab::Lab& lab = lab::get();
    const std::filesystem::path folder = lab.file("copies");
    std::filesystem::create_directory(folder);
    writeFile(folder / "signer.crt", lab.der("rsa"));
    auto store = CertStore::openFolder(folder);
    EXPECT_FALSE(store->key(0));
    Bytes withKey = readFile(lab.file("rsa.key")).value();
    std::ranges::copy(readFile(lab.file("rsa.pem")).value(), std::back_inserter(withKey));
    // Key and certificate in one file, beside signer.crt with the same certificate and no key.
    // Both entries then offer the key, so it is found by the certificate and not by the file.
    writeFile(folder / "signer.pem", withKey);
    store = CertStore::openFolder(folder);
    EXPECT_TRUE(store->key(0));
    EXPECT_TRUE(store->key(1));
    std::filesystem::remove(folder / "signer.crt");
    store = CertStore::openFolder(folder);
    // Position 0 stays empty after its file has gone, and signer.pem keeps position 1 instead of
    // moving up.
    EXPECT_FALSE(store->cert(0));
    EXPECT_TRUE(store->key(1));
}

TEST(Stores, FindIssuersAcrossTheirFolders) {
    lab::Lab& lab = lab::get();
    auto root = CertStore::open("Root");
    Bytes signer = lab.der("rsa"), issuer = lab.der("ca"), top = lab.der("root");
    const auto found = findIssuer(signer, fileTimeNow());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->cert, issuer);
    EXPECT_TRUE(found->hasSigned);
    // The authority "ca" isn't in ROOT, so a search that is limited to this store finds nothing.
    EXPECT_FALSE(findIssuer(signer, fileTimeNow(), {"ROOT"}));
    EXPECT_EQ(findIssuer(issuer, fileTimeNow())->cert, top);
    // The root has signed itself, which doesn't make it its own issuer here: a walk up the chain
    // ends at this point.
    EXPECT_FALSE(findIssuer(top, fileTimeNow()));
    EXPECT_TRUE(isSignedBy(signer, issuer));
    EXPECT_FALSE(isSignedBy(signer, top));
    EXPECT_TRUE(isSignedBy(readFile(lab.file("ca.crl")).value(), issuer));

    // The system's own roots are there as well, and the machine's store holds nothing else.
    auto machine = CertStore::open("ROOT", CertStore::Place::machine);
    // What the user's store has beyond the machine's is the one root of the lab.
    EXPECT_EQ(root->size(), machine->size() + 1);
    EXPECT_FALSE(machine->findSubject(certFacts(top)->subject));
    EXPECT_FALSE(CertStore::open("../MY"));
    EXPECT_FALSE(CertStore::open("Spare"));
}

TEST(Stores, KeepPositionsWhileTheFolderChanges) {
    lab::Lab& lab = lab::get();
    std::filesystem::path folder = lab.store() / "ADDRESSBOOK";
    auto put = [&](const char* cert, const char* name) {
        std::filesystem::copy_file(lab.file(std::string(cert) + ".pem"), folder / name,
                                   std::filesystem::copy_options::overwrite_existing);
    };
    auto book = [&] { return CertStore::open("AddressBook"); };
    // std::filesystem::remove deletes a folder only if it is empty. A store without its folder
    // still opens, with no entries.
    std::filesystem::remove(folder);
    EXPECT_EQ(book()->size(), 0u);
    std::filesystem::create_directory(folder);
    put("p256", "m.pem");
    put("p384", "n.pem");
    writeFile(folder / "broken.pem", bytesOf("-----BEGIN CERTIFICATE-----\nMIIB\n"));
    EXPECT_EQ(book()->size(), 2u);
    // Comes first by name but last in time, so it gets position 2 behind m.pem (0) and n.pem (1).
    // The broken file has taken no position.
    put("p521", "a.pem");
    EXPECT_EQ(book()->size(), 3u);
    EXPECT_EQ(book()->cert(0), lab.der("p256"));
    EXPECT_EQ(book()->cert(2), lab.der("p521"));

    std::filesystem::remove(folder / "m.pem");
    EXPECT_FALSE(book()->cert(0));
    EXPECT_EQ(book()->cert(1), lab.der("p384"));
    EXPECT_FALSE(book()->findSubject(certFacts(lab.der("p256"))->subject));
    put("rsa", "m.pem");  // renewed under its name
    // A file that returns under its old name gets its old position back, whatever certificate it
    // now holds.
    EXPECT_EQ(book()->cert(0), lab.der("rsa"));

    // A revocation list beside the certificates is no entry.
    std::filesystem::copy_file(lab.file("ca.crl"), folder / "ca.crl");
    EXPECT_EQ(book()->size(), 3u);
    const auto lists = [&](const char* authority) {
        int count = 0;
        // The visitor gives true only from the tenth list on, so here it gives false for each list
        // and the count is complete.
        book()->visitCrls(certFacts(lab.der(authority))->subject, [&](ByteView) { return ++count > 9; });
        return count;
    };
    EXPECT_EQ(lists("ca"), 1);
    EXPECT_EQ(lists("root"), 0);
}

TEST(Stores, ServeManyThreads) {
    lab::get();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; i++) {
        threads.emplace_back([i] {
            for (int n = 0; n < 50; n++) {
                // Three neighbouring positions shared by eight threads, so several threads use the
                // same key at the same time.
                auto key = CertStore::open("MY")->key(lab::p256 + i % 3);
                Bytes hash = digest(HashAlg::sha256, {});
                EXPECT_TRUE(key && key->sign(Pad::ecdsa, HashAlg::sha256, hash));
                // The result doesn't matter; the search is there to read the stores while other
                // threads sign. At the end of the test the jthreads are joined by their
                // destructors.
                findIssuer(*CertStore::open("CA")->cert(0), fileTimeNow());
            }
        });
    }
}

TEST(Names, ReadAsText) {
    lab::Lab& lab = lab::get();
    lab::run({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
              "-keyout", lab.file("odd.key"), "-out", lab.file("odd.pem"), "-utf8", "-multivalue-rdn",
              "-subj",
              "/C=DE/ST=NRW/L=Köln/O=Vier, Fünf \"und\" Co/GN=Eva+SN=Ott/serialNumber=12/telephoneNumber=34/"
              "emailAddress=e@x.de/DC=x/title=Dr"});
    Bytes cert = lab.der("odd");
    EXPECT_EQ(x500Text(certFacts(cert)->subject),
              "C=DE, S=NRW, L=Köln, O=\"Vier, Fünf \"\"und\"\" Co\", SN=Ott + G=Eva, SERIALNUMBER=12, "
              "OID.2.5.4.20=34, E=e@x.de, DC=x, T=Dr");
    // The subject has no CN, so the organisation stands in for it, without the quoting of the full
    // text.
    EXPECT_EQ(displayName(cert), "Vier, Fünf \"und\" Co");
    EXPECT_EQ(displayName(lab.der("p256")), "Test Prüferin P-256");
    EXPECT_EQ(algorithmName(certFacts(cert)->signatureOid), "sha256ECDSA");
    EXPECT_EQ(certFacts(cert)->version, 3);
    EXPECT_TRUE(certFacts(cert)->selfSigned);
    EXPECT_FALSE(certFacts(bytesOf("nothing")));
}
