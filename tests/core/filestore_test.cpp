/*
 * Runs a FilestoreWorker over real folders below the fixture's home and checks which documents are
 * signed, delivered, rejected, kept or reported. Initialize writes the folders into the settings
 * and starts the engine, then Worker binds that engine to the input folder, and Scan leads to
 * SignStaged of the engine under test. SigningEngine fills the staged file with a plain copy and
 * calls its hook onPlaced once the document has its place, where tests change folders or throw.
 * What a scan leaves unfinished reaches the next worker through the note .unfinished in the input
 * folder, which the later tests keep, forge or occupy.
 */
#include "core/src/engines/filestore/FilestoreEngine.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreWorker.h"
#include "core/src/engines/filestore/FolderScan.h"
#include "core/src/engines/filestore/MetaFile.h"
#include "core/src/vocabulary/Msg.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/FailingSync.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

// Signs without a key.
struct SigningEngine : FilestoreEngine {
    // Counts attempts, not deliveries: a document that is signed and then lost by a kill counts
    // again when it is signed anew.
    int signatures = 0;
    // Does nothing by default but is never unset, since SignStaged's callback calls it without
    // asking.
    std::function<void(const std::string&)> onPlaced = [](const std::string&) {};

    int GetState() override { return EngineRunning; }
    int SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument& staged) override {
        ++signatures;
        task->processingMode = SignedInPdf;
        staged = {task->document, task->document.getDestfile()};
        // The name is copied into the callback, which runs later than this method. The engine's
        // onPlaced is looked up only at that time, so a test may exchange it after the signing.
        staged.onPlaced = [this, name = platform::Path(cordelapi::text::path(staged.target)).filename()] {
            onPlaced(name);
        };
        result->result = Signed;
        // The copy goes to the path that Open gives, not to the target itself. When it fails,
        // EngineFatal is returned although the result already says Signed.
        return platform::copyFile(task->document.getSource().content(), staged.Open().path()) ? EngineSuccess
                                                                                              : EngineFatal;
    }
};

class Filestore : public Core {
protected:
    Filestore() {
        for (const char* name : {"in/a/b", "in/c", "out", "err", "bak"})
            fs::create_directories(m_home / name);
        m_core->LoadConfig(true);
    }

    // Settings that a test needs beyond the folders are made before this call, so that the engine
    // starts with them. A rest is set after it, because it is put back to zero here.
    int Initialize(FilestoreEngine& engine) {
        auto& settings = *Settings(*m_core).GetFilestoreProperties();
        settings.SetInputdir((m_home / "in").string());
        settings.SetOutputdir((m_home / "out").string());
        settings.SetErrordir((m_home / "err").string());
        settings.SetBackupDocuments(false);
        engine.SetRest({});  // nobody comes back to what he has written
        return engine.Initialize(&*m_core);
    }
    FilestoreWorker Worker(FilestoreEngine& engine) {
        FilestoreWorker::Settings scan;
        scan.input = m_home / "in";
        scan.metaExtension = "task";
        // Small on purpose: three documents already exceed one batch, which the tests on order and
        // on meta files make use of.
        scan.batchSize = 2;
        return {engine, BlockedFolders(*m_core, m_home / "in", m_home / "out"), scan};
    }

    // As a kill at the moment when this document has just got its place: staged copies and note remain.
    void KillAt(const std::string& document, SigningEngine& engine, const std::function<void()>& scan) {
        // The hook throws out of the scan when the named document has its place. Those placed
        // earlier in the same batch pass through it unharmed, so with 2.pdf the file 1.pdf is
        // delivered as well.
        engine.onPlaced = [&](const std::string& name) {
            if (name != document) return;
            // While the exception unwinds, nothing is found under the name out, so clean-up by
            // path can't remove the staged copies. The folder gets its name back afterwards.
            fs::rename(m_home / "out", m_home / "kept");
            throw std::runtime_error("killed");
        };
        EXPECT_THROW(scan(), std::runtime_error);
        fs::rename(m_home / "kept", m_home / "out");
        // The hook refers to the parameter document, which ends with this method, so it must not
        // stay in the engine.
        engine.onPlaced = [](const std::string&) {};
    }

    fs::path Write(const std::string& name, std::string_view content = "") {
        EXPECT_TRUE(platform::writeFile(m_home / name, platform::bytesOf(content)));
        return m_home / name;
    }
};

}

TEST_F(Filestore, ScansEachFolderOnceAndNeverItsOwnResults) {
    fs::create_directories(m_home / "in/out/x");
    fs::create_directories(m_home / "in/.hidden");
    // Leads from in/a back to in. A scan that followed it would find the same folders again and
    // again.
    fs::create_directory_symlink("..", m_home / "in/a/circle");
    const fs::path in = m_home / "in";
    // The order counts, too: a folder comes before those below it. in/out is left out together
    // with its subfolder x, and .hidden for its leading dot.
    EXPECT_THAT(FoldersToScan(in, true, {in / "out"}), ElementsAre(in, in / "a", in / "a/b", in / "c"));
    EXPECT_THAT(FoldersToScan(in, false, {}), ElementsAre(in));
}

TEST_F(Filestore, MarkersBlockTheirFolderAndAllBelow) {
    const fs::path in = m_home / "in";
    BlockedFolders folders(*m_core, in, m_home / "out");
    fs::create_directories(m_home / "out/a");
    const auto blocked = [&] {
        return std::array{folders.IsBlocked(in), folders.IsBlocked(in / "a"), folders.IsBlocked(in / "a/b"),
                          folders.IsBlocked(in / "c")};
    };
    EXPECT_THAT(blocked(), ElementsAre(false, false, false, false));
    // A marker in out/a blocks in/a, the folder of the same relative path, just as one in in/a
    // itself does. Both spellings of the download marker count.
    for (const char* marker : {"out/a/.download", "out/a/.downlad", "in/a/.upload"}) {
        const fs::path file = Write(marker);
        EXPECT_THAT(blocked(), ElementsAre(false, true, true, false));
        // One event for in/a and one for in/a/b, which is blocked through its parent. The end of
        // the block is told for both again.
        EXPECT_EQ(m_events.Take().size(), 2u);
        blocked();
        EXPECT_THAT(m_events.Take(), IsEmpty());  // told already
        fs::remove(file);
        EXPECT_THAT(blocked(), ElementsAre(false, false, false, false));
        EXPECT_EQ(m_events.Take().size(), 2u);
    }
    Write("in/.upload");
    EXPECT_THAT(blocked(), ElementsAre(true, true, true, true));
}

TEST_F(Filestore, EndOfABlockIsToldThoughNothingWasLeftBehind) {
    FilestoreEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    FilestoreWorker worker = Worker(engine);
    const fs::path marker = Write("in/.upload"), document = Write("in/1.txt");
    worker.Scan();
    EXPECT_EQ(m_events.Take().size(), 1u);
    // The second scan finds neither marker nor document. A worker that looked for markers only
    // where documents wait would never tell the end of the block.
    fs::remove(document);
    fs::remove(marker);
    worker.Scan();
    EXPECT_EQ(m_events.Take().size(), 1u);
}

TEST_F(Filestore, DocumentsLieStillBeforeTheyAreTaken) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    // Set after Initialize, which has just put the rest to zero.
    engine.SetRest(std::chrono::hours(1));
    FilestoreWorker worker = Worker(engine);
    const fs::path document = m_home / "in/1.pdf", part = Write("in/1.pdf.part");
    worker.Scan();
    // The client gives the file its final name between two scans. It has lain there for far less
    // than an hour, so neither scan may take it or say anything about it.
    fs::rename(part, document);
    worker.Scan();
    EXPECT_THAT(m_events.Take(), IsEmpty());
    engine.SetRest({});
    worker.Scan();
    EXPECT_EQ(engine.signatures, 1);
    EXPECT_FALSE(fs::exists(document));
}

TEST_F(Filestore, ServersDoNotWorkInTheSameFolder) {
    FilestoreEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    Write("in/1.txt");
    Write("in/1.txt.TASK");
    FilestoreWorker worker = Worker(engine);
    // Holds the note as a second server would. As long as it is held, a scan leaves the folder
    // alone and doesn't even report statistics.
    std::optional<platform::HeldNote> anotherServer(m_home / "in/.unfinished");
    worker.Scan();
    EXPECT_THAT(m_events.Take(), IsEmpty());
    anotherServer.reset();
    worker.Scan();  // by an engine that is not running
    // Two files lie in the folder but only 1 is counted: 1.txt.TASK is taken for a meta file, as
    // its extension is compared with "task" regardless of case.
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::BatchStatistics, 0, 0, 1)));
}

// What had its place was delivered, wherever it and the sources are now. The one in hand is in doubt.
TEST_F(Filestore, WhatAKilledServerHadInHandIsFinishedAndNotSignedAgain) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    const auto scan = [&] {
        FilestoreWorker::Settings settings;
        settings.input = m_home / "in";
        settings.recursive = true;
        // Larger than the five documents, so that all of them are signed in one batch before the
        // kill. A new worker for each scan remembers nothing of the one before.
        settings.batchSize = 10;
        FilestoreWorker(engine, BlockedFolders(*m_core, m_home / "in", m_home / "out"), settings).Scan();
    };
    const auto files = [&](const char* folder) {
        return platform::listFolder(m_home / folder, platform::Listing::files).size();
    };
    for (const char* name : {"in/c/1.pdf", "in/c/2.pdf", "in/c/3.pdf", "in/c/4.pdf", "in/c/5.pdf"})
        Write(name, name);
    // Leaves 1.pdf and 2.pdf in out/c and hidden staged copies of 3.pdf, 4.pdf and 5.pdf, after 5
    // signatures. The kill comes before 2.pdf is noted as delivered, so that one is in doubt.
    KillAt("2.pdf", engine, scan);
    const std::string inode = std::to_string(platform::fileFacts(m_home / "in/c/1.pdf")->inode);
    // The name that a source gets on its way to deletion. It looks as if the server had got this
    // far with 1.pdf, and the inode tells the old file from the new 1.pdf written below.
    fs::rename(m_home / "in/c/1.pdf", m_home / "in/c" / (".1.pdf." + inode + ".removed"));
    // Sources have to be found again by what they are, as their path is no longer the one they had
    // at the kill.
    fs::rename(m_home / "in/c", m_home / "in/renamed");
    for (const char* name : {"out/c/1.pdf", "out/c/2.pdf"}) EXPECT_TRUE(fs::remove(m_home / name));
    Write("in/renamed/1.pdf", "a new one");
    // The staged copy belongs to the former content now, so it must be dropped and the document
    // signed anew.
    Write("in/renamed/4.pdf", "changed");
    // Some clients take hidden files, too.
    for (const fs::path& copy : platform::hiddenFiles(m_home / "out/c", ""))
        if (lab::readFile(copy) == lab::readFile(m_home / "in/renamed/5.pdf")) fs::remove(copy);

    scan();
    EXPECT_EQ(files("in/renamed"), 0u);
    // The four are the new 1.pdf, 2.pdf as the one in doubt, 4.pdf for its changed content and
    // 5.pdf for its lost copy. 3.pdf needs no signature, since its staged copy only has to get its
    // place.
    EXPECT_EQ(engine.signatures, 5 + 4);  // again: all but the old 1.pdf and 3.pdf
    // 3.pdf goes where it was staged, although its source lies in another folder by now. The four
    // signed anew follow the new folder name to out/renamed.
    EXPECT_EQ(platform::listFolder(m_home / "out/c", platform::Listing::files),
              std::vector<fs::path>{m_home / "out/c/3.pdf"});
    EXPECT_EQ(files("out/renamed"), 4u);
    EXPECT_FALSE(fs::exists(m_home / "in/renamed/.unfinished"));
}

// The killed server hadn't made its copies safe, and a client has taken them with their folder.
TEST_F(Filestore, SourcesOfAKilledServerStayUntilTheirCopiesAreSafe) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    FilestoreWorker worker = Worker(engine);
    for (const char* name : {"in/1.pdf", "in/2.pdf"}) Write(name, name);
    KillAt("2.pdf", engine, [&] { worker.Scan(); });
    fs::remove_all(m_home / "out");
    fs::create_directory(m_home / "out");
    // From here on the next sync fails, but the signing and the kill above still had working ones.
    lab::goodSyncs = 0;
    worker.Scan();
    // Had this stayed 0, the scan would have come to no sync at all, and the source would prove
    // nothing by being there.
    EXPECT_EQ(lab::goodSyncs, -1);
    EXPECT_TRUE(fs::exists(m_home / "in/1.pdf"));
}

// Copies that had their places needn't be there any more, and nobody may have taken them.
TEST_F(Filestore, WhatWasInHandWhenTheMachineWentDownIsSignedAnew) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    FilestoreWorker worker = Worker(engine);
    for (const char* name : {"in/1.pdf", "in/2.pdf"}) Write(name, name);
    KillAt("2.pdf", engine, [&] { worker.Scan(); });
    // Within the same start of the machine this would mean that a client has taken the delivered
    // document, and it would not be signed again.
    fs::remove(m_home / "out/1.pdf");
    {
        // The block ends the hold on the note before the next scan, which would otherwise leave
        // the folder to the supposed other server.
        platform::HeldNote note(m_home / "in/.unfinished");
        ASSERT_TRUE(note.found());
        std::string text = *note.found();
        // The note's text begins with a mark of the machine's start, up to the first zero
        // character. Only that part is exchanged, and the progress is written back as it was
        // found.
        ASSERT_TRUE(note.write(text.replace(0, text.find('\0'), "another start"), note.foundProgress()));
    }
    worker.Scan();
    // Two before the kill and two after it: a place that 1.pdf got before another start is no
    // proof of delivery.
    EXPECT_EQ(engine.signatures, 4);
    EXPECT_EQ(platform::listFolder(m_home / "out", platform::Listing::files).size(), 2u);
    EXPECT_EQ(std::distance(fs::directory_iterator(m_home / "out"), {}), 2);  // nothing hidden
}

// Clients set the time when they have written all, and network shares show another one for a moment.
TEST_F(Filestore, AnotherTimeMakesNoNewDocument) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    Write("in/1.pdf", "document");
    Write("in/2.pdf", "document");
    engine.onPlaced = [&](const std::string& name) {
        fs::remove(m_home / "out" / name);  // some clients take it at once
        const fs::path source = m_home / "in" / name;
        // Opened without truncation and overwritten with the same 8 letters in capitals, so size
        // and inode stay and only the content tells the difference. The temporary stream is closed
        // at the end of the statement, before the time is set, or else its write would set the
        // time once more.
        if (name == "2.pdf") std::fstream(source) << "DOCUMENT";
        fs::last_write_time(source, fs::file_time_type::clock::now() + std::chrono::hours(1));
    };
    Worker(engine).Scan();
    // Both sources have a new time, but 1.pdf still has the content that was signed and is
    // deleted. 2.pdf has become another document and must wait for its own signature.
    EXPECT_FALSE(fs::exists(m_home / "in/1.pdf"));
    EXPECT_TRUE(fs::exists(m_home / "in/2.pdf"));
}

TEST_F(Filestore, OnlyTheDeletionOfADeliveredDocumentIsRepeated) {
    const fs::path source = Write("in/1.pdf", "document");
    const std::string inode = std::to_string(platform::fileFacts(source)->inode);
    const fs::path obstacle = m_home / "in" / (".1.pdf." + inode + ".removed");
    // A file can't be renamed onto a folder, and the x inside keeps the folder from being removed
    // as an empty one. So the deletion fails until the test clears the way.
    fs::create_directories(obstacle / "x");  // has the name that the document gets first
    int signatures = 0, told = 0;
    // Each round has a new engine and each scan a new worker, so the knowledge that 1.pdf is
    // delivered can only come from the note on the disk.
    for (int start = 0; start < 3; ++start) {
        SigningEngine engine;
        ASSERT_EQ(Initialize(engine), EngineSuccess);
        if (start == 2) fs::remove_all(obstacle);
        for (int scan = 0; scan < 2; ++scan) Worker(engine).Scan();
        signatures += engine.signatures;
        // Adds 1 for each event that equals the message. Over the three starts the failure may be
        // told once, not at each attempt.
        for (const wxString& event : m_events.Take()) told += event == CMsg::Text(msg::SourceNotDeleted);
        EXPECT_EQ(fs::exists(source), start < 2);
    }
    EXPECT_EQ(signatures, 1);
    EXPECT_EQ(told, 1);
    EXPECT_FALSE(fs::exists(m_home / "in/.unfinished"));
}

// A note that stays makes each scan look twice at what is in the folder.
TEST_F(Filestore, WhatWaitsHasItsTurnAlsoBesideADocumentThatCannotBeDeleted) {
    const fs::path source = Write("in/1.pdf", "document");
    const std::string inode = std::to_string(platform::fileFacts(source)->inode);
    const fs::path obstacle = m_home / "in" / (".1.pdf." + inode + ".removed");
    fs::create_directories(obstacle / "x");
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    // One worker makes both scans here, unlike in the test before, so what it remembers of the
    // failed deletion still counts. After the pause it has to try again and must not sign the
    // document a second time.
    FilestoreWorker worker = Worker(engine);
    worker.Scan();
    fs::remove_all(obstacle);
    std::this_thread::sleep_for(std::chrono::milliseconds(5100));
    worker.Scan();
    EXPECT_FALSE(fs::exists(source));
    EXPECT_EQ(engine.signatures, 1);
}

TEST_F(Filestore, NewDocumentsComeBeforeThoseThatStay) {
    // Text files are ignored and stay in the folder, and only 4.pdf can be signed.
    Settings(*m_core).GetSignatureMode()->SetBinaryMode(CSignatureModeDescriptor::IGNORED);
    Settings(*m_core).GetSignatureMode()->SetPDFMode(CSignatureModeDescriptor::PDF_SIG);
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    // By name the three text files come first. If they filled the batches of 2, the document
    // behind them would wait for ever.
    for (const char* name : {"in/1.txt", "in/2.txt", "in/3.txt", "in/4.pdf"}) Write(name);
    Worker(engine).Scan();
    EXPECT_TRUE(fs::exists(m_home / "out/4.pdf"));
}

// Anybody may put things there that are called like the server's note.
TEST_F(Filestore, ForeignNotesNeitherCountNorBlock) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    FilestoreWorker worker = Worker(engine);
    Write("in/1.pdf", "document");
    // A folder with something in it stands where the note belongs. The document must be signed all
    // the same.
    fs::create_directories(m_home / "in/.unfinished/x");
    worker.Scan();
    Write("in/2.pdf", "document");
    // A file can have this name only once the folder is gone, so the first scan must have cleared
    // it away. This file is no note of the server's and must not hold up 2.pdf either.
    Write("in/.unfinished", "");
    worker.Scan();
    EXPECT_EQ(engine.signatures, 2);
}

TEST_F(Filestore, WhatTheDiskMayHaveLostStaysAndIsNotDeliveredAtEachScan) {
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    Write("in/1.pdf", "document");
    FilestoreWorker worker = Worker(engine);
    lab::goodSyncs = 0;
    // The failed sync leaves it open whether the copy would survive a crash, so the source stays.
    // The single signature shows that the later scans recognise the document and pass it by.
    for (int scan = 0; scan < 3; ++scan) worker.Scan();
    EXPECT_EQ(lab::goodSyncs, -1);
    EXPECT_TRUE(fs::exists(m_home / "in/1.pdf"));
    EXPECT_EQ(engine.signatures, 1);
}

// As a signing service does that first wants to know more from the signer.
TEST_F(Filestore, AnswerWithoutASignedFileIsNoSignature) {
    struct : FilestoreEngine {
        int GetState() override { return EngineRunning; }
        // Never opens the staged file. 1.pdf is reported as signed without one, and 2.pdf ends in
        // an exception, which must cost neither the scan nor the other document.
        int SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument&) override {
            task->processingMode = SignedInPdf;
            if (task->document.getFilename() == "2.pdf") throw std::bad_alloc();
            result->result = Signed;
            return EngineSuccess;
        }
    } engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    Write("in/1.pdf", "document");
    Write("in/2.pdf", "too large");
    // A check that only asks whether the target exists would take this older file for the result
    // of 1.pdf.
    Write("out/1.pdf", "of yesterday");
    Worker(engine).Scan();
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::NotSignable)));
    for (const char* name : {"1.pdf", "2.pdf"}) {
        EXPECT_TRUE(fs::exists(m_home / "err" / name));
        EXPECT_FALSE(fs::exists(m_home / "in" / name));
    }
}

TEST_F(Filestore, DocumentsHaveTheReasonsOfTheirMetaFiles) {
    // Notes the reason that arrives with each task and then fails, so that the documents go to the
    // error folder together with their meta files.
    struct : FilestoreEngine {
        std::map<std::string, std::string> reasons;
        int GetState() override { return EngineRunning; }
        int SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument&) override {
            reasons[task->document.getFilename().ToStdString()] = task->reason.ToStdString();
            result->result = Failed;
            return EngineFatal;
        }
    } engine;
    Settings(*m_core).GetFilestoreProperties()->SetUseMetafile(true);
    Settings(*m_core).GetFilestoreProperties()->SetMetaFileFormat(CFilestoreProperties::CSV);
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    // Holds for the documents of this folder that have no meta file of their own, here 3.pdf.
    Write("in/.params", "all|");
    Write("in/1.pdf.task", "own|");
    Write("in/2.pdf.TASK", "capital|");
    for (const char* document : {"in/1.pdf", "in/2.pdf", "in/3.pdf"}) Write(document, "document");
    // Has the very name that the meta file of the rejected 2.pdf needs. One of the two gets a
    // number, so that neither overwrites the other.
    Write("err/2.pdf.task", "of another folder's document");
    FilestoreWorker worker = Worker(engine);
    worker.Scan();
    worker.Scan();
    EXPECT_THAT(engine.reasons,
                ElementsAre(Pair("1.pdf", "own"), Pair("2.pdf", "capital"), Pair("3.pdf", "all")));
    EXPECT_TRUE(fs::exists(m_home / "err/2.pdf (2).task"));
}

TEST_F(Filestore, OnlyTheMetaFileThatWasUsedGoesWithItsDocument) {
    Settings(*m_core).GetFilestoreProperties()->SetUseMetafile(true);
    SigningEngine engine;
    ASSERT_EQ(Initialize(engine), EngineSuccess);
    for (const char* name : {"in/1.pdf", "in/1.pdf.task", "in/2.pdf", "in/2.pdf.task"}) Write(name, "first");
    // At this moment the meta file of 1.pdf has been read but not yet taken away. The new one
    // under the same name belongs to a document still to come and has to stay, while out gets the
    // one that was used.
    engine.onPlaced = [&](const std::string& name) {
        if (name == "1.pdf") Write("in/1.pdf.task", "of the next");
    };
    Worker(engine).Scan();
    EXPECT_EQ(platform::listFolder(m_home / "in", platform::Listing::files),
              std::vector<fs::path>{m_home / "in/1.pdf.task"});
    EXPECT_EQ(platform::textOf(*platform::readFile(m_home / "out/1.pdf.task")), "first");
}

TEST_F(Filestore, MetaFiles) {
    // The rows show the rules: lines beginning with a semicolon are skipped, the last line with a
    // separator wins, a byte order mark is dropped, and text that is no UTF-8 is read as
    // ISO-8859-1. Without a separator both fields stay empty, yet the file counts as read.
    const struct {
        const char* content;
        const char *reason, *location;
    } csv[] = {
        {"Approval|Berlin", "Approval", "Berlin"},
        {"; comment | x\r\n\r\nfirst|Köln|to|about|text\r\nsecond|\r\n", "second", ""},
        {"\xEF\xBB\xBFPrüfung|", "Prüfung", ""},
        {"Pr\xFC"
         "fung|K\xF6ln",
         "Prüfung", "Köln"},
        {"no separator", "", ""},
        {"", "", ""},
    };
    for (const auto& file : csv) {
        const auto meta = ReadCsvMetaFile(Write("meta", file.content));
        ASSERT_TRUE(meta);
        EXPECT_EQ(meta->reason, wxString::FromUTF8(file.reason)) << file.content;
        EXPECT_EQ(meta->location, wxString::FromUTF8(file.location)) << file.content;
    }
    // Element names match in any case, entities are resolved and unknown elements are passed over.
    // The literal is split after \xFC because the f that follows would be read as a further hex
    // digit.
    const auto xml = ReadXmlMetaFile(Write("meta",
                                           "<?xml version='1.0' encoding='ISO-8859-1'?><!-- x -->"
                                           "<metainformation><REASON>Pr\xFC"
                                           "fung &amp; mehr</REASON><Subject>s</Subject></metainformation>"));
    ASSERT_TRUE(xml);
    EXPECT_EQ(xml->reason, wxString::FromUTF8("Prüfung & mehr"));
    EXPECT_EQ(xml->location, "");
    // Without a declaration XML is UTF-8, which this byte breaks. The reader then turns to
    // ISO-8859-1 instead of refusing the file.
    const auto unsaid = ReadXmlMetaFile(Write("meta",
                                              "<MetaInformation><Reason>Pr\xFC"
                                              "fung</Reason></MetaInformation>"));
    ASSERT_TRUE(unsaid);
    EXPECT_EQ(unsaid->reason, wxString::FromUTF8("Prüfung"));
    // Read as ISO-8859-1, its good letters would become wrong ones.
    EXPECT_FALSE(ReadXmlMetaFile(Write("meta",
                                       "<?xml version='1.0' encoding='UTF-8'?><MetaInformation><Reason>ü\xFC"
                                       "</Reason></MetaInformation>")));
    // Another root element, a root that is never closed and a file that doesn't exist give no
    // result at all, unlike a CSV file without separators.
    EXPECT_FALSE(ReadXmlMetaFile(Write("meta", "<other><Reason>x</Reason></other>")));
    EXPECT_FALSE(ReadXmlMetaFile(Write("meta", "<MetaInformation>")));
    EXPECT_FALSE(ReadCsvMetaFile(m_home / "missing"));
}

// Documents bring them along, so reading takes time in step with their size.
TEST_F(Filestore, MetaFilesOfMillionsOfPieces) {
    const auto repeat = [](const std::string& piece, size_t times) {
        std::string text;
        for (size_t i = 0; i < times; ++i) text += piece;
        return text;
    };
    const auto start = std::chrono::steady_clock::now();
    // A reader that went over the rest of the text at each piece would need some 2,000,000 times
    // 2,000,000 steps, far beyond the time allowed at the end.
    const std::string separators(2'000'000, '|'), breaks(2'000'000, '\n');
    EXPECT_EQ(ReadCsvMetaFile(Write("meta", "a" + separators))->reason, "a");
    EXPECT_EQ(ReadCsvMetaFile(Write("meta", breaks + "b|"))->reason, "b");
    std::string attributes;
    // The names all differ, since XML forbids the same attribute twice. Looking for duplicates by
    // comparing each with each would show in the time.
    for (int i = 0; i < 200'000; ++i) attributes += " a" + std::to_string(i) + "='1'";
    EXPECT_TRUE(ReadXmlMetaFile(Write("meta", "<MetaInformation" + attributes + "/>")));
    const auto text = ReadXmlMetaFile(
        Write("meta", "<MetaInformation><Reason>c" + breaks + "d</Reason></MetaInformation>"));
    ASSERT_TRUE(text);
    // The line breaks are kept as they are: 2,000,000 of them between c and d make 2,000,002
    // characters.
    EXPECT_EQ(text->reason.length(), breaks.size() + 2);
    EXPECT_TRUE(
        ReadXmlMetaFile(Write("meta", "<MetaInformation>" + repeat("<x/>", 400'000) + "</MetaInformation>")));
    // Well-formed but nested 100,000 deep, it is refused, while 400,000 elements side by side are
    // accepted. A reader that calls itself for each level could run out of stack here.
    EXPECT_FALSE(ReadXmlMetaFile(
        Write("meta", repeat("<MetaInformation>", 100'000) + repeat("</MetaInformation>", 100'000))));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST_F(Filestore, RefusesFoldersThatMixItsDocumentsUp) {
    // Starts a new engine with these folders and returns what it logged. An engine that starts
    // must be silent, and one that refuses must give a reason.
    const auto complaints = [&](const char* in, const char* out, const char* error, const char* backup) {
        auto& settings = *Settings(*m_core).GetFilestoreProperties();
        const auto folder = [&](const char* name) { return wxString((m_home / name).string()); };
        settings.SetInputdir(folder(in));
        // The added slash must not make a folder look different from the same one written without
        // it.
        settings.SetOutputdir(folder(out) + "/");
        settings.SetErrordir(folder(error));
        settings.SetBackupdir(folder(backup));
        FilestoreEngine engine;
        const bool sound = engine.Initialize(&*m_core) == EngineSuccess;
        auto events = m_events.Take();
        EXPECT_EQ(sound, events.empty());
        return events;
    };
    const wxString refusal = CMsg::Text(msg::BadFolders);
    Settings(*m_core).GetFilestoreProperties()->SetBackupDocuments(false);
    EXPECT_THAT(complaints("in", "out", "err", "in"), IsEmpty());  // no backup is made
    // May be a folder of its own on this disk, but names that differ only in case are refused all
    // the same.
    fs::create_directory(m_home / "IN");
    EXPECT_THAT(complaints("in", "IN", "err", "bak"), ElementsAre(CMsg::Text(msg::OutputIsInput), refusal));
    // Another name for in, which only shows when links are resolved.
    fs::create_directory_symlink("in", m_home / "link");
    EXPECT_THAT(complaints("in", "out", "link", "bak"), ElementsAre(CMsg::Text(msg::ErrorIsInput), refusal));
    EXPECT_THAT(complaints("in", "missing", "err", "bak"),
                ElementsAre(CMsg::Text(msg::NoOutputFolder), refusal));

    Settings(*m_core).GetFilestoreProperties()->SetBackupDocuments(true);
    // Rejected documents and backups may share a folder, but the next check shows that delivered
    // ones and backups may not.
    EXPECT_THAT(complaints("in", "out", "err", "err"), IsEmpty());
    EXPECT_THAT(complaints("in", "out", "err", "out"), ElementsAre(CMsg::Text(msg::OutputIsBackup), refusal));
}
