/*
 * Appends certificates and revocation lists to PDF files with c_pdf_dss::append_dss and reads the
 * result back. Each test writes a document into its own temporary folder, extends it there, and
 * then opens it through Store, which follows the catalog to /DSS and from there to /VRI. The qpdf
 * and signature checks in lab judge the same file independently of the project's parser. Several
 * tests pass one path as both input and output, which needs the overwrite argument to be true.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <functional>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfDss.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
// The first item carries a certificate and a CRL, the second a certificate only, so one call adds
// two certificates and one CRL. The index is the same for both items; the tests that expect
// certificates to be added use the default of -1.
std::vector<pdf_dss_struct> material(int signatureIndex = -1) {
    return {{signatureIndex, base64_encode(lab::get().der("rsa")), "",
             base64_encode(lab::readFile(lab::get().file("ca.crl")))},
            {signatureIndex, base64_encode(lab::get().der("ca")), "", ""}};
}

// A missing key gives an empty string, so callers cannot tell it from an entry with an empty
// value.
std::string entry(const CPdfObj* dictionary, std::string_view key) {
    return CPdf::ReadDictionaryEntry(dictionary, key).value_or(CPdfDictEntry{}).value;
}

// The store of a file.
struct Store {
    // GoogleTest's ASSERT macros return from the function and so cannot be used in a constructor.
    // A failed Open is therefore only recorded, and the lookups below still run.
    explicit Store(const std::string& path) {
        EXPECT_EQ(pdf.Open(path), 0);
        dss = pdf.GetReferencedObj(entry(pdf.GetCatalog(), "/DSS"));
        vri = pdf.GetReferencedObj(entry(dss, "/VRI"));
    }
    // Counts references, not distinct objects: the same 5 0 R listed twice counts as two.
    size_t count(std::string_view key) const { return numbers::references(entry(dss, key)).size(); }

    CPdf pdf;
    const CPdfObj* dss;
    const CPdfObj* vri;
};

const std::string pages = "<</Type/Pages/Kids[]/Count 0>>";
// The samples number their objects from 1 in list order. This one has to stand third and the
// signature fourth for 4 0 R to reach it.
const std::string field = "<</Subtype/Widget/FT/Sig/V 4 0 R>>";
// 616263 is the hexadecimal form of "abc", the bytes whose SHA-1 names the entry of this signature
// under /VRI.
const std::string signature = "<</Type/Sig/Contents<616263>>>";
const std::string key = "/A9993E364706816ABA3E25717850C26C9CD0D89D";  // SHA-1 of "abc"
}

TEST(PdfDss, KeepsTheSignatureValidAndCanBeExtended) {
    const samples::Folder folder;
    const std::string plain = folder.write("plain.pdf", samples::onePage());
    // The two options give a file with a classic cross-reference table and one with objects packed
    // into streams; the update must fit both.
    for (const std::string option : {"--object-streams=disable", "--object-streams=generate"}) {
        SCOPED_TRACE(option);
        const std::string in = folder.file("in.pdf");
        const std::string file = folder.file("signed.pdf");
        ASSERT_EQ(lab::run({"qpdf", option, plain, in}).code, 0);
        samples::signWithPdfsig(in, file);
        const std::string before = samples::read(file);
        // The second run extends the store written by the first. Identical material is not merged,
        // so the certificates go from 2 to 4.
        for (const size_t run : {1, 2}) {
            ASSERT_EQ(c_pdf_dss::append_dss(file, file, material(), true), 0);
            EXPECT_TRUE(lab::pdfSound(file));
            EXPECT_TRUE(lab::pdfSignaturesValid(file));
            // The signature covers bytes of the earlier file, so the update may only be added
            // behind them.
            EXPECT_TRUE(samples::read(file).starts_with(before));
            const Store store(file);
            EXPECT_EQ(store.count("/Certs"), 2 * run);
            EXPECT_EQ(store.count("/CRLs"), run);
            EXPECT_EQ(entry(store.dss, "/OCSPs"), "[]");
        }
        const Store store(file);
        const int first = numbers::references(entry(store.dss, "/Certs"))[0].objNum;
        // Raw data is the stream before any filter is undone. Its equality with the DER bytes
        // shows that the certificate is stored unfiltered.
        const auto shown = lab::run({"qpdf", concat("--show-object=", first), "--raw-stream-data", file});
        const auto expected = lab::get().der("rsa");
        EXPECT_EQ(shown.text, std::string(expected.begin(), expected.end()));
    }
}

TEST(PdfDss, ExtendsStoresOfOtherPrograms) {
    const samples::Folder folder;
    struct Case {
        const char* name;
        std::string dss;                // in the catalog
        std::vector<std::string> more;  // objects from 5 on
        std::string certificates;       // of the signature, afterwards
        // Changes the finished file text before it is written; by default it stays as it is.
        std::function<std::string(const std::string&)> write = [](const std::string& file) { return file; };
    };
    // New objects take numbers after the last one used, and the two new certificates are two
    // numbers apart in each row. A newly made entry also takes over the certificates the store
    // already lists: with 6 0 R in /Certs the result is 6, 8 and 10. An existing entry keeps its
    // own list and grows at the end. The row without white space swaps six characters for six, so
    // the byte offsets in the cross-reference table stay right.
    const Case cases[] = {
        {"no store", "", {}, "[ 7 0 R 9 0 R]"},
        {"without entries for signatures",
         "/DSS 5 0 R",
         {"<</Certs[6 0 R]>>", "null"},
         "[ 6 0 R 8 0 R 10 0 R]"},
        {"in the catalog, list in an object",
         "/DSS<</Certs 5 0 R>>",
         {"[6 0 R]", "null"},
         "[ 6 0 R 9 0 R 11 0 R]"},
        {"the same without white space",
         "/DSS<</Certs 5 0 R>>",
         {"[6 0 R]", "null"},
         "[ 6 0 R 9 0 R 11 0 R]",
         [](const std::string& file) { return CTokHelp::replaceAll(file, " obj\n[", "  obj["); }},
        {"numbers used before",
         "/DSS 5 0 R",
         {"<</VRI 6 0 R/Certs 8 0 R>>", "<<" + key + " 7 0 R>>", "<</Cert 8 0 R>>", "[9 0 R]", "null"},
         "[9 0 R 12 0 R 14 0 R]",
         [](const std::string& file) {
             return samples::reused(file, {5, 6, 7, 8});
         }},
        {"entry present",
         "/DSS 5 0 R",
         {"<</VRI 6 0 R>>", "<<" + key + "<</Cert[7 0 R]>>>>", "null"},
         "[7 0 R 8 0 R 10 0 R]"},
        {"entries in the store itself",
         "/DSS 5 0 R",
         {"<</VRI<<" + key + "<</Cert[6 0 R]>>>>>>", "null"},
         "[6 0 R 8 0 R 10 0 R]"},
        {"entry in an object",
         "/DSS 5 0 R",
         {"<</VRI 6 0 R>>", "<<" + key + " 7 0 R>>", "<</Cert[8 0 R]>>", "null"},
         "[8 0 R 9 0 R 11 0 R]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R" + c.dss + ">>", pages, field,
                                         signature};
        objects.insert(objects.end(), c.more.begin(), c.more.end());
        const std::string file = folder.write("in.pdf", c.write(samples::pdf(objects)));
        ASSERT_EQ(c_pdf_dss::append_dss(file, file, material(), true), 0);
        EXPECT_TRUE(lab::pdfSound(file));
        const Store store(file);
        const std::string value = entry(store.vri, key);
        // The entry may be a reference or the dictionary itself. When no object is found, the
        // value is parsed as a direct dictionary instead.
        const CPdfObj* object = store.pdf.GetReferencedObj(value);
        CPdfObj direct;
        direct.SetContent(value);
        EXPECT_EQ(entry(object ? object : &direct, "/Cert"), c.certificates);
    }
}

TEST(PdfDss, ExtendsLongLists) {
    const samples::Folder folder;
    std::string certificates;
    // All 80,000 references name the same object, which keeps the file small while the list is
    // long. The time limit catches work that grows with the square of its length.
    for (int i = 0; i < 80'000; ++i) certificates += "5 0 R ";
    const std::string path = folder.write(
        "in.pdf", samples::pdf({"<</Type/Catalog/Pages 2 0 R/DSS<</Certs[" + certificates + "]>>>>", pages,
                                field, signature, "null"}));
    const std::clock_t start = std::clock();
    ASSERT_EQ(c_pdf_dss::append_dss(path, path, material(), true), 0);
    EXPECT_LT(std::clock() - start, lab::second);
    EXPECT_EQ(Store(path).count("/Certs"), 80'002u);
}

TEST(PdfDss, EndsItsLinesAsTheDocumentDoes) {
    const samples::Folder folder;
    for (const char end : {'\n', '\r'}) {
        std::string text = samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", pages, field, signature});
        // One character replaces another, so the offsets stay valid when the file ends its lines
        // with a carriage return alone.
        std::ranges::replace(text, '\n', end);
        const std::string path = folder.write("in.pdf", text);
        ASSERT_EQ(c_pdf_dss::append_dss(path, path, material(), true), 0);
        EXPECT_TRUE(lab::pdfSound(path));
        const Store store(path);
        EXPECT_NE(store.dss->GetContent().find(std::string("<<") + end + "/VRI"), std::string::npos);
    }
}

TEST(PdfDss, ReportsWhatItCannotDo) {
    const samples::Folder folder;
    // Index 5 names a signature that the sample does not have. The error codes below must come up
    // regardless of that.
    const auto append = [](const std::string& in, const std::string& out, bool overwrite = true) {
        return c_pdf_dss::append_dss(in, out, material(5), overwrite);
    };
    const std::string file = folder.write("in.pdf", samples::onePage());
    const std::string out = folder.file("out.pdf");
    EXPECT_EQ(append("", out), -1400);
    EXPECT_EQ(append(file, ""), -1401);
    EXPECT_EQ(append(folder.file("none"), out), -1403);
    EXPECT_EQ(append(file, file, false), -1404);
    EXPECT_EQ(append(file, folder.file("none/out.pdf")), -1406);
    EXPECT_EQ(append(folder.write("text", "abc"), out), -1029);
    // /VRI points to object 9, but the file ends at object 3.
    const std::string damaged =
        samples::pdf({"<</Type/Catalog/Pages 2 0 R/DSS 3 0 R>>", pages, "<</VRI 9 0 R>>"});
    EXPECT_EQ(append(folder.write("damaged.pdf", damaged), out), -1413);
    // None of the refused calls may leave an output behind; the next call also relies on this, as
    // it does not allow overwriting.
    EXPECT_FALSE(std::filesystem::exists(out));

    // Material of a signature that is not there is left out.
    ASSERT_EQ(append(file, out, false), 0);
    // Zero also results when the list is absent, so this shows only that no certificate was
    // listed.
    EXPECT_EQ(Store(out).count("/Certs"), 0u);
}
