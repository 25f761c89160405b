#include <tuple>

#include "der/TokHelp.h"
#include "pdf/PdfCollection.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfInfo.h"
#include "pdf/PdfObj.h"
#include "pdf/PdfTestObj.h"

namespace {
using Failures = CPdfTestObj::Failures;

template <class Expected>
using Cases = std::vector<std::pair<std::string, Expected>>;
using Text = std::optional<std::string_view>;  // nothing: not readable

template <class Expected, class Read>
Failures check(const Cases<Expected>& cases, Read read) {
    Failures failed;
    for (const auto& [text, expected] : cases) {
        if (read(text) != expected) failed.push_back(text);
    }
    return failed;
}
}

Failures CPdfTestObj::Test_ReadNumber() {
    using Result = std::tuple<bool, double, size_t>;  // real, value, consumed; 0: not readable
    Cases<Result> cases{{"", {}},
                        {"1A3", {}},
                        {"ABC", {}},
                        {"1 23", {false, 1, 1}},
                        {" 1 23", {false, 1, 2}},
                        {" 12 3 ", {false, 12, 3}},
                        {"1 ]", {false, 1, 1}},
                        {"1]", {false, 1, 1}}};
    const std::tuple<std::string, bool, double> numbers[] = {
        {"1", false, 1}, {"123", false, 123},    {"1.0", true, 1},    {"1.", true, 1},      {".1", true, 0.1},
        {".", true, 0},  {"123.5", true, 123.5}, {"123.", true, 123}, {".123", true, 0.123}};
    for (const auto& [text, isReal, value] : numbers) {
        for (const std::string end : {"", " "}) {
            cases.push_back({text + end, {isReal, value, text.size()}});
            cases.push_back({" " + text + end, {isReal, value, text.size() + 1}});
        }
    }
    return check(cases, [](std::string_view text) {
        const auto number = CPdfHelper::ReadNumber(text).value_or(CPdfHelper::Number());
        return Result(number.isReal, number.isReal ? number.real : number.integer, number.consumed);
    });
}

Failures CPdfTestObj::Test_ReadPairOfNumbers() {
    using Result = std::tuple<int, int, size_t>;
    return check(Cases<Result>{{"1", {}}, {"1 2", {1, 2, 3}}}, [](std::string_view text) {
        const auto pair = CPdfHelper::ReadPairOfNumbers(text);
        return pair ? Result(pair->first.integer, pair->second.integer,
                             pair->first.consumed + pair->second.consumed)
                    : Result();
    });
}

Failures CPdfTestObj::Test_GetNumArraySize() {
    return check(Cases<std::optional<int>>{{"[1 2] ", 2},
                                           {"[1 2 3]", 3},
                                           {"1 2", 2},
                                           {" 1 2 ", 2},
                                           {" [123]", 1},
                                           {"[1 A 3]", std::nullopt}},
                 CPdfHelper::GetNumArraySize);
}

Failures CPdfTestObj::Test_ReadObject() {
    using Kind = CPdfHelper::Kind;
    using Result = std::pair<Kind, size_t>;
    return check(Cases<Result>{{"false", {Kind::Boolean, 5}},
                               {"1", {Kind::Number, 1}},
                               {"1.5", {Kind::Number, 3}},
                               {"nULL", {Kind::Null, 4}},
                               {"(huhu)", {Kind::String, 6}},
                               {"<AFFE9815>", {Kind::String, 10}},
                               {"/Name123", {Kind::Name, 8}},
                               {"[ 1 2 3 ]", {Kind::Array, 9}},
                               {" [ 1 2 3 ]", {Kind::Array, 10}},
                               {"<< /Dict >>", {Kind::Dictionary, 11}},
                               {" << /Dict >>", {Kind::Dictionary, 12}},
                               {" << Dict >>", {Kind::None, 0}},
                               {"<< /Dict >>stream zeug endstream", {Kind::Stream, 22}},
                               {"13 0 R", {Kind::Reference, 6}},
                               {" 13 0 R", {Kind::Reference, 7}}},
                 [](std::string_view text) {
                     const auto object = CPdfHelper::ReadObject(text).value_or(CPdfHelper::Object());
                     return Result(object.kind, object.consumed);
                 });
}

Failures CPdfTestObj::Test_ReadString() {
    return check(Cases<Text>{{"Abc12", std::nullopt}, {"(ABC12 3)", "(ABC12 3)"}, {"<AA450F>", "<AA450F>"}},
                 CPdfHelper::ReadString);
}

Failures CPdfTestObj::Test_ReadArray() {
    return check(Cases<Text>{{"[ 1 2 3]", "[ 1 2 3]"},
                             {"[1 2 3 ]", "[1 2 3 ]"},
                             {" [ 1 2 3]", " [ 1 2 3]"},
                             {"[ /test1 2 <<dict>>]", std::nullopt}},
                 CPdfHelper::ReadArray);
}

Failures CPdfTestObj::Test_ReadArrayElement() {
    Failures failed;
    const Text elements[] = {"1", "2", "3", std::nullopt};
    for (int i = 0; i < 4; ++i) {
        if (CPdfHelper::ReadArrayElement("[ 1 2 3]", i) != elements[i]) failed.push_back(std::to_string(i));
    }
    return failed;
}

Failures CPdfTestObj::Test_ReadDict() {
    return check(Cases<Text>{{"[ 1 2 3]", std::nullopt},
                             {"<< /test 113 >>", "<< /test 113 >>"},
                             {" << /test 113 >>", " << /test 113 >>"},
                             {"<< /test 113 >> ", "<< /test 113 >>"},
                             {"<< /test 113 >", std::nullopt},
                             {"12 0 obj \r\n<< /test 113 >>\r\nendobj\r\n", "12 0 obj \r\n<< /test 113 >>"},
                             {"<< test >>", std::nullopt}},
                 CPdfHelper::ReadDict);
}

Failures CPdfTestObj::Test_ReadDictEntry() {
    using Result = std::tuple<std::string_view, size_t, size_t>;  // value, where the key begins, value's end
    return check(
        Cases<Result>{
            {"<</Test1 12 0 R /Test2 [1 2 3] /Test3 << /dict >> /TestKey (huhu)>>", {"(huhu)", 50, 65}},
            {"<</Test1 12 0 R /Test2 [1 2 3] /Test3 << dict >> /TestKey (huhu)>>", {}},
            {"<</TestKey 1109>>", {"1109", 2, 15}},
            {"<</TestKey 1109 >>", {"1109", 2, 15}},
            {"<< /TestKey 1109>>", {"1109", 3, 16}},
            {"<< /TestKey (1109)>>", {"(1109)", 3, 18}}},
        [](std::string_view text) {
            const auto entry = CPdfHelper::ReadDictEntry(text, "/TestKey").value_or(CPdfHelper::Entry());
            return Result(entry.value, entry.keyPos, entry.valueEnd);
        });
}

Failures CPdfTestObj::Test_IsTrailerDict() {
    return check(Cases<bool>{{"xref \r\n 1 2 N \r\n 2 3 N \r\n trailer\r\n", true}, {" ", false}},
                 CPdfHelper::IsTrailerDict);
}

Failures CPdfTestObj::Test_ReadTrailerDict() {
    return check(
        Cases<Text>{{"xref \r\n 1 2 N \r\n 2 3 N \r\n trailer\r\n<< /Size 123\r\n>>\r\n Startxref\r\n "
                     "123\r\n%%EOF",
                     "<< /Size 123\r\n>>"}},
        CPdfHelper::ReadTrailerDict);
}

Failures CPdfTestObj::Test_GetObjectContent() {
    return check(Cases<Text>{{"59 0 obj1234 endobj", "1234 "}}, CPdfHelper::GetObjectContent);
}

Failures CPdfTestObj::Test_CheckOnlyWhiteSpaces() {
    return check(Cases<bool>{{"[1 2]", false}, {"     ", true}}, CPdfHelper::CheckOnlyWhiteSpaces);
}

Failures CPdfTestObj::Test_CreateLiteralEscapeSeq() {
    return check(Cases<std::string>{{"test", "test"}, {"te(st", "te\\(st"}, {"te(1)st", "te\\(1\\)st"}},
                 CPdfHelper::CreateLiteralEscapeSeq);
}

Failures CPdfTestObj::Test_RemoveLiteralEscapeSeq() {
    return check(Cases<std::string>{{"test", "test"}, {"te\\(st", "te(st"}, {"te\\(1\\)st", "te(1)st"}},
                 CPdfHelper::RemoveLiteralEscapeSeq);
}

// The trimming of the values that a signature has.
Failures CPdfTestObj::Test_NZTrimLeftRight_BH() {
    return check(
        Cases<std::string>{{"(Test", "Test"}, {"Test)", "Test"}, {"", ""}, {"(\xFE\xFF", "\xFE\xFF"}},
        [](std::string text) {
            CTokHelp::trimLeft(text, "(\t\a\r\n");
            CTokHelp::trimRightUnescaped(text, ")\t\a\r\n");
            return text;
        });
}

Failures CPdfTestObj::TestRefArray() {
    return check(Cases<int>{{"[1 0 R 20 0 R 25 0 R]", 20}}, [](std::string_view text) {
        CPdfObj obj;
        obj.GetIdFromReferenceArray(text, 1);
        return obj.GetObjNum();
    });
}

int CPdfTestObj::Test_GetSignatureFields() {
    const std::pair<const char*, CPdf::SignatureField> questions[] = {
        {"c:\\temp\\testout.pdf", CPdf::NAME},
        {"c:\\temp\\testout.pdf", CPdf::REASON},
        {"c:\\temp\\testout2.pdf", CPdf::LOCATION},
        {"c:\\temp\\testout.pdf", CPdf::REASON}};
    std::string value;
    for (const auto& [path, field] : questions) CPdfInfo::GetSignatureField(path, 0, field, value);
    return 0;
}

int CPdfTestObj::Test_PDFCollectionCreate() {
    using Item = CPdfCollectionListItem;
    const Item items[] = {{"c:\\temp\\coll\\coverpage3.pdf", Item::CoverPage, true, "d1"},
                          {"c:\\temp\\coll\\testout.pdf", Item::Document, false, "d2"}};
    return CPdfCollection::CreateCollection("c:\\temp\\coll\\PdfNewColl.pdf", items);
}
