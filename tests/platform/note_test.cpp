/*
 * Checks notes that let a later process find out what an earlier one had in hand. Content counts
 * only if it is unaltered and still at the path where it was written; a spoilt progress number
 * falls back to 0 without costing the content. A HeldNote shuts out other holders while it lives,
 * and its destruction leaves the note for the next one, as giveBack does earlier; end removes the
 * file.
 */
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

    void plant(const std::string& text, mode_t mode) {
        // Makes a new file instead of refilling the old one. The mode is set afterwards because
        // the umask would cut it on creation, for example 0666 to 0644 with 022.
        fs::remove(file);
        std::ofstream(file) << text;
        ASSERT_EQ(::chmod(file.c_str(), mode), 0);
    }

    Path folder, file;
};

}

TEST_F(Notes, CountOnlyAsTheyWereWritten) {
    // The length is needed: without it the string would end at the zero octet, after "one".
    const std::string content("one\0two", 7);
    ASSERT_TRUE(writeNote(file, content));
    EXPECT_EQ(fileFacts(file)->mode & 07777, 0600u);
    EXPECT_EQ(readNote(file), content);

    ASSERT_TRUE(writeProgress(file, 70'000));
    uint32_t done = 0;
    EXPECT_EQ(readNote(file, 1000, &done), content);
    EXPECT_EQ(done, 70'000u);

    std::string note(textOf(*readFile(file)));
    fs::rename(file, folder / ".other");
    EXPECT_FALSE(readNote(folder / ".other"));
    EXPECT_EQ(errno, EPERM);
    // The last octet belongs to the progress, so the content survives and done becomes 0: work is
    // repeated rather than skipped.
    note.back() ^= 1;  // somebody says that all is done
    plant(note, 0600);
    EXPECT_EQ(readNote(file, 1000, &done), content);
    EXPECT_EQ(done, 0u);
    note[note.find("two")] ^= 1;
    plant(note, 0600);
    EXPECT_FALSE(readNote(file));
    // On some network shares each file looks like this.
    plant("no seal", 0600);
    EXPECT_FALSE(readNote(file));
}

TEST_F(Notes, KeepOtherServersOutAndTellTheNextWhatWasInHand) {
    {
        HeldNote note(file);
        ASSERT_TRUE(note && note.isNew());
        ASSERT_TRUE(note.write("a long list of documents"));
        ASSERT_TRUE(note.writeProgress(5));
        // Shorter than the content before it, of which nothing may remain; the progress starts
        // over as well, so 3 may follow 5.
        ASSERT_TRUE(note.write("short"));
        ASSERT_TRUE(note.writeProgress(3));
        EXPECT_FALSE(HeldNote(file));
        // The hold moves along with the object, so the file stays closed to others until the end
        // of the block.
        HeldNote moved = std::move(note);
        EXPECT_FALSE(HeldNote(file));
    }
    HeldNote next(file);
    ASSERT_TRUE(next);
    EXPECT_FALSE(next.isNew());
    EXPECT_EQ(next.found(), "short");
    EXPECT_EQ(next.foundProgress(), 3u);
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
    // The unnamed Descriptor is closed at once, which leaves its number as the lowest free one.
    // The limit then allows just one more open file, and readNote has to fail at the second.
    const int next = Descriptor("/dev/null", O_RDONLY);
    const rlimit one{rlim_t(next) + 1, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &one);
    errno = 0;
    const auto text = readNote(file);
    // Saved at once, since later calls may change errno.
    const int problem = errno;
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_FALSE(text);
    EXPECT_EQ(problem, EMFILE);
    EXPECT_EQ(readNote(file), "text");
}

// Whoever may open a file can lock it, too.
TEST_F(Notes, CantBeHeldByOthers) {
    plant("", 0666);
    const Descriptor foreign(file.c_str(), O_RDONLY);
    // A flock belongs to the opened file, not to its name. HeldNote gets round it by putting a new
    // file with mode 0600 in its place, leaving no other file behind.
    ASSERT_EQ(::flock(foreign, LOCK_EX | LOCK_NB), 0);
    const HeldNote note(file);
    EXPECT_TRUE(note);
    EXPECT_EQ(fileFacts(file)->mode & 07777, 0600u);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}
