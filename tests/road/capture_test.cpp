// Batches of capture systems, handed to a running server. Whatever happens meanwhile, afterwards each
// document is in exactly one of the input, output and error folders.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <optional>
#include <random>
#include <thread>

#include "tests/lab/FullDisk.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using lab::Server;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

using Names = std::vector<std::string>;

std::string text(const fs::path& file) {
    const platform::Bytes content = lab::readFile(file);
    return {content.begin(), content.end()};
}

// The index file of a batch whose documents lie in `folder`.
using Index = std::string(const fs::path& folder, const std::string& batch, const Names& documents);

// The commented-out DOCUMENT is a trap: a reader that searches the text instead of parsing it
// would look for a document "no" that nobody dropped. The folder isn't used, as this index gives
// names and no paths.
std::string xmlIndex(const fs::path&, const std::string& batch, const Names& documents) {
    std::string entries;
    for (const std::string& name : documents)
        entries +=
            "<kfx:DOCUMENT DOCID=\"" + name + "\" DOCUMENTCLASSNAME=\"invoice\"><kfx:X/></kfx:DOCUMENT>\r\n";
    return "<?xml version=\"1.0\"?>\r\n<!-- <kfx:DOCUMENT DOCID=\"no\"/> "
           "-->\r\n<kfx:XMLRELEASE><kfx:KOFAXXML>"
           "<kfx:BATCHCLASS ID=\"" +
           batch + "\"><kfx:DOCUMENTS>\r\n" + entries +
           "</kfx:DOCUMENTS></kfx:BATCHCLASS></kfx:KOFAXXML></kfx:XMLRELEASE>\r\n";
}

// One line for each document, with labels and values in turn and the full path of the PDF at the
// end. The second field is a lone backslash in quotes, which a reader that takes it for an escape
// would join with the next field.
std::string textIndex(const fs::path& folder, const std::string& batch, const Names& documents) {
    std::string entries;
    for (const std::string& name : documents)
        entries += "\"Class\",\"\\\",\"{ID}\",\"" + name +
                   "\",\"{T}\",\"9:00\",\"{D}\",\"1.2.2026\",\"{B}\",\"" + batch +
                   "\",\"{O}\",\"Jo\",\"{C}\",\"invoice\",\"{S}\",\"" + std::to_string(documents.size()) +
                   "\",\"" + (folder / (name + ".pdf")).string() + "\"\r\n";
    return entries;
}

// Names only the folder, so the documents of the batch are whatever lies in it.
std::string batchFile(const fs::path& folder, const std::string& batch, const Names&) {
    const auto item = [](const std::string& name, const std::string& value) {
        return "  <item name = \"" + name + "\" value = \"" + value + "\" />\r\n";
    };
    return "<batch>\r\n" + item("Batch name", batch) + item("Output user ID", "Jo") +
           item("Batch Location", folder) + "</batch>\r\n";
}

struct CaptureSystem {
    const char* name;     // as the configuration has it
    const char* section;  // of the configuration
    const char *indexInput, *indexOutput, *indexError;
    const char* extension;
    bool hasFolders;  // each batch has one for its documents
    Index* index;
};

// The third system has its index files in the same folder as its documents. Therefore Indexes()
// leaves out PDFs, and Finishes() looks at both input folders.
const CaptureSystem systems[] = {
    {"KOFAX_XML", "kofax_xml", "index/in", "index/out", "index/error", ".XML", false, xmlIndex},
    {"KOFAX", "kofax", "index/in", "index/out", "index/error", ".Txt", false, textIndex},
    {"KODAK", "kodak", "in", "out", "error", ".xml", true, batchFile}};

// Each TEST_P runs once for each row of `systems`. The helpers take folders, extension and index
// format from GetParam(), so that the tests themselves hardly need to tell the systems apart.
class Capture : public testing::TestWithParam<CaptureSystem> {
protected:
    using Changes = std::vector<std::pair<std::string, std::string>>;

    static Changes Configuration(Changes more = {}) {
        std::string folders;
        for (const char* group : {"index", "documents"}) {
            // The index group gets folders such as @HOME@/index/in, the documents group @HOME@/in.
            const std::string base = std::string("@HOME@/") + (*group == 'i' ? "index/" : "");
            folders += std::string("<") + group + ">";
            for (const char* folder : {"in", "out", "error", "spool", "backup"})
                folders += std::string("<") + folder + ">" + base + folder + "</" + folder + ">";
            folders += std::string("</") + group + ">";
        }
        const std::string section = GetParam().section;
        Changes changes{{"FILESTORE", GetParam().name},
                        {"</configuration>", "<" + section + ">" + folders +
                                                 "<behaviour><errorstrategy>REJECT_BATCH</errorstrategy>"
                                                 "<idxpriority>1</idxpriority><docpriority>1</docpriority>"
                                                 "<priority>1</priority></behaviour></" +
                                                 section + "></configuration>"}};
        // Further changes come last, so that they can also alter text which the ones above put in,
        // such as REJECT_BATCH or @HOME@.
        changes.insert(changes.end(), more.begin(), more.end());
        return changes;
    }

    Capture() { Configure(); }
    // emplace() destroys the server before it, so a test must call this before it drops anything.
    void Configure(Changes more = {}) {
        server.emplace(Configuration(std::move(more)));
        for (const char* folder : {"in", "out", "error", "spool", "backup"})
            fs::create_directories(server->path("index") / folder);
    }

    // Where the documents of a batch lie, below the document folders.
    static std::string FolderOf(const std::string& batch) { return GetParam().hasFolders ? batch + "/" : ""; }
    void Drop(const std::string& batch, const Names& documents) const {
        // The page is made from the name, by which Documents() can later tell whether a file still
        // has its own content.
        for (const std::string& name : documents)
            server->drop(FolderOf(batch) + name + ".pdf", lab::onePagePdf(name));
    }
    std::string IndexOf(const std::string& batch, const Names& documents) const {
        return GetParam().index(server->path("in") / FolderOf(batch), batch, documents);
    }
    fs::path IndexPath(const std::string& batch) const {
        return server->path(GetParam().indexInput) / (batch + GetParam().extension);
    }
    void DropIndex(const std::string& batch, const Names& documents) const {
        lab::writeFile(IndexPath(batch), platform::bytesOf(IndexOf(batch, documents)));
    }
    // An index in the spool folder counts as unfinished, too. The state is looked at once more
    // after the deadline, so a server that gets ready at the last moment still passes.
    bool Finishes(int seconds = 40) const {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
        const auto isIdle = [&] {
            return server->files("index/in").empty() && server->files("index/spool").empty() &&
                   server->files("in").empty();
        };
        while (!isIdle() && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(10ms);
        return isIdle();
    }
    // The PDFs in a folder, each with what it should hold.
    std::set<std::string> Documents(const std::string& folder) const {
        std::set<std::string> names;
        for (const std::string& file : server->files(folder)) {
            const fs::path path = server->path(folder) / file;
            if (path.extension() != ".pdf") continue;
            names.insert(path.stem());
            if (folder == "out") {
                EXPECT_TRUE(lab::pdfWholeAndSigned(path)) << path;
            }
            // Signing a PDF adds to its end and leaves the original bytes in front, so the same
            // comparison holds for signed and unsigned files.
            EXPECT_TRUE(text(path).starts_with(lab::onePagePdf(path.stem()))) << path;
        }
        return names;
    }
    size_t Indexes(const char* folder) const {
        size_t count = 0;
        // Adds one for each file that is no PDF.
        for (const std::string& file : server->files(folder)) count += !file.ends_with(".pdf");
        return count;
    }

    // Optional, because Configure() replaces it by one with other settings.
    std::optional<Server> server;
};

INSTANTIATE_TEST_SUITE_P(, Capture, testing::ValuesIn(systems),
                         [](const auto& system) { return std::string(system.param.name); });

// For what is the same in all of them and takes long.
class OneCapture : public Capture {};
INSTANTIATE_TEST_SUITE_P(, OneCapture, testing::Values(systems[0]));

}

TEST_P(Capture, BatchIsSignedWhenItsIndexIsWhole) {
    const Names names{"1", "2", "3"};
    Drop("B", names);
    const std::string index = IndexOf("B", names);
    // The index stays open and half written while the server starts. Neither its presence nor its
    // first half may set the batch going.
    const int writer = ::open(IndexPath("B").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644);
    ASSERT_EQ(::write(writer, index.data(), index.size() / 2), ssize_t(index.size() / 2));
    server->start();
    std::this_thread::sleep_for(2500ms);
    // Still all in the input folder, 2.5 s after the start.
    EXPECT_THAT(Documents("in"), UnorderedElementsAre("1", "2", "3"));
    const std::string rest = index.substr(index.size() / 2);
    ASSERT_EQ(::write(writer, rest.data(), rest.size()), ssize_t(rest.size()));
    ::close(writer);
    ASSERT_TRUE(Finishes()) << server->output();
    EXPECT_EQ(server->stop(SIGTERM), 0);
    EXPECT_THAT(Documents("out"), UnorderedElementsAre("1", "2", "3")) << server->output();
    EXPECT_TRUE(lab::pdfSignaturesValid(server->path("out") / FolderOf("B") / "2.pdf"));
    // The backup folder has the documents as well, with their original content at the beginning.
    EXPECT_THAT(Documents("backup"), UnorderedElementsAre("1", "2", "3"));
    EXPECT_EQ(Indexes(GetParam().indexOutput), 1u);
    for (const auto& left : fs::directory_iterator(server->path("in")))
        EXPECT_EQ(left.path().filename(), ".batches.lock");  // no folder of the batch
}

TEST_P(Capture, BrokenDocumentTakesItsBatchOrOnlyItself) {
    const Names names{"1", "2", "3"};
    // The second round gets a new server, whose configuration rejects only the broken document.
    for (const bool rejectsBatch : {true, false}) {
        if (!rejectsBatch) Configure({{"REJECT_BATCH", "REJECT_DOCUMENT"}});
        Drop("B", names);
        // Replaces the good 2.pdf by its first 200 bytes, which are no complete PDF.
        server->drop(FolderOf("B") + "2.pdf", lab::onePagePdf("2").substr(0, 200));
        // Older files with the names of documents in this batch. Where batches have no folders,
        // out/1.pdf is the very place for the new 1.pdf.
        lab::writeFile(server->path("out/1.pdf"), platform::bytesOf("of yesterday"));
        fs::create_directories(server->path("out") / FolderOf("B"));
        lab::writeFile(server->path("out") / FolderOf("B") / "2.pdf", platform::bytesOf("of yesterday"));
        DropIndex("B", names);
        server->start();
        ASSERT_TRUE(Finishes()) << server->output();
        EXPECT_EQ(server->stop(SIGTERM), 0);
        const fs::path out = server->path("out") / FolderOf("B"),
                       error = server->path("error") / FolderOf("B");
        // The broken document never had a result, so it must not touch what an earlier one of that
        // name left.
        EXPECT_EQ(text(out / "2.pdf"), "of yesterday");
        EXPECT_EQ(text(error / "2.pdf"), lab::onePagePdf("2").substr(0, 200));
        for (const char* name : {"1.pdf", "3.pdf"}) {
            EXPECT_EQ(fs::exists(error / name), rejectsBatch) << server->output();
            EXPECT_EQ(bool(lab::pdfWholeAndSigned(out / name)), !rejectsBatch) << name;
        }
        // Yesterday's 1.pdf is replaced in one case only: the other documents are signed, and the
        // system puts them straight into the output folder. With a folder for each batch the new
        // one goes to out/B/1.pdf.
        EXPECT_EQ(text(server->path("out/1.pdf")) == "of yesterday", rejectsBatch || GetParam().hasFolders);
        // The index follows its batch: to the error folder with a rejected one, to the output
        // folder when only a document was refused.
        EXPECT_EQ(Indexes(rejectsBatch ? GetParam().indexError : GetParam().indexOutput), 1u);
    }
}

TEST_P(Capture, RejectedBatchStaysTogetherWhileTheErrorFolderIsFull) {
    const Names names{"1", "2", "3"};
    const fs::path error = server->path("error");
    const lab::FullDisk disk(error);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    Drop("B", names);
    server->drop(FolderOf("B") + "2.pdf", "broken");
    DropIndex("B", names);
    server->start();
    ASSERT_TRUE(server->says("can't be brought to")) << server->output();
    // Time for further attempts. An index that got to the error folder ahead of its documents
    // would announce a batch that isn't there.
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(Indexes(GetParam().indexError), 0u) << server->output();
    // The next server doesn't sign either, and says why.
    server->stop(SIGKILL);
    // says() is to find only what the next server writes.
    fs::remove(server->path("output.txt"));
    server->start();
    ASSERT_TRUE(server->says("a further files system error")) << server->output();
    disk.makeRoom();
    EXPECT_TRUE(Finishes()) << server->output();
    server->stop(SIGTERM);
    for (const std::string& name : names) EXPECT_TRUE(fs::exists(error / FolderOf("B") / (name + ".pdf")));
    EXPECT_EQ(Indexes(GetParam().indexError), 1u);
}

// What had reached the output folder before its signature couldn't is taken back, and must not count as
// delivered when the batch is taken up again.
TEST_P(OneCapture, DocumentWithoutPlaceForItsSignatureIsKept) {
    // The signature becomes a file beside the document, so there are two files to deliver and the
    // second can fail alone.
    Configure({{"<pdf>PDF_SIG</pdf>", "<pdf>SMIME_DETACHED</pdf>"}});
    const fs::path error = server->path("error"), inTheWay = server->path("out/1.pdf.p7s");
    const lab::FullDisk disk(error);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    // A folder that isn't empty can't be replaced by renaming a file onto it, not even by root.
    fs::create_directories(inTheWay / "x");
    Drop("B", {"1"});
    DropIndex("B", {"1"});
    server->start();
    ASSERT_TRUE(server->says("can't be brought to")) << server->output();
    // Both obstacles go while the server runs. The document must still end in the error folder,
    // although its signature would find a place now.
    fs::remove_all(inTheWay);
    disk.makeRoom();
    EXPECT_TRUE(Finishes()) << server->output();
    server->stop(SIGTERM);
    EXPECT_TRUE(fs::exists(error / "1.pdf")) << server->output();
}

// Two servers share the folders, and each finds what the other one left.
TEST_P(Capture, SurvivesBeingKilledAtAnyMoment) {
    const char* given = std::getenv("CAPTURE_KILLS");
    // More kills can be asked for through the environment. Six are enough for both servers to be
    // killed once in each of the three phases below.
    const int kills = given ? std::atoi(given) : 6;
    std::mt19937 random{std::random_device()()};
    // @HOME@ becomes the folder of the first server, so this one works on the same input, output
    // and error folders.
    Server other(Configuration({{"@HOME@", server->path("").parent_path()},
                                {"</configuration>", "</configuration><!-- @HOME@ -->"}}));
    std::set<std::string> all;
    int whileFiling = 0;
    const auto check = [&](bool isEnd) {
        // A multiset, because a document may be in two folders right after a kill. It may never be
        // in none, and after the last run the sum has to match: each exactly once.
        std::multiset<std::string> found;
        for (const char* folder : {"in", "out", "error"})
            for (const std::string& name : Documents(folder)) found.insert(name);
        for (const std::string& name : all) EXPECT_GE(found.count(name), 1u) << name << " is lost";
        if (isEnd) {
            EXPECT_EQ(found.size(), all.size()) << server->output();
        }
    };
    const auto isFiling = [&] {
        // An ".unfinished" file marks a batch that is being filed. It lies with the documents
        // where batches have folders, otherwise with the index files.
        const fs::path folder = server->path(GetParam().hasFolders ? "in" : "index");
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            if (entry.path().extension() == ".unfinished") return true;
        return false;
    };
    for (int kill = 0; kill < kills; ++kill) {
        const std::string batch = "B" + std::to_string(kill);
        Names names;
        for (int i = 0; i < 15; ++i) names.push_back(batch + "-" + std::to_string(i));
        all.insert(names.begin(), names.end());
        Drop(batch, names);
        DropIndex(batch, names);
        // Even kills hit the first server, odd ones the other. With the phase taken from kill % 3,
        // kills 0, 2 and 4 bring the first server through phases 0, 2 and 1, and kills 1, 3 and 5
        // the other through 1, 0 and 2.
        Server& victim = kill % 2 ? other : *server;
        // Kills 0 and 1 are the first starts of the two servers, which have no output yet. Later
        // the search must begin behind the old output, or it would find the phase of an earlier
        // run.
        const size_t said = kill > 1 ? victim.output().size() : 0;
        victim.start();
        // While the index is read, while documents are signed, while the batch is filed.
        const auto hasBegun = [&] {
            if (kill % 3 == 0) return victim.output().size() > said;
            if (kill % 3 == 1) return victim.output().find("signature batch", said) != std::string::npos;
            return isFiling();
        };
        // A phase may be over before it is noticed, so waiting for it ends after ten seconds and
        // the kill comes anyway.
        const auto end = std::chrono::steady_clock::now() + 10s;
        while (!hasBegun() && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        // Filing is short, so the delay there stays below 2 ms. In the other phases it goes up to
        // 40 ms.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % (kill % 3 == 2 ? 2000 : 40'000)));
        victim.stop(SIGKILL);
        whileFiling += isFiling();
        check(false);
    }
    // Says in the report how many kills really fell into the filing, since that depends on luck.
    RecordProperty("killedWhileFiling", whileFiling);
    // Only one server runs now and has to finish what both left behind.
    server->start();
    ASSERT_TRUE(Finishes()) << server->output();
    EXPECT_EQ(server->stop(SIGTERM), 0);
    check(true);
    EXPECT_EQ(Documents("out"), all);
}

// "rsync --remove-source-files out/" takes hidden files, too: also signed copies that still wait for their
// places.
TEST_P(OneCapture, ClientThatTakesHiddenFilesLosesNothing) {
    const char* given = std::getenv("CAPTURE_KILLS");
    const int kills = given ? std::atoi(given) : 6;
    std::mt19937 random{std::random_device()()};
    // Belongs to the client's thread until join(), after which it can be read without a lock.
    std::multiset<std::string> taken;
    std::jthread client([&](std::stop_token end) {
        while (!end.stop_requested()) {
            std::this_thread::sleep_for(30ms);
            std::error_code gone;
            // Files may vanish between listing and removal. The error code keeps that from
            // throwing, and only what this call itself removed is counted.
            for (const auto& entry : fs::directory_iterator(server->path("out"), gone))
                if (fs::remove(entry.path(), gone) && entry.path().extension() == ".pdf")
                    taken.insert(entry.path().stem());
        }
    });
    std::set<std::string> all;
    const auto isFiling = [&] {
        for (const auto& entry : fs::directory_iterator(server->path("index/in")))
            if (entry.path().extension() == ".unfinished") return true;
        return false;
    };
    for (int kill = 0; kill < kills; ++kill) {
        Names names;
        for (int i = 0; i < 20; ++i) names.push_back(std::to_string(kill) + "-" + std::to_string(i));
        all.insert(names.begin(), names.end());
        // Without folders for batches the name "B" has no effect here. The names of documents and
        // index files carry the number of the kill, so rounds don't collide.
        Drop("B", names);
        DropIndex("B" + std::to_string(kill), names);
        server->start();
        const auto end = std::chrono::steady_clock::now() + 10s;
        while (!isFiling() && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
        server->stop(SIGKILL);
        // Longer than the client's pause of 30 ms, so it usually sweeps the output folder while no
        // server runs.
        std::this_thread::sleep_for(50ms);
    }
    server->start();
    ASSERT_TRUE(Finishes(100)) << server->output();  // a batch may wait for a minute
    EXPECT_EQ(server->stop(SIGTERM), 0);
    std::this_thread::sleep_for(100ms);
    client.request_stop();
    client.join();
    EXPECT_THAT(server->files("error"), IsEmpty());
    // As a set, this asks only that each document came out at least once.
    EXPECT_EQ(std::set<std::string>(taken.begin(), taken.end()), all) << server->output();
    // A document that was taken just before a kill may be signed again by the next server. One
    // such repetition for each kill is accepted: with 6 kills and 120 documents at most 126 files.
    EXPECT_LE(taken.size(), all.size() + size_t(kills));
}
