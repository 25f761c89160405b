// Small documents written by hand, and what qpdf makes of them and says about them.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "tests/lab/Run.h"

namespace samples {

// Writes a file: objects[i] is the body of object i + 1, the first one the catalog.
std::string pdf(const std::vector<std::string>& objects, const std::string& trailerEntries = "");
// Appends an update: objects by their numbers, then a table and a trailer with /Root 1 0 R.
struct Changed {
    int objNum;
    std::string body;
};
std::string update(std::string file, const std::vector<Changed>& objects,
                   const std::string& trailerEntries = "");
// The same file when the numbers of these objects were used before: their generation is 1.
std::string reused(std::string file, const std::vector<int>& objNums);
// One page, Letter, with a line of text.
std::string onePage();

// Has another program sign a file.
void signWithPdfsig(const std::string& in, const std::string& out);

// A folder that lives as long as the object.
class Folder {
public:
    Folder();
    ~Folder() { std::filesystem::remove_all(m_path); }
    Folder(const Folder&) = delete;
    std::string file(const std::string& name) const { return m_path / name; }
    std::string write(const std::string& name, std::string_view content) const;

private:
    std::filesystem::path m_path;
};

std::string read(const std::string& path);

}
