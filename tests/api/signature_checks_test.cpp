/*
 * Checks signatures on PDFs, plain files and time stamps, mostly made with openssl so that the
 * library doesn't just confirm its own work. The helpers write content to the lab's directory,
 * sign it and put the message into a PDF; checked then runs one check and keeps both its number
 * and its report. Results come in two kinds: negative error codes, and findings with the top bit
 * set plus a bit for what is wrong. Helpers reuse fixed file names, so a document must be checked
 * before the next one is made.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>

#include "api/cordelapi.h"
#include "der/TokHelp.h"
#include "tests/lab/Lab.h"
#include "tests/lab/SignedPdf.h"

namespace {

using lab::get;
using platform::Bytes;

// 0x1D is 1 + 4 + 8 + 16. The bit left out, 2, compares the name in the PDF; NameInThePdf adds it.
constexpr uint32_t everything = 0x1D;  // integrity, chain, validity, revocation
constexpr uint32_t fromCertificates = 0x2;

std::string file(const std::string& name) {
    return get().file(name).string();
}

// The temporary stream is closed at the end of its statement, so a program can read the whole file
// as soon as the path is returned.
std::string write(const std::string& name, const std::string& content) {
    std::ofstream(file(name)) << content;
    return file(name);
}

// Taken by value, because the program's name is put in front. A failure shows what openssl
// printed.
void openssl(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "openssl");
    const auto made = lab::run(arguments);
    EXPECT_EQ(made.code, 0) << made.text;
}

// The result in hexadecimal, and the report.
struct Checked {
    std::string result, report;
};
Checked checked(const std::function<int(char*)>& check) {
    // Filled beforehand, so that a check that leaves the report alone can be told from one that
    // empties it.
    char report[3 * cordelapi_room::report] = "untouched";
    char result[16];
    // As unsigned, an error code shows in two's complement: -22 becomes FFFFFFEA. Findings such as
    // 80000001 can be read bit by bit.
    snprintf(result, sizeof result, "%X", static_cast<unsigned>(check(report)));
    return {result, report};
}

// The file of a document that others have signed.
std::string signedPdf(const std::string& subFilter, const std::string& entries, const lab::Signing& sign,
                      const std::string& unsignedEntries = "") {
    return write("made.pdf", lab::signedPdf(subFilter, entries, sign, unsignedEntries));
}

// The message is detached unless more says otherwise; the extra arguments go to the end of the
// command.
Bytes cms(const std::string& content, const std::vector<std::string>& more = {}) {
    write("pdf.bytes", content);
    std::vector<std::string> arguments = {
        "cms", "-sign",           "-binary",  "-signer", file("p256.pem"), "-inkey",       file("p256.key"),
        "-in", file("pdf.bytes"), "-outform", "DER",     "-out",           file("pdf.cms")};
    arguments.insert(arguments.end(), more.begin(), more.end());
    openssl(arguments);
    return lab::readFile(file("pdf.cms"));
}

Checked check(const std::string& pdf, uint32_t checks = everything) {
    return checked([&](char* report) {
        return CheckSignature(pdf.c_str(), 0, checks, fromCertificates, nullptr, report);
    });
}

// Changes the document without touching its structure.
std::string changed(const std::string& pdf) {
    const auto bytes = lab::readFile(pdf);
    std::string text(bytes.begin(), bytes.end());
    // One digit for another keeps the length, so offsets and signed ranges still fit and just the
    // digest is wrong. The document must contain 595, or replace throws.
    return write("changed.pdf", text.replace(text.find("595"), 3, "596"));
}

TEST(SignatureChecks, PdfOfEveryKind) {
    const std::string valid = "Unterschrift 0 ist g\xFCltig.\r\n";
    const std::string broken =
        "Unterschrift 0 ist ung\xFCltig.\r\n   Grund :\r\n      Ung\xFCltige Integrit\xE4t.\r\n";
    // For this kind the message encloses the SHA-1 digest of the signed bytes as its content,
    // hence -nodetach.
    const auto embedded = [](const std::string& bytes) {
        write("pdf.all", bytes);
        openssl({"dgst", "-sha1", "-binary", "-out", file("pdf.sha1"), file("pdf.all")});
        const Bytes digest = lab::readFile(file("pdf.sha1"));
        return cms({digest.begin(), digest.end()}, {"-nodetach"});
    };
    // Here the value is a bare RSA signature in a DER octet string: tag 04, then 82 for two length
    // bytes, then 0100, which is 256 bytes. That fits a key of 2048 bits and no other size.
    const auto bare = [](const std::string& bytes) {
        write("pdf.all", bytes);
        openssl({"dgst", "-sha1", "-sign", file("rsa.key"), "-out", file("pdf.sig"), file("pdf.all")});
        Bytes value = lab::readFile(file("pdf.sig"));
        const uint8_t header[] = {0x04, 0x82, 0x01, 0x00};
        value.insert(value.begin(), header, header + 4);
        return value;
    };
    // The buffer is made as large as a token may get and then cut to the length that came back.
    const auto stamp = [](const std::string& bytes) {
        Bytes token(cordelapi_room::timestampToken), response(cordelapi_room::timestampResponse);
        uint32_t length = 0, responseLength = 0;
        EXPECT_EQ(GetTimestampRFC3161(reinterpret_cast<const unsigned char*>(bytes.data()),
                                      static_cast<uint32_t>(bytes.size()), get().tsaUrl().c_str(), 1,
                                      token.data(), &length, response.data(), &responseLength),
                  0);
        token.resize(length);
        return token;
    };
    // A bare RSA signature carries no certificate, so the dictionary has to supply it.
    const std::string certificate = "/Cert<" + CTokHelp::binToHex(get().der("rsa")) + ">";
    for (const auto& [subFilter, entries, sign] :
         std::vector<std::tuple<std::string, std::string, std::function<Bytes(const std::string&)>>>{
             {"ETSI.CAdES.detached", "", [](const std::string& bytes) { return cms(bytes); }},
             {"adbe.pkcs7.sha1", "", embedded},
             {"adbe.x509.rsa_sha1", certificate + "/M(D:20261201120000Z)", bare}}) {
        SCOPED_TRACE(subFilter);
        const auto pdf = signedPdf(subFilter, entries, sign);
        EXPECT_EQ(check(pdf).result, "0");
        EXPECT_EQ(check(pdf).report, valid);
        // Bit 1 is the finding for broken integrity.
        EXPECT_EQ(check(changed(pdf)).result, "80000001");
        EXPECT_EQ(check(changed(pdf)).report, broken);
        // With no checks asked for, integrity is still tested.
        EXPECT_EQ(check(changed(pdf), 0).result, "80000001");  // whatever else is to be checked
    }
    const auto stamped = signedPdf("ETSI.RFC3161", "", stamp);
    EXPECT_EQ(check(stamped).result, "0");
    // A time stamp over other bytes is a finding of its own, not that of broken integrity.
    EXPECT_EQ(check(changed(stamped)).result, "80200000");
}

// Whatever else the signature leaves out could be exchanged.
TEST(SignatureChecks, PdfWithUnsignedParts) {
    const auto sign = [](const std::string& bytes) { return cms(bytes); };
    // Blanks outside the signed ranges mean nothing and are let through. An entry there gives the
    // error -22, not a finding, although the signature itself would fit.
    EXPECT_EQ(check(signedPdf("adbe.pkcs7.detached", "", sign, "  ")).result, "0");
    EXPECT_EQ(check(signedPdf("adbe.pkcs7.detached", "", sign, "/Reason(agreed)")).result, "FFFFFFEA");
}

TEST(SignatureChecks, PdfWithLaterUpdates) {
    const auto pdf =
        signedPdf("adbe.pkcs7.detached", "", [](const std::string& bytes) { return cms(bytes); });
    const auto bytes = lab::readFile(pdf);
    const std::string text(bytes.begin(), bytes.end());
    // Appends an incremental update with one object: the object, a cross-reference section for it,
    // and a trailer whose /Prev leads to the old section. number has to stay below the trailer's
    // /Size of 9.
    const auto update = [&](int number, const std::string& object) {
        // Ten digits and the terminating zero that snprintf writes; c_str below leaves the zero
        // out, since a cross-reference entry must be exactly 20 bytes long.
        std::string added = text + std::to_string(number) + " 0 obj\n" + object + "\nendobj\n",
                    offset(11, '\0');
        // The object starts where the old text ends, so the size of the text is its offset.
        snprintf(offset.data(), offset.size(), "%010zu", text.size());
        const size_t start = added.size();
        // The 10 skips \"startxref\" and its line end, to reach the offset of the old section.
        added += "xref\n" + std::to_string(number) + " 1\n" + offset.c_str() + " 00000 n \ntrailer\n" +
                 "<</Root 1 0 R/Size 9/Prev " + text.substr(text.rfind("startxref") + 10, 6) +
                 ">>\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
        return check(write("updated.pdf", added)).result;
    };
    // The verdict is about what was signed, not about what follows it.
    EXPECT_EQ(update(2, "<</Type/Pages/Kids[]/Count 0>>"), "0");

    // The signature again, at a place that its ranges don't leave out.
    const size_t signature = text.find("<</Type/Sig/");
    // Copies the dictionary from its start up to the line with endobj and appends it as object 5.
    EXPECT_EQ(update(5, text.substr(signature, text.find("\nendobj", signature) - signature)), "FFFFFFEA");
}

TEST(SignatureChecks, NameInThePdf) {
    // No name is no contradiction. The hexadecimal one is UTF-16 with a byte order mark and reads
    // \"Pr\xFC\", so a part of the certificate's name is enough.
    const std::pair<std::string, const char*> names[] = {{"", "0"},
                                                         {"/Name(Test Pr\xFC"
                                                          "ferin P-256)",
                                                          "0"},
                                                         {"/Name<FEFF0050007200FC>", "0"},
                                                         {"/Name(Somebody else)", "80000020"}};
    for (const auto& [name, result] : names) {
        const auto pdf =
            signedPdf("adbe.pkcs7.detached", name, [](const std::string& bytes) { return cms(bytes); });
        // Bit 2 switches the comparison on. Without it, as in the line after, even the wrong name
        // gives 0.
        EXPECT_EQ(check(pdf, everything | 2).result, result) << name;
        EXPECT_EQ(check(pdf).result, "0");
    }
}

// Their only date says that they were made while the certificate was valid.
TEST(SignatureChecks, DatesAsOtherProgramsWriteThem) {
    const auto sign = [](const std::string& bytes) {
        write("pdf.bytes", bytes);
        // -noattr leaves out the signed attributes and with them the signing time, so the /M entry
        // is the one date left.
        openssl({"cms", "-sign", "-binary", "-noattr", "-signer", file("expired.pem"), "-inkey",
                 file("expired.key"), "-in", file("pdf.bytes"), "-outform", "DER", "-out", file("pdf.cms")});
        return lab::readFile(file("pdf.cms"));
    };
    const time_t tenDaysAgo = time(nullptr) - 10 * 86400;
    char date[32];
    strftime(date, sizeof date, "%Y%m%d%H%M%S", gmtime(&tenDaysAgo));
    // The first form has a zone without apostrophes. The second lacks \"D:\", has a fraction of a
    // second and writes the plus sign as the octal escape \053; an escape ends after three digits,
    // so 02:00 follows.
    for (const auto& form : {std::string("D:") + date + "+0200", date + std::string(".25\\05302:00")})
        EXPECT_EQ(check(signedPdf("adbe.pkcs7.detached", "/M(" + form + ")", sign)).result, "0") << form;
}

TEST(SignatureChecks, AllSignaturesOfAPdf) {
    const auto once =
        signedPdf("adbe.pkcs7.detached", "", [](const std::string& bytes) { return cms(bytes); });
    const auto twice = file("two.pdf");
    std::filesystem::remove(twice);
    // The second signature is added by the library with a revoked certificate; the first one, by
    // openssl, stays valid.
    ASSERT_EQ(SignPDFDocument2008(once.c_str(), twice.c_str(), lab::revoked, "", "", nullptr, nullptr,
                                  nullptr, 1, nullptr, 0, nullptr, nullptr, 0, 0),
              0);
    const auto all = checked([&](char* report) {
        return CheckSignatures(twice.c_str(), everything, fromCertificates, nullptr, report);
    });
    // The number for the whole document carries the finding of the second signature, while the
    // report judges each on its own.
    EXPECT_EQ(all.result, "80000004");
    EXPECT_EQ(all.report,
              "Anzahl der Signaturen: 2. \r\nUnterschrift 0 ist g\xFCltig.\r\n"
              "Unterschrift 1 ist ung\xFCltig.\r\n   Grund :\r\n"
              "      Eines der Zertifikate in der Kette durch CRL gesperrt.\r\n");

    // Two signatures have the indices 0 and 1, so 2 is the first that is too high. It gives -2,
    // and the report still counts the signatures.
    const auto tooHigh = checked(
        [&](char* report) { return CheckSignatureExt(twice.c_str(), 2, everything, 0, nullptr, report, 1); });
    EXPECT_EQ(tooHigh.result, "FFFFFFFE");
    EXPECT_EQ(tooHigh.report,
              "Anzahl der Signaturen: 2. \r\n Signaturindex zu hoch (2) ( 0 - GetNumSign() ).\r\n"
              " Nichts zu Pr\xFC"
              "fen!\r\n");
}

TEST(SignatureChecks, DetachedAndEnveloping) {
    const auto letter = write("checked.txt", "Dear Sir or Madam"), other = write("other.txt", "Dear all");
    const auto detached = file("checked.p7s"), enveloping = file("checked.p7m");
    ASSERT_EQ(SignDocumentDetached(letter.c_str(), detached.c_str(), lab::revoked, nullptr), 0);
    ASSERT_EQ(SignDocumentEnveloped(letter.c_str(), enveloping.c_str(), lab::p521, nullptr), 0);
    const auto check = [&](const std::string& data, const std::string& signature, uint32_t checks) {
        return checked([&](char* report) {
            return CheckDetachedSignatureExt(data.c_str(), signature.c_str(), checks, fromCertificates,
                                             nullptr, report, 0);
        });
    };
    // The certificate is revoked, but integrity alone was asked for. With the other checks added,
    // the next line gets finding 4.
    EXPECT_EQ(check(letter, detached, 1).report, "Unterschrift ist g\xFCltig.\r\n");
    EXPECT_EQ(check(letter, detached, everything).result, "80000004");
    // Finding 1 comes alone: the revocation isn't reported once the content doesn't match.
    EXPECT_EQ(check(other, detached, everything).result, "80000001");
    // FFFFFC17 is -1001, an error code. A missing signature file instead gives a value with the
    // top bit set, and an empty report in place of \"untouched\".
    EXPECT_EQ(check(file("missing"), detached, 1).result, "FFFFFC17");
    EXPECT_EQ(check(letter, file("missing"), 1).result, "81000002");
    EXPECT_EQ(check(letter, file("missing"), 1).report, "");
    // Not a word about findings when there was nothing to check.
    EXPECT_EQ(check(letter, other, 1).result, "FFFFFF89");
    EXPECT_EQ(check(letter, other, 1).report, "Unterschrift ist ung\xFCltig.\r\n");

    const auto open = [&](const std::string& signature) {
        return checked([&](char* report) {
                   return CheckEnvelopedSignatureExt(signature.c_str(), everything, fromCertificates, nullptr,
                                                     report, 1);
               })
            .result;
    };
    EXPECT_EQ(open(enveloping), "0");
    // FFFFFF8D is -115: a detached message has no content inside that could be checked.
    EXPECT_EQ(open(detached), "FFFFFF8D");
}

TEST(SignatureChecks, TimeStamps) {
    const auto data = write("stamped.txt", "It was me first"), other = write("later.txt", "No, me");
    const auto query = file("stamped.tsq"), response = file("stamped.tsr"), token = file("stamped.tst");
    // The stamp is made over a SHA-512 digest, so the check has to take the algorithm from the
    // token. -cert has the authority's certificate included.
    openssl({"ts", "-query", "-data", data, "-sha512", "-cert", "-out", query});
    openssl({"ts", "-reply", "-config", file("openssl.cnf"), "-section", "tsa", "-queryfile", query, "-out",
             response});
    openssl({"ts", "-reply", "-in", response, "-token_out", "-out", token});
    const auto check = [&](const std::string& content, const std::string& stamp) {
        return checked([&](char* report) {
            return CheckTsrExt(content.c_str(), stamp.c_str(), everything, 0, nullptr, report, 1);
        });
    };
    // The full response and the bare token taken from it must both be accepted.
    EXPECT_EQ(check(data, response).result, "0");
    EXPECT_EQ(check(data, token).result, "0");
    // The same bit as for a stamp in a PDF whose bytes were changed.
    EXPECT_EQ(check(other, response).result, "80200000");
    EXPECT_EQ(check(other, response).report,
              "Unterschrift ist ung\xFCltig.\r\n   Grund :\r\n      Der Zeitstempel ist ung\xFCltig.\r\n");
    // FFFFFF88 is -120, the code that GetTsrCertField also gives for a file that holds no time
    // stamp.
    EXPECT_EQ(check(data, other).result, "FFFFFF88");
    // Missing data and a missing stamp have different bits, 8 and 4. The check of detached
    // signatures answers -1001 for missing data instead.
    EXPECT_EQ(check(file("missing"), response).result, "81000008");
    EXPECT_EQ(check(data, file("missing")).result, "81000004");
}

}
