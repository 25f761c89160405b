/*
 * Checks who may use a file that the server writes in place of another user's. As root, each case
 * makes a source with owner, group and access list, and an AwaitedFile takes its rights for the
 * target's path; then user 61001 writes the target, and getfacl shows what it was given.
 */
#include "platform/Rights.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/AwaitedFile.h"
#include "tests/lab/Lab.h"

using namespace platform;

// The server is user and group 61001, and can give away neither file nor group.
TEST(Rights, ACopyIsForThoseWhoHadTheSource) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    std::string pattern = testing::TempDir() + "rightsXXXXXX";
    const Path root = ::mkdtemp(pattern.data());
    ::chmod(root.c_str(), 0777);
    // In the second case group 61005 could write, but the copy's group is 61001, which had only
    // the r of others. In the last, the mask r cut the rw of 61003 to r; the copy's mask must be
    // rw for 61002, so 61003 is entered with r.
    const struct {
        const char *owner, *given;
        mode_t first;  // all that it has where chmod does nothing
        const char* copy;
    } cases[] = {{"61002:61001", "u::rw,g::r,o::-", 0640, "user::rw- group::r-- other::---"},
                 {"61002:61005", "u::rw,g::rw,o::r", 0644, "user::rw- group::r-- other::r--"},
                 {"61001:61001", "u::rw,u:61003:r,g::-,o::-", 0600,
                  "user::rw- user:61003:r-- group::--- mask::r-- other::---"},
                 // The mask grows with the former owner, and nobody else gains by that.
                 {"61002:61005", "u::rw,u:61003:rw,g::r,m::r,o::-", 0600,
                  "user::rw- user:61002:rw- user:61003:r-- group::--- group:61005:r-- mask::rw- other::---"}};
    for (const auto& [owner, given, first, copy] : cases) {
        SCOPED_TRACE(given);
        lab::writeFile(root / "a", bytesOf("text"));
        lab::run({"chown", owner, root / "a"});
        ASSERT_EQ(lab::run({"setfacl", "--set", given, root / "a"}).code, 0);
        const AwaitedFile awaited(root / "b", Rights(*fileFacts(root / "a"), root / "a"));
        EXPECT_EQ(::setegid(61001) | ::seteuid(61001), 0);
        EXPECT_EQ(awaited.rights()->firstMode(root), first);
        EXPECT_TRUE(writeFile(root / "b", bytesOf("signed")));
        // Without root again, the next case couldn't give its source away.
        ASSERT_EQ(::seteuid(0) | ::setegid(0), 0);
        std::string shown = lab::run({"getfacl", "-cnp", root / "b"}).text;
        std::ranges::replace(shown, '\n', ' ');
        // getfacl ends with a line break and an empty line, which have become two blanks.
        EXPECT_EQ(shown, std::string(copy) + "  ");
    }
    std::filesystem::remove_all(root);
}
