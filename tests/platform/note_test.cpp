#include "platform/Note.h"

#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

using namespace platform;
namespace fs = std::filesystem;

namespace {

class Notes : public testing::Test {
protected:
    Notes() {
        std::string pattern = testing::TempDir() + "notesXXXXXX";
        folder = ::mkdtemp(pattern.data());
        file = folder / ".batch";
    }
    ~Notes() override { fs::remove_all(folder); }

    void plant(const std::string& text, mode_t mode, uid_t owner) {
        fs::remove(file);
        std::ofstream(file) << text;
        ASSERT_EQ(::chmod(file.c_str(), mode), 0);
        ASSERT_EQ(::chown(file.c_str(), owner, gid_t(-1)), 0);
    }

    Path folder, file;
};

constexpr uid_t nobody = 65534;

}

TEST_F(Notes, CountOnlyAsTheyWereWritten) {
    const std::string content("one\0two", 7);
    ASSERT_TRUE(writeNote(file, content));
    EXPECT_EQ(fileFacts(file)->mode & 07777, 0600u);
    EXPECT_EQ(readNote(file), content);

    std::string note(textOf(*readFile(file)));
    fs::rename(file, folder / ".other");
    EXPECT_FALSE(readNote(folder / ".other"));
    EXPECT_EQ(errno, EPERM);
    note.back() ^= 1;
    plant(note, 0600, ::geteuid());
    EXPECT_FALSE(readNote(file));

    // Of former versions: without a seal.
    plant("old", 0600, ::geteuid());
    EXPECT_EQ(readNote(file), "old");
    plant("old", 0640, ::geteuid());
    EXPECT_FALSE(readNote(file));
    fs::create_hard_link(file, folder / "second");
    ASSERT_EQ(::chmod(file.c_str(), 0600), 0);
    EXPECT_FALSE(readNote(file));
    if (::geteuid() != 0) return;
    plant("old", 0600, nobody);
    EXPECT_FALSE(readNote(file));
}

TEST_F(Notes, KeepOtherServersOutAndTellTheNextWhatWasInHand) {
    {
        HeldNote note(file);
        ASSERT_TRUE(note && note.isNew());
        ASSERT_TRUE(note.write("a long list of documents"));
        ASSERT_TRUE(note.write("short"));
        EXPECT_FALSE(HeldNote(file));
        HeldNote moved = std::move(note);
        EXPECT_FALSE(HeldNote(file));
    }
    HeldNote next(file);
    ASSERT_TRUE(next);
    EXPECT_FALSE(next.isNew());
    EXPECT_EQ(next.found(), "short");
    next.giveBack();
    HeldNote last(file);
    EXPECT_EQ(last.found(), "short");
    last.end();
    EXPECT_FALSE(fs::exists(file));
}

// The work that it speaks of would be begun anew.
TEST_F(Notes, AreNotForeignWhileNoFilesCanBeOpened) {
    ASSERT_TRUE(writeNote(file, "text"));
    rlimit usual;
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    const int next = Descriptor("/dev/null", O_RDONLY);
    const rlimit one{rlim_t(next) + 1, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &one);
    errno = 0;
    const auto text = readNote(file);
    const int problem = errno;
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_FALSE(text);
    EXPECT_EQ(problem, EMFILE);
    EXPECT_EQ(readNote(file), "text");
}

// Whoever may open a file can lock it, too.
TEST_F(Notes, CantBeHeldByOthers) {
    plant("", 0666, ::geteuid());
    const Descriptor foreign(file.c_str(), O_RDONLY);
    ASSERT_EQ(::flock(foreign, LOCK_EX | LOCK_NB), 0);
    const HeldNote note(file);
    EXPECT_TRUE(note);
    EXPECT_EQ(fileFacts(file)->mode & 07777, 0600u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}
