/*
 * Writes random PDFs, signs each one and checks that no value on their pages gets lost. Writer
 * collects the bodies in m_objects, where the position plus one is the object number, and file()
 * then puts them out in shuffled order with a matching xref table. values() lets qpdf merge the
 * files before and after signing into one list of lines each, and the test compares the two lists
 * in order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <numeric>
#include <random>

#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfSign.h"
#include "platform/Bytes.h"
#include "tests/pdf/Samples.h"

// One document can be written in many ways, and whoever knows a single one damages the others.

namespace {
using Texts = std::vector<std::string>;

// Writes three pages with annotations and a form, as chance will have it.
class Writer {
public:
    explicit Writer(unsigned seed) : m_random(seed) {}
    std::string file();

private:
    struct Object {
        int generation;
        std::string body;
    };

    int below(size_t limit) { return static_cast<int>(m_random() % limit); }
    bool isOften() { return below(3) > 0; }
    std::string anyOf(const Texts& texts) { return texts[below(texts.size())]; }

    std::string space(bool isNeeded);
    std::string join(const Texts& words);
    std::string text();
    std::string array(const Texts& elements) { return "[" + join(elements) + space(false) + "]"; }
    std::string dictionary(Texts entries);
    // Any value may stand in an object of its own.
    std::string entry(const std::string& key, const std::string& value, int generation = 0) {
        return join({key, isOften() ? value : add(value, generation)});
    }
    // Gives the reference. Pages and fields have the generation 0.
    std::string add(const std::string& body, int generation = 0) {
        // Numbers follow from the position, so objects may only be appended: after the two places
        // kept by file(), the first one added gets the number 3.
        m_objects.push_back({generation, body});
        return concat(m_objects.size(), " ", generation, " R");
    }
    std::string annotation();
    std::string page(const Texts& annotations);

    std::mt19937 m_random;
    std::vector<Object> m_objects;
};

std::string Writer::space(bool isNeeded) {
    static const Texts comments{"%(endobj [\r", "%/Type /X <<\r\n", "%) ]>>\n"};
    static const Texts spaces{" ", "\n", "\r\n", "\t", "\r", "  ", std::string(1, '\0')};
    // Each comment closes with a line end and so parts two words as well as a blank does. The
    // brackets and keywords in it must not be taken for structure.
    if (below(8) == 0) return anyOf(comments);
    return isNeeded || isOften() ? anyOf(spaces) : "";
}

std::string Writer::join(const Texts& words) {
    constexpr std::string_view Delimiters = "()<>[]/";
    std::string result;
    for (const auto& word : words) {
        // A bracket or slash on either side parts two words by itself: /Type and /Annot need
        // nothing between them, 10 and +10 do.
        const bool isApart = result.empty() || Delimiters.find(result.back()) != Delimiters.npos ||
                             Delimiters.find(word[0]) != Delimiters.npos;
        result += space(!isApart) + word;
    }
    return result;
}

std::string Writer::text() {
    static const Texts words{"a",     "endobj",  "9 0 obj", "endstream", "stream", "xref", "trailer", "null",
                             "/Type", "/Annots", "/Kids",   "1 0 R",     "<",      ">",    "<<",      ">>",
                             "[",     "]",       "%",       "\\(",       "\\)",    "\\\\"};
    std::string result = "(";
    for (int i = below(6); i > 0; --i) {
        // On average 2.5 pieces follow and one in five is nested, which makes 0.5 inner strings
        // for each string, so the recursion dies out. Bare parentheses come only in pairs, as the
        // words hold them escaped.
        result += (below(5) == 0 ? text() : anyOf(words)) + anyOf({"", " ", "\n", "\r"});
    }
    return result + ")";
}

std::string Writer::dictionary(Texts entries) {
    for (const char* key : {"/X", "/Y"}) {
        if (isOften()) entries.push_back(entry(key, text()));
    }
    std::ranges::shuffle(entries, m_random);
    return "<<" + join(entries) + space(false) + ">>";
}

std::string Writer::annotation() {
    const std::string body =
        dictionary({entry("/Type", "/Annot"), "/Subtype/Text", entry("/Contents", text()),
                    entry("/Rect", array({"10", "+10", "30.5", "30"}))});
    return isOften() ? add(body, below(2)) : body;
}

std::string Writer::page(const Texts& annotations) {
    // The text may contain the word endstream, so only the length tells where the data ends.
    const std::string data = "BT " + text() + " Tj ET";
    const std::string content = concat(dictionary({entry("/Length", std::to_string(data.size()))}),
                                       "\nstream\n", data, "\nendstream");
    return add(dictionary({"/Type/Page", "/Parent 2 0 R", "/Contents " + add(content, below(2)),
                           entry("/MediaBox", array({"+0", "0", "612.0", "792"})),
                           entry("/Annots", array(annotations), below(2))}));
}

std::string Writer::file() {
    m_objects.resize(2);  // the catalog and the page tree
    // The random number keeps the field names of different files apart, since values() merges
    // their pages into one document.
    const std::string field =
        add(dictionary({"/Type/Annot/Subtype/Widget/FT/Tx/Rect[0 0 9 9]",
                        entry("/T", concat("(a", m_random(), ")")), entry("/V", text())}));
    const Texts pages{page({annotation(), field}), page({annotation()}), page({annotation(), annotation()})};
    // The right side of an assignment is evaluated first, so m_objects may grow in entry() before
    // the place of [1] is looked up. A reference taken earlier could dangle.
    m_objects[1].body = dictionary({"/Type/Pages", entry("/Kids", array(pages)), entry("/Count", "3")});
    const std::string form =
        dictionary({entry("/Fields", array({field}), below(2)), "/SigFlags 3", "/DR<</X 1>>"});
    m_objects[0].body = dictionary({"/Type/Catalog", "/Pages 2 0 R", entry("/AcroForm", form, below(2))});

    std::vector<size_t> order(m_objects.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::shuffle(order, m_random);
    Texts rows(order.size());
    std::string file = "%PDF-1.7\n";
    for (const size_t i : order) {
        const auto& [generation, body] = m_objects[i];
        // Here file.size() is the offset at which the object is about to start. Rows are kept by
        // object number, not by place in the file, and each is 10 + 1 + 5 + 4 = 20 bytes long, as
        // the table demands.
        rows[i] = concat(numbers::padded(static_cast<int64_t>(file.size()), 10), " ",
                         numbers::padded(generation, 5), " n \n");
        file += concat(i + 1, " ", generation, " obj", space(true), body, space(true), "endobj\n");
    }
    const size_t start = file.size();
    const size_t size = order.size() + 1;
    file += concat("xref\n0 ", size, "\n0000000000 65535 f \n");
    for (const auto& row : rows) file += row;
    return file + join({"trailer", "<<", "/X", text(), concat("/Size ", size), "/Root 1 0 R", ">>"}) +
           concat("\nstartxref\n", start, "\n%%EOF\n");
}

// What qpdf reads on the pages of all files, a line for each value. Without brackets and the numbers of
// objects, so that lists may grow.
Texts values(const samples::Folder& folder, const Texts& files) {
    std::vector<std::string> command{"qpdf", "--json-output", "--json-stream-data=inline", "--empty",
                                     "--pages"};
    command.insert(command.end(), files.begin(), files.end());
    command.insert(command.end(), {"--", folder.file("pages.json")});
    const auto read = lab::run(command);
    EXPECT_EQ(read.code, 0) << read.text;
    std::ifstream json(folder.file("pages.json"));
    Texts lines;
    for (std::string line; std::getline(json, line);) {
        line.erase(line.find_last_not_of(" ,:[]{}\"") + 1);
        // A reference loses its number, which merging and signing may change: "/Parent": "2 0 R"
        // ends up as "/Parent": " in the list.
        if (line.ends_with(" R")) line.erase(line.find_last_not_of("0123456789 R") + 1);
        if (line.starts_with("        ")) lines.push_back(line);
    }
    return lines;
}
}

// For others: --gtest_shuffle --gtest_repeat=20
TEST(PdfVariations, ComeOutOfSigningAsTheyWentIn) {
    constexpr int Count = 200;
    // Blocks of seeds do not overlap: a random seed of 1 takes 200 to 399, 2 takes 400 to 599.
    const unsigned seed = testing::UnitTest::GetInstance()->random_seed() * Count;
    const samples::Folder folder;
    CPdfSignature signature;
    signature.date = "D:20260115120000+01'00'";
    signature.reservedSize = 8;
    Texts before, after;
    for (int i = 0; i < Count; ++i) {
        before.push_back(folder.write(concat(i, ".pdf"), Writer(seed + i).file()));
        after.push_back(folder.file(concat(i, ".signed.pdf")));
        signature.page = i % 4 - 1;  // -1: the last one
        CPdfSign signer;
        EXPECT_EQ(signer.SignPDFFile(before.back(), signature), 0) << i;
        // Saving would sync each file.
        std::string file(signer.GetPreparedBytes());
        // The 16 digits make up the 8 bytes of reservedSize. The prepared bytes leave this string
        // out, so it is inserted and overwrites nothing.
        file.insert(signer.GetContentsPosition(), "<0123456789ABCDEF>");
        folder.write(concat(i, ".signed.pdf"), file);
    }
    const Texts expected = values(folder, before);
    auto kept = expected.begin();
    // Signing may add lines, so the old ones need only turn up in their order. After a loss kept
    // stands still, at the lost line or a later one.
    for (const auto& line : values(folder, after))
        if (kept != expected.end() && line == *kept) ++kept;
    // Without this, a qpdf that read nothing would let the comparison pass.
    EXPECT_GT(expected.size(), 100 * Count);
    // The message is built only on failure, when kept points to a line. Each file has three pages,
    // so 7 page lines before it give 7 / 3 = 2, which means 2.pdf.
    EXPECT_TRUE(kept == expected.end())
        << "lost in file " << std::count(expected.begin(), kept, "          \"/Type\": \"/Page") / 3 << ": "
        << *kept;
}
