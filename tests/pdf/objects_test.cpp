/*
 * Covers the lower layer on which the PDF reader stands: searching and editing the text of single
 * objects, references, numbers and strings, the trailer's identifier, the byte stream and the
 * ranges of the cross-reference table. Most tests hand a short text to a static method or to
 * object() and compare the exact result, blanks and line ends included. One edits a page of a real
 * document and lets qpdf judge it.
 */
#include <gtest/gtest.h>

#include "pdf/ByteStream.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfObj.h"
#include "pdf/PdfTrailer.h"
#include "tests/pdf/Samples.h"

namespace {
CPdfObj object(const std::string& text) {
    CPdfObj obj;
    obj.SetContent(text);
    return obj;
}
}

TEST(PdfObjSearch, PassesOverStringsAndStreamData) {
    // Brackets, angles and solidi in a string are no syntax, also directly behind a key.
    for (const char* text : {"<</T(a<b)/V 5 0 R>>", "<</T (a[/V 1 b)/V 5 0 R>>", "<</X<</T(a>b)>>/V 5 0 R>>",
                             "<</T(f(a)<(b))/V 5 0 R>>", "<</X[(f(a)])]/V 5 0 R>>"}) {
        // The second text has a decoy: the /V 1 inside the string must not be taken for the entry
        // that follows.
        const auto entry = CPdfObj::ReadDictionaryEntry2(text, "/V");
        ASSERT_TRUE(entry) << text;
        EXPECT_EQ(entry->value, "5 0 R") << text;
    }
    // The nine octets that /Length counts look like an entry with a blank behind it. Searches have
    // to stop at the dictionary's end.
    const CPdfObj stream = object("1 0 obj\n<</Length 9>>\nstream\n/Type /X \nendstream\nendobj\n");
    EXPECT_FALSE(stream.ReadDictionaryEntry("/Type"));
    EXPECT_EQ(stream.get_dictionary_type(), "");
    EXPECT_EQ(stream.GetStreamData().substr(0, 9), "/Type /X ");
}

TEST(PdfObjSearch, DepthAndNames) {
    const std::string text = "<</A <</Key 1>> >>";
    // Without a depth only the entries of the outermost dictionary count.
    EXPECT_FALSE(CPdfObj::ReadDictionaryEntry2(text, "/Key"));
    EXPECT_EQ(CPdfObj::ReadDictionaryEntry2(text, "/Key", {.depth = CPdfObj::AnyDepth})->value, "1");
    // The search compares names without asking whether they are keys, so the value /Catalog is
    // found too, with the next name as its value.
    EXPECT_EQ(CPdfObj::ReadDictionaryEntry2("<</Type/Catalog/Pages 2 0 R>>", "/Catalog")->value, "/Pages");
    // Of two entries with the same key the later one is taken.
    EXPECT_EQ(object("<</Type /A /Type /B>>").ReadDictionaryEntry("/Type")->value, "/B");
    // Field names in UTF-16 come as hex strings, other binary strings as they are.
    const std::string name("<</T(\xFE\xFF\0A)/V(\0\r\n\\)x)>>", 22);
    // The 22 is the length with both null octets, at which a plain literal would end. FE FF marks
    // UTF-16, so the four octets become the digits feff0041.
    EXPECT_EQ(CPdfObj::ReadDictionaryEntry2(name, "/T")->value, "<feff0041>");
    // /V comes back raw: the brackets around it and the backslash before the inner one remain, 8
    // octets in all.
    EXPECT_EQ(CPdfObj::ReadDictionaryEntry2(name, "/V")->value, std::string("(\0\r\n\\)x)", 8));
    // No text may keep the search busy or lead it beyond its end.
    for (const char* broken : {"<</K", "<</K ", "<</K (", "<</K [(", "<</K <", "<</K <<", "<</K /n[",
                               "<</K %", "<</K )", "<</K 5>", "<</K (a\\", "/", "<</K <a", "<</K /n<"}) {
        EXPECT_FALSE(CPdfObj::ReadDictionaryEntry2(broken, "/K")) << broken;
    }
}

TEST(PdfObjSearch, WalksThroughADictionary) {
    const std::string_view text = "5 0 obj <</A (x\\)(/y)/z)/B/n %/C\n/D<</E 1>>/F[2 3]/G 4 0 R>>/H 1";
    std::string found;
    size_t pos = 0;
    // Going on at valueEnd steps over nested values, so /E is not visited by itself. The name in
    // the comment is skipped, and the walk ends at the closing >>, before /H.
    while (const auto entry = CPdfObj::ReadNextDictionaryEntry(text, pos)) {
        found += entry->key + "=" + entry->value + ";";
        pos = entry->valueEnd;
    }
    EXPECT_EQ(found, "/A=(x\\)(/y)/z);/B=/n;/D=<</E 1>>;/F=[2 3];/G=4 0 R;");
}

TEST(PdfObj, EditsEntries) {
    CPdfObj obj = object("1 0 obj\r\n<<\r\n\r\n>>\r\nendobj\r\n\r\n");
    EXPECT_TRUE(obj.AddDictionaryEntry("/Length", "42"));
    // The entry goes directly before the closing >>, on a line of its own with the object's own
    // kind of line end.
    EXPECT_EQ(obj.GetContent(), "1 0 obj\r\n<<\r\n\r\n/Length 42\r\n>>\r\nendobj\r\n\r\n");
    EXPECT_FALSE(object("1 0 obj 5 endobj").AddDictionaryEntry("/A 1"));

    obj = object("<</Filter /FlateDecode /Length 5>>");
    EXPECT_TRUE(obj.DeleteDictionaryEntry("/Filter"));
    // The blank behind the deleted value stays.
    EXPECT_EQ(obj.GetContent(), "<< /Length 5>>");
    EXPECT_FALSE(obj.DeleteDictionaryEntry("/Filter"));

    // The entry of the object itself comes before one of the same name further in.
    obj = object("<</Annots 1 0 R/X<</Annots 2 0 R/Y 1>>>>");
    EXPECT_TRUE(obj.ReplaceDictionaryEntry("/Annots", "9 0 R"));
    // /Y exists only in the inner dictionary, so it is replaced there. /Annots above was found in
    // the outer one, and the inner /Annots keeps its value.
    EXPECT_TRUE(obj.ReplaceDictionaryEntry("/Y", "8"));
    EXPECT_EQ(obj.GetContent(), "<</Annots 9 0 R/X<</Annots 2 0 R/Y 8>>>>");

    // Data that look like a dictionary stay untouched.
    obj = object("1 0 obj\n<<>>\nendobj\n");
    obj.AddStream("a>>b");
    // The new entry belongs before the dictionary's >> and not before the one in the data. The
    // length is wrong on purpose; UpdateLengthTag must count the four octets of a>>b.
    EXPECT_TRUE(obj.AddDictionaryEntry("/Length", "10"));
    obj.UpdateLengthTag();
    EXPECT_EQ(obj.GetContent(), "1 0 obj\n<</Length 4>>\nstream\na>>b\nendstream\nendobj\n\n");
}

TEST(PdfObj, EditedObjectsPassQpdf) {
    const samples::Folder folder;
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(samples::onePage()), 0);
    CPdfObj* page = pdf.get_pdf_obj_from_map(3);
    EXPECT_TRUE(page->AddDictionaryEntry("/Rotate", "0"));
    EXPECT_TRUE(page->ReplaceDictionaryEntry("/Rotate", "90"));
    EXPECT_TRUE(page->ReplaceDictionaryEntry("/MediaBox", "[0 0 300 300]"));
    // samples::update takes bare bodies with a number, so the line with obj has to come off first.
    const auto body = CPdfHelper::GetObjectContent(page->GetContent());
    const std::string file =
        folder.write("edited.pdf", samples::update(samples::onePage(), {{3, std::string(*body)}}));
    const auto check = lab::run({"qpdf", "--show-object=3", file});
    EXPECT_EQ(check.code, 0) << check.text;
    EXPECT_NE(check.text.find("/MediaBox [ 0 0 300 300 ]"), std::string::npos) << check.text;
    EXPECT_NE(check.text.find("/Rotate 90"), std::string::npos) << check.text;
}

TEST(PdfObj, References) {
    CPdfObj obj;
    // The index counts from 0, so 1 is the second reference, and an index behind the last one
    // fails.
    EXPECT_TRUE(obj.GetIdFromReferenceArray("[1 0 R 20 0 R 25 0 R]", 1));
    EXPECT_EQ(obj.GetObjNum(), 20);
    EXPECT_FALSE(obj.GetIdFromReferenceArray("[1 0 R]", 1));
    obj.GetIdFromReference("/Parent 7 1 R");
    EXPECT_EQ(obj.GetObjNum(), 7);
    EXPECT_EQ(obj.GetGenNumber(), 1);
    EXPECT_EQ(CPdfObj::GetNumberOfIDs("[1 0 R 2 0 R]"), 2);
    const numbers::Reference expected{7, 1};
    // A key in front is passed over and the R may be missing.
    for (const char* text : {"7 1 R", "/Parent 7 1 R", "7 1"}) {
        EXPECT_EQ(CPdfHelper::IsReference(text), expected) << text;
    }
    for (const char* text : {"[7 1 R]", "/Parent", ""}) EXPECT_FALSE(CPdfHelper::IsReference(text)) << text;
    // A whole object counts as a reference only if it is an array of exactly one. Two, none, or a
    // reference without brackets don't.
    EXPECT_EQ(CPdfHelper::IsReference(object("[ 7 1 R ]")), expected);
    for (const char* body : {"[7 1 R 8 0 R]", "[]", "7 1 R", "<</Kids [7 1 R]>>"}) {
        EXPECT_FALSE(CPdfHelper::IsReference(object(body))) << body;
    }
    EXPECT_EQ(CPdfObj::check_object_type("3 0 obj <</Kids [4 0 R]>>"), CPdfObj::Array);
    EXPECT_EQ(CPdfObj::check_object_type("3 0 obj <</A 1>>"), CPdfObj::Unknown);
}

// Beside the cases of the library's self test.
TEST(PdfHelper, ReadsObjects) {
    EXPECT_EQ(CPdfHelper::ReadNumber("+5")->integer, 5);
    EXPECT_EQ(CPdfHelper::ReadNumber("-.5")->real, -0.5);
    EXPECT_FALSE(CPdfHelper::ReadNumber(" "));
    // A million open arrays must end in failure, not in as many nested calls, which would use up
    // the stack.
    EXPECT_FALSE(CPdfHelper::ReadObject(std::string(1'000'000, '[')));
    // An inner pair of brackets belongs to the string and an escaped one doesn't count, so the
    // string ends before " x".
    EXPECT_EQ(CPdfHelper::ReadString("(A(B)\\)12 3) x"), "(A(B)\\)12 3)");
    EXPECT_FALSE(CPdfHelper::GetObjectContent("59 0 obj1234"));
    EXPECT_TRUE(CPdfHelper::IsDictionary(" <</A<</B 1>>>>\n"));
    EXPECT_FALSE(CPdfHelper::IsDictionary("<</A 1>> 5"));
}

TEST(PdfHelper, Bytes) {
    const auto length = [](const std::string& hex) {
        return CPdfHelper::getSeqLength(CPdfHelper::StringToHex(hex));
    };
    // Tag and length take two octets and the content two more; the FF behind them is not part of
    // it. With the long form 81 02 the head has three octets, which makes 5.
    EXPECT_EQ(length("30 02 05 00 FF"), 4u);
    EXPECT_EQ(length("3081020500"), 5u);
    // A length of 80 means that two null octets end the content: 2 + 4 + 2 = 8. In the next case
    // the inner sequence is those 8, and with 2 before it, 2 for 05 00 and 2 for the end it makes
    // 14.
    EXPECT_EQ(length("3080 04024142 0000 FF"), 8u);
    EXPECT_EQ(length("3080 3080 04024142 0000 0500 0000"), 14u);
    // Not all there
    for (const char* hex : {"", "30", "3005", "308201F4", "3080 0402", "3084FFFFFFFF05"})
        EXPECT_EQ(length(hex), 0u) << hex;

    // Blanks, line ends and angles are passed over, and a last single digit is filled up with 0: 5
    // becomes 50, a P.
    EXPECT_EQ(CPdfHelper::StringToHex("<4a 4B\r\n5>"), "JKP");
    EXPECT_EQ(CPdfHelper::StripBrackets(" [ 12 0 R ] ", '[', ']'), " 12 0 R ");
    EXPECT_EQ(numbers::real(0.24, 2), "0.24");
    EXPECT_EQ(numbers::padded(1200, 10), "0000001200");
}

TEST(PdfTrailer, KeepsTheFirstIdentifier) {
    CPdfTrailer trailer;
    // A trailer without an identifier doesn't get one.
    trailer.UpdateID("one");
    EXPECT_EQ(trailer.GetID(), "");
    const std::pair<std::string, std::string> cases[] = {
        {"[<0011><2233>]", "0011"},
        {"[(abc\\)\\\\) (x)]",
         "6162632"
         "95C"},
        {std::string("[ (\0b) (x)]", 11), "0062"},
    };
    for (const auto& [id, first] : cases) {
        trailer.SetID(id);
        trailer.UpdateID("one");
        const std::string renewed = trailer.GetID();
        EXPECT_EQ(renewed.substr(0, first.size() + 6), "[ <" + first + "> <");
        // "[ <" and "> <" make 6, the new second half has 32 hex digits, and 3 characters close
        // the array.
        EXPECT_EQ(renewed.size(), first.size() + 6 + 32 + 3);
        trailer.UpdateID("two");
        EXPECT_NE(trailer.GetID(), renewed);
    }
}

TEST(ByteStream, OverwritesInPlace) {
    CByteStream stream;
    // The 1000 is the size of the content that came before. It is kept apart: setseek and tell
    // count only what this stream holds.
    stream.init(1000);
    stream.append("0123456789");
    stream.setseek(3);
    // Writing in the middle replaces 345 instead of pushing it on. At position 10, the end, the
    // stream grows again.
    stream.append("abc");
    EXPECT_EQ(stream.tell(), 6u);
    stream.setseek(10);
    stream.append("!");
    EXPECT_EQ(stream.data(), "012abc6789!");
    EXPECT_EQ(stream.getoldcontentsize(), 1000u);
}

TEST(ByteStream, ObjectsWithConsecutiveNumbersShareASubsection) {
    CPdfXRefContainer container;
    // Added out of order, so 12 and 13 lead the list together only by chance; the grouping relies
    // on the sorting below. Object 0 gets a range without being added.
    for (const int objNum : {1, 12, 13, 5}) container.AddObject(objNum, 100);
    container.SortByObjNum();
    std::vector<std::pair<int, int>> ranges;
    for (const auto& xref : container.GetXRefs()) ranges.emplace_back(xref.GetStartObjNum(), xref.GetCount());
    EXPECT_EQ(ranges, (std::vector<std::pair<int, int>>{{0, 1}, {1, 1}, {5, 1}, {12, 2}}));
}
