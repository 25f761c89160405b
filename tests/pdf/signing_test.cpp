/*
 * Signs documents with CPdfSign and lets openssl, pdfsig and qpdf judge the results. The work has
 * three steps on one CPdfSign object: SignPDFFile reserves room and lays out the update,
 * GetPreparedBytes gives what is to be signed, and SaveSignature writes the file with the value
 * filled in. The fixture's signedFile() goes through all three and checks that the old file is
 * still the beginning of the new one; refusal() stops after the first and returns its code. Later
 * tests cover joining existing forms and lists, cost on large input, unusual cross-references, and
 * refusals.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>

#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfSign.h"
#include "pdf/PdfTextSearch.h"
#include "platform/Bytes.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
CPdfSignature invisible() {
    CPdfSignature signature;
    // Parentheses, a backslash and umlauts are there on purpose, as they need escaping or
    // conversion on their way into the file.
    signature.reason = "Freigabe (Teil 1)";
    signature.location = "Köln\\Süd";
    signature.signerName = "Test Prüferin";
    signature.date = "D:20260115120000+01'00'";
    // Counted in bytes of the value, not in hexadecimal digits. The CMS made by openssl,
    // certificates included, has to fit.
    signature.reservedSize = 4000;
    return signature;
}

// Reserves, lets openssl sign the prepared bytes, and saves.
int sign(const std::string& in, const std::string& out, const CPdfSignature& signature = invisible()) {
    CPdfSign signer;
    // A refusal is returned before openssl is started, so callers see the code of SignPDFFile
    // itself.
    if (const int error = signer.SignPDFFile(in, signature)) return error;
    // Both files stay beside the result; a later test verifies against the .tbs file.
    const std::string tbs = out + ".tbs";
    const std::string cms = out + ".cms";
    lab::writeFile(tbs, platform::bytesOf(signer.GetPreparedBytes()));
    // Without -nodetach the CMS does not contain the signed data, which is what a detached
    // signature in a PDF needs. -binary keeps openssl from changing line ends, which would change
    // the digest.
    const auto made = lab::run({"openssl", "cms", "-sign", "-binary", "-cades", "-in", tbs, "-outform", "DER",
                                "-signer", lab::get().file("rsa.pem"), "-inkey", lab::get().file("rsa.key"),
                                "-certfile", lab::get().file("ca.pem"), "-out", cms});
    EXPECT_EQ(made.code, 0) << made.text;
    return signer.SaveSignature(out, lab::readFile(cms));
}

// What pdfsig says about each signature and its file's bytes. Certificates are not judged.
std::vector<std::string> validations(const std::string& path) {
    const std::string text = lab::run({"pdfsig", "-nocert", path}).text;
    constexpr std::string_view Key = "Signature Validation: ";
    std::vector<std::string> result;
    for (size_t pos = text.find(Key); pos != text.npos; pos = text.find(Key, pos + 1)) {
        const size_t begin = pos + Key.size();
        // Takes the rest of the line. Should the last line have no end, the count is larger than
        // what is left, and substr stops at the end of the text.
        result.push_back(text.substr(begin, text.find('\n', begin) - begin));
    }
    return result;
}
const std::string valid = "Signature is Valid.";

// These three are meant as objects 1, 2 and 3 in this order, since they refer to each other by
// number. Objects that a test adds start at 4.
const std::string catalog = "<</Type/Catalog/Pages 2 0 R>>";
const std::string pages = "<</Type/Pages/Kids[3 0 R]/Count 1>>";
const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]>>";

// Files lie in the test's own folder under fixed names. Another call of signedFile() replaces both
// in.pdf and signed.pdf, so a result has to be read, or signed again under another name, before
// the next call.
class PdfSigning : public testing::Test {
protected:
    // The signed file's name; checks that it is sound and begins with the old file.
    std::string signedFile(const std::string& content, const CPdfSignature& signature = invisible()) {
        const std::string out = folder.file("signed.pdf");
        EXPECT_EQ(sign(folder.write("in.pdf", content), out, signature), 0);
        EXPECT_TRUE(lab::pdfSound(out));
        // A signature is appended as an update. If a byte of the old content changed, signatures
        // already in it would no longer match.
        EXPECT_TRUE(samples::read(out).starts_with(content));
        return out;
    }
    int refusal(const std::string& content, const CPdfSignature& signature = invisible()) {
        return CPdfSign().SignPDFFile(folder.write("in.pdf", content), signature);
    }

    samples::Folder folder;
};

// The value of an entry, read from the file again.
std::string entry(const std::string& path, const std::string& key, int index = 0) {
    CPdf pdf;
    EXPECT_EQ(pdf.Open(path), 0);
    const CPdfObj* widget = pdf.GetPdfObjBySigIndex(index);
    const auto value = CPdf::ReadDictionaryEntry(widget, key);
    // A missing entry gives an empty string, as would an empty value.
    return value ? value->value : "";
}
}

TEST_F(PdfSigning, ValidForOtherProgramsInEveryKindOfFile) {
    const std::string plain = folder.write("plain.pdf", samples::onePage());
    // The first option leaves a plain cross-reference table, the second moves objects into
    // compressed streams with a cross-reference stream, and the third orders the file for viewing
    // page by page, with more than one cross-reference section.
    for (const std::string option :
         {"--object-streams=preserve", "--object-streams=generate", "--linearize"}) {
        SCOPED_TRACE(option);
        const std::string in = folder.file("qpdf.pdf");
        ASSERT_EQ(lab::run({"qpdf", option, plain, in}).code, 0);
        const std::string once = signedFile(samples::read(in));
        EXPECT_TRUE(lab::pdfSignaturesValid(once));
        EXPECT_NE(lab::run({"pdfsig", "-nocert", once}).text.find("ETSI.CAdES.detached"), std::string::npos);
        const std::string twice = folder.file("twice.pdf");
        // The second signature goes on top of the first, and both have to be valid afterwards. The
        // field names count up so that they stay distinct.
        ASSERT_EQ(sign(once, twice), 0);
        EXPECT_TRUE(lab::pdfSound(twice));
        EXPECT_EQ(validations(twice), (std::vector{valid, valid}));
        EXPECT_EQ(entry(twice, "/T", 0), "(Unterschrift1)");
        EXPECT_EQ(entry(twice, "/T", 1), "(Unterschrift2)");
    }
}

TEST_F(PdfSigning, CrossReferenceStreamOfALargeFile) {
    // Offsets above 16 MB need a fourth byte.
    const std::string small = folder.file("small.pdf");
    ASSERT_EQ(
        lab::run({"qpdf", "--object-streams=generate", folder.write("plain.pdf", samples::onePage()), small})
            .code,
        0);
    std::string file = samples::read(small);
    // The tail is kept and repeated after 17 << 20 = 17,825,792 line ends, as readers look for
    // startxref near the end of the file. Its offset still holds because nothing before it moves,
    // while all that signing appends lies beyond 16,777,216, the first offset that three bytes
    // cannot hold.
    const std::string end = file.substr(file.rfind("startxref"));
    EXPECT_EQ(validations(signedFile(file.append(17 << 20, '\n').append(end))), std::vector{valid});
}

TEST_F(PdfSigning, ValueVerifiesOnItsOwnAndNoticesChanges) {
    const std::string file = signedFile(samples::onePage());
    // pdfsig writes the dumped value into the working directory, hence the cd and the bare file
    // name.
    ASSERT_EQ(lab::run({"sh", "-c", "cd " + folder.file("") + " && pdfsig -dump signed.pdf"}).code, 0);
    EXPECT_TRUE(lab::cmsVerifies(file + ".sig0", file + ".tbs", {"-cades"}));

    std::string changed = samples::read(file);
    // The new word is as long as the old one, so the structure stays intact and the digest alone
    // can tell the difference.
    changed.replace(changed.find("Hello"), 5, "hello");
    EXPECT_EQ(validations(folder.write("changed.pdf", changed)),
              std::vector<std::string>{"Digest Mismatch."});
}

TEST_F(PdfSigning, TextsAreReadableAndEscaped) {
    CPdfSignature signature = invisible();
    signature.contact = "a\\(b";
    CPdf pdf;
    ASSERT_EQ(pdf.Open(signedFile(samples::onePage(), signature)), 0);
    // Texts come back in a one-byte encoding, ö as F6 and ü as FC, with their escapes still in
    // place: the contact a\(b gets a backslash before each of its two special characters. The
    // literals are split after \xFC because a following d or f would be read as part of the
    // hexadecimal escape.
    const std::pair<CPdf::SignatureField, std::string> texts[] = {{CPdf::REASON, "Freigabe \\(Teil 1\\)"},
                                                                  {CPdf::LOCATION,
                                                                   "K\xF6ln\\\\S\xFC"
                                                                   "d"},
                                                                  {CPdf::NAME,
                                                                   "Test Pr\xFC"
                                                                   "ferin"},
                                                                  {CPdf::CONTACTINFO, "a\\\\\\(b"},
                                                                  {CPdf::DATE, "D:20260115120000+01'00'"},
                                                                  {CPdf::FILTER, "/Vorlund.cordelapi"}};
    for (const auto& [field, expected] : texts) {
        std::string value;
        EXPECT_EQ(pdf.GetSignatureField(0, field, value), 0);
        EXPECT_EQ(value, expected);
    }

    // The byte 8A followed by a plain letter is no valid UTF-8. The name has to come back
    // unchanged, and qpdf has to show its first letter as Š.
    signature.signerName = "\x8Aimon Nemecek";  // Windows-1252
    const std::string file = signedFile(samples::onePage(), signature);
    CPdf again;
    ASSERT_EQ(again.Open(file), 0);
    std::string name;
    EXPECT_EQ(again.GetSignatureField(0, CPdf::NAME, name), 0);
    EXPECT_EQ(name, signature.signerName);
    EXPECT_NE(lab::run({"qpdf", "--json", file}).text.find("Šimon Nemecek"), std::string::npos);
}

// Forms, annotations and metadata as other programs leave them.
TEST_F(PdfSigning, JoinsWhatTheDocumentHas) {
    const std::string widget = "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[0 0 9 9]>>";
    const std::string xmp =
        "<x:xmpmeta xmlns:x='adobe:ns:meta/'><xmp:ModifyDate>2001-01-01</xmp:ModifyDate>"
        "</x:xmpmeta>";
    const auto pageWith = [](const std::string& annots) {
        return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Annots " + annots + ">>";
    };
    const auto catalogWith = [](const std::string& entries) {
        return "<</Type/Catalog/Pages 2 0 R" + entries + ">>";
    };
    struct Case {
        const char* name;
        std::vector<std::string> objects;
        std::vector<std::string> expected;  // found in the update
    };
    // The expected numbers follow from the objects given: new ones take the next free numbers, so
    // after four objects the new form is 5. They also depend on the order in which signing creates
    // its objects. A list in an object of its own is rewritten under its old number, unless two
    // pages share it; then the signed page gets a new list, or the widget would appear on both.
    // Fields named c under different parents are no duplicates, and the long hexadecimal name
    // spells Unterschrift1, so the new field becomes Unterschrift2.
    const Case cases[] = {
        {"no annotations",
         {catalog, pages, pageWith("null")},
         {"/Annots 12 0 R", "[ 9 0 R ]", "/MarkInfo", "/MK << /BG [ 1 1 1 ] >>"}},
        {"direct lists",
         {catalogWith("/AcroForm<</Fields[4 0 R]/NeedAppearances true>>"), pages, pageWith("[4 0 R]"),
          widget},
         {"[4 0 R 5 0 R]", "/P 3 0 R", "/NeedAppearances true", "/SigFlags 3", "/T (Unterschrift1)\r\n/V "}},
        {"lists in objects",
         {catalogWith("/AcroForm 5 0 R"), pages, pageWith("6 0 R"), widget, "<</Fields 7 0 R/SigFlags 1>>",
          "[null 4 0 R]", "[]"},
         {"6 0 obj\r\n[4 0 R 11 0 R]", "7 0 obj\r\n[ 11 0 R]", "/SigFlags 3", "/PDFEncoding 8 0 R"}},
        {"page text in place of a form",
         {catalogWith("/AcroForm 4 0 R"), pages, page, "<</Length 1>>\nstream\nq\nendstream"},
         {"/AcroForm 5 0 R", "/Fields 6 0 R"}},
        {"nothing in place of a form", {catalogWith("/AcroForm 0 0 R"), pages, page}, {"/AcroForm 4 0 R"}},
        {"annotation in the list",
         {catalog, pages, pageWith("[<</Type/Annot/Subtype/Text/Rect[0 0 9 9]/Contents(null and void)>>]")},
         {"(null and void)>> 9 0 R]"}},
        {"list of two pages",
         {catalog, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>", pageWith("5 0 R"), pageWith("5 0 R"), "[]"},
         {"/Annots [ 11 0 R]"}},
        {"list that is missing", {catalog, pages, pageWith("99 0 R")}, {"/Annots 12 0 R"}},
        {"fields of the same name, and of the next signature's",
         {catalogWith("/AcroForm<</Fields[4 0 R 5 0 R 6 0 R]>>"), pages, pageWith("[]"),
          "<</T(a)/Kids[7 0 R]>>", "<</T(b)/Kids[8 0 R]>>",
          "<</FT/Tx/T<FEFF0055006E00740065007200730063006800"
          "72006900660074 0031>>>",
          "<</FT/Sig/T(c)/Parent 4 0 R>>", "<</FT/Sig/T(c)/Parent 5 0 R>>"},
         {"/T (Unterschrift2)"}},
        {"metadata and action",
         {catalogWith("/Metadata 4 0 R/OpenAction[3 0 R/Fit]"), pages, page,
          concat("<</Type/Metadata/Subtype/XML/Length ", xmp.size(), ">>\nstream\n", xmp, "\nendstream")},
         {"/Metadata 13 0 R", "<xmp:ModifyDate>2026-01-15T12:00:00+01:00<"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string before = samples::pdf(c.objects);
        const std::string file = signedFile(before);
        EXPECT_EQ(validations(file), std::vector{valid});
        // Searches just what was appended, since many of the expected texts could also stand in
        // the old part.
        const std::string update = samples::read(file).substr(before.size());
        for (const auto& text : c.expected)
            EXPECT_NE(update.find(text), update.npos) << text << "\n" << update;
        // The last case has an /OpenAction in its old catalog; the catalog written anew has to go
        // without it.
        EXPECT_EQ(update.find("/OpenAction"), update.npos);
    }

    std::string deleted = samples::pdf({catalog, pages, pageWith("[4 0 R]"), widget});
    // The object's offset, as ten digits, finds its row in the table. The 18 characters replaced
    // are the row without its line end, so the table keeps its layout. Object 4 is now free
    // although /Annots still names it.
    const auto place = static_cast<int64_t>(deleted.find("4 0 obj"));
    deleted.replace(deleted.find(numbers::padded(place, 10)), 18, "0000000000 00001 f");
    EXPECT_EQ(validations(signedFile(deleted)), std::vector{valid});
    // Other programs leave its number out.
    deleted.erase(deleted.find("0000000000 00001 f"), 20).replace(deleted.find("\n0 5\n"), 5, "\n0 4\n");
    EXPECT_EQ(validations(signedFile(deleted)), std::vector{valid});
}

// Each reference costs as much as what it leads to, so these few megabytes would take minutes.
TEST_F(PdfSigning, ManyReferencesToOneLargeObject) {
    // Repeats the text to at least 1.5 million bytes and makes an array of it.
    const auto repeat = [](const std::string& text) {
        std::string all;
        while (all.size() < 1'500'000) all += text;
        return "[" + all + "]";
    };
    // With six characters to a reference there are 250,000 of them. Reading an object of 1.5 MB
    // again for each one would mean some 375 GB, so the work must not grow with the product of the
    // two.
    const std::string large = "/X" + repeat("1 "), many = repeat("4 0 R ");
    const auto pageWith = [&](const std::string& entries) {
        return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]" + entries + ">>";
    };
    // Here the large object is the page tree node: 9,000 pages, objects 3 to 9,002, name it as
    // their parent, and whatever they inherit has to be looked up there.
    std::vector<std::string> manyPages{catalog, "<</Type/Pages/Count 9000/Kids["};
    for (int i = 3; i < 9'003; ++i) {
        manyPages[1] += concat(i, " 0 R ");
        manyPages.push_back(pageWith(""));
    }
    manyPages[1] += "]" + large + ">>";
    const std::vector<std::string> files[] = {
        {catalog, "<</Type/Pages/Count 1/Kids" + repeat("3 0 R ") + ">>", pageWith(large)},
        {catalog, pages, pageWith("/Annots" + many), "<</Type/Annot/Subtype/Widget" + large + ">>"},
        {catalog, pages, pageWith("/Annots" + repeat("null "))},
        {catalog, pages, pageWith("/X" + repeat("(a(b) "))},
        {catalog, pages, pageWith("/X" + repeat("(endobj) "))},
        {catalog, pages, pageWith("/Contents" + many),
         "<</Length 5" + large + ">>\nstream\nBT ET\nendstream"},
        {catalog, pages, pageWith(""), "<<" + large + ">>stream endstream" + repeat(">>stream endstream")},
        manyPages,
    };
    for (const auto& objects : files) {
        // The distance from the array's start is the index of the case, which names it in a
        // failure.
        SCOPED_TRACE(&objects - files);
        const std::string path = folder.write("in.pdf", samples::pdf(objects));
        const std::clock_t start = std::clock();
        CPdf pdf;
        ASSERT_EQ(pdf.Open(path), 0);
        std::vector<SigPosStruct> hits;
        // The search may give up when its budget is used up, but signing the same file has to
        // succeed.
        try {
            SearchSigPos_PDFFile(pdf, "Hello", 1, hits);
        } catch (const PdfBudget::Exceeded&) {  // only a search reads what all the pages draw
        }
        EXPECT_EQ(CPdfSign().SignPDFFile(path, invisible()), 0);
        // Covers opening, searching and signing together, in processor time.
        EXPECT_LT(std::clock() - start, 10 * lab::second);
    }
}

// The pages of large prints repeat long lists, which pack to next to nothing.
TEST_F(PdfSigning, LargePagesThatPackWell) {
    // Twenty million equal bytes shrink to a tiny part of their size, so a limit on unpacked data
    // must not take a page like this for a broken stream.
    const std::string longPage =
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/X(" + std::string(20'000'000, 'x') + ")>>";
    const std::string plain = folder.write("plain.pdf", samples::pdf({catalog, pages, longPage}));
    const std::string packed = folder.file("packed.pdf");
    ASSERT_EQ(lab::run({"qpdf", "--object-streams=generate", plain, packed}).code, 0);
    EXPECT_EQ(CPdfSign().SignPDFFile(packed, invisible()), 0);
}

// It would leave the last section open, and viewers without a page.
TEST_F(PdfSigning, ADamagedIdIsNotRepeated) {
    const std::string packed = folder.file("packed.pdf"), out = folder.file("signed.pdf");
    const std::string plain = folder.write("plain.pdf", samples::onePage());
    ASSERT_EQ(lab::run({"qpdf", "--object-streams=generate", plain, packed}).code, 0);
    std::string file = samples::read(packed);
    // The searched text has six characters, so this overwrites the third digit of the first
    // identifier. The array seems to end inside an open string, while no offset in the file
    // changes.
    file[file.rfind("/ID [<") + 8] = ']';
    // Calls sign() directly, as signedFile() would also demand that lab::pdfSound accepts the
    // file.
    ASSERT_EQ(sign(folder.write("in.pdf", file), out), 0);
    EXPECT_EQ(validations(out), std::vector{valid});
}

TEST_F(PdfSigning, CompressedMetadataAreWrittenPlainly) {
    const std::string data = flate::encode("<a/>");
    // Metadata arrive packed and have to leave unpacked: the stream then starts with the text
    // itself, and its dictionary no longer names a filter.
    const std::string packed = samples::pdf({"<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>>", pages, page,
                                             concat("<</Type/Metadata/Subtype/XML/Filter/FlateDecode/Length ",
                                                    data.size(), ">>\nstream\n", data, "\nendstream")});
    CPdf pdf;
    ASSERT_EQ(pdf.Open(signedFile(packed)), 0);
    const auto metadata = pdf.GetReferencedObj(pdf.GetCatalog()->ReadDictionaryEntry("/Metadata")->value);
    ASSERT_TRUE(metadata);
    EXPECT_TRUE(metadata->GetStreamData().starts_with("<a/>"));
    EXPECT_FALSE(metadata->ReadDictionaryEntry("/Filter"));
}

TEST_F(PdfSigning, HybridFileKeepsItsHiddenObjects) {
    // Object 4 is hidden: the table marks it free, the stream beside it tells where it lies.
    std::string file = samples::pdf({catalog, pages, page, "<</Type/Annot>>"});
    const size_t hidden = file.find("4 0 obj");
    const size_t stream = file.find("xref");
    // One row in the widths 1, 2 and 0: type 1 for an object in use, then its offset with the high
    // byte first, and no generation, which then counts as 0. That makes the three bytes of
    // /Length, and offsets up to 65,535. /Index[4 1] says that the row is for object 4.
    const std::string row = {'\1', static_cast<char>(hidden >> 8), static_cast<char>(hidden)};
    const std::string object = concat("5 0 obj\n<</Type/XRef/Size 6/Index[4 1]/W[1 2 0]/Length 3>>\nstream\n",
                                      row, "\nendstream\nendobj\n");
    // Goes in right before the table, so the objects keep their offsets and the table alone moves.
    file.insert(stream, object);
    // The last row in use is that of object 4. Its offset fills the ten characters before the
    // match, and a row has 20 bytes with its line end.
    const size_t entry = file.rfind(" 00000 n ");
    file.replace(entry - 10, 20, "0000000000 00000 f \n");
    // The stream now stands where the table was, so the old position of the table is its offset.
    // The trailer comes after the table, and this insertion does not move it.
    file.insert(file.find("/Root"), concat("/XRefStm ", stream));
    const size_t start = file.find("startxref\n") + 10;
    // The table begins behind the inserted object, at its old position plus the object's size.
    file.replace(start, file.find('\n', start) - start, std::to_string(stream + object.size()));
    const std::string out = signedFile(file);
    EXPECT_EQ(validations(out), std::vector{valid});
    CPdf pdf;
    ASSERT_EQ(pdf.Open(out), 0);
    // The update must keep the way to the stream, or object 4 would be free again for readers of
    // the new file.
    EXPECT_NE(pdf.get_pdf_obj_from_map(4)->GetContent().find("/Annot"), std::string::npos);
}

TEST_F(PdfSigning, FindsTheFrameForTheSignature) {
    const auto stream = [](const std::string& text) {
        return concat("<</Length ", text.size(), ">>\nstream\n", text, "\nendstream");
    };
    const std::string text = "0 0 0 rg BT (a) Tj ET";
    // A gray stroke colour, then a rectangle given by corner, width and height, then the stroke.
    // Fractions are dropped in the result: 10.5 becomes 10 and 50.25 becomes 50.
    const std::string frame = "0.751953 0.751953 0.751953 RG\n10.5 20 100 50.25 re S";
    CPdf pdf;
    // The first and third page draw just the text; the second, object 4, joins the text and the
    // frame from two streams. The page found is 1, so it counts from 0, unlike the page of
    // GetSignaturePositions.
    ASSERT_EQ(
        pdf.ParseContent(samples::pdf({catalog, "<</Type/Pages/Kids[3 0 R 4 0 R 3 0 R]/Count 2>>",
                                       "<</Type/Page/Contents 5 0 R>>",
                                       "<</Type/Page/Contents[5 0 R 6 0 R]>>", stream(text), stream(frame)})),
        0);
    std::optional<CPdfSign::Placeholder> found;
    ASSERT_EQ(CPdfSign::TryFindOOField(pdf, found), 0);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->page, 1);
    EXPECT_EQ(found->box, (std::array{10, 20, 100, 50}));
    EXPECT_EQ(CPdfSign::TryFindOOField(CPdf(), found), -1004);

    std::string encrypted = samples::onePage();
    // Placed in the trailer, after the objects and the table, so no offset changes. The refusal
    // checked below is that of TryFindOOField, whatever ParseContent returned.
    encrypted.insert(encrypted.rfind("/Root"), "/Encrypt 9 0 R");
    CPdf closed;
    closed.ParseContent(encrypted);
    EXPECT_EQ(CPdfSign::TryFindOOField(closed, found), -1021);
}

TEST_F(PdfSigning, RefusesWhatItCannotSign) {
    const auto with = [](auto change) {
        CPdfSignature signature = invisible();
        change(signature);
        return signature;
    };
    const std::string file = samples::onePage();
    // Texts that are too long share one code, as does the path of 257 characters further down.
    EXPECT_EQ(refusal(file, with([](auto& s) { s.reason.assign(257, 'x'); })), -1007);
    EXPECT_EQ(refusal(file, with([](auto& s) { s.location.assign(129, '('); })), -1007);
    EXPECT_EQ(refusal(file, with([](auto& s) { s.background = true, s.backgroundPath = "/none"; })), -1083);
    EXPECT_EQ(refusal(file, with([](auto& s) { s.positionCode = 1, s.width = 700, s.height = 9; })), -1022);

    const std::string field = "<</Type/Annot/Subtype/Widget/FT/Sig/T(a)>>";
    // Two top-level fields with the same name are refused, whereas equal names under different
    // parents pass in the test of joined documents.
    EXPECT_EQ(refusal(samples::pdf({catalog, pages, page, field, field})), -1034);
    EXPECT_EQ(refusal(samples::pdf({"<</Type/Catalog>>"})), -1004);
    // A page tree without /Count and one that counts 0 pages have codes of their own, and so does
    // a page without a /MediaBox.
    EXPECT_EQ(refusal(samples::pdf({catalog, "<</Type/Pages/Kids[3 0 R]>>", page})), -1030);
    EXPECT_EQ(refusal(samples::pdf({catalog, "<</Type/Pages/Kids[]/Count 0>>"})), -1033);
    EXPECT_EQ(refusal(samples::pdf({catalog, pages, "<</Type/Page/Parent 2 0 R>>"})), -1050);
    // A form that refers to a missing object is refused, while 0 0 R above counts as having no
    // form.
    EXPECT_EQ(refusal(samples::pdf({"<</Type/Catalog/Pages 2 0 R/AcroForm 9 0 R>>", pages, page})), -1004);
    // An entry of a direct list that names an object the file never had is refused. A whole list
    // that is missing is replaced instead, as seen above.
    EXPECT_EQ(refusal(samples::pdf({catalog, pages, "<</Type/Page/MediaBox[0 0 9 9]/Annots[9 0 R]>>"})),
              -1024);
    EXPECT_EQ(CPdfSign().SignPDFFile(std::string(257, 'x'), invisible()), -1007);

    const std::string encrypted = folder.file("encrypted.pdf");
    lab::run({"qpdf", "--encrypt", "a", "b", "256", "--", folder.write("plain.pdf", file), encrypted});
    EXPECT_EQ(CPdfSign().SignPDFFile(encrypted, invisible()), -1021);

    // The locking signature itself has to be valid; it is the next attempt to sign that is
    // refused.
    const std::string locked = signedFile(file, with([](auto& s) { s.lock.emplace(); }));
    EXPECT_EQ(validations(locked), std::vector{valid});
    EXPECT_EQ(CPdfSign().SignPDFFile(locked, invisible()), -1082);
}

TEST_F(PdfSigning, SavesTheValueInTheReservedRoom) {
    CPdfSignature signature = invisible();
    // Six bytes are twelve digits. The value of four bytes takes eight of them, and the other four
    // are filled with 3131.
    signature.reservedSize = 6;
    CPdfSign signer;
    const std::string out = folder.file("out.pdf");
    const std::vector<uint8_t> value{0x30, 0x02, 0xAB, 0x00};
    EXPECT_EQ(signer.SaveSignature(out, value), -1023);  // nothing is reserved
    ASSERT_EQ(signer.SignPDFFile(folder.write("in.pdf", samples::onePage()), signature), 0);
    ASSERT_EQ(signer.SaveSignature(out, value), 0);
    std::string expected(signer.GetPreparedBytes());
    // The prepared bytes leave out the bracketed string, so putting it in at the contents position
    // has to give the saved file. Readers find the end of the value by its own length, here 2
    // after the tag, and ignore the filling.
    expected.insert(signer.GetContentsPosition(), "<3002AB003131>");
    EXPECT_EQ(samples::read(out), expected);

    // An empty value is refused, and so is one of seven bytes, one more than was reserved.
    for (const size_t length : {0, 7}) {
        EXPECT_EQ(signer.SaveSignature(out, std::vector<uint8_t>(length)), -1023);
    }
    EXPECT_EQ(samples::read(out), expected) << "a failure leaves the old file";
    EXPECT_EQ(signer.SaveSignature(folder.file("none/out.pdf"), value), -1023);
    EXPECT_EQ(signer.SaveSignature(folder.file("new.pdf"), std::vector<uint8_t>(7)), -1023);
    // A value that does not fit must not leave a new file behind either.
    EXPECT_FALSE(std::filesystem::exists(folder.file("new.pdf")));
}
