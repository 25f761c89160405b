/*
 * Signs real files with the lab's certificates and checks what an engine returns, what it logs and
 * which files are there afterwards. A test sets the modes in the core's configuration, calls
 * Start(), which initializes the engine anew, and then signs what Task() has written to the folder
 * "in", with results going to "out" or back to "in". Some tests split the work into SignStaged and
 * Place, to change files while a signed copy waits. Others stop the engine from a second thread in
 * the middle of a document. Throughout, a failure or a stop must leave the source and older
 * results as they were.
 */
#include "core/src/engines/BaseEngine.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <thread>

#include "apiext/src/CertRaw.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Server.h"
#include "tests/lab/SignedPdf.h"

namespace fs = std::filesystem;
using cordelapi::core::CSignatureDescriptor;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using Modes = CSignatureModeDescriptor;

namespace {

// An engine with nothing of its own but two means to look inside: it keeps the settings of the
// last document, and it calls onDocument while that document is in work, which is when tests stop
// it.
struct PlainEngine : CBaseEngine {
    CSignatureDescriptor last;  // what the last document was signed with
    std::function<void()> onDocument = [] {};

    using CBaseEngine::Place, CBaseEngine::SignStaged, CBaseEngine::WaitWhilePaused;
    wxString GetEngineName() override { return "Plain"; }
    void AdjustSignatureSettings(CSignatureDescriptor* settings) override {
        last = *settings;
        onDocument();
    }
};

// The engine is a member of this class, so it is gone before the base class destroys the core it
// works with.
class BaseEngine : public Core {
protected:
    BaseEngine() {
        // Made here because documents with a name like "sub/a.txt" are written straight into them.
        for (const char* name : {"in/sub", "out/sub"}) fs::create_directories(m_home / name);
        ::setenv("TMPDIR", (m_home / "tmp").c_str(), 1);
        // Temporary files go to a folder of the test's own, so whatever is left there comes from
        // this engine. The variable holds for the whole process, hence the unsetenv in the
        // destructor.
        fs::create_directory(m_home / "tmp");
        StartApp();
        m_core->SetTimestampInstance(false);
        // The certificate is moved out of the list and handed to the core. at() throws if the
        // lab's key is missing, so no test runs without it.
        m_core->SelectCertificate(std::move(m_core->GetCertificates().at(lab::rsa)));
        m_modes = Settings(*m_core).GetSignatureMode();
        // What holds unless a test says otherwise: PDFs are signed inside, other documents get a
        // signature file beside them, and nothing is checked beforehand.
        m_modes->SetPDFMode(Modes::PDF_SIG);
        m_modes->SetBinaryMode(Modes::SMIME_DETACHED);
        m_modes->SetCheckSignature(false);
        Settings(*m_core).GetPDFSignatureAttributes()->SetTimestampURL(lab::get().tsaUrl());
    }
    ~BaseEngine() override { ::unsetenv("TMPDIR"); }

    int Start() {
        EXPECT_EQ(m_engine.Initialize(m_core.get()), EngineSuccess);
        // Drops the messages of Initialize, so that tests find only what comes from Start on. A
        // test interested in the former has to call Initialize itself.
        m_events.Take();
        return m_engine.Start(true, {});
    }

    CTaskDescriptor Task(const std::string& name, const std::string& content = "a document") {
        lab::writeFile(m_home / "in" / name, platform::bytesOf(content));
        CTaskDescriptor task;
        task.document.setSourcedir(Path("in"));
        task.document.setDestdir(Path("out"));
        // Tests that sign in place change the target folder afterwards, and then call
        // setDocumentFile again.
        task.setDocumentFile(Path("in/" + name));
        return task;
    }
    // The task is a copy, so what the engine writes into it is lost to the caller. Tests that look
    // at converted or processingMode call m_engine.Sign themselves.
    int Sign(CTaskDescriptor task) {
        m_result = {};
        return m_engine.Sign(&task, &m_result);
    }
    int Sign(const std::string& name, const std::string& content = "a document") {
        return Sign(Task(name, content));
    }

    wxString Path(const std::string& name) { return cordelapi::text::fromUtf8((m_home / name).native()); }
    // "-" stands for a missing file, so "gone" and "empty" can be told apart in one comparison.
    std::string Text(const std::string& name) {
        const auto data = platform::readFile(m_home / name);
        return data ? std::string(data->begin(), data->end()) : "-";
    }
    // Whether something is left of the private copies.
    bool IsTemporaryFolderEmpty() {
        // Folders may stay; only a file would be a forgotten copy of a document.
        for (const auto& entry : fs::recursive_directory_iterator(m_home / "tmp"))
            if (entry.is_regular_file()) return false;
        return true;
    }

    // Points into the core's configuration, so a change takes effect there, for the next Start().
    Modes* m_modes;
    PlainEngine m_engine;
    SignResultDescriptor m_result;
};

}

TEST_F(BaseEngine, SignsEachDocumentIntoItsPlace) {
    m_modes->SetXMLMode(Modes::SMIME_EMBEDDED);
    m_modes->SetDigestMode(Modes::SMIME_TIMESTAMP);
    ASSERT_EQ(Start(), EngineSuccess);
    EXPECT_TRUE(m_engine.GetSessionStart().IsValid());

    // The name has umlauts, spaces and both kinds of quotes, and the subfolder has to come back
    // below "out".
    ASSERT_EQ(Sign("sub/Prüfung 'ä' \"1\".pdf", lab::onePagePdf("page")), EngineSuccess);
    EXPECT_EQ(m_result.result, Signed);
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/sub/Prüfung 'ä' \"1\".pdf"));

    ASSERT_EQ(Sign("sub/a.txt"), EngineSuccess);
    // The signature is apart from the document, so the result consists of two files, checked here
    // against the source.
    EXPECT_EQ(m_result.result, SignedWithFile);
    EXPECT_TRUE(lab::cmsVerifies(m_home / "out/sub/a.txt.p7s", m_home / "in/sub/a.txt"));

    // A result of an earlier run under the same name is replaced.
    lab::writeFile(m_home / "out/b.xml.p7m", platform::bytesOf("of yesterday"));
    ASSERT_EQ(Sign("b.xml"), EngineSuccess);
    EXPECT_EQ(m_result.result, Signed);
    EXPECT_TRUE(lab::cmsVerifies(m_home / "out/b.xml.p7m"));

    ASSERT_EQ(Sign("c.dig"), EngineSuccess);
    // A time stamp alone is no signature of a person and lies beside the document as .tsr.
    EXPECT_TRUE(lab::tokenVerifies(m_home / "out/c.dig.tsr", m_home / "in/c.dig"));

    EXPECT_EQ(m_engine.GetTotalSuccess(), 4);
    // With another target folder the source stays unchanged.
    EXPECT_EQ(Text("in/b.xml"), "a document");
    EXPECT_TRUE(IsTemporaryFolderEmpty());
}

// As batches need it, which go out together or not at all.
TEST_F(BaseEngine, StagedDocumentsArePlacedOrDropped) {
    ASSERT_EQ(Start(), EngineSuccess);
    lab::writeFile(m_home / "out/a.pdf", platform::bytesOf("of yesterday"));
    // Counts hidden files as well, so a copy that waits under such a name would be noticed.
    const auto files = [&] {
        return std::distance(fs::directory_iterator(m_home / "out"), fs::directory_iterator());
    };
    const auto before = files();
    // The first round leaves the staged document without placing it, and its end of life must
    // remove the copy. The second round places it.
    for (const bool place : {false, true}) {
        CTaskDescriptor task = Task("a.pdf", lab::onePagePdf("page"));
        StagedDocument staged;
        ASSERT_EQ(m_engine.SignStaged(&task, &m_result, staged), EngineSuccess);
        ASSERT_TRUE(staged);
        // Until Place is called the older result stays in force.
        EXPECT_EQ(Text("out/a.pdf"), "of yesterday");
        if (!place) continue;
        EXPECT_EQ(m_engine.Place(staged, &m_result), EngineSuccess);
    }
    EXPECT_EQ(m_result.signedFile, Path("out/a.pdf"));
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/a.pdf"));
    // The new file has taken the place of the old one and no copy is left, neither from the
    // dropped round nor from the placed one.
    EXPECT_EQ(files(), before);
}

TEST_F(BaseEngine, SignedInItsPlaceADocumentKeepsItsRights) {
    ASSERT_EQ(Start(), EngineSuccess);
    CTaskDescriptor task = Task("a.pdf", lab::onePagePdf("page"));
    const fs::path file = m_home / "in/a.pdf";
    // Only root can give a file to somebody else. Run as another user, the test keeps its own id.
    const uid_t owner = ::geteuid() == 0 ? 65534 : ::geteuid();
    // Except that others could run it as the server's user.
    ASSERT_EQ(::chown(file.c_str(), owner, gid_t(-1)) + ::chmod(file.c_str(), 04640), 0);
    task.document.setDestdir(Path("in"));
    task.setDocumentFile(Path("in/a.pdf"));
    ASSERT_EQ(Sign(task), EngineSuccess);
    EXPECT_TRUE(lab::pdfSignaturesValid(file));
    struct stat facts {};
    ASSERT_EQ(::stat(file.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_uid, owner);
    // 04640 becomes 0640: the rights stay, the set-user bit goes.
    EXPECT_EQ(facts.st_mode & 07777, 0640u);
}

// Clients set a document's time when they have written all, and network shares change it by themselves.
TEST_F(BaseEngine, ANewTimeMakesNoNewDocument) {
    ASSERT_EQ(Start(), EngineSuccess);
    const fs::path file = m_home / "in/a.pdf";
    // In the first round only the time changes, and the signed copy may take its place. In the
    // second the content changes too, and it may not.
    for (const bool isWritten : {false, true}) {
        CTaskDescriptor task = Task("a.pdf", lab::onePagePdf("page"));
        task.document.setDestdir(Path("in"));
        task.setDocumentFile(Path("in/a.pdf"));
        StagedDocument staged;
        ASSERT_EQ(m_engine.SignStaged(&task, &m_result, staged), EngineSuccess);
        // Overwrites the first eight octets and so keeps the size: only the content tells the
        // difference. The stream is closed at the end of the statement, before the time is set.
        if (isWritten) std::fstream(file) << "%PDF-1.3";
        fs::last_write_time(file, fs::file_time_type::clock::now() + std::chrono::seconds(5));
        EXPECT_EQ(m_engine.Place(staged, &m_result) == EngineSuccess, !isWritten);
    }
}

// In a shared folder others may exchange names while a document is signed.
TEST_F(BaseEngine, WhatSomebodyPutsInThePlaceOfTheCopyStaysAsItWas) {
    ASSERT_EQ(Start(), EngineSuccess);
    CTaskDescriptor task = Task("a.pdf", lab::onePagePdf("page"));
    // The document is open to everybody and the other file to its owner only. If the rights of the
    // document were given to whatever has the copy's name, the second would become readable.
    fs::permissions(m_home / "in/a.pdf", fs::perms(0666));
    lab::writeFile(m_home / "in/private", platform::bytesOf("secret"));
    fs::permissions(m_home / "in/private", fs::perms(0600));
    // Opened before the renaming, so it refers to this very file, whatever name it has later.
    const platform::Descriptor secret((m_home / "in/private").c_str(), O_RDONLY);
    task.document.setDestdir(Path("in"));
    task.setDocumentFile(Path("in/a.pdf"));
    StagedDocument staged;
    ASSERT_EQ(m_engine.SignStaged(&task, &m_result, staged), EngineSuccess);
    // Now the private file has the name of the copy, and Place has to notice that it isn't the
    // file it wrote.
    fs::rename(m_home / "in/private", staged.copy);
    EXPECT_NE(m_engine.Place(staged, &m_result), EngineSuccess);
    EXPECT_EQ(platform::fileFacts(secret)->mode & 0777, 0600u);
    // The document itself is still the unsigned one.
    EXPECT_EQ(Text("in/a.pdf"), lab::onePagePdf("page"));
}

// Others than its readers see neither the copy that waits nor what is written beside it. And one that was
// replaced or deleted meanwhile doesn't come back.
TEST_F(BaseEngine, WhatComesOfADocumentInItsOwnFolderIsForItsReaders) {
    // With an embedded signature a.txt gives a new file, a.txt.p7m, while a.pdf is replaced by its
    // signed form. Both ways are tried.
    m_modes->SetBinaryMode(Modes::SMIME_EMBEDDED);
    ASSERT_EQ(Start(), EngineSuccess);
    // As root a foreign group can be used, otherwise only one that the user belongs to.
    const gid_t group = ::geteuid() == 0 ? 65534 : ::getegid();
    for (const std::string name : {"a.pdf", "a.txt"})
        for (const char* meanwhile : {"replaced", "deleted", "untouched"}) {
            SCOPED_TRACE(name + " is " + meanwhile);
            CTaskDescriptor task = Task(name, lab::onePagePdf("page"));
            const fs::path file = m_home / "in" / name;
            ASSERT_EQ(::chown(file.c_str(), uid_t(-1), group) + ::chmod(file.c_str(), 0640), 0);
            task.document.setDestdir(Path("in"));
            task.setDocumentFile(Path("in/" + name));
            StagedDocument staged;
            ASSERT_EQ(m_engine.SignStaged(&task, &m_result, staged), EngineSuccess);
            struct stat facts {};
            // Looks at the copy while it still waits, since rights that are set only when it is
            // placed would come too late.
            ASSERT_EQ(::stat(staged.Open().path().c_str(), &facts), 0);
            EXPECT_EQ(facts.st_gid, group);
            EXPECT_EQ(facts.st_mode & 0777, 0640u);
            // The first letter tells the three cases apart: r, d and u.
            const bool isUntouched = *meanwhile == 'u';
            // Removed first even when it is replaced, so the newer document is another file and
            // not the old one with new content.
            if (!isUntouched) fs::remove(file);
            if (*meanwhile == 'r') lab::writeFile(file, platform::bytesOf("newer"));
            m_engine.Place(staged, &m_result);
            // A document that changed is left in place and is not a failure, so that it can be
            // signed in its newer form.
            EXPECT_EQ(m_result.result == LeftInPlace, !isUntouched);
            // Only the deleted one is missing; placing its signed copy would bring it back.
            EXPECT_EQ(fs::exists(file), *meanwhile != 'd');
            EXPECT_EQ(Text("in/" + name) == "newer", *meanwhile == 'r');
            // Nor may a signature be left beside a document that it doesn't belong to.
            EXPECT_EQ(fs::exists(m_home / "in/a.txt.p7m"), isUntouched && name == "a.txt");
        }
}

// Its mode alone would open it to the whole group.
TEST_F(BaseEngine, AnAccessListGoesWithTheDocument) {
    m_modes->SetBinaryMode(Modes::SMIME_EMBEDDED);
    ASSERT_EQ(Start(), EngineSuccess);
    // The options leave out the header with name and owner and print ids as numbers, so the lists
    // of two files can be compared as text.
    const auto listOf = [&](const std::string& name) {
        return lab::run({"getfacl", "-cnp", m_home / "in" / name}).text;
    };
    for (const std::string name : {"a.pdf", "a.txt"}) {
        CTaskDescriptor task = Task(name, lab::onePagePdf("page"));
        // User 61003 may read and the group may not. The mode shows the list's mask in the group's
        // place, so it reads 0644, and copying that alone would let the group read.
        ASSERT_EQ(lab::run({"setfacl", "--set", "u::rw,u:61003:r,g::-,o::r", m_home / "in" / name}).code, 0);
        const std::string list = listOf(name);
        task.document.setDestdir(Path("in"));
        task.setDocumentFile(Path("in/" + name));
        ASSERT_EQ(Sign(task), EngineSuccess);
        // The PDF keeps its name and is compared with its own old list; for the text the new file
        // beside it counts.
        EXPECT_EQ(listOf(name == "a.pdf" ? name : "a.txt.p7m"), list);
    }
}

// Remote services sign many at a time, after the settings of all were made.
TEST_F(BaseEngine, EachDocumentShowsThePictureOfItsOwnPositionFile) {
    struct : ISignatureHooks {
    } hooks;
    m_modes->SetPDFMode(Modes::PDF_VISIBLE_SIG);
    // Made once for all documents, as an engine does. For() then gives each its own copy of the
    // settings.
    SignatureSettings all(*m_core, Settings(*m_core));
    std::vector<std::pair<CTaskDescriptor, CSignatureDescriptor>> documents;
    // Each picture contains its own file name, so reading it later tells which one was taken.
    for (const char* file : {"in/1.png", "in/2.png", "in/listed.png", "in/private.png", "other.png"})
        lab::writeFile(m_home / file, platform::bytesOf(fs::path(file).filename().native()));
    ::chmod((m_home / "in/2.png").c_str(), 0640);  // but all who can write here may read it
    ::chmod((m_home / "in/private.png").c_str(), 0600);
    // Folders may give their files a list of who reads them: here the owner, group 1, and nobody else.
    const uint32_t list[] = {2, 1 | 6 << 16, ~0u, 4, ~0u, 8 | 4 << 16, 1, 16 | 4 << 16, ~0u, 32, ~0u};
    // In the list each entry is a number with the kind below and the rights above, followed by an
    // id: 8 | 4 << 16 and 1 let group 1 read.
    const std::string listed = m_home / "in/listed.png";
    // Where the file system knows no such lists the file stays an ordinary one, and its picture is
    // still expected to show.
    if (::setxattr(listed.c_str(), "system.posix_acl_access", list, sizeof list, 0) == 0)
        std::ignore = ::chown(listed.c_str(), -1, 2);  // only root can
    // Position files may name a picture by a path of another computer: of "S:\\spool\\1.png" only
    // the last part counts, and it is looked for beside the position file. A picture one folder up
    // is not shown, and neither is one that only its owner may read.
    const struct {
        std::string written, shown;
    } pictures[] = {
        {"1.png", "1.png"},
        {"2.png", "2.png"},
        {m_home / "in/1.png", "1.png"},
        {".\\2.png", "2.png"},
        {"S:\\spool\\1.png", "1.png"},
        {"\\\\server\\spool\\2.png", "2.png"},
        {"/Volumes/spool/1.png", "1.png"},
        {"listed.png", "listed.png"},
        {"../other.png", "none"},
        {"private.png", "none"},
    };
    // What was logged before doesn't belong to the first picture.
    m_events.Take();
    for (const auto& picture : pictures) {
        // These references hold for this round only, because the next emplace_back may move all
        // elements.
        auto& [task, settings] = documents.emplace_back(Task("a.pdf"), all.For(FilePdf));
        // The same file is written anew in each round, so settings that merely pointed to it would
        // all end with the last picture.
        lab::writeFile(
            m_home / "in/place.xml",
            platform::bytesOf("<signatureposition><signatureappearance width='20' height='10'><background>" +
                              picture.written + "</background></signatureappearance></signatureposition>"));
        task.signaturePositionFile = Path("in/place.xml");
        all.ApplyTask(task, settings, hooks);
        const wxString missing = CMsg::Format(msg::PictureNotShown, wxString(picture.written));
        // Compares a number with a condition: the message must come exactly once for a picture
        // that isn't shown, and otherwise not at all.
        EXPECT_EQ(std::ranges::count(m_events.Take(), missing), picture.shown == "none") << picture.written;
    }
    // Done after all settings were made, and not in the loop above, to find out whether a later
    // document has changed the picture of an earlier one.
    for (size_t i = 0; i < documents.size(); ++i) {
        const auto* shown = documents[i].second.getFormfields()->getBackground();
        const auto data =
            shown ? platform::readFile(cordelapi::text::path(shown->getContent())) : std::nullopt;
        EXPECT_EQ(data ? platform::textOf(*data) : "none", pictures[i].shown) << pictures[i].written;
    }
}

TEST_F(BaseEngine, WorkersWaitWhilePausedAndLearnOfAStop) {
    ASSERT_EQ(Start(), EngineSuccess);
    // While the engine runs there is no wait.
    EXPECT_TRUE(m_engine.WaitWhilePaused());
    for (const bool resume : {true, false}) {
        m_engine.Pause();
        // A paused engine takes no new document, and the one offered stays where it is.
        EXPECT_EQ(Sign("a.txt"), EngineNotRunning);
        EXPECT_EQ(m_result.result, LeftInPlace);
        // Gives the wait below time to begin. The thread is joined at the end of each round,
        // before the engine is paused again.
        std::jthread other([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            resume ? m_engine.Resume() : m_engine.Stop();
        });
        // True tells a worker to go on and false to end. The stop comes second, since a stopped
        // engine can't be resumed here without a new Start().
        EXPECT_EQ(m_engine.WaitWhilePaused(), resume);
    }
}

TEST_F(BaseEngine, EachKindOfDocumentHasItsSettings) {
    // The properties add up: 5 is 1 for a signature in the PDF and 4 for the time stamp, and 68 is
    // 64 for TIFF and 4. Endings count in capitals as well, as in a.PDF.
    const struct {
        void (Modes::*setMode)(int);
        int mode;
        const char* document;
        int properties;
        ProcessingMode processing;
    } cases[] = {
        {&Modes::SetPDFMode, Modes::PDF_TIMESTAMP_SIG, "a.PDF", 5, SignedInPdf},
        {&Modes::SetPDFMode, Modes::SMIME_TIMESTAMP, "a.pdf", 4, TimestampedApart},
        {&Modes::SetBinaryMode, Modes::SMIME_EMBEDDED, "a.bin", 8, SignedEnveloped},
        {&Modes::SetImageMode, Modes::TIFF_EMBEDDED, "a.tif", 64, SignedInTiff},
        {&Modes::SetImageMode, Modes::TIFF_EMBEDDED_TIMESTAMP, "a.tiff", 68, SignedInTiff},
        {&Modes::SetXMLMode, Modes::XML_ENVELOPED, "a.xml", 8, SignedEnveloped},
        {&Modes::SetDigestMode, Modes::BINARY_MODE, "a.dig", 0, SignedDetached},
        {&Modes::SetDigestMode, Modes::DIGEST_PKCS1, "a.digest", 128, SignedDetached},
    };
    for (const auto& expected : cases) {
        // Undoes what an earlier case has set, so that the last part of the test finds the usual
        // mode.
        m_modes->SetBinaryMode(Modes::SMIME_DETACHED);
        std::invoke(expected.setMode, m_modes, expected.mode);
        ASSERT_EQ(Start(), EngineSuccess);
        CTaskDescriptor task = Task(expected.document);
        // The result isn't checked, because the text "a document" is neither a PDF nor a TIFF. The
        // settings are recorded before that matters.
        m_engine.Sign(&task, &m_result);
        EXPECT_EQ(m_engine.last.getProperties(), expected.properties) << expected.document;
        EXPECT_EQ(task.processingMode, expected.processing) << expected.document;
        EXPECT_EQ(m_engine.last.getSignatureHashAlgo(), 1);
    }

    CTaskDescriptor fixed = Task("a.pdf");
    // PDFs are still set to SMIME_TIMESTAMP, which gave TimestampedApart above. A task that
    // arrives with a mode of its own ends as SignedDetached instead, so the mode it brings changes
    // the outcome but isn't kept as it is.
    fixed.processingMode = SignedEnveloped;
    EXPECT_EQ(m_engine.Sign(&fixed, &m_result), EngineSuccess);
    EXPECT_EQ(fixed.processingMode, SignedDetached);
}

TEST_F(BaseEngine, PassesOnWhatIsNotToBeSigned) {
    m_modes->SetPDFMode(Modes::MOVE);
    m_modes->SetBinaryMode(Modes::COPY);
    ASSERT_EQ(Start(), EngineSuccess);
    // The XML file has no mode and the name of the last begins with a dot, so they are neither
    // signed nor passed on, though COPY holds for unknown kinds.
    for (const char* name : {"moved.pdf", "copied.txt", "ignored.xml", ".hidden"}) {
        EXPECT_EQ(Sign(name), EngineSkipped);
        EXPECT_EQ(m_result.result, Skipped);
    }
    // The moved file has reached "out" and its source is gone, hence the "-" at the end.
    EXPECT_EQ(Text("out/moved.pdf") + Text("in/moved.pdf"), "a document-");
    EXPECT_EQ(Text("out/copied.txt"), Text("in/copied.txt"));
    EXPECT_EQ(Text("out/ignored.xml") + Text("out/.hidden"), "--");
    // Skipped documents are not counted.
    EXPECT_EQ(m_engine.GetTotalProcessed(), 0);
}

TEST_F(BaseEngine, FailureLeavesOlderResultsAndTheSourceAlone) {
    ASSERT_EQ(Start(), EngineSuccess);
    lab::writeFile(m_home / "out/a.pdf", platform::bytesOf("of yesterday"));
    // Begins like a PDF and then ends, so it is taken for one and fails only when it is signed.
    EXPECT_EQ(Sign("a.pdf", "%PDF-1.7 and no more"), EngineNotRunning);
    EXPECT_EQ(m_result.result, Failed);
    EXPECT_NE(m_result.errorCode, 0);
    EXPECT_EQ(Text("out/a.pdf"), "of yesterday");
    EXPECT_EQ(Text("in/a.pdf"), "%PDF-1.7 and no more");

    // Somebody handed in "a.txt.p7s" as a document before.
    lab::writeFile(m_home / "out/a.txt.p7s", platform::bytesOf("of somebody else"));
    // From now on the name a.txt.p7s belongs to a document, and the signature of a.txt would need
    // the same name in "out". It has to fail: unlike a leftover signature, this file may not be
    // replaced.
    ASSERT_EQ(Sign("a.txt.p7s"), EngineSuccess);
    EXPECT_NE(Sign("a.txt"), EngineSuccess);
    EXPECT_EQ(m_result.result, Failed);
    EXPECT_EQ(Text("out/a.txt.p7s"), "of somebody else");

    // Documents whose signatures don't hold are not handed out.
    m_modes->SetCheckSignature(true);
    ASSERT_EQ(Start(), EngineSuccess);
    // A PDF with a signature field that holds 100 zero octets instead of a signature.
    const std::string pdf = lab::signedPdf("adbe.pkcs7.detached", "", [](const std::string&) {
        return platform::Bytes(100);  // no signature of these bytes
    });
    EXPECT_EQ(Sign("a.pdf", pdf), EngineNoSession);
    EXPECT_EQ(Text("out/a.pdf"), "of yesterday");
    EXPECT_EQ(Text("in/a.pdf"), pdf);
    // Only this document counts, since each Start() begins the totals anew.
    EXPECT_EQ(m_engine.GetTotalProcessed(), 1);
    EXPECT_EQ(m_engine.GetTotalFailed(), 1);

    // Nor are documents without the time stamp that was asked for.
    m_modes->SetCheckSignature(false);
    m_modes->SetPDFMode(Modes::PDF_TIMESTAMP_SIG);
    // The mode asks for a time stamp and there is no server to give one.
    Settings(*m_core).GetPDFSignatureAttributes()->SetTimestampURL("");
    ASSERT_EQ(Start(), EngineSuccess);
    EXPECT_EQ(Sign("a.pdf", lab::onePagePdf("page")), EngineNotRunning);
    EXPECT_EQ(m_result.message, CMsg::Text(msg::NoTimestampServer));
    EXPECT_EQ(Text("out/a.pdf"), "of yesterday");

    EXPECT_EQ(m_engine.GetTotalProcessed(), 1);
    EXPECT_EQ(m_engine.GetTotalFailed(), 1);
    EXPECT_EQ(m_engine.GetTotalSuccess(), 0);
    EXPECT_TRUE(IsTemporaryFolderEmpty());
}

TEST_F(BaseEngine, ConvertedImageReplacesItsPredecessorOnly) {
    m_modes->SetImageMode(Modes::CONVERT_IMAGE);
    ASSERT_EQ(Start(), EngineSuccess);
    // The smallest image format to write by hand: a header, then 20 x 20 = 400 grey values.
    // ppm2tiff makes the TIFF of it.
    lab::writeFile(m_home / "b.pgm", platform::bytesOf("P5 20 20 255\n" + std::string(400, 'x')));
    ASSERT_EQ(lab::run({"ppm2tiff", m_home / "b.pgm", m_home / "in/b.tif"}).code, 0);
    // Scanners begin again with the same names. What comes of the next image replaces that of the first.
    for (const char* folder : {"out", "out", "in", "in"}) {
        const fs::path pdf = m_home / folder / "b.tif.pdf";
        // Empty in the first round of a folder, so that the comparison below holds for a new file
        // and for a replaced one.
        const auto before = platform::fileFacts(pdf);
        CTaskDescriptor task;
        task.document.setSourcedir(Path("in"));
        task.document.setDestdir(Path(folder));
        task.setDocumentFile(Path("in/b.tif"));
        EXPECT_EQ(m_engine.Sign(&task, &m_result), EngineSuccess);
        EXPECT_TRUE(task.converted);
        EXPECT_TRUE(lab::pdfSignaturesValid(pdf));
        EXPECT_NE(platform::fileFacts(pdf), before);
        // The signature is inside the PDF, so no signature file may appear beside it.
        EXPECT_FALSE(fs::exists(pdf.native() + ".p7s"));
    }
    // Handed in, even such a PDF is a document of its own. In a folder for both, a killed server has left it.
    ASSERT_TRUE(m_core->GetSignatureProvider()->ConvertImage(Path("in/b.tif"), Path("in/b.tif.pdf")));
    const std::string waiting = Text("in/b.tif.pdf");
    for (const char* folder : {"out", "in"}) {
        // The old text is read before Task() writes the file again, so the image stays the same.
        CTaskDescriptor task = Task("b.tif", Text("in/b.tif"));
        task.document.setDestdir(Path(folder));
        task.setDocumentFile(Path("in/b.tif"));
        EXPECT_EQ(Sign(task), EngineSuccess);
        const bool isInPlace = *folder == 'i';
        // With "out" as the target the PDF in "in" is a document of its own, so the image isn't
        // converted but signed with a file beside it. With "in" as the target it is taken for the
        // engine's own leftover and replaced by the signed one.
        EXPECT_EQ(m_result.result, isInPlace ? Signed : SignedWithFile);
        EXPECT_EQ(Text("in/b.tif.pdf") != waiting, isInPlace);
    }

    // A foreign document has the name that the converted image would get, once beside the source
    // and once in the target folder. Either way the image is signed unconverted and the document
    // stays.
    for (const char* pdf : {"in/a.tif.pdf", "out/a.tif.pdf"}) {
        lab::writeFile(m_home / pdf, platform::bytesOf("other document"));
        EXPECT_EQ(Sign("a.tif"), EngineSuccess);
        EXPECT_EQ(m_result.result, SignedWithFile);
        EXPECT_EQ(Text(pdf), "other document");
        // Removed so that the second round meets just one such document.
        fs::remove(m_home / pdf);
    }
}

TEST_F(BaseEngine, TaskOverridesWhatIsConfigured) {
    lab::writeFile(m_home / "task.xml", platform::bytesOf(R"(<?xml version="1.0" encoding="UTF-8"?>
<signaturesettings><coresettings><signhashalgo>SHA-512</signhashalgo></coresettings>
<documentsettings><location>Köln</location></documentsettings></signaturesettings>)"));
    ASSERT_EQ(Start(), EngineSuccess);
    CTaskDescriptor task = Task("a.txt");
    // The reason comes with the task itself, the location and the hash from its parameter file.
    // Both ways must reach the signature.
    task.reason = wxString::FromUTF8("Prüfung");
    task.parameterFile = Path("task.xml");
    ASSERT_EQ(Sign(task), EngineSuccess);
    EXPECT_EQ(m_engine.last.getReason(), task.reason);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::LocationFromTask, wxString::FromUTF8("Köln"))));
    const auto message = lab::run({"openssl", "cms", "-cmsout", "-print", "-noout", "-inform", "DER", "-in",
                                   (m_home / "out/a.txt.p7s").string()});
    // Read from the finished message by another program, because the engine's settings alone would
    // not prove which hash was used.
    EXPECT_THAT(message.text, testing::HasSubstr("sha512"));
}

TEST_F(BaseEngine, SessionEndsAtItsLimit) {
    // With a limit of 2 the second document is still signed and stops the core. The third is left
    // in place and is not a failure.
    m_core->SetSessionConstraint(CSignatureSessionConstraint::DOCUMENT_COUNT, 2);
    ASSERT_EQ(Start(), EngineSuccess);
    EXPECT_EQ(Sign("a.txt"), EngineSuccess);
    EXPECT_NE(m_core->GetStatus(), QuillmarkCore::Stopped);
    EXPECT_EQ(Sign("b.txt"), EngineSuccess);
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    EXPECT_EQ(Sign("c.txt"), EngineNotRunning);
    EXPECT_EQ(m_result.result, LeftInPlace);
}

TEST_F(BaseEngine, StartSaysWhyItFails) {
    m_modes->SetAddCertChainToSignature(true);
    // A folder for the chain is wanted but doesn't exist. The list below has exactly one message,
    // so nothing else may be reported with it.
    m_modes->SetSSLCAPath(Path("missing"));
    EXPECT_EQ(Start(), EngineMisconfigured);
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::BadChainFolder)));
    m_modes->SetAddCertChainToSignature(false);

    // Without a certificate there is no session, and the engine stays stopped.
    m_core->SelectCertificate(nullptr);
    EXPECT_EQ(Start(), EngineUnsupported);
    EXPECT_THAT(m_events.Take(),
                ElementsAre(CMsg::Text(msg::SessionNotOpened), CMsg::Text(msg::SessionFailed)));
    EXPECT_EQ(m_engine.GetState(), EngineStopped);

    // An instance for time stamps needs no certificate. It starts without a session, which is why
    // the start of the session isn't valid.
    m_core->SetTimestampInstance(true);
    EXPECT_EQ(Start(), EngineSuccess);
    EXPECT_FALSE(m_engine.GetSessionStart().IsValid());
    m_modes->SetBinaryMode(Modes::SMIME_TIMESTAMP);
    // What it does need is a server, as soon as a mode asks for time stamps.
    Settings(*m_core).GetPDFSignatureAttributes()->SetTimestampURL("");
    EXPECT_EQ(Start(), EngineMisconfigured);
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::NoTimestampServer)));
}

// The session must not be closed under a signature, and a document that comes too late is not at fault.
TEST_F(BaseEngine, StopWaitsForTheDocumentInWork) {
    ASSERT_EQ(Start(), EngineSuccess);
    std::jthread stopper;
    m_engine.onDocument = [&] {
        // Stop waits for this document, so calling it here directly would wait for itself. It runs
        // in a second thread, and this one goes on once the state has changed.
        stopper = std::jthread([&] { m_engine.Stop(); });
        while (m_engine.GetState() != EngineStopped) std::this_thread::yield();
    };
    // The stop began while this document was in work, and it is still finished.
    EXPECT_EQ(Sign("a.txt"), EngineSuccess);
    EXPECT_EQ(Sign("b.txt"), EngineNotRunning);
    EXPECT_EQ(m_result.result, LeftInPlace);
    // The session is closed when Stop returns, so it may be looked at only after the join.
    stopper.join();
    EXPECT_FALSE(m_engine.GetSessionStart().IsValid());
}

// A folder where the file should go: the engine tries again, until it is stopped.
TEST_F(BaseEngine, StopEndsTheWaitForABlockedTarget) {
    ASSERT_EQ(Start(), EngineSuccess);
    // The folder isn't empty, so it can neither be deleted like a file nor be replaced by one.
    fs::create_directories(m_home / "out/a.txt.p7s/x");
    std::jthread stopper;
    m_engine.onDocument = [&] {
        stopper = std::jthread([&] {
            // Time enough to sign and to fail at placing, so the stop meets the engine while it
            // waits to try again.
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            m_engine.Stop();
        });
    };
    EXPECT_EQ(Sign("a.txt"), EngineNotRunning);
    EXPECT_EQ(m_result.result, LeftInPlace);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::OldTargetNotDeleted)));
    // The source is untouched and the finished copy is gone, so the document can be signed again
    // after the next start.
    EXPECT_EQ(Text("in/a.txt"), "a document");
    EXPECT_TRUE(IsTemporaryFolderEmpty());
}

// On network shares the old file steps aside first, and the share may be away before it is back.
TEST_F(BaseEngine, WhatIsHiddenAfterAFailureComesBack) {
    ASSERT_EQ(Start(), EngineSuccess);
    const fs::path file = m_home / "in/a.pdf";
    CTaskDescriptor task = Task("a.pdf", lab::onePagePdf("page"));
    task.document.setDestdir(Path("in"));
    task.setDocumentFile(Path("in/a.pdf"));
    Colleague away, back;
    // Logged before the first of five attempts. At that moment the document moves to its hidden
    // name, which is made from its inode, and a folder blocks its own.
    away.event = CMsg::Format(msg::PlacingCopy, 1, 5);
    away.act = [&] {
        fs::rename(file, platform::hiddenName(file, platform::fileFacts(file)->inode));
        fs::create_directory(file);
    };
    back.event = CMsg::Text(msg::CopyNotPlaced);
    // The first failure is the signal to clear the way, so the next attempt can succeed.
    back.act = [&] { fs::remove(file); };
    for (Colleague* one : {&away, &back}) m_core->RegisterEventLogger(one);
    EXPECT_EQ(Sign(std::move(task)), EngineSuccess);
    // Both live on this function's stack and the core outlives them, so it must forget them.
    for (Colleague* one : {&away, &back}) m_core->UnregisterEventLogger(one);
    EXPECT_TRUE(lab::pdfSignaturesValid(file));
    // The old document under its hidden name was cleaned up as well.
    EXPECT_THAT(platform::hiddenFiles(m_home / "in", ""), IsEmpty());
}

// A scan of many pages takes its time.
TEST_F(BaseEngine, StopEndsAConversion) {
    m_modes->SetImageMode(Modes::CONVERT_IMAGE);
    ASSERT_EQ(Start(), EngineSuccess);
    const std::string page = m_home / "page.tif";
    // One page has 4000 x 4000 = 16,000,000 grey values, and 40 of them are joined below, so the
    // conversion is still running after 300 milliseconds.
    lab::writeFile(m_home / "page.pgm",
                   platform::bytesOf("P5 4000 4000 255\n" + std::string(16'000'000, 'x')));
    ASSERT_EQ(lab::run({"ppm2tiff", "-c", "lzw", m_home / "page.pgm", page}).code, 0);
    std::vector<std::string> join{"tiffcp"};
    // tiffcp takes the pages first and the result as its last argument.
    join.insert(join.end(), 40, page);
    join.push_back(m_home / "in/a.tif");
    ASSERT_EQ(lab::run(join).code, 0);
    // Built by hand because Task() would write its own text over the image.
    CTaskDescriptor task;
    task.document.setSourcedir(Path("in"));
    task.document.setDestdir(Path("out"));
    task.setDocumentFile(Path("in/a.tif"));
    m_events.Take();
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        m_engine.Stop();
    });
    EXPECT_EQ(m_engine.Sign(&task, &m_result), EngineNotRunning);
    EXPECT_EQ(m_result.result, LeftInPlace);
    // A conversion that was stopped must not be reported as one that failed.
    EXPECT_THAT(m_events.Take(), testing::Not(Contains(CMsg::Text(msg::ImageNotConverted))));
    EXPECT_TRUE(fs::exists(m_home / "in/a.tif"));
    EXPECT_TRUE(IsTemporaryFolderEmpty());
}

TEST_F(BaseEngine, VisibleSignaturesAreSeen) {
    using Position = Quillmark::Configuration::CSignaturePosition;
    Position position;
    position.setDefinition("resources/qmlogo.xml");
    position.setDefault(true);
    // Measured from the upper left corner. The text is looked for below between 300 and 360, so
    // 360 is the lower edge of the signature.
    position.setAnchor(Position::ABS_TOP_LEFT);
    position.setXPosition(100);
    position.setYPosition(360);
    position.setPagePosition(Position::N_PAGE);
    // The second of two pages, since a signature on the first would also appear if the setting
    // were ignored.
    position.setPage(2);
    Settings(*m_core).AddPosition(position);
    Settings(*m_core).GetPDFSignatureAttributes()->SetReason(wxString::FromUTF8("Prüfung in Łódź"));
    m_modes->SetPDFMode(Modes::PDF_VISIBLE_TIMESTAMP_SIG);
    ASSERT_EQ(Start(), EngineSuccess);

    lab::writeFile(m_home / "one.pdf", platform::bytesOf(lab::onePagePdf("page")));
    const std::string one = m_home / "one.pdf", two = m_home / "two.pdf", flat = m_home / "flat.pdf";
    // Takes the same page twice, so both are equal except for the signature.
    ASSERT_EQ(lab::run({"qpdf", one, "--pages", one, "1,1", "--", two}).code, 0);
    ASSERT_EQ(Sign("a.pdf", Text("two.pdf")), EngineSuccess);
    const std::string result = m_home / "out/a.pdf";
    EXPECT_TRUE(lab::pdfSignaturesValid(result));
    EXPECT_TRUE(lab::isPdfTimestamped(result));

    // pdftotext leaves annotations out, so they become the page's content.
    ASSERT_EQ(lab::run({"qpdf", "--flatten-annotations=all", result, flat}).code, 0);
    // Reads only what lies in the area where the signature belongs, 260 wide and 60 high.
    const auto textIn = [&](const std::string& page) {
        return lab::run({"pdftotext", "-f", page, "-l", page, "-x", "100", "-y", "300", "-W", "260", "-H",
                         "60", "-layout", flat, "-"})
            .text;
    };
    // The reason is shown as "Lódz": Ł and ź appear as their plain letters, while ü and ó stay.
    EXPECT_THAT(textIn("2"),
                testing::AllOf(testing::HasSubstr("Digitally signed by"),
                               testing::HasSubstr("Test Signer RSA"), testing::HasSubstr("Prüfung in Lódz")));
    EXPECT_EQ(textIn("1").find("Digitally"), std::string::npos);
    // The picture's feather, where nothing else is drawn
    const std::string drawn = lab::run({"pdftoppm", "-f", "2", "-singlefile", "-r", "72", "-x", "130", "-y",
                                        "320", "-W", "1", "-H", "1", result})
                                  .text;
    EXPECT_LT(static_cast<unsigned char>(drawn.at(drawn.size() - 3)), 100) << drawn;

    // What can't be read is said, and the documents are signed all the same.
    position.setDefinition("resources/console.xml");
    Settings(*m_core).AddPosition(position);
    ASSERT_EQ(m_engine.Initialize(m_core.get()), EngineSuccess);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::BadAppearance)));
}

// It is signed all the same, without a time stamp, and the log must not claim one.
TEST_F(BaseEngine, SignatureThatDoesNotFitOnThePageIsInvisible) {
    // No page of the lab is 5000 wide, so the first attempt with a visible signature must fail.
    lab::writeFile(m_home / "wide.xml",
                   platform::bytesOf(R"(<signatureappearance width="5000" height="60"/>)"));
    Settings(*m_core).GetPositions().front().setDefinition(Path("wide.xml"));
    Settings(*m_core).GetPDFSignatureAttributes()->SetContact("help desk");
    m_modes->SetPDFMode(Modes::PDF_VISIBLE_TIMESTAMP_SIG);
    ASSERT_EQ(Start(), EngineSuccess);
    ASSERT_EQ(Sign("a.pdf", lab::onePagePdf("page")), EngineSuccess);
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/a.pdf"));
    // The second attempt has to keep the other settings, such as the contact.
    EXPECT_THAT(Text("out/a.pdf"), testing::HasSubstr("/ContactInfo (help desk)"));
    const auto events = m_events.Take();
    EXPECT_THAT(events, Contains(CMsg::Text(msg::SignedInvisiblyInstead)));
    // Compares the text up to its first placeholder, because the rest depends on the document. As
    // the last message it also says how the document ended.
    EXPECT_TRUE(events.back().StartsWith(CMsg::Text(msg::SignedIn).BeforeFirst('%'))) << events.back();
}

// The second attempt may take long, too: its proofs come from other servers.
TEST_F(BaseEngine, StopEndsTheSecondAttempt) {
    // Stops the engine as soon as it announces the second attempt, in a thread of its own because
    // Stop waits for the document in work.
    struct Operator : ILogTarget {
        PlainEngine* engine;
        std::jthread stopper;
        void Initialize(IEngineHost*) override {}
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
            if (message != CMsg::Text(msg::SignedInvisiblyInstead)) return;
            stopper = std::jthread([this] { engine->Stop(); });
            while (engine->GetState() != EngineStopped) std::this_thread::yield();
        }
    } stops;
    stops.engine = &m_engine;
    m_core->RegisterEventLogger(&stops);
    lab::writeFile(m_home / "wide.xml",
                   platform::bytesOf(R"(<signatureappearance width="5000" height="60"/>)"));
    Settings(*m_core).GetPositions().front().setDefinition(Path("wide.xml"));
    // With this the second attempt also collects proofs, which is the part that has to be broken
    // off.
    Settings(*m_core).GetPDFSignatureAttributes()->SetAddDSSInfos(true);
    m_modes->SetPDFMode(Modes::PDF_VISIBLE_SIG);
    ASSERT_EQ(Start(), EngineSuccess);
    EXPECT_EQ(Sign("a.pdf", lab::onePagePdf("page")), EngineNotRunning);
    EXPECT_EQ(m_result.result, LeftInPlace);
    // A document broken off by a stop stays for the next start and isn't counted as failed.
    EXPECT_EQ(m_engine.GetTotalFailed(), 0);
    // The core must forget this object before it goes out of scope.
    m_core->UnregisterEventLogger(&stops);
}

TEST_F(BaseEngine, UsesNoProxyThatWasSwitchedOff) {
    auto* proxy = Settings(*m_core).GetProxySetting();
    // On comes first, so the second round shows that a proxy already passed to the provider is
    // taken back at the next Start().
    for (const bool on : {true, false}) {
        proxy->setActivated(on);
        ASSERT_EQ(Start(), EngineSuccess);
        EXPECT_EQ(m_core->GetSignatureProvider()->IsProxyActivated(), on);
    }
}
