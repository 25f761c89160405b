/*
 * Builds small PDF files as strings, with cross-reference tables whose offsets are counted while
 * the text grows. pdf() makes a whole file, update() appends a revision that points back to the
 * last table, and reused() rewrites generation numbers in place. The rest runs pdfsig, reads files
 * and keeps a temporary folder that is deleted with its object.
 */
#include "tests/pdf/Samples.h"

#include <unistd.h>

#include <fstream>
#include <map>
#include <regex>
#include <sstream>

#include "pdf/Numbers.h"
#include "tests/lab/Lab.h"

namespace samples {

namespace {
std::string object(int objNum, const std::string& body) {
    return std::to_string(objNum) + " 0 obj\n" + body + "\nendobj\n";
}

std::string trailer(size_t size, const std::string& entries, size_t xref) {
    return "trailer\n<</Size " + std::to_string(size) + "/Root 1 0 R" + entries + ">>\nstartxref\n" +
           std::to_string(xref) + "\n%%EOF\n";
}
}

std::string pdf(const std::vector<std::string>& objects, const std::string& trailerEntries) {
    std::string file = "%PDF-1.7\n";
    std::string table = "xref\n0 " + std::to_string(objects.size() + 1) + "\n0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        // The offset is the file's size before the object is appended, so this line must precede
        // the next. Entry 0, the free one, is already in the table, hence objects.size() + 1
        // entries.
        table += numbers::padded(static_cast<int64_t>(file.size()), 10) + " 00000 n \n";
        file += object(static_cast<int>(i) + 1, objects[i]);
    }
    return file + table + trailer(objects.size() + 1, trailerEntries, file.size());
}

std::string update(std::string file, const std::vector<Changed>& objects, const std::string& trailerEntries) {
    const size_t last = file.rfind("startxref");
    // "startxref" and its line break are 10 characters, and stoi stops at the end of the number.
    const std::string prev = std::to_string(std::stoi(file.substr(last + 10)));
    std::string table = "xref\n";
    int size = std::stoi(file.substr(file.rfind("/Size ") + 6));
    for (const auto& [objNum, body] : objects) {
        // Each object gets a subsection of its own, so the numbers need be neither sorted nor
        // adjacent.
        table += std::to_string(objNum) + " 1\n" + numbers::padded(static_cast<int64_t>(file.size()), 10) +
                 " 00000 n \n";
        file += object(objNum, body);
        size = std::max(size, objNum + 1);
    }
    return file + table + trailer(size, "/Prev " + prev + trailerEntries, file.size());
}

std::string reused(std::string file, const std::vector<int>& objNums) {
    // A table entry has 20 bytes, and its generation ends at byte 15. For object 4 the digit lies
    // 4 * 20 + 15 = 95 bytes after the start of entry 0.
    constexpr size_t lineLength = 20, generationEnd = 15;
    for (const int objNum : objNums) {
        // Finds both "4 0 obj" and "4 0 R", also with comments or zero bytes between the parts;
        // the group captures the generation.
        const std::regex name("\\b" + std::to_string(objNum) + R"((?:[\s\x00]|%.*\n)+(0)[\s\x00]+(?:obj|R))");
        // The iterator needs a text that stays unchanged. One digit replaces another, so positions
        // in the copy hold for the file.
        const std::string text = file;
        for (std::sregex_iterator found(text.begin(), text.end(), name), end; found != end; ++found)
            file[found->position(1)] = '1';
        file[file.find("0000000000 65535") + objNum * lineLength + generationEnd] = '1';
    }
    return file;
}

std::string onePage() {
    const std::string text = "BT /F1 24 Tf 72 700 Td (Hello) Tj ET";
    return pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R"
                "/Resources<</Font<</F1 5 0 R>>>>>>",
                "<</Length " + std::to_string(text.size()) + ">>\nstream\n" + text + "\nendstream",
                "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"});
}

void signWithPdfsig(const std::string& in, const std::string& out) {
    const auto made = lab::run({"pdfsig", "-nssdir", lab::get().nssFolder(), "-add-signature", "-nick", "rsa",
                                "-reason", "Freigabe (Teil 1)", in, out});
    EXPECT_EQ(made.code, 0) << made.text;
}

Folder::Folder() {
    std::string name = std::filesystem::temp_directory_path() / "pdf-XXXXXX";
    // mkdtemp writes the final name over the X characters, so it needs a buffer it may change.
    m_path = mkdtemp(name.data());
}

std::string Folder::write(const std::string& name, std::string_view content) const {
    std::ofstream(m_path / name, std::ios::binary) << content;
    return file(name);
}

std::string read(const std::string& path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

}
