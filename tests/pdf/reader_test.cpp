/*
 * Opens whole documents with CPdf and checks which ones it takes, which it refuses with which
 * code, and what it then knows of objects, trailers and pages. Samples come from samples::pdf and
 * samples::update or from qpdf, and are then damaged by replacing text in them. A damaged text
 * mostly keeps its length, since tables find objects by their offset. openBytes() gives just the
 * code of Open; tests that look inside keep their own CPdf. The last two tests leave the reading
 * of tables for the page tree and for objects built anew.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>

#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfUpdate.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

using samples::Folder;
using samples::onePage;

namespace {
// Warnings give a code other than 0 too, so a file that qpdf merely tolerates also fails the test.
std::string qpdf(const std::vector<std::string>& arguments) {
    std::vector<std::string> command{"qpdf"};
    command.insert(command.end(), arguments.begin(), arguments.end());
    const auto output = lab::run(command);
    EXPECT_EQ(output.code, 0) << output.text;
    return output.text;
}

int openBytes(const std::string& bytes) {
    const Folder folder;
    return CPdf().Open(folder.write("a.pdf", bytes));
}

// The objects that have a text, as qpdf's list of them.
size_t countLoaded(const CPdf& pdf) {
    return std::ranges::count_if(pdf.GetObjects(),
                                 [](const auto& item) { return item.second->GetContentLen() > 0; });
}
}

TEST(PdfReader, ReadsWhatOthersWrite) {
    const Folder folder;
    const std::string plain = folder.write("plain.pdf", onePage());
    const std::vector<std::vector<std::string>> variants = {
        {"--object-streams=disable"},
        {"--object-streams=generate"},
        {"--linearize"},
        {"--linearize", "--object-streams=generate"},
        {"--object-streams=generate", "--compress-streams=n"},
        {"--qdf"},
    };
    for (auto arguments : variants) {
        SCOPED_TRACE(arguments.back());
        const std::string file = folder.file("variant.pdf");
        // A copy of the arguments is taken in each round because the file names are added to it.
        // Both linearized variants have the option in first place.
        const bool linearized = arguments[0] == "--linearize";
        arguments.insert(arguments.end(), {plain, file});
        qpdf(arguments);

        CPdf pdf;
        ASSERT_EQ(pdf.Open(file), 0);
        EXPECT_EQ(pdf.get_IsLinearized(), linearized);
        const std::string trailer = qpdf({"--show-object=trailer", file});
        // A linearized file has two trailers, so this also checks that the right one counts as the
        // last.
        EXPECT_NE(trailer.find("/Root " + pdf.GetLastTrailer()->GetRoot()), trailer.npos) << trailer;
        const std::string table = qpdf({"--show-xref", file});
        // Stream and cross-reference objects are among them on both sides.
        EXPECT_EQ(countLoaded(pdf), static_cast<size_t>(std::ranges::count(table, '\n'))) << table;

        const auto page = pdf.GetPdfPageObject(pdf.GetPageTree(), 0);
        ASSERT_TRUE(page);
        EXPECT_EQ(page->mediaBox, (std::array{0, 0, 612, 792}));
        const auto contents = pdf.GetReferencedObj(page->obj->ReadDictionaryEntry("/Contents")->value);
        EXPECT_NE(pdf.ReadStream(*contents)->find("(Hello) Tj"), std::string::npos);
    }
}

TEST(PdfReader, RefusesWhatItCannotRead) {
    const Folder folder;
    EXPECT_EQ(CPdf().Open(folder.file("missing.pdf")), -1001);
    EXPECT_EQ(CPdf().Open(folder.file("")), -1001);
    EXPECT_EQ(openBytes(""), -1001);
    EXPECT_EQ(openBytes("\n" + onePage()), -1029);
    EXPECT_EQ(openBytes("%PDF-1.4\nno table"), -1029);
    // The 1100 blanks push startxref further from the end than the search for it goes back.
    EXPECT_EQ(openBytes(onePage() + std::string(1100, ' ')), -1029);

    // Replaces the last match, which for /Size and /Root is the one in the trailer.
    const auto changed = [](std::string_view from, std::string_view to) {
        std::string file = onePage();
        return file.replace(file.rfind(from), from.size(), to);
    };
    EXPECT_EQ(openBytes(changed("/Size 6", "/Size 0")), -1018);
    // 499999 is the largest size that is taken.
    EXPECT_EQ(openBytes(changed("/Size 6", "/Size 500000")), -1018);
    EXPECT_EQ(openBytes(changed("/Size 6", "/Size 499999")), 0);
    EXPECT_EQ(openBytes(changed("/Root 1 0 R", "")), -1060);
    EXPECT_EQ(openBytes(changed("/Root 1 0 R", "/Root 9 0 R")), -1061);
    // Both replacements are as long as the original, so the table stays right and only the catalog
    // itself is unreadable.
    for (const auto& [from, to] :
         {std::pair("<</Type/Catalog", "< /Type/Catalog"), std::pair("/Type/Catalog", "/TypexCatalog")})
        EXPECT_EQ(openBytes(changed(from, to)), -1061) << to;
    for (const auto& [from, to] :
         {std::pair("/Type/Pages", "/Type>Pages"), std::pair("/Kids[3 0 R]", "/Kids[3 0 r]"),
          std::pair("/Contents 4 0 R/", "/Contents 4 0 RD/")})
        EXPECT_EQ(openBytes(changed(from, to)), -1004) << to;
    // An array that doesn't end takes in what follows, wherever it stands.
    const auto withEntry = [](const std::string& entry) {
        return openBytes(
            samples::pdf({"<</Type/Catalog/Pages 2 0 R" + entry + ">>", "<</Type/Pages/Kids[]>>"}));
    };
    for (const char* entry : {"/X[1 2", "/X<</Y[1>>", "/X[[1]"}) EXPECT_EQ(withEntry(entry), -1061) << entry;
    // These brackets stand in a string, a hex string and a comment, where they open nothing, so
    // the array ends where it should.
    EXPECT_EQ(withEntry("/X[(a[(1)) <5B> %[\n]/Y[]"), 0);

    // Sections without an end, each naming the one before: reading them all would take hours.
    std::string endless = onePage();
    size_t section = endless.rfind("xref\n0 ");
    for (int i = 0; i < 10'000; ++i) {
        // The new section is put at the end and points back to the one before it. No offset comes
        // twice, so noticing repeated sections would not end this chain; their number has to be
        // limited.
        const std::string prev = std::to_string(section);
        section = endless.size();
        endless += "xref\n0 0\ntrailer\n<</Root 1 0 R/Size 6/Prev " + prev + ">>\n";
    }
    EXPECT_EQ(openBytes(endless + "startxref\n" + std::to_string(section) + "\n%%EOF\n"), -1018);

    const std::string file = folder.write("plain.pdf", onePage());
    qpdf({"--encrypt", "a", "b", "256", "--", file, folder.file("locked.pdf")});
    EXPECT_EQ(CPdf().Open(folder.file("locked.pdf")), -1021);
}

// Viewers rebuild such a table and show the document. An update that stands on it would come out empty there.
TEST(PdfReader, RefusesTablesThatLeadToOtherObjects) {
    const Folder folder;
    const std::string plain = onePage(), file = folder.write("plain.pdf", plain);
    qpdf({"--object-streams=generate", file, folder.file("packed.pdf")});
    const std::string packed = samples::read(folder.file("packed.pdf"));
    // Two cross-reference streams: the older one has most objects.
    qpdf({"--linearize", "--object-streams=generate", file, folder.file("linear.pdf")});
    const std::string linear = samples::read(folder.file("linear.pdf"));
    // Ten digits, as the offset is written in the table.
    const std::string fontEntry = numbers::padded(static_cast<int64_t>(plain.find("5 0 obj")), 10);
    std::string otherGeneration = plain;
    // Another generation number in the object than in the table is accepted; another object
    // number, the first fault below, is not.
    EXPECT_EQ(openBytes(otherGeneration.replace(plain.find("4 0 obj"), 7, "4 1 obj")), 0);
    // The faults hit what leads to an object: its number, the widths /W, type and count of the
    // object stream, filter and predictor. Widths 2 1 1 still make rows of four octets, so the row
    // length alone can't show that the type is now read from two.
    const struct {
        const std::string& file;
        std::string from, to;
    } faults[] = {
        {plain, "4 0 obj", "3 0 obj"},
        {packed, "/W [ 1 2 1 ]", "/W [ 2 2 1 ]"},
        {packed, "/W [ 1 2 1 ]", "/W [ 2 1 1 ]"},
        {packed, "/ObjStm", "/ObjStn"},
        {packed, "/N 4", "/N 9"},
        {packed, "/W [ 1 2 1 ]", "/V [ 1 2 1 ]"},
        {packed, "/Columns 4", "/Column 4"},
        {packed, "/Filter /FlateDecode /DecodeParms", "/Filler /FlateDecode /DecodeParms"},
        {packed, "/Type /XRef", "/Type /Xref"},
        {linear, "/Columns", "/columns"},
        {linear, "/W [ 1 2 1 ] /Size", "/w [ 1 2 1 ] /Size"},
        {plain, fontEntry, "x" + fontEntry.substr(1)},
    };
    for (const auto& fault : faults) {
        SCOPED_TRACE(fault.to);
        std::string damaged = fault.file;
        // A sample without the text would make replace() throw. The next line shows that the file
        // opens until the fault is put in.
        ASSERT_NE(damaged.find(fault.from), damaged.npos);
        EXPECT_EQ(openBytes(damaged), 0);
        EXPECT_EQ(openBytes(damaged.replace(damaged.find(fault.from), fault.from.size(), fault.to)), -1018);
    }
}

// Some programs leave entries behind that lead anywhere.
TEST(PdfReader, OnlyObjectsThatAreNamedMustBeInTheirPlace) {
    for (const auto& [entry, result] : {std::pair("", 0), std::pair("/X 3 0 R", -1018)}) {
        // Renaming 3 0 obj to 2 0 obj leaves the table's entry for 3 leading to a wrong number.
        // Object 4 names 3 as well, but nothing leads to 4, so that doesn't matter. With /X in the
        // catalog, object 3 can be reached from the root and the file is refused.
        std::string file = samples::pdf({concat("<</Type/Catalog/Pages 2 0 R", entry, ">>"),
                                         "<</Type/Pages/Kids[]>>", "(lost)", "3 0 R"});
        EXPECT_EQ(openBytes(file.replace(file.find("3 0 obj"), 1, "2")), result) << entry;
    }
}

// Programs that write a document anew leave such things in it, which no viewer minds.
TEST(PdfReader, LeftoversDoNoHarm) {
    std::string file =
        samples::pdf({"<</Type/Catalog/Pages 2 0 R/X 9 0 R>>", "<</Type/Pages/Kids[ null 3 0 R ]>>",
                      "<</Type/Page/Parent 2 0 R/Contents[ %\n ]>>"});
    // Offset 20 is no place where a section begins. This is forgiven, as is the reference to
    // object 9, which is nowhere in the file.
    EXPECT_EQ(openBytes(file.insert(file.rfind(">>"), "/Prev 20")), 0);
    // Here the missing section had the object.
    EXPECT_EQ(openBytes(file + "9 0 obj\n(lost)\nendobj\n"), -1018);
}

TEST(PdfReader, NumbersNewObjectsFromASoundSize) {
    // The older trailer claims the largest int, after which no number could follow. The newer one
    // says 6, and that is what new objects must start from.
    std::string file = onePage();
    file.replace(file.rfind("/Size 6"), 7, "/Size 2147483647");
    // "startxref" and its line end are 10 characters, and the sample is short enough for an offset
    // of three digits. Other tests below cut it out the same way.
    const std::string xref = file.substr(file.rfind("startxref") + 10, 3);
    const std::string start = std::to_string(file.size());
    file +=
        concat("xref\n0 0\ntrailer\n<</Size 6/Root 1 0 R/Prev ", xref, ">>\nstartxref\n", start, "\n%%EOF\n");
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(file), 0);
    EXPECT_EQ(CPdfUpdate(pdf).TakeObjNum(), 6);
}

TEST(PdfReader, FindsTheTableInSpiteOfASmallFault) {
    const std::string file = onePage();
    const size_t number = file.rfind("startxref") + 10;
    const int offset = std::stoi(file.substr(number));
    // One offset is an octet too early, the other far behind the end of the file.
    for (const std::string& startxref : {std::to_string(offset - 1), std::string("99999999")}) {
        std::string faulty = file;
        faulty.replace(number, std::to_string(offset).size(), startxref);
        EXPECT_EQ(openBytes(faulty), 0) << startxref;
    }
    // A first subsection that should begin with 0.
    std::string faulty = file;
    // Taken literally, the entry of object 0 would now belong to object 1 and so on, each one
    // number too high.
    faulty.replace(faulty.find("xref\n0 6"), 8, "xref\n1 6");
    EXPECT_EQ(openBytes(faulty), 0);
}

// Viewers show such an update, so it must not stay unnoticed.
TEST(PdfReader, ReadsEverySpellingThatViewersRead) {
    // #70, #61 and #75 spell p, a and u. Comments split the references: one holds a closing
    // bracket, another the decoy 9 0 R, and the latter ends at a bare carriage return.
    std::string file =
        samples::update(onePage(), {{2, "<</Ty#70e/P#61ges/Kids[3 %]\n0 R]/Co#75nt 1/New%/\n 1>>"},
                                    {1, "% entry point\n<</Type/Catalog/Pages 2 % 9 0 R\r0 R>>"}});
    // The line end behind startxref has to go first. Otherwise the search for "xref" with a line
    // end would hit that word again instead of the table. Both cuts lie behind the start of the
    // table, so its offset stays right.
    file.erase(file.rfind("startxref") + 9, 1);
    file.erase(file.rfind("xref\n") + 4, 1);
    CPdf pdf;
    const Folder folder;
    ASSERT_EQ(pdf.Open(folder.write("a.pdf", file)), 0);
    EXPECT_TRUE(lab::pdfSound(folder.file("a.pdf")));
    const CPdfObj* tree = pdf.GetPageTree();
    ASSERT_TRUE(tree);
    EXPECT_EQ(tree->get_dictionary_type(), "/Pages");
    EXPECT_EQ(tree->ReadDictionaryEntry("/Count")->value, "1");
    EXPECT_EQ(tree->ReadDictionaryEntry("/New")->value, "1");
    EXPECT_EQ(pdf.GetPages(tree).size(), 1u);
}

TEST(PdfReader, TakesTheNewestRevision) {
    // Object 9 is in both updates and must come from the second. Object 2 is only in the first and
    // must be found through /Prev.
    const std::string twice = samples::update(
        samples::update(onePage(), {{2, "<</Type/Pages/Kids[3 0 R]/Count 1/Old 1>>"}, {9, "(first)"}}),
        {{9, "(second)"}});
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(twice), 0);
    EXPECT_TRUE(pdf.get_pdf_obj_from_map(2)->ReadDictionaryEntry("/Old"));
    EXPECT_NE(pdf.get_pdf_obj_from_map(9)->GetContent().find("second"), std::string::npos);
    // The new trailer is prepared for the next update: it points back to the section read last,
    // and its size is one more than the highest number, 9.
    EXPECT_EQ(pdf.GetNewLastTrailer()->GetPrev(), pdf.GetLastTrailer()->GetStartXRef());
    EXPECT_EQ(pdf.GetNewLastTrailer()->GetSize(), 10);

    // Sections that name each other are read once.
    std::string loop = onePage();
    const std::string xref = loop.substr(loop.rfind("startxref") + 10, 3);
    // The section names itself as the one before. The insertion lies behind its start, so the
    // offset still holds.
    loop.insert(loop.rfind(">>"), "/Prev " + xref);
    EXPECT_EQ(openBytes(loop), 0);
}

TEST(PdfReader, ObjectsEndWhereTheNextOneBegins) {
    std::string file = onePage();
    // Seven blanks for the seven characters of the line end and endobj, so the objects behind stay
    // where the table has them.
    file.replace(file.find("\nendobj"), 7, "       ");  // the catalog's
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(file), 0);
    EXPECT_EQ(pdf.GetCatalog()->GetContent().find("/Kids"), std::string::npos);
    CPdfUpdate update(pdf);
    update.SetEntry(update.Catalog(), "/Lang", "(de)");
    update.Change(update.Catalog());
    update.Write(true);
    const Folder folder;
    // The byte stream holds only the update here, so the old text is put in front before qpdf
    // reads it.
    const std::string changed = folder.write("a.pdf", concat(file, pdf.GetByteStream()));
    EXPECT_NE(qpdf({"--show-object=1", changed}).find("/Lang (de)"), std::string::npos);

    // A string that would reach into the next object is damaged.
    CPdf damaged;
    // The first object lacks a closing bracket and the second has one too many. Read across the
    // border they would make one string, and the catalog would take in the /Kids of object 2.
    ASSERT_EQ(damaged.ParseContent(samples::pdf({"<</Pages 2 0 R/X((a)>>", "<</Kids[]/X(b))>>"})), 0);
    EXPECT_EQ(damaged.GetCatalog()->GetContent().find("/Kids"), std::string::npos);

    // Whatever stands in a stream is no object.
    const std::string inner = onePage();
    CPdf outer;
    // The embedded document has objects and an endstream of its own. Only /Length tells where the
    // data end, and that is a reference to object 4, which comes later in the file.
    ASSERT_EQ(outer.ParseContent(samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]>>",
                                               concat("<</Length 4 0 R>>\nstream\n", inner, "\nendstream"),
                                               std::to_string(inner.size())})),
              0);
    EXPECT_EQ(outer.ReadStream(*outer.get_pdf_obj_from_map(3)), inner);
}

// Each of these few octets asks for a hundred times as many, again and again.
TEST(PdfReader, SmallFilesCostLittle) {
    // Puts a cross-reference stream behind a small document and points startxref to it. It has no
    // /Prev, so the table before it is not used.
    const auto open = [](const std::string& entries, const std::string& data) {
        std::string file = samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"});
        const std::string packed = flate::encode(data), start = std::to_string(file.size());
        file +=
            concat("3 0 obj\n<</Type/XRef/Root 1 0 R/Size 499999/Filter/FlateDecode/Length ", packed.size(),
                   entries, ">>\nstream\n", packed, "\nendstream\nendobj\nstartxref\n", start, "\n%%EOF\n");
        return openBytes(file);
    };
    // Eight million objects at the same place.
    EXPECT_EQ(open("/W[0 1 0]/Index[0 8000000]", std::string(8'000'000, '\x09')), -1018);
    // Rows of two octets for 499999 objects need 999998 octets, far fewer than the 80 million that
    // the data unpack to.
    EXPECT_EQ(open("/W[1 1 0]", std::string(80'000'000, '\0')), -1018);
    // The row and its filter octet together are one more than an int can hold.
    EXPECT_EQ(open("/W[1 1 1]/DecodeParms<</Predictor 12/Columns 2147483647>>", "1234"), -1018);

    // Thousands of sections that share a long text: a hidden one, or the rest of a file without line ends.
    const std::clock_t start = std::clock();
    const std::string hidden =
        concat(std::string(5'000, ' '), "9 0 obj<</Type/XRef/X(", std::string(500'000, 'x'),
               ")/Size 9/W[1 1 1]/Length 0>>stream\nendstream endobj\n");
    for (const bool isHidden : {true, false}) {
        std::string file = onePage() + (isHidden ? hidden : "");
        std::string prev = file.substr(onePage().rfind("startxref") + 10, 3);
        for (int i = 0; i < 5'000; ++i) {
            const std::string section = std::to_string(file.size());
            // XRefStm names another of the 5000 blanks each time, and all lead to the same object
            // of half a million octets. The offsets differ, so remembering those already read is
            // not enough to avoid reading it again.
            file += isHidden ? concat("xref\n0 0\ntrailer<</Root 1 0 R/Size 9/XRefStm ", onePage().size() + i,
                                      "/Prev ", prev, ">>startxref\n")
                             : concat("9 0 obj<</Type/XRef/Root 1 0 R/Size 9/W[1 1 1]/Index[]/Length 0/Prev ",
                                      prev, ">>stream  endstream endobj ", std::string(100, ' '));
            prev = section;
        }
        // The code is not checked; what counts here is the time.
        openBytes(concat(file, "\nstartxref\n", prev, "\n%%EOF\n"));
    }
    EXPECT_LT(std::clock() - start, 2 * lab::second);
}

// Readers that know only tables see the objects of the stream as free.
TEST(PdfReader, KeepsTheHiddenObjectsOfHybridFiles) {
    std::string file =
        samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", "null"});
    const size_t hidden = file.find("3 0 obj");
    const size_t entry = file.find(numbers::padded(static_cast<int64_t>(hidden), 10));
    // An entry without its line end has 18 characters: ten digits, a blank, five digits, a blank
    // and the letter. Object 3 is now free in the first table.
    file.replace(entry, 18, "0000000000 00000 f");
    // One row for the widths 1 2 1: type 1 for an object in use, the offset with its high octet
    // first, and generation 0.
    const std::string row{'\1', static_cast<char>(hidden >> 8), static_cast<char>(hidden), '\0'};
    const size_t stream = file.size();
    file += "4 0 obj\n<</Type/XRef/Size 5/W[1 2 1]/Index[3 1]/Length 4>>\nstream\n" + row +
            "\nendstream\nendobj\n";
    file = samples::update(file, {}, "/XRefStm " + std::to_string(stream));
    // The free entry stands in the table that names the stream.
    file.insert(file.rfind("xref\ntrailer") + 5, "3 1\n0000000000 00000 f \n");

    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(file), 0);
    // The entry in the stream must win over both free entries.
    EXPECT_NE(pdf.get_pdf_obj_from_map(3)->GetContent().find("null"), std::string::npos);
}

TEST(PdfReader, DeletedObjectsStayDeleted) {
    using namespace std::string_literals;
    // The newer cross-reference stream marks object 3 free. Some programs flush its data without ending them.
    const std::string old =
        samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", "(gone)"});
    const std::string prev = old.substr(old.rfind("startxref") + 10, 3);
    const std::string start = std::to_string(old.size());
    // Two rows, each with filter 2 and four zeros. Type 0 means free, and /Index gives the rows to
    // objects 3 and 7.
    const std::string plain{2, 0, 0, 0, 0, 2, 0, 0, 0, 0};
    // A zlib head, one stored block with its length 10 and the complement of it, then an empty
    // block as a flush leaves it. The last block and the checksum are missing. The s suffix keeps
    // the null octets.
    const std::string flushed = "\x78\x01"s + "\0\x0A\0\xF5\xFF"s + plain + "\0\0\0\xFF\xFF"s;
    for (const std::string& rows : {flate::encode(plain), flushed}) {
        const std::string file =
            old + "4 0 obj\n<</Type/XRef/Root 1 0 R/Size 5/W[1 2 1]/Index[3 1 7 1]/Filter/FlateDecode/Prev " +
            prev + "/DecodeParms<</Predictor 15/Columns 4>>/Length " + std::to_string(rows.size()) +
            ">>\nstream\n" + rows + "\nendstream\nendobj\nstartxref\n" + start + "\n%%EOF\n";
        CPdf pdf;
        ASSERT_EQ(pdf.ParseContent(file), 0);
        // The older table still has a place for object 3, but the newer section has the say.
        // Object 2, which the newer one doesn't mention, comes from the older.
        EXPECT_FALSE(pdf.get_pdf_obj_from_map(3));
        EXPECT_GT(pdf.get_pdf_obj_from_map(2)->GetContentLen(), 0u);
    }
}

TEST(PdfReader, DecodesEveryRowFilterOfCrossReferenceStreams) {
    const std::string plain{1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 13, 15, 2, 3, 5, 7, 1, 0, 1, 0};
    const std::string filtered{0, 1, 2, 3,  4,  1,  5,  1, 1,  1,  2,  4, 5,
                               6, 7, 3, -2, -3, -3, -3, 4, -1, -2, -2, -1};
    // The octet before each row picks the filter, from 0 to 4, although 12 is given as predictor.
    // In the third row 2 means adding the row above: 4 + 5 = 9, 5 + 6 = 11. In the fourth, 3 takes
    // the mean of left and above, rounded down: -2 + 4 = 2, then -3 + 6 = 3.
    EXPECT_EQ(CPdfHelper::TransformxRef(filtered, 12, 4), plain);
    EXPECT_EQ(CPdfHelper::TransformxRef(plain, 1, 4), plain);
    // Cut into rows of five, the second one would begin with 6, which is no filter.
    EXPECT_FALSE(CPdfHelper::TransformxRef(plain, 10, 4));
    // Predictor 2 has no filter octets; a value is added to the one on its left within the row: 9,
    // 9 + 2 = 11, 13, 15.
    const std::string differences{1, 1, 1, 1, 5, 1, 1, 1, 9, 2, 2, 2, 2, 1, 2, 2, 1, -1, 1, -1};
    EXPECT_EQ(CPdfHelper::TransformxRef(differences, 2, 4), plain);
}

TEST(PdfReader, LineEndOfTheFirstObject) {
    EXPECT_EQ(CPdf::check_line_end_type("%PDF-1.4\n1 0 obj\n<<"), CPdf::Lf);
    EXPECT_EQ(CPdf::check_line_end_type("%PDF-1.4\r\n1 0 obj\r\n<<"), CPdf::CrLf);
    EXPECT_EQ(CPdf::check_line_end_type("%PDF-1.4\r1 0 obj\r<<"), CPdf::Cr);
    // The first object begins 109 octets into the file, and its line end is no longer reported
    // although there is one.
    EXPECT_EQ(CPdf::check_line_end_type("%PDF-1.4\n" + std::string(99, '%') + "\n1 0 obj\n"),
              CPdf::NoLineEnd);
}

TEST(PdfPages, InheritsAndCountsPages) {
    CPdf pdf;
    // The list makes objects 1 to 11. Page 4 has nothing of its own, page 5 overrides both
    // entries, and page 6 builds its box from references. Node 3 names its parent as a child,
    // which must not send the search round in circles.
    ASSERT_EQ(pdf.ParseContent(samples::pdf({
                  "<</Type/Catalog/Pages 2 0 R>>",
                  "<</Type/Pages/Kids 8 0 R/Count 3/MediaBox 7 0 R/Rotate 9 0 R>>",
                  "<</Type/Pages/Parent 2 0 R/Kids[4 0 R 5 0 R 2 0 R]/Count 2>>",  // names its parent too
                  "<</Type/Page/Parent 3 0 R>>",
                  "<</Type/Page/Parent 3 0 R/MediaBox[595.28 841.89 0 0]/Rotate 0>>",
                  "<</Type/Page/Parent 2 0 R/MediaBox[+0 0 10 0 R 11 0 R]>>",
                  "[0 792 % Letter\n612 0]",
                  "[3 0 R null 6 0 R 4 0 R]",  // the first page again
                  "-450",
                  "420.9",
                  "595",
              })),
              0);
    const CPdfObj* tree = pdf.GetPageTree();
    const auto first = pdf.GetPdfPageObject(tree, 0);
    ASSERT_TRUE(first);
    // Inherited over two levels from object 2, whose box is a reference and gives its corners in
    // another order; they come back as lower left and upper right.
    EXPECT_EQ(first->mediaBox, (std::array{0, 0, 612, 792}));
    // -450 and two full turns of 360 make 270.
    EXPECT_EQ(first->rotation, 270);
    // Fractions are cut off, not rounded: 841.89 becomes 841.
    EXPECT_EQ(pdf.GetPdfPageObject(tree, 1)->mediaBox, (std::array{0, 0, 595, 841}));
    EXPECT_EQ(pdf.GetPdfPageObject(tree, 2)->obj->GetObjNum(), 6);
    EXPECT_EQ(pdf.GetPdfPageObject(tree, 2)->mediaBox, (std::array{0, 0, 420, 595}));
    // The pages run 4, 5, 6, 4: null is passed over and a page listed twice counts twice. This
    // fourth page is found although /Count says 3.
    EXPECT_EQ(pdf.GetPdfPageObject(tree, 3)->obj->GetObjNum(), 4);
    EXPECT_FALSE(pdf.GetPdfPageObject(tree, 4));
    // Page numbers count from 1 here, unlike the index above, and 0 means that the object is no
    // page.
    EXPECT_EQ(pdf.GetPageNoFromObjRef(6, 0), 3);
    EXPECT_EQ(pdf.GetPageNoFromObjRef(7, 0), 0);
}

TEST(PdfPages, BuildsObjects) {
    CPdf pdf;
    // The number set is the last one used, so the array's text gets 6, while the map has the
    // object under 5.
    pdf.SetObjNum(5);
    const CPdfObj* array = pdf.CreateObject("", "1 0 R 2 0 R", CPdfObj::Array);
    EXPECT_EQ(array->GetContent(), "6 0 obj\r\n[1 0 R 2 0 R]\r\nendobj\r\n\r\n");
    EXPECT_EQ(pdf.get_pdf_obj_from_map(5), array);
    // Language and collection are written without being asked for. The root takes the next number,
    // 7, and the document remembers it.
    const CPdfObj* root = pdf.CreateRoot({.openAction = "3 0 R", .names = "4 0 R", .pages = "2 0 R"});
    EXPECT_EQ(root->GetContent(),
              "7 0 obj\r\n<<\r\n\r\n\t/Type /Catalog\r\n\t/OpenAction 3 0 R\r\n\t/Names 4 0 R\r\n\t/Lang "
              "(de-DE)\r\n"
              "\t/Pages 2 0 R\r\n\t/Collection <</View/T /Type/Collection >>\r\n>>\r\nendobj\r\n\r\n");
    EXPECT_EQ(pdf.GetRootObjNum(), 7);

    CPdfObj fields(9, 0, -1, -1);
    // The key in front is dropped and a missing closing bracket does no harm. Six characters are
    // compared because the rest may differ between the cases.
    for (const char* text : {"/Fields [3 0 R]", "[3 0 R]/Other[]", "[3 0 R"}) {
        CPdf::CreateAcroFieldObj(fields, text);
        EXPECT_EQ(fields.GetArrayContent()->substr(0, 6), "[3 0 R") << text;
    }
}
