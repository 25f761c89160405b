/*
 * Writes PDFs with CPdf, both new from created objects and as an update after the old bytes, has
 * other tools read them, and checks that too large an offset is refused.
 */
#include <gtest/gtest.h>

#include "pdf/Pdf.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

TEST(PdfWriter, BuildsAFile) {
    samples::Folder folder;
    CPdf pdf;
    pdf.set_pdf_file_name(folder.file("new.pdf"));
    pdf.SetHeader("%PDF-1.7\r\n");
    // The references count on numbers given in order of creation: 1 for this object, 2 for the
    // page, 3 for the catalog.
    pdf.CreateObject("a comment", "/Type /Pages /Kids [2 0 R] /Count 1", CPdfObj::Dictionary);
    pdf.CreateObject("", "/Type /Page /Parent 1 0 R /MediaBox [0 0 100 200] /Resources <<>>",
                     CPdfObj::Dictionary);
    pdf.CreateRoot({.openAction = "null", .names = "<<>>", .pages = "1 0 R"});
    pdf.CreateIdent();
    ASSERT_TRUE(pdf.WriteNewFile());
    EXPECT_TRUE(lab::pdfSound(folder.file("new.pdf")));
    CPdf read;
    ASSERT_EQ(read.Open(folder.file("new.pdf")), 0);
    EXPECT_EQ(read.GetObjects().size(), 3u);
    EXPECT_EQ(read.GetPages(read.get_pdf_obj_from_map(1)).size(), 1u);
    pdf.set_pdf_file_name(folder.file("none/new.pdf"));
    EXPECT_FALSE(pdf.WriteNewFile());
}

TEST(PdfWriter, UpdatesInsideTheOutputStream) {
    samples::Folder folder;
    const std::string file = samples::onePage();
    CPdf pdf;
    ASSERT_EQ(pdf.Open(folder.write("in.pdf", file)), 0);
    // The old bytes go in first and unchanged, and the new version of the page follows behind
    // them, so the offsets in the old table stay right.
    pdf.WriteOld2ByteStream();
    EXPECT_EQ(pdf.GetByteStream(), file);
    CPdfXRefContainer xrefs;
    CPdfObj& page = *pdf.get_pdf_obj_from_map(3);
    page.ReplaceDictionaryEntry("/MediaBox", "[0 0 100 200]");
    pdf.WriteContent(page, xrefs);
    pdf.FinishUpdate(xrefs, 6, false);
    const std::string out = folder.write("out.pdf", pdf.GetByteStream());
    EXPECT_TRUE(lab::pdfSound(out));
    EXPECT_NE(lab::run({"pdfinfo", out}).text.find("100 x 200 pts"), std::string::npos);
}

TEST(PdfWriter, RefusesOffsetsThatATableCannotHold) {
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(samples::onePage()), 0);
    // This position makes the next write fail without 3 GB of data. It lies above 2,147,483,647,
    // the greatest signed 32-bit number.
    pdf.ResetByteStream(3'000'000'000);
    CPdfXRefContainer xrefs;
    EXPECT_THROW(pdf.WriteContent(*pdf.GetCatalog(), xrefs), std::length_error);
}
