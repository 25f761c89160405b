/*
 * Checks how a document is staged, backed up, rejected or cleaned away between real folders, and
 * what must stay untouched when that is refused. Each test starts with in/sub/a.txt in a temporary
 * home, has Document describe it and hands that to the filing functions, which keep the subfolder
 * sub in their target folders. Text returns "-" for a file that can't be read, so absence is
 * compared like content.
 */
#include "core/src/filing/Filing.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/src/core/QuillmarkCore.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Files.h"

namespace {

class Filing : public testing::Test {
protected:
    Filing() {
        // An array and not a pointer to the literal, as mkdtemp writes the final name into it.
        char folder[] = "/tmp/filing.XXXXXX";
        m_home = mkdtemp(folder);
        for (const char* name : {"in/sub", "out/sub", "err", "bak"}) platform::makeFolders(m_home / name);
        m_context.emplace("App", "1.0", m_home.string());
        m_core.emplace(&*m_context);
        Write("in/sub/a.txt", "document");
    }
    ~Filing() override { std::filesystem::remove_all(m_home); }

    TaskDocumentDescriptor Document(const std::string& out = "out") {
        TaskDocumentDescriptor document;
        document.setSourcedir((m_home / "in").string());
        document.setDestdir((m_home / out).string());
        document.setErrordir((m_home / "err").string());
        document.setBackupdir((m_home / "bak").string());
        document.processFilename((m_home / "in/sub/a.txt").string());
        return document;
    }
    void Write(const std::string& name, const std::string& text) {
        ASSERT_TRUE(platform::writeFile(m_home / name, platform::bytesOf(text)));
    }
    wxString Path(const std::string& name) { return (m_home / name).string(); }
    std::string Text(const std::string& name) {
        const auto data = platform::readFile(m_home / name);
        return data ? std::string(data->begin(), data->end()) : "-";
    }
    void Block(const std::string& folder) {  // not even root gets a folder where a file is
        std::filesystem::remove_all(m_home / folder);
        Write(folder, "");
    }

    platform::Path m_home;
    // Declared before m_core, which gets its address, and therefore destroyed after it.
    std::optional<ApplicationContext> m_context;
    std::optional<QuillmarkCore> m_core;
};

}

TEST_F(Filing, DocumentWaitsBesideItsPlaceForItsSignature) {
    Write("out/sub/a.txt", "of yesterday");
    const StagedDocument copy = filing::StageCopy(*m_core, Document(), Path("out/sub/a.txt.p7s"));
    ASSERT_TRUE(copy);
    // The copy has a name of its own in the target's folder, so the older a.txt stays in place
    // until the signature is there.
    EXPECT_EQ(Text("out/sub" / copy.copy.filename()), "document");
    EXPECT_EQ(Text("out/sub/a.txt"), "of yesterday");
}

TEST_F(Filing, SignatureOfAnotherDocumentStays) {
    Write("out/sub/a", "other document");
    Write("out/sub/a.txt", "its signature");
    // The signature's extension is .txt here, so out/sub/a.txt may be the signature of the
    // document a beside it. The copy of our a.txt would take that place and is refused.
    EXPECT_FALSE(filing::StageCopy(*m_core, Document(), Path("out/sub/a.txt.txt")));
    EXPECT_EQ(Text("out/sub/a.txt"), "its signature");
    EXPECT_EQ(Text("in/sub/a.txt"), "document");
}

// Who may drop documents could have our own secrets filed.
TEST_F(Filing, LinksAreNoDocuments) {
    Write("secret", "key");
    std::filesystem::remove(m_home / "in/sub/a.txt");
    std::filesystem::create_symlink("../../secret", m_home / "in/sub/a.txt");
    const auto expectNothingFiled = [&] {
        EXPECT_FALSE(filing::StageCopy(*m_core, Document(), Path("out/sub/a.txt.p7s")));
        EXPECT_FALSE(filing::Backup(*m_core, Document()));
        EXPECT_FALSE(filing::Reject(*m_core, Document()));
        // One "-" for each of the three folders: nothing has arrived in any of them.
        EXPECT_EQ(Text("out/sub/a.txt") + Text("err/sub/a.txt") + Text("bak/sub/a.txt"), "---");
        EXPECT_EQ(Text("secret"), "key");
    };
    expectNothingFiled();
    std::filesystem::remove_all(m_home / "in/sub");
    std::filesystem::create_directory(m_home / "real");
    Write("real/a.txt", "key");
    // Now the file is a real one and its folder is the link, so looking at the last part of the
    // path alone isn't enough.
    std::filesystem::create_symlink("../real", m_home / "in/sub");
    expectNothingFiled();
    EXPECT_EQ(Text("real/a.txt"), "key");
}

TEST_F(Filing, DeliveredDocumentsBelongToTheServer) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    const platform::Path source = m_home / "in/sub/a.txt";
    // Both calls return 0 on success, so their sum is 0 only if neither failed.
    ASSERT_EQ(::chown(source.c_str(), 65534, 65534) + ::chmod(source.c_str(), 0666), 0);
    const StagedDocument copy = filing::StageCopy(*m_core, Document(), Path("out/sub/a.txt.p7s"));
    struct stat facts {};
    ASSERT_EQ(::stat(copy.copy.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_uid, 0u);
    // 022 are the write bits of group and others. The source has 0666, so a copy that took over
    // its mode would fail here.
    EXPECT_EQ(facts.st_mode & 022, 0u);
}

TEST_F(Filing, UndoesOnlyItsOwnWork) {
    filing::Outputs outputs;
    platform::makeFolders(m_home / "out/linked");
    for (const char* name : {"out/ours", "out/replaced", "out/linked/a"}) {
        Write(name, "of this run");
        outputs.Add(m_home / "out", m_home / name);
    }
    // Changed after Add, so Remove has to see that the file under this name is no longer the one
    // it was told of.
    Write("out/replaced", "of somebody else");
    std::filesystem::rename(m_home / "out/linked", m_home / "elsewhere");
    // The path out/linked/a still leads to the very file that was added, but through a link and
    // out of the output folder. Remove must not follow it.
    std::filesystem::create_directory_symlink(m_home / "elsewhere", m_home / "out/linked");
    outputs.Remove();
    EXPECT_EQ(Text("elsewhere/a"), "of this run");
    EXPECT_EQ(Text("out/ours"), "-");
    EXPECT_EQ(Text("out/replaced"), "of somebody else");
}

TEST_F(Filing, NothingIsLostWhenNoFolderTakesTheDocument) {
    Block("out");
    Block("err");
    EXPECT_FALSE(filing::StageCopy(*m_core, Document(), Path("out/sub/a.txt.p7s")));
    EXPECT_FALSE(filing::Reject(*m_core, Document()));
    EXPECT_EQ(Text("in/sub/a.txt"), "document");
}

TEST_F(Filing, RejectLeavesOlderDocumentsAlone) {
    Write("out/sub/a.txt", "of yesterday");
    platform::makeFolders(m_home / "err/sub");
    Write("err/sub/a.txt", "other document");
    EXPECT_TRUE(filing::Backup(*m_core, Document()));
    EXPECT_TRUE(filing::Reject(*m_core, Document()));
    EXPECT_EQ(Text("out/sub/a.txt"), "of yesterday");
    // The newly rejected document gets the plain name, and the older one moves aside to "a
    // (2).txt".
    EXPECT_EQ(Text("err/sub/a.txt"), "document");
    EXPECT_EQ(Text("err/sub/a (2).txt"), "other document");
    EXPECT_EQ(Text("bak/sub/a.txt"), "document");
    EXPECT_EQ(Text("in/sub/a.txt"), "-");

    // The same content already lies in err/sub/a.txt, so rejecting it again adds no numbered file.
    // Otherwise each new try would leave one more.
    Write("in/sub/a.txt", "document");  // tried again
    EXPECT_TRUE(filing::Reject(*m_core, Document()));
    EXPECT_EQ(Text("err/sub/a (3).txt"), "-");
}
