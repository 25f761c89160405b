/*
 * Builds small documents as text, parses them with CPdf and asks for signature fields, their
 * entries, positions, values, certificates and locks. open() puts a fixed catalog and page tree in
 * front of the given objects, while signedFile() makes a document whose /ByteRange fits its own
 * bytes. References inside the strings depend on the order of the objects, so inserting one means
 * renumbering what follows. Refusals show as negative codes, and two tests bound the processor
 * time spent on files with thousands of unfinished objects.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Pdf.h"
#include "tests/lab/Lab.h"
#include "tests/pdf/Samples.h"

namespace {
// A document with signature fields as objects 3 and on, followed by what they refer to.
CPdf& open(CPdf& pdf, const std::vector<std::string>& objects, const std::vector<int>& reused = {}) {
    // The catalog is object 1 and the page tree object 2, so the caller's first object gets number
    // 3. /Kids names 4 0 R, which means that the second object passed in has to be the page.
    std::vector<std::string> all{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[4 0 R]/Count 1>>"};
    all.insert(all.end(), objects.begin(), objects.end());
    // EXPECT, because the ASSERT macros return without a value and do not compile in a function
    // that returns one.
    EXPECT_EQ(pdf.ParseContent(samples::reused(samples::pdf(all), reused)), 0);
    return pdf;
}

const std::string page = "<</Type/Page/Parent 2 0 R>>";

// The value is an object number: field(6) points to the fourth object given to open(). Further
// entries go in just before the closing brackets.
std::string field(int value, const std::string& entries = "") {
    return "<</Subtype/Widget/FT/Sig/V " + std::to_string(value) + " 0 R" + entries + ">>";
}

// A signed file: the ranges leave out the /Contents string of the hexadecimal text.
std::string signedFile(const std::string& contents) {
    // The three marks hold the place of numbers that are known once the file is laid out. They are
    // four characters wide, and so is what replaces them, so the positions measured below and the
    // offsets in the table stay right.
    std::string file =
        samples::pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", field(4),
                      "<</Type/Sig/ByteRange [0 1111 2222 3333]/Contents<" + contents + ">>>"});
    // "/Contents<" has ten characters, so adding 9 lands on the "<". Both angle brackets belong to
    // the gap: with the contents 3000 it is six bytes long.
    const size_t begin = file.find("/Contents<") + 9;
    const size_t end = begin + contents.size() + 2;
    const auto put = [&](std::string_view mark, size_t value) {
        std::string number = std::to_string(value);
        // Shorter numbers are filled up with blanks, which may stand between the numbers of an
        // array. A number of five digits would be cut, so the file has to stay below 10,000 bytes.
        number.resize(4, ' ');
        file.replace(file.find(mark), 4, number);
    };
    put("1111", begin);
    put("2222", end);
    put("3333", file.size() - end);
    return file;
}
}

TEST(PdfSignatures, CountsSignedWidgetsAndReadsTheirEntries) {
    CPdf pdf;
    // Objects 3 and 7 point to the signatures 6 and 8. The last text contains zero bytes and
    // therefore needs its length, 38, as a plain literal would end at the first of them. Its
    // reason is UTF-16 with a backslash before the byte 28, so the escape has to go before bytes
    // are paired: 00 28 00 4D gives "(M".
    open(pdf,
         {field(6, "/T(One)/P 4 0 R/Rect[10.5 20 110.2 70]"), page,
          "<</Subtype/Widget/FT/Sig/T(Empty)>>",  // reserved, not signed
          "<</Type/Sig/Reason(Freigabe)/Name<FEFF004D0061>/Location<4142>/ContactInfo(a \\(b\\))/M(D:2026)>>",
          field(8, "/T(Two)"), std::string("<</Type/Sig/Reason(\xFE\xFF\0\\(\0M)/Filter/X>>", 38)});
    EXPECT_EQ(pdf.PdfGetNumSignatures(), 2);
    // Hexadecimal and UTF-16 texts come back decoded, but the contact text keeps its backslashes.
    // An entry that is missing, such as the subfilter, counts as success with an empty value.
    const std::tuple<int, CPdf::SignatureField, std::string> cases[] = {
        {0, CPdf::REASON, "Freigabe"}, {0, CPdf::NAME, "Ma"},
        {0, CPdf::LOCATION, "AB"},     {0, CPdf::CONTACTINFO, "a \\(b\\)"},
        {0, CPdf::DATE, "D:2026"},     {0, CPdf::SUBFILTER, ""},
        {1, CPdf::REASON, "(M"},       {1, CPdf::FILTER, "/X"},
    };
    for (const auto& [index, code, expected] : cases) {
        // Starts filled, so that a missing entry has to clear it.
        std::string value = "old";
        EXPECT_EQ(pdf.GetSignatureField(index, code, value), 0);
        EXPECT_EQ(value, expected) << code;
    }
    std::string value;
    for (const int index : {-1, 2, 100}) EXPECT_EQ(pdf.GetSignatureField(index, CPdf::NAME, value), -1);
    // The names include the empty field, which the signature count leaves out, and keep their
    // parentheses. An index into this list is therefore not a signature index: "(Two)" is third
    // here but signature 1.
    EXPECT_EQ(pdf.create_vectorlist_of_signatures(), (std::vector<std::string>{"(One)", "(Empty)", "(Two)"}));

    const auto position = pdf.GetSignaturePositions(0);
    ASSERT_TRUE(position);
    // Fractions are dropped: 10.5 becomes 10 and 110.2 becomes 110.
    EXPECT_EQ(position->rect, (std::array{10, 20, 110, 70}));
    EXPECT_EQ(position->page, 1);
    // The second field has no /P and is not listed by the page, so its page is 0. The position
    // exists all the same, and pages count from 1.
    EXPECT_EQ(pdf.GetSignaturePositions(1)->page, 0);
    EXPECT_FALSE(pdf.GetSignaturePositions(2));
}

TEST(PdfSignatures, FindsFieldsAndValuesWhereverTheyStand) {
    // The widget is left without its closing brackets so that the cases can append entries. As the
    // fourth object it gets number 6, and its /Parent is the field, object 3.
    const std::string value = "<</Type/Sig/Reason(x)>>",
                      widget = "<</Subtype/Widget/Parent 3 0 R/Rect[1 2 3 4]";
    // The field, its widget and the value may be split over objects, yet each case has to count as
    // one signature with the reason x, even when field and widget both name the value. In "/S#69g"
    // the #69 stands for i, and a comment after % may interrupt a reference. In the last case
    // \0005 is a zero byte followed by the digit 5, since an octal escape ends after three digits.
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"no widget", {"<</FT/Sig/T(a)/V 5 0 R>>", page, value}},
        {"value in the field", {"<</FT/Sig/T(a)/V" + value + ">>", page}},
        {"value above its widget", {"<</FT/Sig/T(a)/Kids[6 0 R]/V 5 0 R>>", page, value, widget + ">>"}},
        {"value in both",
         {"<</FT/Sig/T(a)/Kids[6 0 R]/V 5 0 R>>", page, value, widget + "/FT/Sig/V 5 0 R>>"}},
        {"value in the widget", {"<</FT/Sig/T(a)/Kids[6 0 R]>>", page, value, widget + "/V 5 0 R>>"}},
        {"type from above",
         {"<</FT/Sig/T(a)/Kids 7 0 R>>", page, value, widget + "/T(b)/V 5 0 R>>", "[6 0 R]"}},
        {"text of its own", {"<</FT/Sig/T(a)/V 5 0 R>>", page, "<</Reason 6 0 R>>", "(x)"}},
        {"type of its own", {"<</FT 6 %]\n0 R/T(a)/V%\n5 0 R>>", page, value, "%\n/S#69g %"}},
        {"zeros as white space", {std::string("<</FT\0/Sig/V\0005\0000\0R>>", 20), page, value}},
    };
    for (const auto& [name, objects] : cases) {
        SCOPED_TRACE(name);
        // The second round passes the numbers of all objects but the page to samples::reused. With
        // five objects that is 3, 5, 6 and 7, with two just 3.
        std::vector<int> allButThePage{3};
        for (int objNum = 5; objNum < std::ssize(objects) + 3; ++objNum) allButThePage.push_back(objNum);
        for (const auto& reused : {std::vector<int>(), allButThePage}) {
            CPdf pdf;
            ASSERT_EQ(open(pdf, objects, reused).PdfGetNumSignatures(), 1);
            std::string reason;
            EXPECT_EQ(pdf.GetSignatureField(0, CPdf::REASON, reason), 0);
            EXPECT_EQ(reason, "x");
            // The height 4 comes from the widget's /Rect. A fourth object that is a bare text or
            // name is no widget, and without a rectangle the result is 0.
            EXPECT_EQ(pdf.GetSignaturePositions(0)->rect[3],
                      objects.size() > 3 && objects[3].starts_with("<<") ? 4 : 0);
        }
    }
    // A value of null, or one whose object does not exist, leaves the field unsigned.
    for (const char* unsignedField : {"<</FT/Sig/V null>>", "<</FT/Sig/V 99 0 R>>"}) {
        CPdf pdf;
        EXPECT_EQ(open(pdf, {unsignedField, page}).PdfGetNumSignatures(), 0) << unsignedField;
    }
}

TEST(PdfSignatures, ManyReusedObjectsMayHaveOpenStrings) {
    // The string after /A is never closed, so looking for its end can run on through the rest of
    // the file, 20,000 times over.
    std::string file = samples::pdf(std::vector<std::string>(20'000, "<</A(x>>"));
    // Headers and table rows change their generation together, as the two have to agree.
    file = CTokHelp::replaceAll(CTokHelp::replaceAll(file, " 0 obj", " 1 obj"), "00000 n", "00001 n");
    // The update supplies the catalog and the page tree, which none of the 20,000 objects is.
    file = samples::update(file, {{1, "<</Type/Catalog/Pages 2 0 R>>"}, {2, "<</Type/Pages/Kids[]>>"}});
    // Processor time, so that waiting for other programs does not count.
    const std::clock_t start = std::clock();
    CPdf pdf;
    EXPECT_EQ(pdf.ParseContent(file), 0);
    EXPECT_EQ(pdf.PdfGetNumSignatures(), 0);
    EXPECT_LT(std::clock() - start, lab::second);
}

TEST(PdfSignatures, ManyReusedObjectsMayHaveNoEnd) {
    std::vector<std::string> objects(20'000, "<<>>");
    objects[0] = "<</Type/Catalog/Pages 2 0 R>> endobj";
    objects[1] = "<</Type/Pages/Kids[]>> endobj";
    // Eight blanks replace eight characters, so the offsets in the table still hold. The first two
    // objects keep an end, as they bring an endobj of their own.
    std::string file = CTokHelp::replaceAll(samples::pdf(objects), "\nendobj\n", "        ");
    file = CTokHelp::replaceAll(CTokHelp::replaceAll(file, " 0 obj", " 1 obj"), "00000 n", "00001 n");
    // The first two matching rows go back to generation 0, which "2 0 R" asks for. The second pass
    // finds the next row because the first one no longer matches.
    for (int i = 0; i < 2; ++i) file.replace(file.find("00001 n"), 5, "00000");
    const std::clock_t start = std::clock();
    EXPECT_THROW(CPdf().ParseContent(file), PdfBudget::Exceeded);
    EXPECT_LT(std::clock() - start, lab::second);
}

TEST(PdfSignatures, ReadsTheSignatureValue) {
    struct Case {
        const char* contents;
        int pkcs1;
        int pkcs7;
        size_t size;
    };
    // The length inside the DER value decides where it ends: 04 03 and three bytes make 5, and the
    // rest is filling. An 80 as length means that two zero bytes end the value, here after 7. A
    // length of FFFF goes beyond what is there and gives -115. The PKCS#1 call wants an octet
    // string, tag 04.
    const Case cases[] = {
        {"0403010203000000", 0, 0, 5},  // zeros fill the reserved space
        {"30030201050000", -117, 0, 5},
        {"308002010500003131", -117, 0, 7},
        {"31313131", -117, -114, 0},  // never filled
        {"", -117, -114, 0},
        {"3082FFFF05", -117, -115, 0},
    };
    for (const auto& c : cases) {
        CPdf pdf;
        ASSERT_EQ(pdf.ParseContent(signedFile(c.contents)), 0);
        std::string der;
        EXPECT_EQ(pdf.GetSignaturePKCS1(0, der), c.pkcs1) << c.contents;
        EXPECT_EQ(pdf.GetSignaturePKCS7(0, der), c.pkcs7) << c.contents;
        // Both calls write to the same string, so this is the size the second one left; where it
        // fails, the string is empty.
        EXPECT_EQ(der.size(), c.size) << c.contents;
    }

    const std::string file = signedFile("3000");
    CPdf pdf;
    ASSERT_EQ(pdf.ParseContent(file), 0);
    std::array<std::string_view, 2> ranges;
    ASSERT_EQ(pdf.GetSignatureBlob(0, ranges), 0);
    // The two ranges with the bracketed value between them have to give the whole file, without a
    // gap or an overlap.
    EXPECT_EQ(std::string(ranges[0]) + "<3000>" + std::string(ranges[1]), file);

    std::string shortened = file;
    // The searched text has 14 characters, so this is where the first range's length begins. 9999
    // takes the same four places but reaches past the end of this small file.
    const size_t length = shortened.find("/ByteRange [0 ") + 14;
    shortened.replace(length, 4, "9999");
    CPdf outside;
    ASSERT_EQ(outside.ParseContent(shortened), 0);
    EXPECT_EQ(outside.GetSignatureBlob(0, ranges), -22);
    // open() needs an lvalue, which a temporary CPdf is not; the one behind the pointer lives
    // until the statement ends.
    EXPECT_EQ(open(*std::make_unique<CPdf>(), {page, page}).GetSignatureBlob(0, ranges), -113);
}

TEST(PdfSignatures, DigestsWhatEachSignatureCovers) {
    const samples::Folder folder;
    // Each round signs the result of the one before, so 3.pdf carries three signatures, each
    // covering a longer part of the file.
    std::string file = folder.write("0.pdf", samples::onePage());
    for (const char* next : {"1.pdf", "2.pdf", "3.pdf"}) {
        samples::signWithPdfsig(file, folder.file(next));
        file = folder.file(next);
    }
    CPdf pdf;
    ASSERT_EQ(pdf.Open(file), 0);
    for (const auto algorithm : {platform::HashAlg::sha256, platform::HashAlg::sha1}) {
        const auto digests = pdf.GetSignedDigests(algorithm);
        ASSERT_EQ(digests.size(), 3u);
        for (int i = 0; i < 3; ++i) {
            std::array<std::string_view, 2> ranges;
            ASSERT_EQ(pdf.GetSignatureBlob(i, ranges), 0);
            // The digests come in the order of the signature indexes and cover both ranges joined,
            // without the value between them.
            EXPECT_EQ(digests[i],
                      platform::digest(algorithm, platform::bytesOf(concat(ranges[0], ranges[1]))));
        }
    }
}

TEST(PdfSignatures, ReadsCertificatesInAnyForm) {
    // /Cert may be one string or an array of them, hexadecimal or literal. In the third case the
    // nine bytes shrink to five: the brackets and two escaping backslashes go, while the zero byte
    // and the last blank stay.
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"[<3000> <3001>]", {std::string("\x30\0", 2), "\x30\x01"}},
        {"<3002>", {"\x30\x02"}},
        {std::string("(0\0\\)\\\\ )", 9),
         {std::string("0\0)\\ ", 5)}},  // ends with a blank that belongs to it
        {"[(a) (b)]", {"a", "b"}},
    };
    for (const auto& [text, certificates] : cases) {
        CPdf pdf;
        open(pdf, {field(5), page, "<</Type/Sig/Cert" + text + "/Name(x)>>"});
        std::string der;
        for (size_t i = 0; i < certificates.size(); ++i) {
            EXPECT_EQ(pdf.GetSignaturePKCS1Cert(0, static_cast<int>(i), der), 0) << text;
            EXPECT_EQ(der, certificates[i]) << text;
        }
        // The index after the last certificate and a negative one have different codes.
        EXPECT_EQ(pdf.GetSignaturePKCS1Cert(0, static_cast<int>(certificates.size()), der), -118) << text;
        EXPECT_EQ(pdf.GetSignaturePKCS1Cert(0, -1, der), -1008);
    }
}

TEST(PdfSignatures, FindsLocks) {
    // The parameters are object 6, the fourth that open() is given below.
    const auto reference = [](const std::string& method) {
        return "<</Type/Sig/Reference[<</TransformMethod/" + method + "/TransformParams 6 0 R>>]>>";
    };
    struct Case {
        std::string signature;
        std::string params;
        std::string fieldEntries;
        bool locked;
    };
    // What locks is /P 1 under DocMDP, or the action All under FieldMDP or in the field's own
    // /Lock. Other actions, other methods and parameters of a foreign /Type do not, and parameters
    // may be direct or referred to.
    const Case cases[] = {
        {reference("DocMDP"), "<</Type/TransformParams/P 1>>", "", true},
        {reference("DocMDP"), "<</Type/TransformParams/P 2>>", "", false},
        {"<</Type/Sig/Reference[<</TransformMethod/DocMDP/TransformParams<</Type/TransformParams/P 1>>>>]>>",
         "null", "", true},
        {"<</Type/Sig/Reference[<</TransformMethod/DocMDP/TransformParams<</P 1/V/1.2>>>>"
         "<</TransformMethod/FieldMDP/TransformParams<</Action/Include/Fields[(a)]>>>>]>>",
         "null", "", true},
        {"<</Type/Sig/Reference[6 0 R]>>", "<</TransformMethod/DocMDP/TransformParams<</P 1>>>>", "", true},
        {reference("FieldMDP"), "<</Type/TransformParams/Action/All>>", "", true},
        {reference("FieldMDP"), "<</Type/TransformParams/Action/Include>>", "", false},
        {reference("FieldMDP"), "<</Type/Other/Action/All>>", "", false},
        {reference("UR3"), "<</Type/TransformParams/P 1/Action/All>>", "", false},
        {"<</Type/Sig>>", "<</Type/SigFieldLock/Action/All>>", "/Lock 6 0 R", true},
        {"<</Type/Sig>>", "<</Type/SigFieldLock/Action/Exclude>>", "/Lock 6 0 R", false},
    };
    for (const auto& c : cases) {
        CPdf pdf;
        open(pdf, {field(5, c.fieldEntries), page, c.signature, c.params}).check_lockstate();
        EXPECT_EQ(pdf.IsLocked(), c.locked) << c.signature << c.params;
    }
    CPdf unsignedField;
    // The field has a /Lock with the action All but no /V, so nothing has been signed that could
    // put it into force.
    open(unsignedField, {"<</Subtype/Widget/FT/Sig/Lock 5 0 R>>", page, "<</Action/All>>"}).check_lockstate();
    EXPECT_FALSE(unsignedField.IsLocked());
}
