/*
 * Hands De-Mail files to the checking functions, intact or with one spot changed, and compares the
 * reported findings. A message is read as text, altered by replace, written to a scratch file and
 * checked by constructing a Findings, which makes the call and keeps all its outputs. Signature
 * data and mailbox ranges are also compared with what openssl and Python make of the same files.
 */
#include <gtest/gtest.h>

#include <charconv>
#include <memory>

#include "api/cordelapi.h"
#include "tests/lab/Lab.h"

namespace {

std::string read(const std::filesystem::path& file) {
    const auto bytes = lab::readFile(file);
    return {bytes.begin(), bytes.end()};
}

// Changes the first occurrence only. The assertion returns from this helper and not from the test,
// which goes on with the text unchanged but is marked as failed. An empty pair of texts, as in the
// table's unchanged rows, matches at 0 and alters nothing.
void replace(std::string& text, const std::string& from, const std::string& to) {
    const size_t at = text.find(from);
    ASSERT_NE(at, text.npos) << from;
    text.replace(at, from.size(), to);
}

struct Findings {
    char version[cordelapi_room::deMailVersion] = "";
    char date[cordelapi_room::deMailText] = "", algorithm[cordelapi_room::deMailText] = "";
    unsigned char given[2][cordelapi_room::deMailHash] = {}, calculated[2][cordelapi_room::deMailHash] = {};
    bool mustBeSigned = false;
    uint32_t length = 0;
    int certificate = -1;  // untouched
    // Must stay the last member. Members are initialized in the order of their declaration, and
    // the call that yields the result writes into those above; declared earlier, its outputs would
    // be overwritten by their initial values.
    int result;

    // Without a range, -1 and -1 stand for the whole file; a message in a mailbox is given by its
    // begin and end.
    explicit Findings(const std::string& file, int64_t begin = -1, int64_t end = -1)
        : result(checkDeMailInBoxWithInfos(file.c_str(), begin, end, 0, 0, nullptr, version, &mustBeSigned,
                                           date, algorithm, given[0], calculated[0], given[1], calculated[1],
                                           &length, nullptr, &certificate)) {}
};

TEST(DeMailFunctions, SingleChangesGiveSingleFindings) {
    constexpr int untouched = -1, bad = static_cast<int>(0x80000001);
    // Each row names a message, the text to replace and the expected outcome. A result other than
    // 0 is 0x40000000 with a single further bit, so a second finding would show. The certificate
    // stays at -1 for unsigned messages, is 0 for a good signature and bad for a broken one: a
    // changed subject breaks the signature, a changed body only its own hash.
    struct {
        const char *message, *from, *to;
        int result, certificate;
    } const rows[] = {
        {"unsigned", "", "", 0, untouched},
        {"unsigned", "Version: 1.1", "Version: 1.2", 0x40000001, untouched},
        {"unsigned", "Version: 1.1", "Version: 1.0", 0x40000040,
         untouched},  // known, but the digest covers it
        {"unsigned", "sha256/", "sha512/", 0x40000002, untouched},
        {"unsigned", "v=1", "v=2", 0x40000004, untouched},
        {"unsigned", "simple/simple", "relaxed/simple", 0x40000008, untouched},
        {"unsigned", "all is", "nothing is", 0x40000020, untouched},
        {"unsigned", "Subject: A", "Subject: B", 0x40000040, untouched},
        {"unsigned", ":subject", "", 0x40000080, untouched},
        {"unsigned", ":subject", ":subject:", 0x40000080, untouched},
        {"unsigned", ":subject", ":Subject", 0x40000080, untouched},
        {"authoritative", "", "", 0x40000200, untouched},
        {"unsigned", "X-De-Mail-Private:", "X-Private:", 0x40000800, untouched},
        {"unsigned", "Type: normal", "Type: Normal", 0x40000800, untouched},
        {"unsigned", "Type: normal", "Type: notification", 0x40000800, untouched},
        {"unsigned", "X-De-Mail-Integrity", "X-Integrity", 0x40002000, untouched},
        {"signed", "", "", 0, 0},
        {"signed", "all is", "nothing is", 0x40000020, 0},
        {"signed", "Subject: A", "Subject: B", 0x40001000, bad},
        {"signed", "Certificate: MII", "Certificate: MI", 0x40001000, bad},
        {"signed", "\tb=", "\tb=AAAA", 0x40001000, bad},
    };
    const auto file = lab::get().file("changed.eml");
    for (const auto& row : rows) {
        // Read afresh for each row, so that changes don't add up.
        std::string message = read(lab::get().deMail(std::string(row.message) + ".eml"));
        replace(message, row.from, row.to);
        lab::writeFile(file, platform::bytesOf(message));
        const Findings findings(file);
        EXPECT_EQ(findings.result, row.result) << std::hex << findings.result << " " << row.to;
        EXPECT_EQ(findings.certificate, row.certificate) << row.to;
        // With the integrity header renamed no date is expected; in all other rows it is reported
        // despite the finding.
        if (row.result != 0x40002000) {
            EXPECT_STREQ(findings.date, "Mon, 5 Oct 2020 09:30:00 +0200");
        }
    }

    std::string message = read(lab::get().deMail("signed.eml"));
    // Leaves bare line feeds as line ends, which is a finding of its own.
    std::erase(message, '\r');
    lab::writeFile(file, platform::bytesOf(message));
    EXPECT_EQ(Findings(file).result, 0x40000100);
    EXPECT_EQ(Findings(std::string(257, 'a')).result, -1007);
}

TEST(DeMailFunctions, ReportsTheHashes) {
    for (const char* name : {"unsigned.eml", "signed.eml"}) {
        const Findings findings(lab::get().deMail(name));
        EXPECT_STREQ(findings.version, "1.1");
        EXPECT_STREQ(findings.algorithm, "sha256");
        EXPECT_EQ(findings.mustBeSigned, std::string(name) == "signed.eml");
        EXPECT_EQ(findings.length, 32u);
        for (int i : {0, 1}) {
            EXPECT_TRUE(std::ranges::equal(findings.given[i], findings.calculated[i]));
            // Both arrays start as zeros and would be equal even if nothing had been written, so
            // the first two bytes must not both be zero.
            EXPECT_NE(findings.given[i][0] | findings.given[i][1], 0);
        }
    }
}

// Values of a received file are as long as its sender likes.
TEST(DeMailFunctions, KeepsToTheRoom) {
    std::string message = read(lab::get().deMail("unsigned.eml"));
    const std::string endless(5000, '7');
    replace(message, "Version: 1.1", "Version: " + endless);
    replace(message, "Date: ", "Date: " + endless);
    replace(message, "sha256", endless);
    replace(message, "\tbh=", "\tbh=" + endless);
    replace(message, "\tb=", "\tb=" + endless);
    const auto file = lab::get().file("long.eml");
    lab::writeFile(file, platform::bytesOf(message));
    const Findings findings(file);
    // Several values are spoilt at once, yet only the finding for the version is reported.
    EXPECT_EQ(findings.result, 0x40000001);
    // The text is cut to 99 characters and still terminated, as the comparison reads it up to its
    // zero; date and algorithm are cut to 255.
    EXPECT_EQ(findings.version, endless.substr(0, 99));
    EXPECT_EQ(findings.date, endless.substr(0, 255));
    EXPECT_EQ(findings.algorithm, endless.substr(0, 255));
    // Hashes that are too long aren't copied in part: the first byte of each is still the initial
    // zero.
    EXPECT_EQ(findings.given[0][0] | findings.given[1][0], 0);
    const auto version = std::make_unique<char[]>(cordelapi_room::deMailVersion);
    EXPECT_EQ(getDeMailVersion(file.c_str(), version.get()), 0x40000001);
    EXPECT_EQ(version.get(), endless.substr(0, 99));
}

TEST(DeMailFunctions, SignatureDataVerifies) {
    const auto file = lab::get().deMail("signed.eml");
    uint32_t lengths[3] = {};
    // The first call, without buffers, only asks for the lengths; the second takes them as the
    // size of the room.
    ASSERT_EQ(getDeMailSignatureData(file.c_str(), nullptr, &lengths[0], nullptr, &lengths[1], nullptr,
                                     &lengths[2]),
              0);
    std::vector<unsigned char> signature(lengths[0]), certificate(lengths[1]), data(lengths[2]);
    ASSERT_EQ(getDeMailSignatureData(file.c_str(), signature.data(), &lengths[0], certificate.data(),
                                     &lengths[1], data.data(), &lengths[2]),
              0);
    EXPECT_EQ(certificate, lab::get().der("rsa"));
    const auto keyFile = lab::get().file("demail.pub"), signatureFile = lab::get().file("demail.sig"),
               dataFile = lab::get().file("demail.data");
    lab::run({"openssl", "x509", "-in", lab::get().file("rsa.pem"), "-noout", "-pubkey", "-out", keyFile});
    lab::writeFile(signatureFile, signature);
    lab::writeFile(dataFile, data);
    // Here openssl hashes the data itself, so data has to be the signed bytes and not their hash.
    const auto verified =
        lab::run({"openssl", "dgst", "-sha256", "-verify", keyFile, "-signature", signatureFile, dataFile});
    EXPECT_EQ(verified.code, 0) << verified.text;

    // One byte too little is refused. Parts that aren't wanted may be null, together with their
    // lengths.
    uint32_t tooShort = lengths[0] - 1;
    EXPECT_EQ(
        getDeMailSignatureData(file.c_str(), signature.data(), &tooShort, nullptr, nullptr, nullptr, nullptr),
        0x40002000);
    const auto plain = lab::get().deMail("unsigned.eml");
    EXPECT_EQ(
        getDeMailSignatureData(plain.c_str(), nullptr, &lengths[0], nullptr, &lengths[1], nullptr, nullptr),
        0);
    // The lengths still held the values of the signed message, so the call itself must have set
    // them to 0.
    EXPECT_EQ(lengths[0] + lengths[1], 0u);
}

TEST(DeMailFunctions, MailboxAsPythonReadsIt) {
    const std::string box = lab::get().deMail("box");
    const std::unique_ptr<DeMailTexts> items(getMailBoxItems(box.c_str()));
    std::string text;
    // The keys are texts such as 1000:2000 and come in the order of text, where 1000 precedes 200.
    // The script therefore sorts its rows as text too.
    for (const auto& [range, separator] : *items) text += range + " " + separator + "\n";
    const auto expected = lab::run({"python3", "-c", R"(
import mailbox, sys
data = open(sys.argv[1], 'rb').read()
box = mailbox.mbox(sys.argv[1], create=False)
rows = []
for key in box.keys():
    message = box.get_bytes(key)
    begin = data.index(message)
    rows.append(f'{begin}:{begin + len(message)} From {box[key].get_from().rstrip()}')
print('\n'.join(sorted(rows))))",
                                    box});
    EXPECT_EQ(text, expected.text);
    ASSERT_EQ(getMailBoxItemCount(box.c_str()), 3);

    const auto output = lab::get().file("saved.eml");
    for (const auto& [range, separator] : *items) {
        int64_t begin = 0, end = 0;
        const char* const last = range.data() + range.size();
        // For 120:450 the inner call reads 120 and stops at the colon; one further on, the outer
        // call reads 450. The end is exclusive.
        std::from_chars(std::from_chars(range.data(), last, begin).ptr + 1, last, end);
        const int result = separator.starts_with("From authoritative") ? 0x40000200 : 0;
        EXPECT_EQ(Findings(box, begin, end).result, result) << separator;
        ASSERT_EQ(saveDeMailFromMailBox(box.c_str(), output.c_str(), begin, end), 0);
        // A message saved on its own must give the same result as its range within the mailbox.
        EXPECT_EQ(Findings(output).result, result) << separator;
        const std::unique_ptr<DeMailTexts> headers(getDeMailInBoxHeaderMap(box.c_str(), begin, end));
        // Names are in lower case as keys, while the value keeps the whole header with its name,
        // folding and line ends.
        EXPECT_EQ(headers->at("subject"), "Subject: A letter\r\n\tin two lines\r\n");
    }
}

}
