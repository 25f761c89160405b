#include "core/src/engines/Filing.h"

#include <gtest/gtest.h>

#include "core/src/core/ApplicationContext.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/engines/TaskDescriptor.h"
#include "platform/Files.h"

namespace {

class Filing : public testing::Test {
protected:
    Filing() {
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
    std::optional<ApplicationContext> m_context;
    std::optional<QuillmarkCore> m_core;
};

}

TEST_F(Filing, DocumentJoinsItsSignatureFile) {
    Write("out/sub/a.txt", "of yesterday");
    Write("out/sub/a.txt.p7s", "signature");
    EXPECT_TRUE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.p7s"), SignedDetached));
    EXPECT_EQ(Text("out/sub/a.txt"), "document");
    EXPECT_EQ(Text("in/sub/a.txt"), "-");
}

TEST_F(Filing, SignatureOfAnotherDocumentStays) {
    Write("out/sub/a", "other document");
    Write("out/sub/a.txt", "its signature");
    Write("out/sub/a.txt.txt", "signature");
    EXPECT_FALSE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.txt"), SignedDetached));
    EXPECT_EQ(Text("out/sub/a.txt"), "its signature");
    EXPECT_EQ(Text("out/sub/a.txt.txt"), "-");
    EXPECT_EQ(Text("err/sub/a.txt"), "document");
}

TEST_F(Filing, SourceGoesOnlyWhenItsSignedCopyIsThere) {
    EXPECT_FALSE(filing::Store(*m_core, Document(), Path("out/sub/a.txt"), SignedInPdf));
    EXPECT_EQ(Text("err/sub/a.txt"), "document");

    Write("in/sub/a.txt", "document");
    Write("out/sub/a.txt", "signed");
    EXPECT_TRUE(filing::Store(*m_core, Document(), Path("out/sub/a.txt"), SignedInPdf));
    EXPECT_EQ(Text("out/sub/a.txt"), "signed");
    EXPECT_EQ(Text("in/sub/a.txt"), "-");

    Write("in/sub/a.txt", "document");
    Write("out/sub/a.txt.p7m", "document in its signature");
    EXPECT_TRUE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.p7m"), SignedEnveloped));
    EXPECT_EQ(Text("in/sub/a.txt"), "-");
}

TEST_F(Filing, SignedInPlaceStays) {
    std::filesystem::create_symlink(m_home / "in", m_home / "same");
    for (const char* folder : {"in", "same"})
        for (const int mode : {SignedInPdf, SignedDetached}) {
            EXPECT_TRUE(filing::Store(*m_core, Document(folder), Path("in/sub/a.txt"), mode));
            EXPECT_EQ(Text("in/sub/a.txt"), "document");
        }
}

TEST_F(Filing, OfALinkTheDocumentArrives) {
    std::filesystem::rename(m_home / "in/sub/a.txt", m_home / "in/original");
    std::filesystem::create_symlink("../original", m_home / "in/sub/a.txt");
    Write("out/sub/a.txt.p7s", "signature");
    EXPECT_TRUE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.p7s"), SignedDetached));
    EXPECT_EQ(Text("out/sub/a.txt"), "document");
    EXPECT_EQ(Text("in/original"), "document");
    EXPECT_FALSE(std::filesystem::is_symlink(m_home / "in/sub/a.txt"));
}

TEST_F(Filing, NoSignatureStaysWithoutItsDocument) {
    Write("out/sub/a.txt.p7s", "signature");
    ASSERT_EQ(::unlink((m_home / "in/sub/a.txt").c_str()), 0);
    EXPECT_FALSE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.p7s"), SignedDetached));
    EXPECT_EQ(Text("out/sub/a.txt.p7s"), "-");
}

TEST_F(Filing, NothingIsLostWhenNoFolderTakesTheDocument) {
    Block("out");
    Block("err");
    EXPECT_FALSE(filing::Store(*m_core, Document(), Path("out/sub/a.txt.p7s"), SignedDetached));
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
    EXPECT_EQ(Text("err/sub/a.txt"), "document");
    EXPECT_EQ(Text("err/sub/a (2).txt"), "other document");
    EXPECT_EQ(Text("bak/sub/a.txt"), "document");
    EXPECT_EQ(Text("in/sub/a.txt"), "-");

    Write("in/sub/a.txt", "document");  // tried again
    EXPECT_TRUE(filing::Reject(*m_core, Document()));
    EXPECT_EQ(Text("err/sub/a (3).txt"), "-");
}
