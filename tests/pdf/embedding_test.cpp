/*
 * Puts files into PDF documents in two ways and checks what comes out. CPdfAttach adds one file to
 * an existing document and returns the new bytes in a string, which the tests write out
 * themselves; CPdfCollection builds a new file on disk from a cover page and a list of items. The
 * results are then read by qpdf and the pdfdetach and pdfinfo tools, so an error shared by the
 * project's writer and reader would still show. The samples vary how the name tree is stored and
 * how the cover's objects are written, since both have to be followed and renumbered correctly.
 */
#include <gtest/gtest.h>

#include "pdf/Concat.h"
#include "pdf/PdfAttach.h"
#include "pdf/PdfCollection.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Pictures.h"
#include "tests/pdf/Samples.h"

// Files inside of documents, taken out again by another program.

namespace {
using Item = CPdfCollectionListItem;

// Builds a document whose objects 4 and 5 describe old.txt and hold its content. The file counts
// as attached only if the entry, or the objects in more, which are numbered from 6, lead to 4 0 R
// through a name tree.
std::string withNames(const std::string& entry, const std::vector<std::string>& more) {
    std::vector<std::string> objects = {concat("<</Type/Catalog/Pages 2 0 R", entry, ">>"),
                                        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 500]>>",
                                        "<</Type/Filespec/UF(old.txt)/F(old.txt)/EF<</F 5 0 R>>>>",
                                        "<</Type/EmbeddedFile/Length 3>>\nstream\nold\nendstream"};
    objects.insert(objects.end(), more.begin(), more.end());
    return samples::pdf(objects);
}

// Packs several traps into a small cover: resources and page size inherited from the page tree,
// content split over two streams, a link to the second page, and a string that merely looks like a
// reference.
std::string coverPage() {
    const std::string green = "0 1 0 rg 0 0 200 100 re f", text = "0 g BT /F1 24 Tf 72 700 Td (Cover) Tj ET";
    std::string file = samples::pdf(
        {"<</Type/Catalog/Pages 2 0 R/PageLabels<</Nums[0 10 0 R]>>>>",
         "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 595.3 841.9]/Resources<</Font 7 0 R>>>>",
         "<</Type/Page/Parent 2 0 R/Contents[5 0 R 6 0 R]/Annots[8 0 R]>>", "<</Type/Page/Parent 2 0 R>>",
         concat("<</Length ", green.size(), ">>\nstream\n", green, "\nendstream"),
         concat("<</Length ", text.size(), ">>\nstream\n", text, "\nendstream"), "<</F1 9 0 R>>",
         "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/P 3 0 R/Contents(see 4 0 R)/Dest[4 0 R/Fit]>>",
         "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", "<</S/r>>"});
    // Adding 5 lands on the space after /Font. Replacing one byte by another keeps the offsets in
    // the file valid.
    file[file.find("/Font 7") + 5] = '\0';  // white space like any other
    // Eight characters replace the eight of the header, again without moving anything.
    return file.replace(0, 8, "%PDF-1.4");
}
}

TEST(PdfAttach, KeepsFilesWhole) {
    const samples::Folder folder;
    // The explicit length of 4 is needed because the string starts with a zero byte. The PDF that
    // follows brings its own endstream and endobj words, so the content must be delimited by its
    // length and not by a search for them.
    const std::string bytes = std::string("\0\r\n\xFF", 4) + coverPage();
    // The single bracket in the name has to be escaped inside a PDF string, and the extension is
    // in capitals.
    const std::string attached = folder.write("a(b.TXT", bytes);
    const std::string leaf = "<</Limits[(old)(old)]/Names[(old) 4 0 R]>>";
    // The name tree is missing, empty, an object of its own, written inside the catalog, or split
    // into a parent and a leaf with limits. The later copies repeat three of these through
    // samples::reused.
    std::vector<std::string> documents = {
        withNames("", {}),
        withNames("/Names 6 0 R", {"<</Dests 7 0 R>>", "<<>>"}),
        withNames("/Names 6 0 R", {"<</EmbeddedFiles 7 0 R>>", "<</Names[(old) 4 0 R]>>"}),
        withNames("/Names<</EmbeddedFiles<</Names null>>>>", {}),
        withNames("/Names<</EmbeddedFiles<</Names 6 0 R>>>>", {"[(old) 4 0 R]"}),
        withNames("/Names<</EmbeddedFiles 6 0 R>>", {"<</Kids[7 0 R]>>", leaf}),
    };
    documents.push_back(samples::reused(documents[2], {4, 5, 6, 7}));
    documents.push_back(samples::reused(documents[4], {6}));
    documents.push_back(samples::reused(documents[5], {6, 7}));
    for (const auto& old : documents) {
        SCOPED_TRACE(old);
        std::string result;
        ASSERT_EQ(CPdfAttach::AttachFileToPDF(folder.write("in.pdf", old), attached, result), 0);
        // The old document must remain as an unchanged prefix, with the new objects added behind
        // it.
        EXPECT_TRUE(result.starts_with(old));
        const std::string out = folder.write("out.pdf", result);
        EXPECT_TRUE(lab::pdfSound(out));
        const samples::Folder taken;
        lab::run({"pdfdetach", "-saveall", "-o", taken.file(""), out});
        EXPECT_EQ(samples::read(taken.file("a(b.TXT")), bytes);
        // Where no name tree lists (old), nothing is extracted, and reading the absent file gives
        // an empty string. The text (old.txt) in the file specification does not match this
        // search.
        EXPECT_EQ(samples::read(taken.file("old.txt")), old.find("(old)") == old.npos ? "" : "old");
    }
}

TEST(PdfAttach, KeepsNamesInAnyScript) {
    const samples::Folder folder;
    // The emoji lies outside the Basic Multilingual Plane and takes two UTF-16 units, so code that
    // handles one unit per character would damage the name.
    const std::string name = "Договір 😀.txt", out = folder.file("out.pdf");
    std::string result;
    ASSERT_EQ(CPdfAttach::AttachFileToPDF(folder.write("in.pdf", samples::onePage()),
                                          folder.write(name, "text"), result),
              0);
    folder.write("out.pdf", result);
    EXPECT_TRUE(lab::pdfSound(out));
    EXPECT_NE(lab::run({"qpdf", "--list-attachments", out}).text.find(name), std::string::npos);
}

TEST(PdfAttach, Refusals) {
    const samples::Folder folder;
    const std::string pdf = folder.write("in.pdf", samples::onePage());
    const auto attach = [&](const std::string& path) {
        std::string result;
        return CPdfAttach::AttachFileToPDF(pdf, path, result);
    };
    // This path names no existing file either, yet the result differs from the -1171 below: the
    // length is judged before the file is looked up.
    EXPECT_EQ(attach(std::string(257, 'a')), -1007);
    EXPECT_EQ(attach(folder.file("none.txt")), -1171);
    EXPECT_EQ(attach(folder.write("empty.txt", "")), -1172);
    // A name without an extension is refused with the same code as one with an extension that is
    // not accepted.
    EXPECT_EQ(attach(folder.write("letter", "a")), -1173);
    EXPECT_EQ(attach(folder.write("letter.docx", "a")), -1173);
}

TEST(PdfCollection, ShowsTheCoverAndHoldsTheFiles) {
    const samples::Folder folder;
    const std::string cover = folder.write("cover.pdf", coverPage()), out = folder.file("out.pdf");
    // One item of each kind. The second has a single bracket in both its file name and its
    // description, and the third is an empty file with an empty description.
    const std::vector<Item> items = {
        {cover, Item::CoverPage, false, "cover"},
        {folder.write("one (1.pdf", samples::onePage()), Item::Document, true, "first ("},
        {folder.write("empty.xml", ""), Item::OtherFile, false, ""}};
    ASSERT_EQ(CPdfCollection::CreateCollection(out, items), 0);
    EXPECT_TRUE(lab::pdfSound(out));
    EXPECT_EQ(samples::Drawing(out), samples::Drawing(cover));
    // The cover document has two pages, but only its first goes into the collection.
    EXPECT_NE(lab::run({"pdfinfo", out}).text.find("Pages:           1\n"), std::string::npos);
    // Renumbering the objects must leave text inside strings alone. Searching the raw file works
    // only while these strings are stored uncompressed.
    EXPECT_NE(samples::read(out).find("(see 4 0 R)"), std::string::npos);
    EXPECT_NE(samples::read(out).find("/D (Datei 0)"), std::string::npos);
    const samples::Folder taken;
    lab::run({"pdfdetach", "-saveall", "-o", taken.file(""), out});
    EXPECT_EQ(samples::read(taken.file("one (1.pdf")), samples::onePage());
    // An empty file and a missing one both read as an empty string, so existence is tested
    // instead.
    EXPECT_TRUE(std::filesystem::exists(taken.file("empty.xml")));
}

TEST(PdfCollection, ObjectsOfTheCoverMayHaveUsedNumbers) {
    const samples::Folder folder;
    const std::string cover = folder.write("cover.pdf", coverPage()), out = folder.file("out.pdf");
    const std::string reused = folder.write("reused.pdf", samples::reused(coverPage(), {3, 5, 6, 7, 9}));
    ASSERT_EQ(CPdfCollection::CreateCollection(out, std::vector<Item>{{reused, Item::CoverPage, true, ""}}),
              0);
    EXPECT_TRUE(lab::pdfSound(out));
    // The page must look the same as the one from the plain cover, whatever numbers its objects
    // had before.
    EXPECT_EQ(samples::Drawing(out), samples::Drawing(cover));
}

TEST(PdfCollection, StringsOfTheCoverMayBeOpen) {
    const samples::Folder folder;
    std::string page = coverPage();
    // None of the 500,000 brackets is closed. A scan that started anew at each one and ran to the
    // end would take about 125 billion steps.
    page = samples::update(page, {{3, "<</Type/Page/Parent 2 0 R/X" + std::string(500'000, '(') + ">>"}});
    const std::clock_t start = std::clock();
    // The return code is ignored on purpose of the test: only the time counts here, whether the
    // cover is accepted or not.
    CPdfCollection::CreateCollection(
        folder.file("out.pdf"),
        std::vector<Item>{{folder.write("cover.pdf", page), Item::CoverPage, true, ""}});
    EXPECT_LT(std::clock() - start, lab::second);
}

TEST(PdfCollection, Refusals) {
    const samples::Folder folder;
    const Item cover{folder.write("cover.pdf", coverPage()), Item::CoverPage, true, ""};
    // Uses the cover's file as an ordinary document, so only its kind differs from the item above.
    const Item other{cover.fileName, Item::Document, false, ""};
    const auto create = [&](const std::vector<Item>& items, const std::string& path = "out.pdf") {
        // An empty path is passed on as it is; joined to the folder it would no longer be empty.
        return CPdfCollection::CreateCollection(path.empty() ? "" : folder.file(path), items);
    };
    EXPECT_EQ(create({cover}, ""), -1300);
    EXPECT_EQ(create({}), -1301);
    EXPECT_EQ(create({cover, {"", Item::Document, false, ""}}), -1302);
    // 5 is not accepted as a kind of item, although the file itself exists.
    EXPECT_EQ(create({cover, {cover.fileName, 5, false, ""}}), -1303);
    // Exactly one cover is required: two give -1304, and a list without any gives -1306 below.
    EXPECT_EQ(create({cover, cover}), -1304);
    EXPECT_EQ(create({cover, {folder.file("none"), Item::Document, false, ""}}), -1305);
    EXPECT_EQ(create({{cover.fileName, Item::Document, true, ""}}), -1306);
    const std::string linear = folder.file("linear.pdf");
    lab::run({"qpdf", "--linearize", cover.fileName, linear});
    EXPECT_EQ(create({{linear, Item::CoverPage, true, ""}}), -1307);
    EXPECT_EQ(create({{folder.write("new.pdf", samples::onePage()), Item::CoverPage, true, ""}}), -1308);
    // The refusals up to here must not have created the output file.
    EXPECT_FALSE(std::filesystem::exists(folder.file("out.pdf")));
    // The items are acceptable this time, but the folder "none" does not exist. The code is the
    // same as for the cover refused above, so -1308 alone does not tell the two apart.
    EXPECT_EQ(create({cover, other}, "none/out.pdf"), -1308);
}
