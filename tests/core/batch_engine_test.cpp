/*
 * Runs the three batch engines over real folders below m_home and checks where documents, index
 * files and signed copies end up. Stepped turns a scan into a plain call, Look, and its hook lets
 * a test interfere while a batch is being signed. The fixture creates the folders, points the
 * settings at them and builds the index texts. A typical test opens the settings, calls Start,
 * writes documents and their index, calls Look and compares Files and the logged messages. Tests
 * of interrupted servers write a batch record by hand and let the next Look finish it. m_events
 * collects messages until Take empties it, so a check sees what came since the previous Take.
 */
#include "core/src/engines/batch/BatchEngine.h"

#include <gmock/gmock.h>
#include <sys/file.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "apiext/src/CertRaw.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/XmlHelper.h"
#include "core/src/engines/batch/BatchRecord.h"
#include "core/src/engines/capturexml/CaptureXmlEngine.h"
#include "core/src/engines/kodak/KodakEngine.h"
#include "core/src/engines/kofax/KofaxEngine.h"
#include "core/src/filing/NoteFields.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Note.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/FailingSync.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;
using testing::UnorderedElementsAre;
using Modes = CSignatureModeDescriptor;

namespace {

// Without a worker: the test says when it looks for batches.
template <class Engine>
struct Stepped : Engine {
    // Runs on the thread that scans, in the middle of a document, so whatever it does to files or
    // to the engine happens while the batch is open.
    std::function<void(int)> onDocument = [](int) {};
    // Counts on from scan to scan until a test sets it back to 0. The number handed to onDocument
    // is therefore the position within one batch only after such a reset.
    int documents = 0;

    // Calls the base class by name, which passes over the Start of the engine itself.
    int Start(bool silent, const wxString& pin) override { return CBaseEngine::Start(silent, pin); }
    // Leaves the settings as they are and serves as a signal that signing of a document begins.
    // The count goes up before the hook runs, so the first document is number 1.
    void AdjustSignatureSettings(cordelapi::core::CSignatureDescriptor*) override { onDocument(++documents); }
    // Sets the patience on each call, so a long one doesn't carry over to the next scan. With the
    // default of zero, an index whose documents are missing is given up in the same scan.
    void Look(std::chrono::seconds patience = {}) {
        this->m_patience = patience;
        this->Scan([] { return true; });
    }
};

// Plays the person at the screen. Reviews go to the function given by the test and questions to
// the prepared answers; the other requests for a decision are refused.
struct Operator : IBaseView {
    std::function<bool(const ReviewRequest&)> review;
    std::vector<bool> answers;  // to questions, the last one first

    explicit Operator(std::function<bool(const ReviewRequest&)> review) : review(std::move(review)) {}
    bool ReviewDocument(const ReviewRequest& request) override { return review(request); }
    // Takes answers from the back: {false, false, true, false} is given out as false, true, false,
    // false. A test has to prepare at least as many answers as there will be questions, because
    // back() needs a vector that isn't empty.
    bool Ask(const wxString&, const wxString&) override {
        const bool answer = answers.back();
        answers.pop_back();
        return answer;
    }
    bool ConfirmAutostartRemoteCert(const CRemoteSignCertInfo&) override { return false; }
    bool ConfirmAutostartCert(const cordelapi::core::CCertRaw&) override { return false; }
    void RefreshState() override {}
    void OpenPINDialog(const wxString&) override {}
    void ClosePINDialog() override {}
    bool OpenPacePINEnterDialog(CPINEnterItem*) override { return false; }
    bool OpenSignPINEnterDialog(CPINEnterItem*) override { return false; }
    void SetTitle(const wxString&) override {}
    void SetStatusText(const wxString&) override {}
};

// Xml, Kofax or Kodak comes first in a test, since it starts the application and chooses the
// certificate; the reference it returns can be used for further settings before the engine is
// started.
class BatchEngine : public Core {
protected:
    BatchEngine() {
        for (const char* name : {"in", "out", "error", "backup", "index/in", "index/out", "index/error",
                                 "index/backup", "index/spool"})
            fs::create_directories(m_home / name);
        m_core->LoadConfig(true);
    }

    // An ASSERT that fails here ends this helper and not the test that called it. What was logged
    // during the start is thrown away, so later checks can compare the complete list of messages.
    template <class Engine>
    void Start(Engine& engine) {
        ASSERT_EQ(engine.Initialize(m_core.get()), EngineSuccess);
        ASSERT_EQ(engine.Start(true, {}), EngineSuccess);
        m_events.Take();
    }
    // Some tests get here several times with the same core, by way of Xml or Kodak, so it must
    // bear repetition. The modes decide what the tests expect: PDF files are signed themselves,
    // other files get a .p7s beside them and XML files are just moved.
    void Open() {
        StartApp();
        m_core->SetTimestampInstance(false);
        m_core->SelectCertificate(std::move(m_core->GetCertificates().at(lab::p256)));
        auto* modes = Settings(*m_core).GetSignatureMode();
        modes->SetPDFMode(Modes::PDF_SIG);
        modes->SetBinaryMode(Modes::SMIME_DETACHED);
        modes->SetXMLMode(Modes::MOVE);
    }
    // A template because the descriptors of the XML and the Kofax engine share these setter names
    // without a common type being needed here. Kodak names its setters differently and has no
    // index folders.
    template <class Descriptor>
    Descriptor& Folders(Descriptor& settings) {
        const auto folder = [&](const char* name) { return wxString((m_home / name).string()); };
        settings.SetIdxSrcDir(folder("index/in"));
        settings.SetIdxSpoolDir(folder("index/spool"));
        settings.SetIdxOutDir(folder("index/out"));
        settings.SetIdxErrDir(folder("index/error"));
        settings.SetIdxBkupDir(folder("index/backup"));
        // Written with a slash at its end, unlike the others, so the tests also cover an input
        // folder in this spelling.
        settings.SetDocSrcDir(folder("in/"));
        settings.SetDocOutDir(folder("out"));
        settings.SetDocErrDir(folder("error"));
        settings.SetDocBkupDir(folder("backup"));
        return settings;
    }
    CKofaxXmlEngineDescriptor& Xml() {
        Open();
        return Folders(*Settings(*m_core).GetKofaxXmlEngineDescriptor());
    }
    CKofaxEngineDescriptor& Kofax() {
        Open();
        return Folders(*Settings(*m_core).GetKofaxEngineDescriptor());
    }
    CKodakEngineDescriptor& Kodak() {
        Open();
        auto& settings = *Settings(*m_core).GetKodakEngineDescriptor();
        settings.SetDocInDir((m_home / "in").string());
        settings.SetDocOutDir((m_home / "out").string());
        settings.SetDocErrorDir((m_home / "error").string());
        settings.SetDocBackupDir((m_home / "backup").string());
        return settings;
    }

    // Creates missing parent folders, so a test can name a new subfolder. It also brings back a
    // folder that was removed before.
    void Write(const std::string& name, const std::string& content) const {
        fs::create_directories((m_home / name).parent_path());
        lab::writeFile(m_home / name, platform::bytesOf(content));
    }
    // The folder is put directly before the name and so needs its slash: "in/" and "1" give
    // in/1.pdf. The name is also the text on the page, which makes the documents differ in
    // content.
    void WritePdfs(const std::string& folder, std::initializer_list<const char*> names) const {
        for (const char* name : names) Write(folder + name + ".pdf", lab::onePagePdf(name));
    }
    // A file that can't be read gives "-", so a comparison fails with a message instead of ending
    // the test run. An empty file gives an empty string.
    std::string Text(const std::string& name) const {
        const auto data = platform::readFile(m_home / name);
        return data ? std::string(data->begin(), data->end()) : "-";
    }
    static constexpr const char* lock = ".batches.lock";  // stays where servers look for batches
    // Stricter than an empty result of Files, since a leftover empty subfolder counts here as
    // well. It deletes the lock file first, which would otherwise make the folder look used.
    bool IsEmptied(const std::string& folder) const {
        fs::remove(m_home / folder / lock);
        return fs::is_empty(m_home / folder);
    }
    // Gives paths relative to the folder, hidden copies and records included, but no empty
    // folders. The order is that of the file system, so several names need a comparison that
    // ignores order.
    std::vector<std::string> Files(const std::string& folder) const {
        std::vector<std::string> found;
        for (const auto& entry : fs::recursive_directory_iterator(m_home / folder))
            if (entry.is_regular_file() && entry.path().filename() != lock)
                found.push_back(entry.path().lexically_relative(m_home / folder));
        return found;
    }
    // Documents are named without ".pdf", and the batch is called 7 unless told otherwise, which
    // is where the "7" in messages and subfolders comes from. Nothing is escaped: a test that
    // wants an ampersand writes the entity itself.
    static std::string XmlIndex(const std::vector<std::string>& documents, const std::string& id = "7") {
        std::string text = "<kfx:XMLRELEASE><kfx:KOFAXXML><kfx:BATCHCLASS ID=\"" + id + "\"><kfx:DOCUMENTS>";
        for (const std::string& name : documents) text += "<kfx:DOCUMENT DOCID=\"" + name + "\"/>";
        return text + "</kfx:DOCUMENTS></kfx:BATCHCLASS></kfx:KOFAXXML></kfx:XMLRELEASE>";
    }
    // Fields count by their position; the letters between the values are mere fillers. The size
    // says how many documents the batch needs before it is complete. No line break is added at the
    // end, so two entries joined by + follow each other directly, which the engine has to cope
    // with.
    std::string KofaxEntry(const std::string& batch, int size, const std::string& name,
                           const std::string& batchClass = "Class") const {
        return "\"" + batchClass + "\",\"\\\",\"a\",\"" + name + "\",\"b\",\"9:00\",\"c\",\"1.2.\",\"d\",\"" +
               batch + "\",\"e\",\"Jo\",\"f\",\"invoice\",\"g\",\"" + std::to_string(size) + "\",\"" +
               (m_home / "in" / (name + ".pdf")).string() + "\"";
    }
    // Name and location are independent of each other, so a test can combine a harmless location
    // with a misleading name and the other way round.
    static std::string KodakIndex(const std::string& name, const std::string& location) {
        return "<x name = \"Batch name\" value = \"" + name +
               "\"/>\n<x name = \"Batch Location\" value = \"" + location + "\"/>\n";
    }
};

}

TEST(XmlHelper, FindsWhatPathsLeadTo) {
    // The rows pin down a lenient reader. Blanks before a text stay and those after it go: "  word
    // " gives "  word". Single quotes don't hold a value together, so x='1 2' ends at the blank
    // and gives '1. A comment that isn't closed makes the search find nothing, even though a
    // matching node stands before it.
    const struct {
        const char *text, *path;
        std::vector<std::string> values;
        // A node that is there without a value still counts as found, with an empty list: <b/> for
        // /a/b, or a bare x for /a/b/@x. Just a path that leads nowhere gives NotFound.
        int error = CXmlHelper::Found;
    } cases[] = {
        {"<a><b x=\"1\"/><b x=\"2\"></b></a>", "/a/b/@x", {"1", "2"}},
        {"<r><a x=1 y=\"\"><b>  word  </b></a></r>", "a//b", {"  word"}},
        {"<a x=1>t</a>", "/a/@x", {"1"}},
        {"<a x= >t</a>", "/a/@x", {""}},
        {"<a x='1 2'>t</a>", "/a/@x", {"'1"}},
        {"<d X='1'>one</d><d>two</d>", "/d/d", {"two"}},  // those without attributes first
        {"<a><!-- <b>no</b> --><b>yes</b><!-- open <b>no</b>", "/a/b", {}, CXmlHelper::NotFound},
        {"<a><!-- <b>no</b> --><b>yes</b></a>", "/a/b", {"yes"}},
        {"<a><b/></a>", "/a/b", {}},
        {"<a><b x></b></a>", "/a/b/@x", {}},
        {"<a><b>1</b></a>", "/a/c/b", {}, CXmlHelper::NotFound},
        {"<a><b>1</b></a>", "/a", {}, CXmlHelper::NotFound},
        {"<a ", "/a/b", {}, CXmlHelper::NotFound},
    };
    for (const auto& row : cases) {
        CXmlHelper xml(row.text);
        EXPECT_EQ(xml.GetNodeValues(CXpathDescriptor(row.path), false), row.values) << row.text << row.path;
        EXPECT_EQ(xml.GetError(), row.error) << row.text << row.path;
    }
    // Costs time in step with the text.
    std::string many;
    // There is no time limit in the check. A reader that went back to the beginning for each of
    // the 200,000 nodes would need about 20 thousand million steps, and the test would seem to
    // hang.
    for (int i = 0; i < 200'000; ++i) many += "<b x=\"1\"/>";
    EXPECT_EQ(CXmlHelper("<a>" + many + "</a>").CountNodes(CXpathDescriptor("/a/b")), 200'000);
}

TEST_F(BatchEngine, StopInTheMiddleLeavesEverythingAsItWas) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    WritePdfs("in/", {"1", "2", "3"});
    Write("index/in/A.XML", XmlIndex({"1", "2", "3"}));
    Write("index/in/a.dtd", "dtd");
    Write("out/1.pdf", "of yesterday");
    Write("backup/other.pdf", "another");
    Start(engine);

    std::jthread stopping;
    // The hook occupies the scanning thread, so Stop comes from a second one. Waiting for
    // EngineStopped makes sure that the stop is known before the second document goes on, however
    // the threads are scheduled.
    engine.onDocument = [&](int number) {
        if (number == 2) {
            stopping = std::jthread([&] { engine.Stop(); });
            while (engine.GetState() != EngineStopped) std::this_thread::yield();
        }
    };
    engine.Look();
    stopping.join();
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::BatchRestored, wxString("7"), 3, 2)));
    EXPECT_THAT(Files("in"), UnorderedElementsAre("1.pdf", "2.pdf", "3.pdf"));
    EXPECT_THAT(Files("out"), ElementsAre("1.pdf"));
    // The signed copy of 1.pdf had a target that was taken already, so undoing the batch must
    // neither replace nor delete the older file of that name.
    EXPECT_EQ(Text("out/1.pdf"), "of yesterday");
    EXPECT_THAT(Files("backup"), ElementsAre("other.pdf"));

    // A pause holds the batch, also when the session is locked at that moment.
    ASSERT_EQ(engine.Start(true, {}), EngineSuccess);
    std::jthread resuming;
    // The count goes on from the first scan, which got as far as 2. Number 4 is thus the second
    // document of this scan.
    engine.onDocument = [&](int number) {
        if (number != 4) return;
        // Pause is called from within the scan and the scan is held afterwards, so Resume has to
        // come from another thread. The 50 milliseconds give a batch that wrongly runs on the time
        // to move its documents, which the check before Resume would notice.
        engine.Pause();
        resuming = std::jthread([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            EXPECT_EQ(Files("in").size(), 3u);
            engine.Resume();
        });
    };
    engine.Look();
    EXPECT_THAT(Files("in"), IsEmpty());
    // The .dtd file travels with the index of the same name, although one is written a and the
    // other A.
    EXPECT_THAT(Files("index"), UnorderedElementsAre("out/A.XML", "out/a.dtd"));
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/1.pdf"));
    EXPECT_EQ(Files("out").size(), 3u);
}

TEST_F(BatchEngine, StopsAfterABatchAndNotWithinOne) {
    auto& settings = Xml();
    settings.SetIdxPriority(0);
    settings.SetStopAfterIndex(true);
    Settings(*m_core).SetOperationMode(Quillmark::Configuration::CConfiguration::KOFAX_XML);
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    // Gives up after 20 seconds and then asks once more, so a condition that is never met shows up
    // as a failed check and not as an endless wait.
    const auto waitUntil = [](auto condition) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!condition() && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        EXPECT_TRUE(condition());
    };
    ASSERT_EQ(m_core->Start(true), QuillmarkCore::Success);
    waitUntil([&] { return m_core->GetStatus() == QuillmarkCore::Stopped; });
    EXPECT_THAT(Files("out"), ElementsAre("1.pdf"));

    settings.SetStopAfterIndex(false);
    std::vector<std::string> names;
    // Sixty documents make the batch long enough for the stop to arrive while it is still being
    // worked on.
    for (int i = 0; i < 60; ++i) {
        names.push_back("b" + std::to_string(i));
        WritePdfs("in/", {names.back().c_str()});
    }
    Write("index/in/b.xml", XmlIndex(names));
    ASSERT_EQ(m_core->Start(true), QuillmarkCore::Success);
    // Files lists hidden copies too. As 1.pdf of the first batch is still there, a second file
    // shows that the new batch has begun.
    waitUntil([&] { return Files("out").size() > 1; });  // the first hidden copy
    m_core->Stop();
    // Unlike Stop of the engine, Stop of the core lets the batch run to its end and returns after
    // that: 60 new documents and the one from before make 61.
    EXPECT_EQ(Files("out").size(), 61u);
    EXPECT_THAT(Files("in"), IsEmpty());
}

// A core that is being stopped doesn't tell its engine anew that it is to stop.
TEST_F(BatchEngine, StopEndsWhenTheSessionReachesItsLimitMeanwhile) {
    auto& settings = Xml();
    settings.SetIdxPriority(0);
    Settings(*m_core).SetOperationMode(Quillmark::Configuration::CConfiguration::KOFAX_XML);
    // A limit of 50 lies within the batch of 60, so it is reached after the core has been told to
    // stop and while it waits for the batch to end.
    m_core->SetSessionConstraint(CSignatureSessionConstraint::DOCUMENT_COUNT, 50);
    std::vector<std::string> names;
    for (int i = 0; i < 60; ++i) {
        names.push_back("b" + std::to_string(i));
        WritePdfs("in/", {names.back().c_str()});
    }
    Write("index/in/b.xml", XmlIndex(names));
    ASSERT_EQ(m_core->Start(true), QuillmarkCore::Success);
    while (Files("out").empty()) std::this_thread::yield();  // the first hidden copy
    m_core->Stop();
    // The batch can't be completed any more, so it is undone as a whole: the 60 documents are back
    // and no signed copy is left, not even of those below the limit.
    EXPECT_EQ(Files("in").size(), 60u);
    EXPECT_THAT(Files("out"), IsEmpty());
    const auto events = m_events.Take();
    EXPECT_EQ(std::ranges::count(events, CMsg::Text(msg::SessionLimitReached)), 1);
}

TEST_F(BatchEngine, WaitsForAnOutputFolderThatGoesAwayMeanwhile) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1", "2", "3"});
    Write("index/in/a.xml", XmlIndex({"1", "2", "3"}));
    engine.onDocument = [&](int number) {
        // What was already written there is lost with the folder, so the next scan has to sign all
        // three again and not just the remaining ones.
        if (number == 2) fs::remove_all(m_home / "out");
    };
    engine.Look();
    EXPECT_EQ(Files("in").size(), 3u);
    fs::create_directory(m_home / "out");
    engine.Look();
    EXPECT_EQ(Files("out").size(), 3u);
}

TEST_F(BatchEngine, XmlIndexReachesOnlyTheInputFolder) {
    auto& settings = Xml();
    settings.SetDocsInBatchSubdir(true);
    settings.SetBatchSubdirPrefix("B_");
    settings.SetRemoveEmptyBachtSubdir(true);
    settings.SetRemoveIdxFilesBySuccess(true);
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("", {"x"});
    WritePdfs("in/B_7/sub/", {"1"});
    // Two rows aim at x.pdf beside the folders. From in/B_7, "../../x" leads up twice to m_home/x.
    // With the prefix, the id "/../.." gives in/B_/../.., which is m_home again, and there "x" is
    // enough. One good name beside a bad one doesn't help, and a batch without documents or with
    // an empty name is refused as well.
    const struct {
        std::vector<std::string> documents;
        std::string id;
    } bad[] = {{{"../../x"}, "7"}, {{"sub/1", "../../x"}, "7"}, {{"x"}, "/../.."}, {{}, "7"}, {{""}, "7"}};
    for (const auto& row : bad) {
        Write("index/in/a.xml", XmlIndex(row.documents, row.id));
        engine.Look();
        EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::BadIndexFile)));
        EXPECT_THAT(Files("index/in"), IsEmpty());
    }
    EXPECT_EQ(Files("index/error").size(), std::size(bad));  // none replaces another
    EXPECT_TRUE(fs::exists(m_home / "x.pdf"));
    EXPECT_THAT(Files("out"), IsEmpty());

    // The index separates folders with a backslash, and the document is found below in/B_7/sub.
    // The output keeps both the batch folder and the subfolder.
    Write("index/in/a.xml", XmlIndex({"sub\\1"}));
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("B_7/sub/1.pdf"));
    // Holds only if the emptied folders B_7 and sub are gone too.
    EXPECT_TRUE(IsEmptied("in"));
    EXPECT_THAT(Files("index/out"), IsEmpty());
}

// The path leads to the input folder by a detour and ends in a dot. Comparing it as text with the
// path of a document would not show that the document lies within, and the subfolder B would be
// lost in the output.
TEST_F(BatchEngine, KeepsSubFoldersHoweverItsInputFolderIsWritten) {
    const std::string input = m_home / "index/../in/.";
    const auto look = [&](auto&& engine, const char* index, const std::string& text) {
        Start(engine);
        WritePdfs("in/B/", {"1"});
        Write(index, text);
        engine.Look();
        // Removing checks and tidies up in one step: it gives false if the file isn't there, and
        // the next engine starts without it.
        EXPECT_TRUE(fs::remove(m_home / "out/B/1.pdf")) << index;
    };
    Xml().SetDocSrcDir(input);
    look(Stepped<CCaptureXmlEngine>(), "index/in/b.xml", XmlIndex({"B/1"}));
    Kodak().SetDocInDir(input);
    look(Stepped<CKodakEngine>(), "in/b.xml", KodakIndex("B", m_home / "in/B"));
}

// As Windows finds them. Where two could be meant, none is.
TEST_F(BatchEngine, NamesMayDifferInCaseAndCharacterSet) {
    auto& settings = Xml();
    settings.SetDocsInBatchSubdir(true);
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    Write("in/Stapel & \u00e4/Scan\u00fc – 5 €.PDF", lab::onePagePdf("1"));
    // The index is in Windows-1252, where FC is ü, 96 the dash, 80 the euro sign and E4 ä, while
    // the names on disk are UTF-8. Capitals and the ending .PDF differ as well, and the entity
    // stands for &. The output takes its names from the disk and not from the index.
    Write("index/in/a.xml", XmlIndex({"SCAN\xFC \x96 5 \x80"}, "STAPEL &amp; \xE4"));
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("Stapel & \u00e4/Scan\u00fc – 5 €.PDF"));

    // After the next steps A1.pdf and a1.PDF are left. The index asks for a1.pdf, which neither
    // matches exactly and both match when case is ignored, so the batch gets neither of them.
    WritePdfs("in/7/", {"a1", "A1"});
    Write("in/7/a1.PDF", "a third");
    fs::remove(m_home / "in/7/a1.pdf");
    Write("index/in/a.xml", XmlIndex({"a1"}));
    engine.Look();
    EXPECT_THAT(Files("in"), UnorderedElementsAre("7/A1.pdf", "7/a1.PDF"));
}

// A scan may take hours.
TEST_F(BatchEngine, NamesAreLookedForAnewDuringAScan) {
    // Created while the folder is still empty, so a list read once at this point would not do for
    // the first search either.
    NamedFiles files(m_home / "in");
    WritePdfs("in/", {"a"});
    EXPECT_EQ(files.Find("A.pdf"), m_home / "in/a.pdf");
    fs::rename(m_home / "in/a.pdf", m_home / "in/a.PDF");
    // An old list may be used for a short while. After 2.1 seconds the new name has to be found.
    std::this_thread::sleep_for(std::chrono::milliseconds(2100));
    EXPECT_EQ(files.Find("A.pdf"), m_home / "in/a.PDF");
}

// The signed documents are in the input folder again, so a second look must not sign them once more.
TEST_F(BatchEngine, IndexThatCannotMoveIsNotSignedTwice) {
    Xml().SetDocOutDir((m_home / "in").string());
    Stepped<CCaptureXmlEngine> engine;
    // The disk is full until makeRoom is called. It sits where the index goes when its batch is
    // done, so signing and delivery succeed and just this last step fails.
    const lab::FullDisk disk(m_home / "index/out");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    Start(engine);
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    engine.Look();
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::SourceNotCopied)));
    // A new engine remembers nothing of the first, so that the batch is done already can be known
    // from the files alone.
    Stepped<CCaptureXmlEngine> next;  // after a restart
    Start(next);
    next.Look();
    next.Look();
    // Two scans find the same obstacle, yet it is told once per engine.
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::SourceNotCopied)));
    disk.makeRoom();
    next.Look();
    // Both engines together: the first signed the document and the second just moved the index.
    EXPECT_EQ(engine.documents + next.documents, 1);
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
}

// A client took away all that was in the output folder, also copies that still waited for their places.
TEST_F(BatchEngine, SignsAgainWhatWasCarriedOffBeforeItGotItsPlace) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    // Puts the folders into the state of a server that had stored its signed copies and was then
    // stopped after it had moved a given number of them. Copies 1 and 2 are gone and only the
    // third still waits.
    const auto interrupt = [&](uint32_t placed) {
        Write("index/in/a.xml", XmlIndex({"1", "2", "3"}));
        Batch batch;
        batch.index = m_home / "index/in/a.xml";
        // Ties the record to this very index file. They have to be read after the index is
        // written, or the record would describe another file.
        batch.usedIndex.facts = platform::fileFacts(batch.index);
        batch.stored = true;
        batch.placed = placed;
        for (const std::string name : {"1", "2", "3"}) {
            BatchDocument& document = batch.documents.emplace_back(m_home / "in" / (name + ".pdf"));
            document.fate = BatchDocument::Delivered;
            document.used = UsedFile(platform::SourceFile(m_home / "in", document.file));
            StagedDocument& output = document.outputs.emplace_back();
            output.isPromised = true;
            output.copy = m_home / "out" / ("." + name + ".processing");
            output.target = (m_home / "out" / document.file.filename()).string();
        }
        Write("out/.3.processing", "waits");
        EXPECT_TRUE(batch_record::Write(batch_record::NewIn(m_home / "index/in"), batch));
        engine.documents = 0;
        engine.Look();
        EXPECT_THAT(Files("in"), IsEmpty());
    };
    WritePdfs("in/", {"1", "2", "3"});
    interrupt(1);
    // Document 1 was in its place before it was carried off and counts as delivered, so it isn't
    // signed again. Document 2 has lost its copy before that and is the one signed anew. Document
    // 3 gets the copy that waits.
    EXPECT_EQ(engine.documents, 1);
    EXPECT_THAT(Files("out"), UnorderedElementsAre("2.pdf", "3.pdf"));
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "out/2.pdf"));
    EXPECT_EQ(Text("out/3.pdf"), "waits");
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
    EXPECT_THAT(Files("error"), IsEmpty());

    // Where one can't be signed any more, the batch still goes as one, unless it is on its way.
    for (const uint32_t placed : {0, 1}) {
        // The checks below count files, so results of the round before must not remain.
        for (const char* folder : {"out", "error", "index/out", "index/error"}) {
            fs::remove_all(m_home / folder);
            fs::create_directory(m_home / folder);
        }
        WritePdfs("in/", {"1", "3"});
        Write("in/2.pdf", "broken");
        interrupt(placed);
        // With placed 0 nothing has gone out yet, and the broken second document takes the whole
        // batch to error: 3 files there, none in out. With placed 1 the first document is on its
        // way, so the batch goes on: 2.pdf alone is rejected and 3.pdf is delivered.
        EXPECT_EQ(Files("error").size(), placed ? 1u : 3u);
        EXPECT_EQ(Files("out").size(), placed ? 1u : 0u);
        EXPECT_THAT(Files("index"), ElementsAre(placed ? "out/a.xml" : "error/a.xml"));
    }
}

// The system tells once that something may be lost. The batch is signed anew, wherever it was by then.
TEST_F(BatchEngine, NothingCountsAsDeliveredAfterAFailedSync) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    for (const int goodSyncs : {0, 1, 2}) {  // before and after the record, and when all is in place
        WritePdfs("in/", {"1", "2"});
        Write("index/in/a.xml", XmlIndex({"1", "2"}));
        // The number of syncs that succeed before one fails: with 2, the third fails.
        lab::goodSyncs = goodSyncs;
        engine.Look();
        // Shows that the failure has really happened. Without this check a scan with fewer syncs
        // would pass without testing anything.
        EXPECT_EQ(lab::goodSyncs, -1);
        // The inputs have to be there again even in the round in which the signed files were in
        // place already, since after the failure nobody knows what has reached the disk.
        EXPECT_THAT(Files("in"), UnorderedElementsAre("1.pdf", "2.pdf"));
        EXPECT_THAT(Files("index"), ElementsAre("in/a.xml")) << goodSyncs;
        engine.documents = 0;
        engine.Look();
        EXPECT_EQ(engine.documents, 2);
        EXPECT_THAT(Files("in"), IsEmpty());
        EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf"));
        EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
        // The next round uses the same name and expects a.xml to be the one index file.
        fs::remove(m_home / "index/out/a.xml");
    }
}

TEST_F(BatchEngine, WaitsForAnOutputFolderThatTakesNoFiles) {
    Xml().SetDocsInBatchSubdir(true);
    // Lacks inodes and not bytes: looking at the free space alone would not reveal that no file or
    // subfolder can be created.
    const lab::FullDisk disk(m_home / "out", lab::FullDisk::Inodes);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/7/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    engine.Look();
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::DiskFull)));
    EXPECT_THAT(Files("in"), ElementsAre("7/1.pdf"));
    disk.makeRoom();
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("7/1.pdf"));
    EXPECT_THAT(Files("error"), IsEmpty());

    // No reason to wait when a document is missing, though the output folder has no place for it yet.
    Write("index/in/b.xml", XmlIndex({"1"}, "8"));
    // Batch 8 looks for in/8/1.pdf, which doesn't exist. With no patience its index goes to error
    // at once.
    engine.Look();
    EXPECT_THAT(Files("index"), UnorderedElementsAre("out/a.xml", "error/b.xml"));
}

// Else it would sign them again and again, and find only then that the second copy doesn't fit.
TEST_F(BatchEngine, WaitsForRoomForAllThatIsWritten) {
    const lab::FullDisk disk(m_home / "out");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    disk.makeRoom();
    // Lies on the same disk as the output folder, so a backup and a signed copy share its space.
    fs::create_directory(m_home / "out/backup");
    Write("in/1.pdf", lab::onePagePdf(std::string(2'000'000, 'x')));
    Write("index/in/a.xml", XmlIndex({"1"}));
    // Each round needs more room than the bare signed copy: the first for the validation data
    // added to the PDF, the second for the backup on the same disk. Neither may be found out by
    // trying.
    for (const bool addsProof : {true, false}) {
        auto& settings = Xml();
        settings.SetEnableBackup(!addsProof);
        settings.SetDocBkupDir((m_home / "out/backup").string());
        Settings(*m_core).GetPDFSignatureAttributes()->SetAddDSSInfos(addsProof);
        Stepped<CCaptureXmlEngine> engine;
        Start(engine);
        engine.Look();
        EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::DiskFull)));
        // Zero shows that the room was reckoned before signing and not noticed when writing
        // failed.
        EXPECT_EQ(engine.documents, 0);
    }
}

// It was killed while it filed its batch; in the meantime documents were filed by others, or replaced.
TEST_F(BatchEngine, AnotherServerFinishesWhatIsStillTheSame) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"waits", "placed", "replaced", "rejected", "corrected"});
    Write("index/in/a.xml", XmlIndex({"waits"}));
    Batch batch;
    batch.index = m_home / "index/in/a.xml";
    batch.usedIndex.facts = platform::fileFacts(batch.index);
    batch.stored = true;
    batch.placed = 1;
    for (const std::string name :
         {"placed", "waits", "replaced", "filed", "rejected", "corrected", "missing"}) {
        // Asked before the document is added, so the first four are delivered and the last three
        // keep the fate a new entry has.
        const bool isRejected = batch.documents.size() >= 4;
        BatchDocument& document = batch.documents.emplace_back(m_home / "in" / (name + ".pdf"));
        // There is no file named filed or missing at this moment, so the record can't know them by
        // their facts. A file that turns up later under the name missing must therefore count as a
        // different one.
        document.used.facts = platform::fileFacts(document.file);
        if (isRejected) continue;
        document.fate = BatchDocument::Delivered;
        StagedDocument& output = document.outputs.emplace_back();
        output.isPromised = true;
        output.copy = m_home / "out" / ("." + name + ".processing");
        output.source = document.file.string();
        output.target = (m_home / "out" / document.file.filename()).string();
        // The first document was moved to its target before the server was killed, which is what
        // placed = 1 says, so it has no copy left.
        if (name != "placed") Write("out/." + name + ".processing", "old copy");
    }
    const fs::path record = batch_record::NewIn(m_home / "index/in");
    ASSERT_TRUE(batch_record::Write(record, batch));
    // It was just being deleted.
    const std::string inode = std::to_string(platform::fileFacts(m_home / "in/placed.pdf")->inode);
    const fs::path hidden = m_home / "in" / (".placed.pdf." + inode + ".removed");
    fs::rename(m_home / "in/placed.pdf", hidden);
    for (const std::string name : {"replaced", "corrected", "missing"}) Write("in/" + name + ".pdf", "newer");
    for (const std::string name : {"placed", "replaced", "filed"})
        Write("out/" + name + ".pdf", "of another server");
    engine.Look();
    // The three sources that are newer than the record stay, whatever the old batch had in mind
    // for them. The unchanged rejected.pdf goes to error. The waiting copy of waits.pdf gets its
    // place, while filed.pdf and replaced.pdf find their targets taken and leave the files of the
    // other server alone.
    EXPECT_THAT(Files("in"), UnorderedElementsAre("replaced.pdf", "corrected.pdf", "missing.pdf"));
    EXPECT_FALSE(fs::exists(hidden));
    EXPECT_THAT(Files("error"), ElementsAre("rejected.pdf"));
    EXPECT_THAT(Files("out"), UnorderedElementsAre("waits.pdf", "placed.pdf", "replaced.pdf", "filed.pdf"));
    EXPECT_EQ(Text("out/waits.pdf"), "old copy");
    EXPECT_EQ(Text("out/filed.pdf"), "of another server");
    EXPECT_EQ(Text("out/replaced.pdf"), "of another server");
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));

    // Killed when only its record was left. A newer batch has the names by now.
    Write("index/in/a.xml", XmlIndex({"later"}));
    Write("index/in/a.dtd", "newer");
    ASSERT_TRUE(batch_record::Write(record, batch));
    // The new index names a document that isn't there. Without patience it would go to error for
    // that reason, and the check could not tell whether the old record had moved it. The record
    // itself must be gone, as Files would list it.
    engine.Look(std::chrono::seconds(9));
    EXPECT_THAT(Files("index"), UnorderedElementsAre("in/a.xml", "in/a.dtd", "out/a.xml"));
    fs::remove(m_home / "index/in/a.dtd");

    // Of a server with other folders for documents.
    WritePdfs("", {"theirs"});
    Write("index/in/a.xml", XmlIndex({"theirs"}));
    // Makes the record fit the present index, so that the folder of the document is the one thing
    // wrong with it.
    batch.usedIndex.facts = platform::fileFacts(batch.index);
    batch.documents.clear();
    batch.documents.emplace_back(m_home / "theirs.pdf").used.facts =
        platform::fileFacts(m_home / "theirs.pdf");
    ASSERT_TRUE(batch_record::Write(record, batch));
    engine.Look();
    EXPECT_TRUE(fs::exists(m_home / "theirs.pdf"));
    // Read as an ordinary batch, this index would go to error, because in/theirs.pdf doesn't
    // exist. That it stays shows that the batch is left to the server it belongs to.
    EXPECT_TRUE(fs::exists(batch.index));
}

// Somebody backs the folder up, or opens it to colleagues, before the next server starts.
TEST_F(BatchEngine, InterruptedBatchIsFinishedThoughItsIndexWasTouched) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"placed", "waits"});
    Write("index/in/a.xml", XmlIndex({"filed", "placed", "waits"}));
    Batch batch;
    batch.index = m_home / "index/in/a.xml";
    batch.usedIndex.facts = platform::fileFacts(batch.index);
    batch.stored = true;
    // Two documents have their places, but the source of the second, placed.pdf, is still in the
    // input folder and has to be cleared away. The third waits as a hidden copy.
    batch.placed = 2;
    for (const std::string name : {"filed", "placed", "waits"}) {
        BatchDocument& document = batch.documents.emplace_back(m_home / "in" / (name + ".pdf"));
        document.used.facts = platform::fileFacts(document.file);
        document.fate = BatchDocument::Delivered;
        StagedDocument& output = document.outputs.emplace_back();
        output.isPromised = true;
        output.copy = m_home / "out" / ("." + name + ".processing");
        output.target = (m_home / "out" / document.file.filename()).string();
        Write("out/" + (name == "waits" ? ".waits.processing" : name + ".pdf"), "signed");
    }
    ASSERT_TRUE(batch_record::Write(batch_record::NewIn(m_home / "index/in"), batch));
    // Changes the mode and with it the time of the last status change, but neither inode, size nor
    // time of modification. The record has to be recognised by what stays the same.
    ASSERT_EQ(::chmod(batch.index.c_str(), 0664), 0);
    engine.Look();
    EXPECT_THAT(Files("in"), IsEmpty());
    EXPECT_THAT(Files("error"), IsEmpty());
    EXPECT_THAT(Files("out"), UnorderedElementsAre("filed.pdf", "placed.pdf", "waits.pdf"));
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
}

// Somebody deletes the lock, or a backup sets its times back, while documents are signed.
TEST_F(BatchEngine, SignsOnceWhateverBecomesOfItsLock) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    const fs::path file = m_home / "index/in" / lock;
    // Deleting takes the lock file away from under the engine, and chmod changes its status time
    // without touching its content. In neither case does anybody else hold a lock.
    const std::function<void()> cases[] = {[&] { fs::remove(file); }, [&] { ::chmod(file.c_str(), 0600); }};
    for (const auto& change : cases) {
        engine.documents = 0;
        WritePdfs("in/", {"1"});
        Write("index/in/a.xml", XmlIndex({"1"}));
        engine.onDocument = [&](int) { change(); };
        engine.Look();
        EXPECT_EQ(engine.documents, 1);
        EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
    }
    // Then another server may have begun with the same batch, and files it.
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    // Declared outside the hook so that the descriptor stays open, and the lock held, when the
    // hook has returned. Closing it would release the lock during the scan.
    platform::Descriptor other;
    engine.onDocument = [&](int) {
        fs::remove(file);
        // The old file was deleted, so this creates a new one with another inode. A lock held on
        // the old one doesn't stand in its way, and two servers could then both think they own the
        // folder.
        other = platform::Descriptor(file.c_str(), O_RDWR | O_CREAT, 0600);
        ASSERT_EQ(::flock(other, LOCK_EX), 0);
    };
    engine.Look();
    // The engine notices that the lock is now another's and steps back: source and index stay for
    // the other server. The a.xml in out is from the rounds before.
    EXPECT_THAT(Files("in"), ElementsAre("1.pdf"));
    EXPECT_THAT(Files("index"), UnorderedElementsAre("in/a.xml", "out/a.xml"));
}

// Documents go in and out through one folder, where people keep working on them.
TEST_F(BatchEngine, WhatWasReplacedOrDeletedDuringSigningDoesNotComeBack) {
    Xml().SetDocOutDir((m_home / "in").string());
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1", "2"});
    Write("index/in/a.xml", XmlIndex({"1", "2"}));
    engine.onDocument = [&](int number) {
        // Written elsewhere and moved in by a rename, so the path switches to another complete
        // file in one step, as many programs do when they save.
        if (number == 1) WritePdfs("new/", {"newer"});
        if (number == 1) fs::rename(m_home / "new/newer.pdf", m_home / "in/1.pdf");
    };
    engine.Look();
    EXPECT_EQ(Text("in/1.pdf"), lab::onePagePdf("newer"));
    EXPECT_THAT(Files("error"), IsEmpty());
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::DocumentLocked)));
    engine.Look();
    // A signature is appended to a PDF, so the signed file begins with the bytes of the unsigned
    // one. This shows that the newer document was signed and not the older.
    EXPECT_TRUE(Text("in/1.pdf").starts_with(lab::onePagePdf("newer")));
    EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "in/1.pdf"));
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));

    engine.documents = 0;
    Write("index/in/b.xml", XmlIndex({"1", "2"}));
    engine.onDocument = [&](int number) {
        if (number == 1) fs::remove(m_home / "in/1.pdf");
    };
    engine.Look();
    // In the first scan the document vanishes while the batch is open, in the second it is missing
    // from the start and the batch is rejected. The signed copy of the deleted file must not
    // appear in the folder at any of these steps.
    engine.Look();
    EXPECT_THAT(Files("in"), IsEmpty());
    EXPECT_THAT(Files("error"), ElementsAre("2.pdf"));  // as if it had been missing from the beginning
    EXPECT_THAT(Files("index"), UnorderedElementsAre("out/a.xml", "error/b.xml"));
}

TEST_F(BatchEngine, WaitsAsLongAsDocumentsArrive) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    Write("index/in/a.xml", XmlIndex({"1", "2", "3", "4"}));
    // The arrivals take 4 times 0.5 seconds, 2 seconds in all and longer than the patience of 1
    // second. The batch survives only if the wait starts anew with each document that arrives.
    for (const char* name : {"1", "2", "3", "4"}) {
        engine.Look(std::chrono::seconds(1));
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        WritePdfs("in/", {name});
    }
    engine.Look(std::chrono::seconds(1));
    EXPECT_EQ(Files("out").size(), 4u);
}

TEST_F(BatchEngine, DocumentThatIsNamedOftenIsSignedOnce) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1", "2"});
    Write("index/in/a.xml", XmlIndex({"1", "2", "1", "1"}));
    engine.Look();
    // The name 1 stands in the index three times. Signing it again would raise the count, and its
    // second copy would meet the first in the output folder.
    EXPECT_EQ(engine.documents, 2);
    EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf"));
}

// Whoever may open the folder can do that.
TEST_F(BatchEngine, LockOnTheIndexFolderStopsNothing) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    const platform::Descriptor folder((m_home / "index/in").c_str(), O_RDONLY | O_DIRECTORY);
    // The lock lies on the folder itself, while servers agree through a lock file within it. The
    // descriptor stays open to the end, so the lock is held during the whole scan.
    ASSERT_EQ(::flock(folder, LOCK_EX), 0);
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("1.pdf"));
}

// Such as a backup of what somebody has handed in: it belongs to us, and nobody else may write to it.
TEST_F(BatchEngine, RecordThatNoServerHasSealedDoesNotCount) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    // Puts a zero byte after each text, which separates the fields of a record.
    const auto fields = [](const auto&... texts) { return ((std::string(texts) + '\0') + ...); };
    const auto facts = [&](const fs::path& file) {
        const auto now = *platform::fileFacts(file);
        return fields(std::to_string(now.inode), std::to_string(now.size),
                      std::to_string(now.modifiedNanoseconds));
    };
    const fs::path index = m_home / "index/in/a.xml", document = m_home / "in/1.pdf";
    const fs::path record = m_home / "index/in/.a.xml.unfinished";
    // The paths and facts are those of the real files, so the contents give no reason to doubt the
    // record. If it were believed, the document would be treated as if it had been dealt with
    // already.
    const std::string forged = fields(index.string()) + facts(index) + fields("7", "1", "1", "-1", "1") +
                               fields(document.string(), "d") + facts(document) + fields("1", "0");
    ASSERT_TRUE(platform::writeFile(record, platform::bytesOf(forged), 0640));
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("1.pdf"));
    // The document is signed as usual, and the foreign record is neither followed nor cleared
    // away.
    EXPECT_THAT(Files("index"), UnorderedElementsAre("in/.a.xml.unfinished", "out/a.xml"));

    // Or it has no end.
    fs::resize_file(record, uintmax_t(1) << 42);
    WritePdfs("in/", {"2"});
    Write("index/in/a.xml", XmlIndex({"2"}));
    // The record now claims 2 to the power of 42 bytes, 4 TiB, of which hardly any take up space.
    // Reading it whole would exhaust the memory, so the scan must limit what it reads.
    engine.Look();
    EXPECT_TRUE(fs::exists(m_home / "out/2.pdf"));
}

// It is in its place almost at once after the last look at its source.
TEST_F(BatchEngine, NewerDocumentStaysAlsoWhileItsBatchIsFiled) {
    struct : Recorder {
        std::function<void()> onFiling;
        // The message marks the moment at which signing is over and filing begins, later than
        // onDocument can reach. It is handled within the call that logs it, so the files change
        // before the engine goes on.
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
            if (message == CMsg::Format(msg::BatchFiling, wxString("7"))) onFiling();
        }
    } watcher;
    // In the first round output and input are one folder, so the signed file would take the very
    // name that the newer document has.
    for (const char* output : {"in", "out"}) {
        Xml().SetDocOutDir((m_home / output).string());
        Stepped<CCaptureXmlEngine> engine;
        Start(engine);
        m_core->RegisterEventLogger(&watcher);
        WritePdfs("in/", {"1", "2"});
        Write("index/in/a.xml", XmlIndex({"1", "2"}));
        watcher.onFiling = [&] {
            fs::remove(m_home / "in/1.pdf");
            Write("in/1.pdf", "newer");
        };
        engine.Look();
        EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::DocumentOfNoBatch)));
        EXPECT_EQ(Text("in/1.pdf"), "newer");
        EXPECT_TRUE(lab::pdfSignaturesValid(m_home / output / "2.pdf"));
        // The signed copy belongs to a document that no longer exists. It is dropped, while 2.pdf
        // and the index go their way.
        EXPECT_FALSE(fs::exists(m_home / "out/1.pdf"));
        EXPECT_THAT(Files("error"), IsEmpty());
        EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
        fs::remove(m_home / "index/out/a.xml");
        // On some network shares a file's time changes once more by itself.
        WritePdfs("in/", {"3"});
        Write("index/in/a.xml", XmlIndex({"3"}));
        // Moves just the time of modification, 3 seconds ahead, and leaves the content alone.
        // Neither the document nor the index may count as replaced because of that.
        watcher.onFiling = [&] {
            for (const char* file : {"in/3.pdf", "index/in/a.xml"})
                fs::last_write_time(m_home / file,
                                    fs::file_time_type::clock::now() + std::chrono::seconds(3));
        };
        engine.Look();
        engine.Look();  // in one folder it takes a second one
        EXPECT_TRUE(lab::pdfSignaturesValid(m_home / output / "3.pdf"));
        // With one folder the signed file stands under the name of its source. With two, the
        // source has to be gone.
        EXPECT_EQ(fs::exists(m_home / "in/3.pdf"), output == std::string("in"));
        EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
        fs::remove(m_home / "index/out/a.xml");
        // The core was given the address of a local object, so it has to be taken out before that
        // object goes out of scope.
        m_core->UnregisterEventLogger(&watcher);
    }
}

TEST_F(BatchEngine, KofaxIndexKeepsWhatIsNotComplete) {
    auto& settings = Kofax();
    Stepped<CKofaxEngine> engine;
    settings.SetIdxPriority(0);
    Start(engine);
    WritePdfs("in/", {"1", "2", "3", "4", "5"});
    const std::string invalid = "\"Class\",\"no document\"";
    // "One" and "ONE" are one batch, and the size in its first entry counts: 2 documents, so it is
    // complete in spite of the 9. Batch "two" has one of its two entries and has to stay, as does
    // the line that is no entry. The class leads upwards and holds an ä in Windows-1252; it is
    // shown in the message and not used as a path.
    Write("index/in/a.TXT", KofaxEntry("One", 2, "1", "../../Cl\xE4ss") + KofaxEntry("two", 2, "3") + "\r" +
                                invalid + "\r\n\r\n" + KofaxEntry("ONE", 9, "2"));
    engine.Look();
    EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf"));
    // Looks at the messages without taking them, because the next check needs the same list.
    EXPECT_THAT(m_events.messages, Contains(CMsg::Text(msg::BadIndexFile)));
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::BatchFound, wxString("One"),
                                                       wxString::FromUTF8("../../Cläss"), 2)));
    const std::string rest = Text("index/in/a.TXT");
    engine.Look();
    EXPECT_THAT(m_events.Take(), IsEmpty());  // told already
    EXPECT_THAT(rest, testing::EndsWith("\n" + invalid + "\n"));
    // What stays is written anew with the engine's own labels in place of the fillers, and the
    // second field now repeats the class. Entries in this form have to be readable again, as the
    // next step shows.
    EXPECT_THAT(rest,
                testing::StartsWith("\"Class\",\"Class\",\"{Dokument-ID}\",\"3\",\"{Stapelerstellungszeit}\","
                                    "\"9:00\",\"{Stapelerstellungsdatum}\",\"1.2.\",\"{Stapelname}\",\"two\","
                                    "\"{Name der Bedienungsperson}\",\"Jo\",\"{Dokumentenklassenname}\","
                                    "\"invoice\",\"{Stapelgroesse}\",\"2\",\""));
    EXPECT_EQ(Files("index/out").size(), 1u);
    EXPECT_EQ(Text("index/backup/a.TXT"), Text("index/out/" + Files("index/out").front()));

    // Completes the batch that waited, across two scans and with its name in different case. The
    // line that can't be read is all that remains.
    Write("index/in/a.TXT", rest + KofaxEntry("Two", 2, "4"));
    engine.Look();
    EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf", "3.pdf", "4.pdf"));
    EXPECT_EQ(Text("index/in/a.TXT"), invalid + "\n");

    // The same batch name once more, and an entry of which the rest is still to come.
    WritePdfs("in/", {"6", "7", "8"});
    const std::string last = KofaxEntry("Four", 1, "8");
    // Two complete batches of one document each share a name and must not be merged. The third
    // entry is cut after 50 characters and has to be kept to the letter, or the rest added below
    // would not fit.
    Write("index/in/a.TXT", KofaxEntry("Four", 1, "6") + KofaxEntry("Four", 1, "7") + last.substr(0, 50));
    engine.Look();
    EXPECT_THAT(Files("in"), UnorderedElementsAre("5.pdf", "8.pdf"));
    Write("index/in/a.TXT", Text("index/in/a.TXT") + last.substr(50));
    engine.Look();
    EXPECT_THAT(Files("in"), ElementsAre("5.pdf"));
    const size_t before = Files("index/out").size();

    // Spooled by a server that was killed before it could take it out of the index, or just afterwards.
    WritePdfs("in/", {"9"});
    Write("index/in/b.txt", KofaxEntry("Three", 1, "5"));
    const auto facts = *platform::fileFacts(m_home / "index/in/b.txt");
    const std::string inode = std::to_string(facts.inode), created = std::to_string(facts.created);
    // The ending names the index from which the batch was taken, by inode and time of creation.
    // The entry itself holds a single document, so the batch is complete.
    const auto spool = [&](const std::string& ending, const char* name) {
        Write("index/spool/.before" + ending + ".txt." + ending + ".spooled", KofaxEntry("Three", 1, name));
    };
    // Belongs to b.txt, which still holds the same entry. It must be filed from the spool folder
    // and taken out of the index, not filed twice.
    spool(inode + "-" + created, "5");
    // Has the inode of b.txt but another time of creation, so it comes from an index that is gone
    // and whose inode was used again. Its batch has to be finished without touching b.txt.
    spool(inode + "-1", "9");
    // On SMB the index is hidden while the rest of it takes its place.
    fs::rename(m_home / "index/in/b.txt", platform::hiddenName(m_home / "index/in/b.txt", facts.inode));
    // Older versions have left it so after its documents were signed.
    WritePdfs("in/", {"10"});
    Write("index/in/c.txt", KofaxEntry("Five", 1, "10"));
    const uint64_t old = platform::fileFacts(m_home / "index/in/c.txt")->inode;
    fs::rename(m_home / "index/in/c.txt", platform::hiddenName(m_home / "index/in/c.txt", old));
    engine.Look();
    // The hidden c.txt is left as it is and its document isn't signed once more. Removing both
    // confirms that they are still there and clears them for the checks below.
    EXPECT_TRUE(fs::remove(platform::hiddenName(m_home / "index/in/c.txt", old)));
    EXPECT_TRUE(fs::remove(m_home / "in/10.pdf"));
    EXPECT_FALSE(fs::exists(platform::hiddenName(m_home / "index/in/b.txt", facts.inode)));
    EXPECT_THAT(Files("index/spool"), IsEmpty());
    // One for document 5 and one for document 9. A third would mean that the entry in b.txt had
    // been used in addition to its spooled twin.
    EXPECT_EQ(Files("index/out").size(), before + 2);
    EXPECT_THAT(Files("index/error"), IsEmpty());
    EXPECT_THAT(Files("in"), IsEmpty());
}

// Its share has gone away while it was replaced.
TEST_F(BatchEngine, KofaxIndexThatStaysHiddenComesBack) {
    Kofax().SetIdxPriority(0);
    Stepped<CKofaxEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1"});
    const fs::path index = m_home / "index/in/a.txt";
    Write("index/in/a.txt", KofaxEntry("One", 1, "1"));
    // Stretches each sync, which gives the second thread time to act while the index is being
    // replaced.
    lab::millisecondsForSync = 300;
    // The count is read before the thread starts, so a sync during the scan can't be missed. As
    // soon as it changes, the index is given its hidden name, just as if the exchange had been cut
    // off halfway.
    std::thread away([&, before = int(lab::syncs)] {
        while (lab::syncs == before) std::this_thread::yield();
        fs::rename(index, platform::hiddenName(index, platform::fileFacts(index)->inode));
    });
    engine.Look();
    away.join();
    // Applies to the whole process, so it has to be set back before other tests run.
    lab::millisecondsForSync = 0;
    engine.Look();
    EXPECT_THAT(Files("out"), ElementsAre("1.pdf"));
}

TEST_F(BatchEngine, KofaxIndexWaitsForRoomInTheSpoolFolder) {
    Kofax().SetIdxPriority(0);
    const lab::FullDisk disk(m_home / "index/spool");
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    Stepped<CKofaxEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1", "2"});
    Write("index/in/a.txt", KofaxEntry("One", 1, "1") + "\n" + KofaxEntry("Two", 1, "2"));
    engine.Look();
    engine.Look();
    // Both scans fail for lack of room and one message comes of it. The index has to keep both
    // entries meanwhile, as they are needed once there is room.
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::IndexNotSpooled)));
    disk.makeRoom();
    engine.Look();
    EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf"));
}

TEST_F(BatchEngine, KofaxIndexThatCannotBeUsedIsToldAndReadOnce) {
    Kofax().SetIdxPriority(0);
    Stepped<CKofaxEngine> engine;
    Start(engine);
    // The batch would need 999 documents and so never becomes complete, and its first entry has a
    // class name of 1 MiB. The other text is 4 MiB of lines that are no entries.
    std::string invalid, longer = KofaxEntry("One", 999, "1", std::string(1 << 20, 'c'));
    while (invalid.size() < 4 << 20) invalid += "x,y\n";
    for (int i = 0; i < 100; ++i)
        longer += "\n" + KofaxEntry("One", 999, "2");  // repeats what the first says
    Write("index/in/a.txt", invalid);
    Write("index/in/b.txt", longer);
    // Both files are one byte above the limit. They are enlarged without being written, so they
    // cost neither time nor space.
    for (const char* name : {"index/in/c.txt", "index/spool/d.txt"}) {
        Write(name, "");
        fs::resize_file(m_home / name, KofaxIndex::mostBytes + 1);
    }
    engine.Look();
    const wxString told = CMsg::Text(msg::BadIndexFile);
    EXPECT_THAT(m_events.Take(), ElementsAre(told, told, told, told));
    const auto bytesRead = [] {
        const auto counters = platform::readFile("/proc/self/io").value();
        // The counter is on the first line, "rchar: 123". The size of the literal is 7, since it
        // includes the zero at its end, and that skips the six characters and the blank. The
        // number ends at the line break.
        return std::stoull(std::string(platform::textOf(counters).substr(sizeof "rchar:")));
    };
    const auto before = bytesRead();
    engine.Look();
    // The files that stayed hold more than 5 MiB. Less than 1 MiB read shows that unchanged ones
    // are recognised without reading them again.
    EXPECT_LT(bytesRead() - before, 1u << 20);
    EXPECT_THAT(m_events.Take(), IsEmpty());
    EXPECT_THAT(Files("index"), UnorderedElementsAre("in/a.txt", "in/b.txt", "in/c.txt", "error/d.txt"));

    Write("index/spool/e.txt", KofaxEntry("One", 1, "../1"));
    engine.Look();
    // The message shows the path as the index has it, with the step upwards still in it.
    const wxString outside = (m_home / "in/../1.pdf").string();
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Format(msg::IndexNamesOtherFolder, outside), told));
}

TEST_F(BatchEngine, KofaxIndexStaysWholeAfterAStop) {
    Kofax();
    struct : Recorder {
        std::function<void()> onEvent;
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString&) override {
            onEvent();
        }
    } watcher;
    Stepped<CKofaxEngine> engine;
    Start(engine);
    // The first event of any kind stops the engine, from within the scan itself.
    watcher.onEvent = [&] { engine.Stop(); };
    m_core->RegisterEventLogger(&watcher);
    for (const char* name : {"1", "2"})
        Write("index/in/" + std::string(name) + ".txt", KofaxEntry(name, 1, name));
    engine.Look();
    m_core->UnregisterEventLogger(&watcher);
    // The batch taken out before the stop waits in the spool folder. The second index hasn't been
    // touched and still has its entry to the letter.
    EXPECT_EQ(Files("index/spool").size(), 1u);
    EXPECT_EQ(Text("index/in/2.txt"), KofaxEntry("2", 1, "2"));
}

TEST_F(BatchEngine, KodakBatchTakesNothingForeign) {
    // With strategy 0 one bad document takes the whole batch to error, with 1 the good ones are
    // still delivered. The rules about foreign files have to hold for both.
    for (const bool rejectsBatch : {true, false}) {
        auto& settings = Kodak();
        settings.SetErrorStrategy(rejectsBatch ? 0 : 1);
        uid_t owner = ::geteuid();  // of the batch file
        mode_t mode = 0644;
        const auto look = [&](const std::string& name, const fs::path& location) {
            Stepped<CKodakEngine> engine;
            Start(engine);
            const fs::path index = m_home / "in/batch.xml";
            Write("in/batch.xml", KodakIndex(name, location));
            // A group of -1 leaves the group unchanged. Changing the owner to somebody else takes
            // root, and for the present owner it changes nothing.
            EXPECT_TRUE(::chown(index.c_str(), owner, gid_t(-1)) == 0 && ::chmod(index.c_str(), mode) == 0);
            engine.Look();
            const bool stopped = engine.GetState() == EngineStopped;
            fs::remove(index);
            return stopped;
        };
        Write("out/older.txt", "of yesterday");
        Write("older.txt", "beside the folders");
        // The name of the batch is mere text. Even empty or "..", which as a path would lead out
        // of the output folder, it leaves the target at B, the folder in which the documents lie.
        for (const char* name : {"", "..", "B"}) {
            WritePdfs("in/B/", {"1"});
            WritePdfs("in/B/sub/", {"2"});
            Write("in/B/3.pdf", "broken");
            Write("out/B/older.pdf", "of yesterday");
            look(name, m_home / "in/B");
            EXPECT_TRUE(IsEmptied("in"));
            // The broken 3.pdf decides: either the good documents go to error with it, or they are
            // signed and keep their subfolder.
            EXPECT_EQ(fs::exists(m_home / "error/B/1.pdf"), rejectsBatch);
            EXPECT_EQ(fs::exists(m_home / "out/B/sub/2.pdf"), !rejectsBatch);
            EXPECT_EQ(Text("out/B/older.pdf"), "of yesterday");
            EXPECT_EQ(Text("out/older.txt"), "of yesterday");
        }
        // "in" is no beginning of "in2".
        WritePdfs("in2/", {"4"});
        WritePdfs("in/C/", {"5"});
        m_events.Take();
        // The input folder itself, a detour to it and the folder above it. None is a subfolder for
        // one batch, and taking "in" would sweep up in/C as well.
        for (const char* location : {"in", "in/../in", "."}) {
            look("x", m_home / location);
            EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::IndexNamesOtherFolder,
                                                               wxString((m_home / location).string()))));
        }
        look("x", "D:\\scans\\B");  // told as it was written
        EXPECT_THAT(m_events.Take(),
                    Contains(CMsg::Format(msg::IndexNamesOtherFolder, wxString("D:\\scans\\B"))));
        EXPECT_TRUE(fs::exists(m_home / "in/C/5.pdf"));
        // A colleague may have written into a file of ours.
        look("x", m_home / "in2");
        EXPECT_TRUE(fs::exists(m_home / "in2/4.pdf"));
        EXPECT_THAT(Files("backup"), Not(Contains("4.pdf")));
        if (::geteuid() == 0) {
            // Uses the user and group with number 1, so the files belong to somebody other than
            // this process.
            const auto give = [&](const char* name) { ASSERT_EQ(::chown((m_home / name).c_str(), 1, 1), 0); };
            WritePdfs("in2/", {"secret"});
            give("in2");
            give("in2/4.pdf");
            owner = 1;
            mode = 0664;  // or into one of his
            look("x", m_home / "in2");
            EXPECT_TRUE(fs::exists(m_home / "in2/4.pdf"));
            mode = 0644;
            look("x", m_home / "in2");
            // With mode 0644 nobody but the owner could have written the batch file, so it may
            // reach his own files even outside the input folder. The document secret.pdf lies
            // beside them but isn't his: with strategy 0 it keeps the whole batch where it is,
            // with 1 just 4.pdf goes out.
            EXPECT_EQ(fs::exists(m_home / "in2/4.pdf"), rejectsBatch);
            EXPECT_EQ(fs::exists(m_home / "out/4.pdf"), !rejectsBatch);
            EXPECT_TRUE(fs::exists(m_home / "in2/secret.pdf"));
            EXPECT_THAT(Files("backup"), Not(Contains("secret.pdf")));
        }
        // The second strategy starts with empty folders again. This also takes away files that
        // were given to the other user.
        for (const char* folder : {"in", "in2", "out", "error"}) {
            fs::remove_all(m_home / folder);
            fs::create_directory(m_home / folder);
        }
        EXPECT_EQ(Text("older.txt"), "beside the folders");
    }
}

TEST_F(BatchEngine, KodakOperatorIsToldOnceWhatStays) {
    Kodak().SetErrorStrategy(1);
    Stepped<CKodakEngine> engine;
    Start(engine);
    Write("in/b.xml", KodakIndex("B", "D:\\scans"));
    // The wrong folder is told in the first scan and not repeated in the second. With the patience
    // at 0 the batch file is given up, which is the second message.
    for (const int patience : {600, 600, 0}) engine.Look(std::chrono::seconds(patience));
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Format(msg::IndexNamesOtherFolder, wxString("D:\\scans")),
                                             CMsg::Text(msg::BadIndexFile)));

    // It leaves as soon as there is room for it.
    fs::remove(m_home / "error/b.xml");
    if (const lab::FullDisk disk(m_home / "error"); disk) {
        Write("in/b.xml", KodakIndex("B", "D:\\scans"));
        engine.Look();
        EXPECT_TRUE(fs::exists(m_home / "in/b.xml"));
        disk.makeRoom();
        engine.Look();
        EXPECT_TRUE(fs::exists(m_home / "error/b.xml"));
        m_events.Take();
    }

    WritePdfs("in/B/", {"1"});
    Write("in/b.xml", KodakIndex("B", m_home / "in/B"));
    // The file arrives in the folder of the batch after its documents were gathered. It is neither
    // signed nor deleted with the folder but named in a message.
    engine.onDocument = [&](int) { Write("in/B/late.pdf", "late"); };
    engine.Look();
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::DocumentOfNoBatch)));
    EXPECT_THAT(Files("in"), ElementsAre("B/late.pdf"));
}

TEST_F(BatchEngine, KodakBatchFileThatWasCutShortWaits) {
    Kodak();
    Stepped<CKodakEngine> engine;
    Start(engine);
    WritePdfs("in/B1/", {"1"});
    // The quote at the end is missing, so the value may go on: B1 could be the beginning of B12.
    // As in/B1 exists, using the cut value would take the documents of another batch.
    const std::string description = "name = \"Batch Location\" value = \"" + (m_home / "in/B1").string();
    Write("in/b.xml", description);  // "…2"
    engine.Look();
    engine.Look();
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::IndexIncomplete)));
    EXPECT_THAT(Files("in"), UnorderedElementsAre("B1/1.pdf", "b.xml"));
    Write("in/b.xml", description + "\"");
    engine.Look();
    EXPECT_THAT(Files("out"), UnorderedElementsAre("B1/1.pdf", "b.xml"));
}

// XML files are only moved here, text files get a signature beside them.
TEST_F(BatchEngine, EachKindGoesItsWayWithTheBatch) {
    Kodak();
    Stepped<CKodakEngine> engine;
    Start(engine);
    const auto look = [&] {
        // Both documents are sound, so whatever goes wrong in the later rounds comes from the file
        // added there.
        Write("in/B/order.xml", "<order/>");
        Write("in/B/letter.txt", "Dear");
        Write("in/b.xml", KodakIndex("B", m_home / "in/B"));
        engine.Look();
        EXPECT_TRUE(IsEmptied("in"));
    };
    look();
    EXPECT_EQ(Text("out/B/order.xml"), "<order/>");
    EXPECT_TRUE(lab::cmsVerifies(m_home / "out/B/letter.txt.p7s", m_home / "out/B/letter.txt"));
    fs::remove_all(m_home / "out/B");

    Write("in/B/z.pdf", "broken");
    look();
    // The batch is rejected as one, including the XML file that needs no signature. Its output
    // folder isn't left behind either, not even empty.
    EXPECT_THAT(Files("error"), UnorderedElementsAre("B/order.xml", "B/letter.txt", "B/z.pdf", "b.xml"));
    EXPECT_FALSE(fs::exists(m_home / "out/B"));

    // This one would take the place of the other's signature.
    Write("in/B/letter.txt.p7s", "a document");
    // The signature of letter.txt would be called letter.txt.p7s, like this document. The batch is
    // rejected before one replaces the other; z.pdf has already left with the round before.
    look();
    EXPECT_EQ(Text("error/B/letter.txt.p7s"), "a document");
    EXPECT_FALSE(fs::exists(m_home / "out/B"));
}

TEST_F(BatchEngine, OperatorSeesSelectedDocuments) {
    auto& settings = Xml();
    settings.SetReviewEnabled(true);
    // With a probability of 0 chance picks nothing, so those shown are the first and the last of
    // the batch: 0 and 2 of three.
    settings.SetProbability(0);
    settings.SetReviewBeforeSign(true);
    settings.SetErrorStrategy(CKofaxXmlEngineDescriptor::REJECT_DOCUMENT);
    std::vector<int> seen;
    auto view = std::make_unique<Operator>([&](const ReviewRequest& request) {
        seen.push_back(request.index);
        return request.index != 0;
    });
    // The core owns the view from the next line on. The pointer stays valid as long as no other
    // view is set.
    Operator* person = view.get();
    m_core->SetView(std::move(view));
    const auto look = [&](auto& engine) {
        Start(engine);
        WritePdfs("in/", {"1", "2", "3"});
        Write("index/in/a.xml", XmlIndex({"1", "2", "3"}));
        engine.Look();
        // Returns the list and leaves it empty, so the next engine starts its own.
        return std::exchange(seen, {});
    };
    {
        Stepped<CCaptureXmlEngine> engine;
        EXPECT_THAT(look(engine), ElementsAre(0, 2));  // the last one, too, although the first was refused
        EXPECT_THAT(Files("out"), UnorderedElementsAre("2.pdf", "3.pdf"));
        EXPECT_THAT(Files("error"), ElementsAre("1.pdf"));
        EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::ReviewSelection, 2, 3, wxString("7"))));
    }
    // Where a refusal gives up the batch, the operator is asked: no, look again; no, sign it then.
    settings.SetErrorStrategy(CKofaxXmlEngineDescriptor::REJECT_BATCH);
    // Used from the back, two for each refusal. After the first: false, the batch isn't given up;
    // true, it is shown again. After the second: false again; false, it isn't shown a third time
    // and gets signed. So document 0 is seen twice and 2 once.
    person->answers = {false, false, true, false};
    Stepped<CCaptureXmlEngine> engine;
    EXPECT_THAT(look(engine), ElementsAre(0, 0, 2));
    EXPECT_THAT(Files("error"), ElementsAre("1.pdf"));
    // The first question is answered with yes. The batch is given up at once, the last document
    // isn't shown any more, and the others go to error with the first.
    person->answers = {true};
    Stepped<CCaptureXmlEngine> another;
    EXPECT_THAT(look(another), ElementsAre(0));
    EXPECT_THAT(Files("error"), Contains("3.pdf"));
}

TEST_F(BatchEngine, WhatChangesWhileTheOperatorLooksIsNotSigned) {
    auto& settings = Xml();
    settings.SetReviewEnabled(true);
    settings.SetProbability(100);
    settings.SetReviewBeforeSign(false);
    m_core->SetView(std::make_unique<Operator>([&](const ReviewRequest&) {
        // The text of the page stands in parentheses in the PDF. One digit is replaced by another
        // in place, so the file keeps its inode and its size and stays a readable PDF; just its
        // content and its times tell of the change.
        const size_t at = Text("in/1.pdf").find("(1)");
        std::fstream file(m_home / "in/1.pdf");
        file.seekp(std::streamoff(at)) << "(2)";
        return true;
    }));
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1"});
    Write("index/in/a.xml", XmlIndex({"1"}));
    engine.Look();
    EXPECT_THAT(Files("out"), IsEmpty());
}

// It was stopped while the batch waited for room.
TEST_F(BatchEngine, FinishesWhatAnOlderVersionHasBegun) {
    Xml();
    Stepped<CCaptureXmlEngine> engine;
    Start(engine);
    WritePdfs("in/", {"1", "2"});
    Write("index/in/a.xml", XmlIndex({"1", "2"}));
    NoteWriter note;
    // Adds the fields from left to right. The record has no names for them, so their order is all
    // that gives them a meaning.
    const auto add = [&](const auto&... fields) { (note.add(fields), ...); };
    const auto addFile = [&](const std::string& name) {
        // The view points into a temporary path, which lives until the end of this statement.
        note.add(std::string_view(fs::path(m_home / name).native()));
    };
    addFile("index/in/a.xml");
    const platform::FileFacts index = *platform::fileFacts(m_home / "index/in/a.xml");
    // The numbers are converted explicitly so that they all reach the writer in the same type.
    add(index, wxString("7"), int64_t(2), int64_t(1), int64_t(-1), int64_t(2));
    for (const std::string name : {"1.pdf", "2.pdf"}) {
        Write("out/." + name, "waits");
        addFile("in/" + name);
        add(std::string_view("d"), *platform::fileFacts(m_home / "in" / name), int64_t(1), int64_t(1));
        for (const char* file : {"out/.", "in/", "out/"}) addFile(file + name);
    }
    add(index.changedNanoseconds);
    // Written with writeNote, unlike the record that doesn't count above, which was stored as a
    // plain file.
    ASSERT_TRUE(platform::writeNote(batch_record::NewIn(m_home / "index/in"), note.text()));
    fs::remove(m_home / "out/.1.pdf");  // it didn't say whether such a copy had got its place
    engine.Look();
    EXPECT_THAT(Files("in"), IsEmpty());
    // Document 1 has no copy any more, but its source is still there, so it is signed again.
    // Document 2 gets the copy that waited, which its content proves.
    EXPECT_THAT(Files("out"), UnorderedElementsAre("1.pdf", "2.pdf"));
    EXPECT_EQ(Text("out/2.pdf"), "waits");
    EXPECT_THAT(Files("index"), ElementsAre("out/a.xml"));
}
