/*
 * Reserves places in a temporary folder and checks that neither SourceFile nor TargetFile opens
 * them, while their neighbours stay within reach. A folder given to keepToOurselves is closed with
 * all that lies below it; keepFilesToOurselves closes only the files directly inside.
 */
#include "platform/OwnPlaces.h"

#include <gtest/gtest.h>

#include "platform/SourceFile.h"
#include "platform/TargetFile.h"

using namespace platform;
namespace fs = std::filesystem;

TEST(OwnPlaces, AreOutOfReachForNamesOfOthers) {
    std::string pattern = testing::TempDir() + "placesXXXXXX";
    const Path home = ::mkdtemp(pattern.data());
    fs::create_directories(home / "certificates/MY");
    fs::create_directories(home / "certificates2");
    fs::create_directories(home / "authorities/in");
    // "certificates2" and "config.xml.pdf" merely begin like reserved names, so whole names must
    // be compared. "way" is a link to "certificates", so the real place counts, not the spelling.
    const struct {
        const char* name;
        bool isOurs;
    } files[] = {{"certificates/MY/key.pem", true}, {"config.xml", true},
                 {"way/MY/key.pem", true},          {"authorities/ca.pem", true},
                 {"authorities/in/a.pdf", false},   {"certificates2/a", false},
                 {"config.xml.pdf", false}};
    fs::create_directory_symlink("certificates", home / "way");
    for (const auto& file : files) ASSERT_TRUE(writeFile(home / file.name, bytesOf("text")));
    keepToOurselves(home / "certificates/");
    keepToOurselves(home / "config.xml");
    keepFilesToOurselves(home / "authorities");
    for (const auto& [name, isOurs] : files) {
        const Path file = home / name;
        // A successful open needn't reset errno, so an EPERM from the round before would count
        // again.
        errno = 0;
        EXPECT_EQ(!SourceFile(file.parent_path(), file), isOurs) << name;
        EXPECT_EQ(errno == EPERM, isOurs) << name;
        EXPECT_EQ(!TargetFile(file.parent_path(), file), isOurs) << name;
    }
    fs::remove_all(home);
}
