/*
 * Checks how files are written, moved, compared, listed and named, with attention to what is left
 * when a step fails or the process is killed. Each test of the fixture works in a temporary folder
 * of its own and often counts the entries there, hidden ones too, to find leftovers. File servers
 * and failing disks are imitated by PretendedShare and FailingSync from the lab, a full descriptor
 * table by a resource limit, and sudden death by a child process. SyncTogether gathers the syncs
 * of several writes, and its result tells whether the sources may be deleted.
 */
#include "platform/Files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "platform/AwaitedFile.h"
#include "platform/SourceFile.h"
#include "tests/lab/FailingSync.h"
#include "tests/lab/PretendedShare.h"

using namespace platform;

namespace {

class FilesTest : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the six X in place, so it needs a string that it may change.
        std::string pattern = testing::TempDir() + "filesXXXXXX";
        root = ::mkdtemp(pattern.data());
    }
    void TearDown() override { std::filesystem::remove_all(root); }

    // Uses a plain stream, so that the tests don't prepare their files with the functions they
    // check. An existing file is overwritten in place and keeps its inode and rights.
    void put(const Path& name, const std::string& text) { std::ofstream(root / name) << text; }
    // Whatever readFile refuses comes back as "missing", so no test file should have that text.
    std::string get(const Path& name) {
        auto data = readFile(root / name);
        return data ? std::string(textOf(*data)) : "missing";
    }
    size_t entries() {
        return size_t(
            std::distance(std::filesystem::directory_iterator(root), std::filesystem::directory_iterator()));
    }

    Path root;
};

TEST_F(FilesTest, WritersReplaceWholeFilesAndLeaveNothingBehind) {
    put("a", "old");
    put("b", "source");
    ASSERT_TRUE(writeFile(root / "a", bytesOf("new")));
    EXPECT_EQ(get("a"), "new");
    ASSERT_TRUE(copyFile(root / "b", root / "a"));
    EXPECT_EQ(get("a"), "source");
    {
        // Goes out of scope without having been put in place, which must leave the old file as it
        // was.
        PendingFile abandoned(root / "a");
        ASSERT_TRUE(abandoned.write("half"));
    }
    EXPECT_EQ(get("a"), "source");
    put("c", "newer");
    EXPECT_FALSE(moveNoReplace(root / "c", root / "a"));
    // Callers tell a taken name from other failures by errno, so it has to survive the cleaning up
    // inside moveNoReplace.
    EXPECT_EQ(errno, EEXIST);
    ASSERT_TRUE(moveFile(root / "c", root / "a"));
    EXPECT_EQ(get("a"), "newer");
    // Just "a" and "b": neither the abandoned file nor a temporary one is left.
    EXPECT_EQ(entries(), 2u);
    EXPECT_FALSE(writeFile(root / "no/such/folder", bytesOf("x")));
    EXPECT_FALSE(writeFile("/dev/full/x", bytesOf("x")));
}

TEST_F(FilesTest, ReadsNothingWithoutAnEnd) {
    // Opening a pipe that has no writer would normally block, so a wrong readFile hangs here
    // instead of failing.
    ASSERT_EQ(::mkfifo((root / "pipe").c_str(), 0600), 0);
    for (const Path& endless : {root / "pipe", Path("/dev/zero")}) {
        EXPECT_FALSE(readFile(endless));
        EXPECT_FALSE(copyFile(endless, root / "copy"));
    }
    put("a", "1234");
    // The limit is inclusive: four bytes pass with 4 and fail with 3.
    EXPECT_TRUE(readFile(root / "a", 4));
    EXPECT_FALSE(readFile(root / "a", 3));
    EXPECT_EQ(errno, EFBIG);
}

TEST_F(FilesTest, ComparesPieceByPiece) {
    // Long enough that the comparison has to go on over several pieces if these are of a usual
    // size. The difference comes at byte 300000, or one file ends there, and both give 300000.
    const std::string start(300'000, 'x');
    put("a", start + "a");
    put("b", start + "bc");
    put("c", start);
    EXPECT_EQ(commonStart(root / "a", root / "b"), start.size());
    EXPECT_EQ(commonStart(root / "b", root / "c"), start.size());
    EXPECT_EQ(commonStart(root / "a", root / "a"), start.size() + 1);
    EXPECT_EQ(commonStart(root / "a", root / "missing"), 0u);
}

// New files get what their folder gives, such as its group; replacing ones keep what the old one had.
TEST_F(FilesTest, AccessRights) {
    const auto modeOf = [&](const char* name) {
        // Starts with zeros, so a file that is missing has mode 0 instead of a random one.
        struct stat facts {};
        ::stat((root / name).c_str(), &facts);
        return facts.st_mode & 07777;
    };
    put("a", "");
    // Depends on the umask and the folder, so it is measured rather than written down.
    const mode_t usual = modeOf("a");
    ::chmod((root / "a").c_str(), 0600);
    EXPECT_TRUE(copyFile(root / "a", root / "same"));
    // With folderMode the copy gets the usual rights of the folder, not the 0600 of its source.
    EXPECT_TRUE(copyFile(root / "a", root / "fresh", folderMode));
    EXPECT_TRUE(writeFile(root / "a", bytesOf("new")));
    EXPECT_TRUE(writeFile(root / "new", bytesOf("new")));
    EXPECT_EQ(modeOf("same"), 0600u);
    EXPECT_EQ(modeOf("a"), 0600u);
    EXPECT_EQ(modeOf("fresh"), usual);
    EXPECT_EQ(modeOf("new"), usual);
    ::chmod((root / "a").c_str(), 06700);
    EXPECT_TRUE(copyFile(root / "a", root / "same"));
    EXPECT_TRUE(writeFile(root / "a", bytesOf("newer")));
    // From 06700 only 0700 is left: the bits that run a program as its owner or group must not
    // pass to new contents.
    for (const char* name : {"same", "a"}) EXPECT_EQ(modeOf(name), 0700u) << name;
    // Somebody may put other files in the place of one that is awaited.
    put("b", "public");
    ::chmod((root / "b").c_str(), 0666);
    // From here on "b" is expected with the rights of "a", 0700, while "same" is awaited without
    // any facts. Writing follows that: "b" changes from 0666 to 0700, and "same" gets the usual
    // rights instead of keeping its own.
    const AwaitedFile secret(root / "b", fileFacts(root / "a")), plain(root / "same");
    EXPECT_TRUE(secret.isReplaced(root / "b"));
    for (const char* name : {"b", "same"}) EXPECT_TRUE(writeFile(root / name, bytesOf("text")));
    EXPECT_EQ(modeOf("b"), 0700u);
    EXPECT_EQ(modeOf("same"), usual);
    EXPECT_FALSE(secret.isReplaced(root / "b"));
    // Succeeds only with the needed privilege, so the check is left out for ordinary users.
    // Another owner alone doesn't make it another file.
    if (::chown((root / "b").c_str(), 65534, gid_t(-1)) == 0) {  // as "chown -R" does
        EXPECT_FALSE(secret.isReplaced(root / "b"));
    }
    std::filesystem::rename(root / "b", root / "c");
    EXPECT_FALSE(secret.isReplaced(root / "b"));  // it is missing, which is told otherwise
    EXPECT_FALSE(secret.isReplaced(root / "c"));
    std::filesystem::create_symlink("c", root / "b");
    // The link leads to the very file that was written, yet a link in its place counts as
    // replaced.
    EXPECT_TRUE(secret.isReplaced(root / "b"));
}

TEST_F(FilesTest, OnlyWhatWasOpenedMovesAcrossFileSystems) {
    SyncTogether together;  // must not delete what is not safe yet
    // Has to be another file system than the test folder, because a plain rename would do
    // otherwise.
    std::string pattern = "/dev/shm/filesXXXXXX";
    ASSERT_NE(::mkdtemp(pattern.data()), nullptr);
    Path other = pattern;
    {
        PendingFile pending(other / "p");
        ASSERT_TRUE(pending.write("half"));
        EXPECT_TRUE(std::filesystem::is_empty(other));  // so nothing is left when the process dies here
    }
    put("a", "text");
    std::filesystem::create_symlink("a", root / "link");
    // Both ways to move have to refuse a link here, since neither the link nor its target was
    // opened as a source.
    EXPECT_FALSE(moveFile(root / "link", other / "a") || moveNoReplace(root / "link", other / "a"));
    EXPECT_TRUE(std::filesystem::is_empty(other));
    // SourceFile has the file open, so its contents can be copied over and exactly this file
    // removed afterwards.
    EXPECT_TRUE(SourceFile(root, root / "a").moveTo(other / "a"));
    EXPECT_EQ(get("a"), "missing");
    put("b", "second");
    EXPECT_FALSE(moveNoReplace(root / "b", other / "a"));
    EXPECT_EQ(get("b"), "second");
    EXPECT_EQ(textOf(*readFile(other / "a")), "text");
    EXPECT_TRUE(together.sync());
    std::filesystem::remove_all(other);
}

TEST_F(FilesTest, OnSmbWhatIsReplacedStepsAside) {
    const lab::PretendedShare share(lab::PretendedShare::smb);
    for (const char* name : {"a", "b", "c"}) put(name, name);
    // With nothing to move, the file in the way must not have been put aside already.
    EXPECT_FALSE(moveFile(root / "missing", root / "a"));
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(get("a"), "a");
    EXPECT_TRUE(moveFile(root / "b", root / "a"));
    EXPECT_EQ(get("a"), "b");
    EXPECT_TRUE(SourceFile(root, root / "c").moveTo(root / "a"));
    EXPECT_EQ(get("a"), "c");
    EXPECT_TRUE(writeFile(root / "a", bytesOf("new")));
    EXPECT_EQ(get("a"), "new");
    // The files that stepped aside are gone once their successors are in place.
    EXPECT_EQ(entries(), 1u);
}

// Only the file that is missed comes back: another server may be between these steps with its own.
TEST_F(FilesTest, OnSmbAKillBetweenTheStepsLosesNothing) {
    const lab::PretendedShare share(lab::PretendedShare::smb);
    const std::string name = std::string(220, 'a') + ".pdf";  // longer than hidden names keep it
    put("other", "");
    // A decoy: the put-aside copy of another file. It has to stay where it is when `name` is put
    // back.
    std::filesystem::rename(root / "other", hiddenName(root / "other", fileFacts(root / "other")->inode));
    for (int steps = 0; steps < 3; ++steps) {
        put(name, "old");
        put(".copy", "new");
        const pid_t child = ::fork();
        if (child == 0) {
            // Set after the fork, so it limits the child alone. With 0 it dies before the old file
            // steps aside, with 1 between the two steps, with 2 when the new file is in place.
            share.stepsToLive = steps;
            moveFile(root / ".copy", root / name);
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        // Not 0 means that the child was really killed and didn't reach _exit.
        ASSERT_NE(status, 0) << steps;
        EXPECT_EQ(get(name) == "missing", steps == 1);
        putBackIfMissing(root / name);
        // With 0 steps the old file was never gone; with 1 it is missing and comes back; with 2
        // the new one is there and must not be undone.
        EXPECT_EQ(get(name), steps < 2 ? "old" : "new");
        EXPECT_EQ(listFolder(root, Listing::files).size(), 1u);
        // The decoy, the file itself and one more: .copy if the move didn't happen, otherwise the
        // old file that was put aside.
        EXPECT_EQ(entries(), 3u);
    }
    // Mounted anew, a share may give it another number.
    put(".b.1.removed", "old");
    putBackIfMissing(root / "b");
    EXPECT_EQ(get("b"), "old");
}

TEST_F(FilesTest, OnMountsWithoutLinksThatNumberFilesByName) {
    const lab::PretendedShare share(lab::PretendedShare::fuse);
    share.numberedAnew = ".removed";
    for (const char* name : {"a", "b"}) put(name, name);
    EXPECT_FALSE(moveNoReplace(root / "a", root / "b"));
    EXPECT_EQ(errno, EEXIST);
    EXPECT_TRUE(moveNoReplace(root / "a", root / "c"));
    EXPECT_EQ(get("c"), "a");
    EXPECT_TRUE(SourceFile(root, root / "c").remove());
    // Remembers the file as it is now. The longer text goes into the same file, so the name alone
    // would not show the change, and remove has to notice it and refuse.
    const SourceFile changed(root, root / "b");
    put("b", "longer");
    EXPECT_FALSE(changed.remove());
    EXPECT_EQ(get("b"), "longer");
    EXPECT_EQ(entries(), 1u);
}

TEST_F(FilesTest, WhereModesCannotBeChangedACopyIsStillForItsReaders) {
    put("a", "");
    ::chmod((root / "a").c_str(), 0640);
    // Comes after the chmod above, which would no longer work on such a share.
    const lab::PretendedShare share(lab::PretendedShare::fuse);
    const AwaitedFile awaited(root / "b", fileFacts(root / "a"));
    // With this umask a new file would usually get 0660, more than the 0640 that is awaited. Since
    // the mode can't be corrected later, it has to be right when the file is created. The umask
    // holds for the whole process and is put back at once.
    const mode_t usual = ::umask(007);
    EXPECT_TRUE(writeFile(root / "b", bytesOf("signed")));
    ::umask(usual);
    EXPECT_EQ(fileFacts(root / "b")->mode & 0777, 0640u);
}

TEST_F(FilesTest, FailedSyncCountsForAllThatWasWritten) {
    SyncTogether together;
    ASSERT_TRUE(writeFile(root / "a", bytesOf("text")));
    lab::goodSyncs = 0;
    // A failed sync may concern data of other files as well, so `together` must report it too,
    // though it was called for something else.
    EXPECT_FALSE(SyncTogether::syncNow());  // for another file
    ASSERT_TRUE(writeFile(root / "b", bytesOf("text")));
    EXPECT_FALSE(together.sync());
    // The failure is handed out once, as EIO; the next settle starts afresh.
    EXPECT_FALSE(SyncTogether::settle());
    EXPECT_EQ(errno, EIO);
    EXPECT_TRUE(SyncTogether::settle());
}

// Whoever is told otherwise does it again.
TEST_F(FilesTest, WhatHasMovedIsNoFailureThoughItCannotBeSynced) {
    put("a", "text");
    put("b", "text");
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    SyncTogether together;
    // A new descriptor gets the lowest free number, and the limit is the first number not allowed.
    // If 5 is free, the limit 5 permits 0 to 4, which are all in use, so nothing more can be
    // opened. The hard limit stays, or the old one couldn't be restored.
    const rlimit none{rlim_t(Descriptor(root.c_str(), O_PATH)),
                      usual.rlim_max};  // the folder can't be opened
    ::setrlimit(RLIMIT_NOFILE, &none);
    // The result is kept and judged later, when descriptors are available again.
    const bool moved = moveFile(root / "a", root / "c") && moveNoReplace(root / "b", root / "d");
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_TRUE(moved);
    EXPECT_FALSE(together.sync());  // so no source is deleted
}

// Whatever moment the process dies in, each file is whole: old or new.
TEST_F(FilesTest, KilledWriterLeavesWholeFiles) {
    // Different letters and lengths, so a file cut short or mixed from both can't pass for either.
    std::string texts[] = {std::string(100'000, 'o'), std::string(150'000, 'n')};
    auto name = [&](int i) { return "f" + std::to_string(i); };
    for (int i = 0; i < 200; ++i) put(name(i), texts[0]);
    for (int round = 0; round < 8; ++round) {
        pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            // Begins with the new text, since the files already have the old one, and goes on
            // until it is killed. The pause before that grows from 3 ms in the first round to
            // about 58 ms in the eighth, to hit different moments.
            for (int turn = 1;; ++turn)
                for (int i = 0; i < 200; ++i) writeFile(root / name(i), bytesOf(texts[turn % 2]));
        }
        ::usleep(useconds_t(3000 + round * 7919));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        for (int i = 0; i < 200; ++i) {
            std::string now = get(name(i));
            ASSERT_TRUE(now == texts[0] || now == texts[1]) << name(i) << " has " << now.size() << " bytes";
        }
    }
}

TEST_F(FilesTest, FileIsBusyUntilItsWriterHasClosedIt) {
    // Missing counts as busy, so a caller waits for it as for an unfinished one.
    EXPECT_TRUE(isBusy(root / "missing"));
    int writer = ::open((root / "slow").c_str(), O_WRONLY | O_CREAT, 0644);
    ASSERT_GE(writer, 0);
    EXPECT_EQ(::write(writer, "half", 4), 4);
    EXPECT_TRUE(isBusy(root / "slow"));
    ::close(writer);
    EXPECT_FALSE(isBusy(root / "slow"));
    std::ifstream reader(root / "slow");
    // Only a writer keeps a file busy; somebody who reads it doesn't.
    EXPECT_FALSE(isBusy(root / "slow"));
}

TEST_F(FilesTest, ListsInOrderWithoutHiddenEntries) {
    for (const char* name : {"c", "a", ".hidden", "b"}) put(name, "");
    makeFolders(root / "sub/deeper");
    // The limit applies after sorting: "a" and "b" are listed, though "c" was created first.
    EXPECT_EQ(listFolder(root, Listing::files, 2), (std::vector<Path>{root / "a", root / "b"}));
    EXPECT_EQ(listFolder(root, Listing::folders), std::vector<Path>{root / "sub"});
    EXPECT_TRUE(listFolder(root / "missing", Listing::files).empty());
}

TEST_F(FilesTest, WhatCannotBeLookedAtIsTheSameByItsNameOnly) {
    makeFolders(root / "in");
    std::filesystem::create_symlink("in", root / "link");
    std::filesystem::create_symlink("away", root / "away");
    EXPECT_TRUE(isSameFile(root / "in", root / "link"));
    // The link leads nowhere, so there is no inode to compare. What remains is the name, in which
    // "./" makes no difference.
    EXPECT_TRUE(isSameFile(root / "away/in", root / "away/./in"));
    EXPECT_FALSE(isSameFile(root / "away/in", root / "away/out"));
}

TEST_F(FilesTest, ForeignNamesStayBelowTheirFolder) {
    makeFolders(root / "in/sub");
    makeFolders(root / "in2");
    std::filesystem::create_symlink(root / "in2", root / "in/link");
    const Path in = root / "in";
    // Both kinds of separator are understood, a leading one doesn't lead to the root of the
    // system, and a full path is accepted if it lies below the folder.
    const std::pair<std::string, Path> inside[] = {{"a.pdf", in / "a.pdf"},
                                                   {"sub\\new\\a.pdf", in / "sub/new/a.pdf"},
                                                   {"\\sub/../a.pdf", in / "a.pdf"},
                                                   {(in / "sub/").string(), in / "sub"}};
    for (const auto& [name, path] : inside) EXPECT_EQ(pathBelow(in, name), path) << name;
    // Refused is what leaves the folder, also through a link, and what ends at the folder itself,
    // such as "sub/..". The last name needs its length, as it would otherwise end at the zero
    // byte.
    const std::string outside[] = {"",   ".",      "sub/..",        "..\\in2\\a", "../in",
                                   "..", "link/a", "sub/../../in2", in.string(),  std::string("a\0b", 3)};
    for (const std::string& name : outside) EXPECT_FALSE(pathBelow(in, name)) << name;
    EXPECT_FALSE(pathBelow(root, "../" + root.filename().string()));
    // A folder written with a separator at its end gives the same path.
    EXPECT_EQ(pathDirectlyIn(in / "", "a.pdf"), in / "a.pdf");
    for (const char* name : {"sub/a.pdf", "sub\\a.pdf", ".", "..", "/a.pdf"})
        EXPECT_FALSE(pathDirectlyIn(in, name)) << name;
}

TEST_F(FilesTest, PrivateFolderIsOursThoughItsNameIsTaken) {
    ::setenv("TMPDIR", root.c_str(), 1);
    // Takes the name that privateTempFolder would use, with a plain file. The function has to
    // choose another one in the same place and still create a folder that nobody else may enter.
    put("quillmark-" + std::to_string(::geteuid()), "of somebody else");
    const Path folder = privateTempFolder();
    ::unsetenv("TMPDIR");
    EXPECT_EQ(folder.parent_path(), root);
    ASSERT_TRUE(fileFacts(folder));
    EXPECT_EQ(fileFacts(folder)->mode, S_IFDIR | 0700);
}

// Many file servers refuse names with half a character, but those of older systems aren't UTF-8 at all.
TEST(Paths, LongNamesAreCutBetweenCharacters) {
    const auto times = [](int count, const std::string& text) {
        std::string all;
        while (count-- > 0) all += text;
        return all;
    };
    // The limit is 200 bytes, ending included. An "x" and 100 times "ü" are 201, so a whole "ü"
    // goes and 199 remain. 49 characters of four bytes and ".pdf" make exactly 200; with "xy" in
    // front just 48 fit. Bytes that aren't UTF-8 are cut one by one, and an ending too long to
    // keep is cut like the rest.
    const std::pair<std::string, std::string> names[] = {
        {times(100, "\u00fc"), times(100, "\u00fc")},
        {"x" + times(100, "\u00fc"), "x" + times(99, "\u00fc")},
        {times(60, "\U0001F600") + ".pdf", times(49, "\U0001F600") + ".pdf"},
        {"xy" + times(60, "\U0001F600") + ".pdf", "xy" + times(48, "\U0001F600") + ".pdf"},
        {times(240, "\xfc") + ".pdf", times(196, "\xfc") + ".pdf"},
        {times(240, "\xa4"), times(200, "\xa4")},
        {"a." + times(220, "b"), "a." + times(198, "b")}};
    for (const auto& [name, cut] : names) EXPECT_EQ(shortName(name), cut);
}

TEST(Paths, JoinAndSplitWithBothSeparators) {
    EXPECT_EQ(joinPath("C:\\in\\", "\\sub\\a.pdf"), "C:/in/sub/a.pdf");
    EXPECT_EQ(joinPath("/in", "a.pdf"), "/in/a.pdf");
    // Only behind an empty folder does the separator at the start remain.
    EXPECT_EQ(joinPath("", "/abs"), "/abs");
    EXPECT_EQ(lastSeparator("a/b\\c"), 3u);
}

}
