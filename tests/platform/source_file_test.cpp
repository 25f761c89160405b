/*
 * Runs the handles for source and target files against a real temporary tree, in which in/ is the
 * folder to work in and `secret` lies just outside it. A typical test opens a file, lets somebody
 * rename, relink or rewrite what its name leads to, and then checks that the handle acts on the
 * opened file or refuses. Others check when a file counts as removable or busy, and that files
 * hidden for removal get their names back. The tests that change the effective user skip
 * themselves without root.
 */
#include "platform/SourceFile.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "platform/TargetFile.h"

using namespace platform;
namespace fs = std::filesystem;

namespace {

class SourceFiles : public testing::Test {
protected:
    SourceFiles() {
        // mkdtemp() writes the name it chose over the six X, so the pattern has to be a string of
        // its own that can be changed.
        std::string pattern = testing::TempDir() + "sourceXXXXXX";
        root = ::mkdtemp(pattern.data());
        fs::create_directories(root / "in/sub");
        put("secret", "key");
    }
    ~SourceFiles() override { fs::remove_all(root); }

    void put(const Path& name, const std::string& text) { std::ofstream(root / name) << text; }
    // A file that can't be read gives "-", which keeps it apart from an empty one.
    std::string get(const Path& file) {
        const auto data = readFile(file);
        return data ? std::string(textOf(*data)) : "-";
    }
    SourceFile open(const char* name) { return {root / "in", root / "in" / name}; }

    Path root;
};

}

TEST_F(SourceFiles, OpensOnlyRegularFilesInRealFolders) {
    put("in/sub/a", "document");
    fs::create_symlink(root / "secret", root / "in/link");
    fs::create_directory_symlink(root, root / "in/folder");
    // A plain open() of a pipe for reading blocks until a writer comes, so an opening that doesn't
    // take care would hang here rather than fail.
    ASSERT_EQ(::mkfifo((root / "in/pipe").c_str(), 0600), 0);
    EXPECT_TRUE(open("sub/a"));
    // In turn: a link as the last part, a link on the way, a way out by "..", a pipe, a folder,
    // the input folder itself and a name that doesn't exist. The first three all lead to the
    // readable `secret`.
    for (const char* name : {"link", "folder/secret", "sub/../../secret", "pipe", "sub", "", "missing"})
        EXPECT_FALSE(open(name)) << name;
    EXPECT_FALSE(SourceFile(root / "in", root / "secret"));
    // The input folder may itself be reached through a link. Only links below it are refused.
    fs::create_directory_symlink("in", root / "entrance");
    EXPECT_TRUE(SourceFile(root / "entrance", root / "entrance/sub/a"));
}

TEST_F(SourceFiles, StaysWhatItWasWhateverTakesItsName) {
    put("in/a", "document");
    const SourceFile source = open("a");
    fs::remove(root / "in/a");
    fs::create_symlink(root / "secret", root / "in/a");
    EXPECT_EQ(get(source.content()), "document");
    EXPECT_FALSE(source.remove());
    // errno has to be looked at before another call can change it.
    EXPECT_EQ(errno, ESTALE);
    EXPECT_FALSE(source.moveTo(root / "b"));
    fs::remove(root / "in/a");
    put("in/sub/a", "document");
    const SourceFile deeper = open("sub/a");
    fs::rename(root / "in/sub", root / "in/moved");
    // From here on the path in/sub/a leads to root/a. A removal by path would hit that file, one
    // through the opened folder takes in/moved/a.
    fs::create_directory_symlink(root, root / "in/sub");
    put("a", "somebody else's");
    EXPECT_TRUE(deeper.remove());
    EXPECT_EQ(get(root / "a"), "somebody else's");
}

TEST_F(SourceFiles, WhatWasWrittenMeanwhileIsNotRemoved) {
    put("in/a", "document");
    const SourceFile source = open("a");
    std::ofstream writer(root / "in/a", std::ios::app);
    // Nothing is written yet, but somebody has the file open for writing. After close() it is the
    // added text that forbids the removal.
    EXPECT_FALSE(source.remove());
    writer << "another" << std::flush;
    writer.close();
    EXPECT_FALSE(source.remove());
    EXPECT_EQ(get(root / "in/a"), "documentanother");
    EXPECT_TRUE(open("a").remove());
    EXPECT_EQ(std::distance(fs::directory_iterator(root / "in"), fs::directory_iterator()), 1);  // "sub"
}

TEST_F(SourceFiles, TellsWhatMayBeTakenAway) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    ::chmod(root.c_str(), 0755);
    ::chmod((root / "in").c_str(), 0777);
    put("in/a", "");
    put("in/sub/a", "");
    // Opening and asking both happen as the other user. Root must be back before the next chmod()
    // or put().
    const auto isRemovable = [&](const char* name) {
        EXPECT_EQ(::seteuid(65534), 0);
        const bool removable = open(name).isRemovable();
        EXPECT_EQ(::seteuid(0), 0);
        return removable;
    };
    EXPECT_TRUE(isRemovable("a"));
    EXPECT_FALSE(isRemovable("sub/a"));
    ::chmod((root / "in").c_str(), 01777);
    EXPECT_FALSE(isRemovable("a"));  // as in /tmp
}

// Where the system tells nothing about writers, and the file's own times come from another clock.
TEST_F(SourceFiles, ForeignFileIsBusyUntilItWasLeftAlone) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    put("in/a", "half");
    // A comparison with the local clock would call this file new for an hour.
    fs::last_write_time(root / "in/a", fs::file_time_type::clock::now() + std::chrono::hours(1));
    ::chmod(root.c_str(), 0755);
    // The same object is asked each time, since it has to remember what it saw before. Asked at 0,
    // 0.7, 1.4 and 2.1 s with a change at 0.7 s, it sees 0.7 s of rest at the third question and
    // 1.4 s at the fourth, and only that exceeds its second.
    BusyFiles busy(std::chrono::seconds(1));
    const auto isBusy = [&] {
        EXPECT_EQ(::seteuid(65534), 0);
        const bool answer = busy.isBusy(open("a"));
        EXPECT_EQ(::seteuid(0), 0);
        return answer;
    };
    const auto wait = [] { std::this_thread::sleep_for(std::chrono::milliseconds(700)); };
    EXPECT_TRUE(isBusy());
    wait();
    std::ofstream(root / "in/a", std::ios::app) << " more";
    EXPECT_TRUE(isBusy());
    wait();
    EXPECT_TRUE(isBusy());
    wait();
    EXPECT_FALSE(isBusy());
}

TEST_F(SourceFiles, HiddenByAKilledServerTheyComeBack) {
    for (const char* name : {"in/a.pdf", "in/b.pdf"}) {
        put(name, name);
        // For example ".a.pdf.1234.removed" for inode 1234. Renaming keeps the inode, so the
        // number proves that the hidden file is the one that had this name. The 1 in
        // ".c.1.removed" proves nothing, and that file stays.
        const Path hidden = std::string(".") + Path(name).filename().native() + "." +
                            std::to_string(fileFacts(root / name)->inode) + ".removed";
        fs::rename(root / name, root / "in" / hidden);
    }
    put("in/b.pdf", "new one");
    put("in/.c.1.removed", "somebody else's");
    putBackHidden(root / "in");
    EXPECT_EQ(get(root / "in/a.pdf"), "in/a.pdf");
    EXPECT_EQ(get(root / "in/b.pdf"), "new one");
    EXPECT_EQ(listFolder(root / "in", Listing::files).size(), 3u);
    EXPECT_TRUE(fs::exists(root / "in/.c.1.removed"));
}

// What stands in a target folder may be turned into a link by others, even between two steps.
TEST_F(SourceFiles, TargetsAreWrittenWhereTheyWereOpened) {
    const Path folder = root / "in/sub";
    {
        const TargetFile place(root / "in", folder / "a");
        ASSERT_TRUE(place);
        // The place was opened before, so both steps below end in in/moved and not in root, where
        // the link leads.
        fs::rename(folder, root / "in/moved");
        fs::create_directory_symlink(root, folder);
        SyncTogether together;
        EXPECT_TRUE(writeFile(place.beside("b"), bytesOf("b")));
        EXPECT_TRUE(moveFile(place.beside("b"), place.path()));
        EXPECT_EQ(get(root / "in/moved/a"), "b");
    }
    const TargetFile refused(root / "in", folder / "secret");
    EXPECT_EQ(errno, ELOOP);
    EXPECT_FALSE(refused);
    EXPECT_FALSE(writeFile(refused.path(), bytesOf("x")) || createExclusive(refused.beside("x")));
    for (const char* name : {"../secret", "moved/../../secret", ".."})
        EXPECT_FALSE(TargetFile(root / "in", root / "in" / name)) << name;
    EXPECT_EQ(get(root / "secret"), "key");
    // This is where beside("x") would have landed, had the link been followed.
    EXPECT_FALSE(fs::exists(root / "x"));
}
