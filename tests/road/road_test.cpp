// The whole road: documents dropped into the folder of a running server, judged by other people's programs.
// The time-stamp authority, the certificates and the server are real; all servers run in a German locale.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <random>
#include <thread>

#include "platform/Files.h"
#include "tests/lab/FullDisk.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"
#include "tests/lab/SignedPdf.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using lab::Server;
using testing::AllOf;
using testing::ContainsRegex, testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

// Each pair holds a piece of the server's configuration and the text that takes its place. The
// address goes between the tags as it is, without escaping, so it must hold no character that has
// a meaning in XML.
std::pair<std::string, std::string> timestampsFrom(const std::string& url) {
    return {"<tsa></tsa>", "<tsa>" + url + "</tsa>"};
}
const std::pair<std::string, std::string> stampedPdfs{"<pdf>PDF_SIG</pdf>", "<pdf>PDF_TIMESTAMP_SIG</pdf>"};

// Hooks onto the closing tag of the configuration and puts it back at the end, so the section is
// added without replacing another one. Path and password go in unescaped.
std::pair<std::string, std::string> keyFile(const fs::path& path, const std::string& password) {
    return {"</configuration>", "<pkcs12settings><filename>" + path.string() +
                                    "</filename><password type=\"none\">" + password +
                                    "</password></pkcs12settings></configuration>"};
}
const std::pair<std::string, std::string> keyFromFile{"WINDOWS_CERTSTORE", "PKCS#12"};

const std::pair<std::string, std::string> metaFiles{
    "<priority>1</priority>", "<priority>1</priority><metafiles><enabled>true</enabled></metafiles>"};

// Takes over the bytes unchanged, with no conversion of the character set, because some tests
// compare single bytes of Latin-1.
std::string text(const fs::path& file) {
    const platform::Bytes content = lab::readFile(file);
    return {content.begin(), content.end()};
}

// Both checks are expectations, not assertions: a failure names the file, and the second check and
// the rest of the test still run.
void expectSigned(const fs::path& pdf) {
    EXPECT_TRUE(lab::pdfSignaturesValid(pdf)) << pdf;
    EXPECT_TRUE(lab::pdfSound(pdf)) << pdf;
}

// The names of `count` PDFs, dropped one after the other.
std::set<std::string> dropMany(const Server& server, int count) {
    std::set<std::string> names;
    for (int i = 0; i < count; ++i) {
        // Starting at 1000 keeps all names four digits long: 300 documents are 1000.pdf to
        // 1299.pdf. The name is also the text of the page, so that expectAllSigned can tell from
        // the content whether a document came out under a foreign name.
        const std::string name = std::to_string(1000 + i) + ".pdf";
        server.drop(name, lab::onePagePdf(name));
        names.insert(name);
    }
    return names;
}

// Looks at the condition before the clock, so one that already holds passes at once. The assertion
// only leaves this helper, not the test, which is why callers wrap the call in
// ASSERT_NO_FATAL_FAILURE; without it they would go on after the 30 seconds.
template <class Condition>
void waitUntil(const Server& server, Condition condition) {
    const auto end = std::chrono::steady_clock::now() + 30s;
    while (!condition()) {
        ASSERT_LT(std::chrono::steady_clock::now(), end) << server.output();
        std::this_thread::sleep_for(1ms);
    }
}

// Each signed exactly once, with its own text in it.
void expectAllSigned(const Server& server, const std::set<std::string>& names) {
    // Compares the whole folder, so a missing document fails as much as a leftover or a signature
    // file beside the PDFs. Tests with other results have to clear those away first.
    EXPECT_EQ(server.files("out"), names);
    EXPECT_THAT(server.files("error"), IsEmpty());
    // Only the first name goes through both checks of expectSigned, the others through the single
    // one in the loop. The set must not be empty, as its first element is read without asking.
    expectSigned(server.path("out") / *names.begin());
    for (const std::string& name : names) {
        const fs::path pdf = server.path("out") / name;
        EXPECT_TRUE(lab::pdfWholeAndSigned(pdf)) << pdf;
        // A PDF is signed by appending to it, so the signed file has to begin with every byte of
        // the document that was dropped.
        EXPECT_TRUE(text(pdf).starts_with(lab::onePagePdf(name))) << pdf;
    }
}

}

TEST(Road, EachDocumentComesOutAsItsTypeIsConfigured) {
    Server server({stampedPdfs,
                   {"<tsa></tsa>", "<tsa>" + lab::get().tsaUrl() + "</tsa><adddssinfos>true</adddssinfos>"},
                   {"<xml>SMIME_DETACHED</xml>", "<xml>SMIME_EMBEDDED</xml>"},
                   metaFiles});
    // The name carries an umlaut, blanks, both kinds of quotation marks and an ampersand, which
    // all need care in XML, in messages or on a command line.
    const std::string page = lab::onePagePdf("Hello"), quoted = "Übersicht 'März' \"neu\" & alt.pdf";
    // A result of the same name is already there when the server starts. The signed document must
    // take its place, which the check for /SubFilter proves, since the old text has none.
    lab::writeFile(server.path("out/known.pdf"), platform::bytesOf("of yesterday"));
    lab::writeFile(server.path("page.pdf"), platform::bytesOf(page));
    ASSERT_EQ(lab::run({"qpdf", "--encrypt", "", "owner", "256", "--", server.path("page.pdf"),
                        server.path("in/locked.pdf")})
                  .code,
              0);
    for (const std::string& name : {quoted, std::string("known.pdf"), std::string("a/b/deep.pdf")})
        server.drop(name, page);
    // The literal is split because a hexadecimal escape takes in every hexadecimal digit that
    // follows: written in one piece, the e of the ending would belong to \xDF.
    server.drop(
        "M\xFCnchen/Stra\xDF"
        "e.pdf",
        page);  // names from an older system
    server.drop("Größe.txt", "Größe: 3,5 m");
    // Reads like the name above, but in Latin-1: ö is the one byte F6 here and the two bytes C3 B6
    // there. To the file system these are two files, and neither may replace the other or its
    // signature.
    server.drop(
        "Gr\xF6\xDF"
        "e.txt",
        "another document whose name reads alike");
    server.drop("order.xml", "<order/>");
    server.drop("broken.pdf", page.substr(0, 200));
    const std::string tampered = lab::signedPdf("adbe.pkcs7.detached", "", [](const std::string&) {
        return platform::Bytes(100);  // no signature of these bytes
    });
    server.drop("tampered.pdf", tampered);
    server.drop("empty.pdf", "");
    server.drop("empty.txt", "");
    // The description has the full name of its document plus .task. It is dropped before the
    // server starts, so the document can't be signed without it.
    server.drop("with reason.pdf.task",
                "<?xml version='1.0' encoding='UTF-8'?><MetaInformation><Reason>Prüfung</Reason>"
                "<Location>Köln</Location></MetaInformation>");
    server.drop("with reason.pdf", page);
    server.start();

    // A copy that takes its time is left alone until it is complete.
    const int slow = ::open(server.path("in/slow.pdf").c_str(), O_WRONLY | O_CREAT, 0644);
    // The first 300 bytes are written and the descriptor stays open. The server has to notice the
    // open writer, as the file alone doesn't show that more will come.
    ASSERT_EQ(::write(slow, page.data(), 300), 300);
    ASSERT_TRUE(server.says("locked by another application")) << server.output();
    EXPECT_EQ(server.files("in").count("slow.pdf"), 1u);
    ASSERT_EQ(::write(slow, page.data() + 300, page.size() - 300), ssize_t(page.size() - 300));
    ::close(slow);

    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);

    const fs::path out = server.path("out");
    for (const std::string& name :
         {quoted, std::string("known.pdf"), std::string("a/b/deep.pdf"), std::string("slow.pdf"),
          std::string("M\xFCnchen/Stra\xDF"
                      "e.pdf")})
        expectSigned(out / name);
    expectSigned(out / "with reason.pdf");
    // The description is UTF-8, but the PDF holds one byte per letter: ü arrives as FC and ö as
    // F6. The first literal is split because f would count as a further hexadecimal digit.
    EXPECT_THAT(text(out / "with reason.pdf"), AllOf(HasSubstr("/Reason (Pr\xFC"
                                                               "fung)"),
                                                     HasSubstr("/Location (K\xF6ln)")));
    EXPECT_TRUE(lab::isPdfTimestamped(out / "slow.pdf"));
    EXPECT_THAT(text(out / "slow.pdf"), HasSubstr("/OCSPs"));
    EXPECT_THAT(text(out / "known.pdf"), HasSubstr("/SubFilter"));
    EXPECT_EQ(text(out / "Größe.txt"), "Größe: 3,5 m");
    EXPECT_TRUE(lab::cmsVerifies(out / "Größe.txt.p7s", out / "Größe.txt"));
    const std::string latin =
        "Gr\xF6\xDF"
        "e.txt";
    EXPECT_EQ(text(out / latin), "another document whose name reads alike");
    EXPECT_TRUE(lab::cmsVerifies(out / (latin + ".p7s"), out / latin));
    // An embedded signature contains the document, so order.xml.p7m verifies without a second file
    // and no order.xml is put beside it. The text files above have detached signatures and need
    // both.
    EXPECT_TRUE(lab::cmsVerifies(out / "order.xml.p7m"));
    EXPECT_FALSE(fs::exists(out / "order.xml"));
    EXPECT_TRUE(fs::exists(out / "with reason.pdf.task"));

    const std::string said = server.output();
    // What can't be signed arrives in the error folder byte for byte, here the 200 bytes that were
    // dropped.
    EXPECT_EQ(text(server.path("error/broken.pdf")), page.substr(0, 200)) << said;
    EXPECT_TRUE(fs::exists(server.path("error/empty.pdf")));
    EXPECT_TRUE(fs::exists(server.path("error/locked.pdf")));
    EXPECT_THAT(said, HasSubstr("broken.pdf"));
    // Nobody gets a document with a signature that doesn't hold, though ours would.
    EXPECT_EQ(text(server.path("error/tampered.pdf")), tampered);
    EXPECT_THAT(said, HasSubstr("The examination of the 1. signature failed. Reason: invalid integrity"));
}

// Who may drop documents must not get what only the server may read, nor stop it.
TEST(Road, OnlyRegularFilesAreDocuments) {
    // Descriptions are switched on so that the server looks for the .task files below, which are
    // traps in this test.
    Server server({metaFiles});
    lab::writeFile(server.path("key.txt"), platform::bytesOf("secret"));
    // The target is relative to the folder of the link: from within "in", ../key.txt is the
    // key.txt written one line above.
    fs::create_symlink("../key.txt", server.path("in/link.txt"));
    // Leads to the folder that contains "in" itself. A server that followed it would find "in"
    // again below it, and so on without end.
    fs::create_directory_symlink("..", server.path("in/folder"));
    // Reading this to its end would never finish, and opening a pipe to read normally blocks until
    // somebody writes. Either would stop a server that opens whatever carries the right name.
    fs::create_symlink("/dev/zero", server.path("in/a.pdf.task"));
    for (const char* pipe : {"in/pipe.txt", "in/b.pdf.task", "in/.params"})
        ASSERT_EQ(::mkfifo(server.path(pipe).c_str(), 0666), 0);
    for (const char* name : {"a.pdf", "b.pdf", "c.pdf"}) server.drop(name, lab::onePagePdf(name));
    server.start();
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("out").size() == 3; }));
    // Leaves the server time for further rounds over what stays in the folder, in which it might
    // still take a link or repeat its message.
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(server.stop(SIGTERM), 0);
    expectAllSigned(server, {"a.pdf", "b.pdf", "c.pdf"});
    EXPECT_THAT(server.files("in"), UnorderedElementsAre("link.txt", "a.pdf.task", "pipe.txt", "b.pdf.task"));
    EXPECT_EQ(text(server.path("key.txt")), "secret");
    const std::string said = server.output(), name = "in/link.txt";
    // The link is to be mentioned exactly once. If it isn't mentioned at all, told + 1 wraps
    // around to 0, the second search finds nothing either, and just the first expectation fails.
    const size_t told = said.find(name);
    EXPECT_NE(told, said.npos);
    EXPECT_EQ(said.find(name, told + 1), said.npos);
}

// Who may fetch documents could have them written over the server's own files.
TEST(Road, LinksBelowTheTargetFoldersLeadNowhere) {
    // With backups on there is a third folder the server writes to, and it gets a link of its own
    // as well.
    const std::pair<std::string, std::string> backups{"<createbackup>false", "<createbackup>true"};
    Server server({backups});
    for (const char* folder : {"home/out", "home/error", "home/backup"})
        fs::create_directories(server.path(folder));
    // Makes out/to-out, error/to-error and backup/to-backup, each a link to the folder of the same
    // purpose below home. A document in in/to-out would be written through the link if the server
    // followed it.
    for (const char* target : {"out", "error", "backup"})
        fs::create_directory_symlink(server.path("home") / target,
                                     server.path(target) / (std::string("to-") + target));
    const std::string page = lab::onePagePdf("page");
    // Each name aims at one link: to-out at the results, to-error at a document that fails,
    // to-backup at the backup. Comparing with a std::string compares the letters, where two plain
    // literals would compare addresses.
    for (const char* name : {"to-out/a.txt", "to-out/a.pdf", "to-error/broken.pdf", "to-backup/a.pdf"})
        server.drop(name, name == std::string("to-error/broken.pdf") ? "%PDF-1.7 and no more" : page);
    server.start();
    ASSERT_TRUE(server.says("to-out is no folder for documents: a link")) << server.output();
    // Only the backup folder has a link named to-backup, so the result of this document has an
    // ordinary way into out and must still arrive.
    ASSERT_NO_FATAL_FAILURE(
        waitUntil(server, [&] { return server.files("out").contains("to-backup/a.pdf"); }));
    std::this_thread::sleep_for(1500ms);
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_THAT(server.files("home"), IsEmpty());
    EXPECT_THAT(server.files("in"),
                UnorderedElementsAre("to-out/a.txt", "to-out/a.pdf", "to-error/broken.pdf"));
}

TEST(Road, NothingIsLostWhereTheErrorFolderTakesNothing) {
    Server server;
    fs::create_directory(server.path("error/broken.pdf"));  // holds its name against root, too
    server.drop("broken.pdf", "%PDF-1.7 and no more");
    server.drop("good.pdf", lab::onePagePdf("good"));
    server.start();
    ASSERT_TRUE(server.says("a further files system error")) << server.output();
    // One name left means that good.pdf has gone through while broken.pdf, which can go nowhere,
    // was kept. The message above alone wouldn't show that the other document is done.
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("in").size() == 1; }));
    EXPECT_THAT(server.files("in"), UnorderedElementsAre("broken.pdf"));
    EXPECT_EQ(text(server.path("in/broken.pdf")), "%PDF-1.7 and no more");
    // Clears the way while the server is running. It has to try broken.pdf again by itself,
    // without a restart or a new drop.
    fs::remove(server.path("error/broken.pdf"));
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("error"), UnorderedElementsAre("broken.pdf"));
    EXPECT_THAT(server.files("out"), UnorderedElementsAre("good.pdf"));
}

TEST(Road, DocumentsThatStayAreToldOnceAndKeepNobodyWaiting) {
    // With one document to a batch, a.txt can fill a batch alone. If the server waited for it
    // there, b.pdf would never get its turn.
    const std::pair<std::string, std::string> oneByOne{"<createbackup>",
                                                       "<batchsize>1</batchsize><createbackup>"};
    Server server({oneByOne});
    server.drop("a.txt", "");
    // O_CLOEXEC keeps the descriptor out of the programs started from here. If the server
    // inherited it, the file would still be open for writing after the close below.
    const int writer = ::open(server.path("in/a.txt").c_str(), O_WRONLY | O_CLOEXEC);
    ASSERT_EQ(::write(writer, "half", 4), 4);
    server.drop("b.pdf", lab::onePagePdf("b"));
    server.start();
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("out").contains("b.pdf"); }));
    // b.pdf is out already; the two seconds are for further looks at a.txt, which must not repeat
    // the message.
    std::this_thread::sleep_for(2s);
    const std::string said = server.output();
    const size_t told = said.find("locked by another application");
    EXPECT_NE(told, std::string::npos);
    EXPECT_EQ(said.find("locked by another application", told + 1), std::string::npos);
    ASSERT_EQ(::write(writer, " whole", 6), 6);
    ::close(writer);
    ASSERT_TRUE(server.finishes(5)) << server.output();
    EXPECT_EQ(text(server.path("out/a.txt")), "half whole");
}

TEST(Road, DocumentsWaitWhileTheOutputFolderIsAway) {
    const fs::path key = lab::get().file("renewed.p12");
    // The server gets a copy of the key file, because the test overwrites it later and other tests
    // use the original.
    fs::copy(lab::get().pkcs12("p256"), key);
    Server server({keyFromFile, keyFile(key, lab::Lab::pkcs12Password)});
    fs::remove(server.path("out"));
    server.start();
    ASSERT_TRUE(server.says("signing starts when what is missing is there")) << server.output();
    // Changes the key while the server is waiting for its output folder. Both files open with the
    // same password, so the session must come about with the file that is there now.
    fs::copy(lab::get().pkcs12("p384"), key, fs::copy_options::overwrite_existing);
    fs::create_directory(server.path("out"));
    ASSERT_TRUE(server.says("session was successfully opened")) << server.output();
    const auto names = dropMany(server, 300);
    // Ten of 300 results show that signing is under way, and most of the work is still to be done
    // when the folder disappears.
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("out").size() >= 10; }));
    // Renaming takes the folder away in one step together with its finished results, and renaming
    // it back restores them. That is why the whole set can be expected at the end.
    fs::rename(server.path("out"), server.path("away"));
    EXPECT_TRUE(server.says("output directory for signed documents could not be found")) << server.output();
    EXPECT_THAT(server.files("in"), Not(IsEmpty()));
    fs::rename(server.path("away"), server.path("out"));
    ASSERT_TRUE(server.finishes()) << server.output();
    expectAllSigned(server, names);
}

TEST(Road, DocumentsWaitWhileTheDiskIsFull) {
    Server server;
    const lab::FullDisk disk(server.path("out"));
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    const auto names = dropMany(server, 3);
    // Two copies of this size don't fit on the disk together. What an interrupted attempt left
    // behind would therefore stand in the way of the next one.
    server.drop("large.txt", std::string(2'200'000, 'x'));  // more than half of the disk
    server.start();
    EXPECT_TRUE(server.says("The disk of the output folder is full")) << server.output();
    // A full disk is no fault of the documents: they have to wait in their folder, not move to the
    // error folder.
    EXPECT_THAT(server.files("error"), IsEmpty());
    disk.makeRoom();
    EXPECT_TRUE(server.finishes()) << server.output();
    // fs::remove tells whether the file was there, so a sum of 2 proves that both the document and
    // its signature came out. They have to go before expectAllSigned, which accepts just the PDFs
    // in the folder.
    EXPECT_EQ(fs::remove(server.path("out/large.txt")) + fs::remove(server.path("out/large.txt.p7s")), 2);
    server.stop(SIGTERM);
    expectAllSigned(server, names);
}

TEST(Road, DocumentsWaitWhileTheirOwnFolderTakesNone) {
    Server server;
    fs::create_directory(server.path("out/sub"));
    // This disk runs out of inodes, not of bytes: no further file can be created in out/sub, while
    // out itself lies on another file system and still takes c.pdf.
    const lab::FullDisk noInodes(server.path("out/sub"), lab::FullDisk::Inodes);
    if (!noInodes) GTEST_SKIP() << "needs a disk of its own";
    for (const char* name : {"sub/a.pdf", "sub/b.txt", "c.pdf"}) server.drop(name, lab::onePagePdf("page"));
    server.start();
    // The message has to name each document with its full path, so one message for the whole
    // folder wouldn't be enough.
    for (const char* name : {"sub/a.pdf", "sub/b.txt"})
        EXPECT_TRUE(server.says("signed later. (" + (server.path("in") / name).string())) << server.output();
    // c.pdf must come out before there is room again, so the documents that wait don't hold up the
    // others.
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("out").contains("c.pdf"); }));
    noInodes.makeRoom();
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("error"), IsEmpty());
    expectSigned(server.path("out/sub/a.pdf"));
}

TEST(Road, DocumentsWaitWhileThereIsRoomOnlyForTheirSignature) {
    Server server;
    fs::create_directory(server.path("out/sub"));  // in the upper one the server keeps a file of its own
    const lab::FullDisk disk(server.path("out/sub"), lab::FullDisk::Inodes);
    if (!disk) GTEST_SKIP() << "needs a disk of its own";
    // A detached signature makes two files, a.txt.p7s and a.txt. With a single inode the first one
    // succeeds and the copy of the document fails, so the server stops halfway through one result.
    disk.makeRoom(1);
    server.drop("sub/a.txt", "a letter");
    server.start();
    EXPECT_TRUE(server.says("Error with copy of the origin document")) << server.output();
    disk.makeRoom();
    // After the half result the server has to start over with this document and find room for both
    // files, without taking its own leftover for an obstacle.
    EXPECT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("error"), IsEmpty());
}

TEST(Road, TimeStampServerGoesAndComesBack) {
    Server server({stampedPdfs, timestampsFrom(lab::get().tsaUrl())});
    lab::get().tsaWorks = false;
    server.drop("a.pdf", lab::onePagePdf("a"));
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("out"), IsEmpty());  // not without the time stamp that was ordered
    ASSERT_THAT(server.files("error"), UnorderedElementsAre("a.pdf"));

    lab::get().tsaWorks = true;
    // Puts the document back as a user would, while the same server is still running. It must ask
    // the time-stamp server again and not stick to the earlier failure.
    fs::rename(server.path("error/a.pdf"), server.path("in/a.pdf"));
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_TRUE(lab::isPdfTimestamped(server.path("out/a.pdf")));
}

TEST(Road, TimeStampsNeedNoCertificate) {
    const fs::path store = lab::get().store();
    Server server(
        {{"<pdf>PDF_SIG</pdf>", "<pdf>SMIME_TIMESTAMP</pdf>"}, timestampsFrom(lab::get().tsaUrl())});
    fs::create_directory(server.path("store"));
    // Only the authorities are copied. The store has no MY folder, which holds the signer in the
    // next test, so the server has to start without any key.
    for (const char* name : {"CA", "ROOT"})
        fs::copy(store / name, server.path("store") / name, fs::copy_options::recursive);
    server.drop("a.pdf", lab::onePagePdf("a"));
    ::setenv("QUILLMARK_STORE", server.path("store").c_str(), 1);
    // The server takes over the environment at its start. The variable is set just before and set
    // back right after, so that later servers get the usual store.
    server.start();
    ::setenv("QUILLMARK_STORE", store.c_str(), 1);
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("out"), UnorderedElementsAre("a.pdf", "a.pdf.tsr")) << server.output();
}

TEST(Road, AKeyThatCannotBeReadIsNoEmptyStore) {
    const fs::path store = lab::get().store();
    Server server(
        {{"<binary>SMIME_DETACHED", "<binary>SMIME_TIMESTAMP"}, timestampsFrom(lab::get().tsaUrl())});
    fs::create_directories(server.path("store/MY"));
    // In contrast to the test above there is a key here, but it can't be read. The server must not
    // treat that like a store without keys and go on with time stamps alone.
    lab::writeFile(server.path("store/MY/signer.pem"), platform::bytesOf("damaged"));
    server.drop("a.pdf", lab::onePagePdf("a"));
    ::setenv("QUILLMARK_STORE", server.path("store").c_str(), 1);
    server.start();
    ::setenv("QUILLMARK_STORE", store.c_str(), 1);
    // The short wait has to run out with the document unfinished, and the exit status below has to
    // report a failure although the end was requested by SIGTERM.
    EXPECT_FALSE(server.finishes(3)) << server.output();
    EXPECT_NE(server.stop(SIGTERM), 0);
}

TEST(Road, WhatIsIgnoredIsNotRead) {
    Server server({std::pair("<binary>SMIME_DETACHED", "<binary>IGNORED")});
    constexpr uint64_t size = 200'000'000;
    server.drop("a.bin", "");
    // Growing the file leaves a hole that takes hardly any space on the disk, but reading it would
    // still count as 200,000,000 bytes.
    fs::resize_file(server.path("in/a.bin"), size);
    server.start();
    ASSERT_TRUE(server.says("a.bin")) << server.output();
    std::string name;
    uint64_t read = 0;
    // The first line of this file in /proc is rchar, the number of bytes the process got from read
    // calls, whether from the disk or from the cache. It covers everything since the start, so
    // even the configuration and libraries are within the limit below.
    if (!(std::ifstream("/proc/" + std::to_string(server.process()) + "/io") >> name >> read))
        GTEST_SKIP() << "this system doesn't count what is read";
    EXPECT_LT(read, size);
}

TEST(Road, EndsWithinABatchAndGoesOnAfterwards) {
    Server server;
    const auto names = dropMany(server, 300);
    server.start();
    ASSERT_NO_FATAL_FAILURE(waitUntil(server, [&] { return server.files("out").size() >= 10; }));
    EXPECT_EQ(server.stop(SIGTERM), 0);

    // At this moment nothing is half done.
    const auto waiting = server.files("in"), done = server.files("out");
    // Each of the 300 names is either still waiting or done. A document in both folders, in
    // neither, or a temporary file left in one of them would upset the sum.
    EXPECT_EQ(waiting.size() + done.size(), names.size());
    EXPECT_FALSE(waiting.empty());
    for (const std::string& name : waiting) EXPECT_EQ(text(server.path("in") / name), lab::onePagePdf(name));
    // The times of the first run are kept to prove that the second one doesn't sign finished
    // documents again: a new result would have a new time.
    std::map<std::string, fs::file_time_type> signedAt;
    for (const std::string& name : done) signedAt[name] = fs::last_write_time(server.path("out") / name);

    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    expectAllSigned(server, names);
    for (const auto& [name, time] : signedAt) EXPECT_EQ(fs::last_write_time(server.path("out") / name), time);
}

// Each document comes out once, though a client takes away at once what he sees; only the one that was
// getting its place may come twice. `signature` is what the name of its signature file has more than its own.
void killAtAnyMoment(Server& server, const std::string& signature) {
    const auto names = dropMany(server, 300);
    // Lies next to out on the same file system, so the client can take a file away with a single
    // rename.
    const fs::path taken = server.path("taken");
    fs::create_directory(taken);
    std::atomic<size_t> count = 0, repeated = 0;
    const auto take = [&] {
        for (const std::string& name : server.files("out")) {
            // Has to be asked before the rename, which would silently replace the earlier file. A
            // name that was taken before counts as one repetition.
            repeated += fs::exists(taken / name);
            fs::rename(server.path("out") / name, taken / name);
            ++count;
        }
    };
    std::jthread client([&](const std::stop_token& enough) {
        while (!enough.stop_requested()) take();
    });
    std::mt19937 random{std::random_device()()};
    constexpr int kills = 10;
    for (int kill = 0; kill < kills; ++kill) {
        // Each round waits for at least one more result than the last kill left, or for an empty
        // folder. Without this, early kills could hit the server before it signs, and ten rounds
        // would test only its start.
        const size_t before = count;
        server.start();
        ASSERT_NO_FATAL_FAILURE(
            waitUntil(server, [&] { return count > before || server.files("in").empty(); }));
        // Up to 59,999 microseconds after the first result, so the kills are spread over reading,
        // signing and moving.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 60'000));
        // 128 plus the number of the signal, 137 for SIGKILL, as shells report it. It proves that
        // the server was still alive and didn't end by itself.
        EXPECT_EQ(server.stop(SIGKILL), 128 + SIGKILL);
        for (const std::string& name : server.files("in"))
            EXPECT_EQ(text(server.path("in") / name), lab::onePagePdf(name));
    }
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    server.stop(SIGTERM);
    // Assigning an empty thread asks the old one to stop and joins it. Only then may take() run
    // here, or two threads would move the same files; this last call fetches what came after the
    // client's last look.
    client = {};
    take();
    // Each kill may catch one document on its way to its place: 10 repetitions at most. With a
    // separate signature file both names may come again, which makes 20.
    EXPECT_LE(repeated, kills * (signature.empty() ? 1u : 2u));
    fs::remove_all(server.path("out"));
    // The collected files become the output folder, so that the usual checks can be used on them.
    fs::rename(taken, server.path("out"));
    if (signature.empty()) return expectAllSigned(server, names);
    EXPECT_EQ(server.files("out").size(), 2 * names.size());
    EXPECT_THAT(server.files("error"), IsEmpty());
}

TEST(Road, SurvivesBeingKilledAtAnyMoment) {
    const std::vector<std::pair<std::string, std::string>> besidePdfs{
        {"<pdf>PDF_SIG", "<pdf>SMIME_DETACHED"}};
    Server embedded, detached(besidePdfs);
    killAtAnyMoment(embedded, "");
    killAtAnyMoment(detached, ".p7s");
}

TEST(Road, ServersShareAFolder) {
    // The second server replaces its own in and out by those of the first but keeps its own error
    // folder, which is therefore checked separately. It can refer to the first because declarators
    // are initialized from left to right.
    Server first, second({{"<in>@HOME@/in</in>", "<in>" + first.path("in").string() + "</in>"},
                          {"<out>@HOME@/out</out>", "<out>" + first.path("out").string() + "</out>"}});
    std::set<std::string> names;
    // Ten folders with ten documents each, for example "folder 7/97.pdf", so both servers also
    // meet in creating and clearing subfolders.
    for (int i = 0; i < 100; ++i)
        names.insert("folder " + std::to_string(i % 10) + "/" + std::to_string(i) + ".pdf");
    for (const std::string& name : names) first.drop(name, lab::onePagePdf(name));
    first.start();
    second.start();
    ASSERT_TRUE(first.finishes()) << first.output();
    EXPECT_EQ(first.stop(SIGTERM) + second.stop(SIGTERM), 0);
    expectAllSigned(first, names);
    EXPECT_THAT(second.files("error"), IsEmpty());
    const std::string said = first.output() + second.output();
    int signatures = 0;
    // Counts the successes in the logs of both servers. A document signed by both would leave one
    // file only, as the second result replaces the first, so the folder can't show it.
    for (size_t at = 0; (at = said.find("Signature production was successful", at)) != said.npos; ++at)
        ++signatures;
    EXPECT_EQ(signatures, 100);
}

TEST(Road, DocumentsWaitWhileTooManyFilesAreOpen) {
    Server server;
    // The first document makes sure that the server is fully running before its limit is lowered.
    // Otherwise the shortage would hit the start and not the work on a document.
    server.drop("first.pdf", lab::onePagePdf("first"));
    server.start();
    ASSERT_TRUE(server.finishes());
    constexpr rlim_t fewerThanItHas = 10;
    rlimit before{};
    ASSERT_EQ(::prlimit(server.process(), RLIMIT_NOFILE, nullptr, &before), 0);
    // Only the soft limit is lowered; the hard one stays, so it can be raised again without
    // special rights. Files that are already open remain usable, but no new ones can be opened.
    const rlimit limited{fewerThanItHas, before.rlim_max};
    ::prlimit(server.process(), RLIMIT_NOFILE, &limited, nullptr);
    server.drop("second.pdf", lab::onePagePdf("second"));
    EXPECT_TRUE(server.says("Too many open files", 20));
    ::prlimit(server.process(), RLIMIT_NOFILE, &before, nullptr);
    EXPECT_TRUE(server.finishes());
    EXPECT_EQ(server.files("out"), (std::set<std::string>{"first.pdf", "second.pdf"}));
}

TEST(Road, ConfigurationWithATypingErrorStaysAsItIs) {
    const std::pair<std::string, std::string> typo{"</session>", "</sesion>"};
    Server server({typo});
    // The bytes are read before the server starts, to show later that it neither repaired the file
    // nor replaced it by a default.
    const platform::Bytes typed = lab::readFile(server.path("config.xml"));
    server.start();
    ASSERT_TRUE(server.says("mismatched tag")) << server.output();
    ASSERT_TRUE(server.says("can't be read or is no XML")) << server.output();
    server.stop(SIGTERM);
    EXPECT_EQ(lab::readFile(server.path("config.xml")), typed);
}

TEST(Road, KeyFileSignsEveryKindOfDocument) {
    // The variable hides the namespace of the same name, but in front of :: only namespaces and
    // types are looked up, so lab::run still works.
    lab::Lab& lab = lab::get();
    const fs::path authorities = lab.file("authorities");
    fs::create_directory(authorities);
    // The folder gets these two certificates alone. It is named in sslcapath, from which the
    // server has to build the chain that is expected in the signature of letter.txt.
    for (const char* each : {"ca.pem", "root.pem"}) fs::copy(lab.file(each), authorities / each);
    Server server({stampedPdfs,
                   timestampsFrom(lab.tsaUrl()),
                   {"<xml>SMIME_DETACHED</xml>", "<xml>SMIME_EMBEDDED</xml>"},
                   {"<mapping>", "<addcertchaintosignature>true</addcertchaintosignature><sslcapath>" +
                                     authorities.string() + "</sslcapath><mapping>"},
                   keyFromFile,
                   keyFile(lab.pkcs12("p384"), lab::Lab::pkcs12Password)});
    server.drop("page.pdf", lab::onePagePdf("Hello"));
    server.drop("letter.txt", "Dear Sir or Madam");
    server.drop("order.xml", "<order/>");
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    const fs::path out = server.path("out");
    expectSigned(out / "page.pdf");
    EXPECT_TRUE(lab::isPdfTimestamped(out / "page.pdf"));
    // -nocert leaves out the check of the certificate, as only the name of the signer matters
    // here: it proves that the key came from the file and not from the store.
    EXPECT_THAT(lab::run({"pdfsig", "-nocert", out / "page.pdf"}).text, HasSubstr("Test Signer P-384"));
    EXPECT_TRUE(lab::cmsVerifies(out / "letter.txt.p7s", out / "letter.txt"));
    EXPECT_TRUE(lab::cmsVerifies(out / "order.xml.p7m"));
    // With their authorities, so that whoever gets them needs the root only.
    EXPECT_THAT(
        lab::run(
            {"openssl", "pkcs7", "-inform", "DER", "-in", out / "letter.txt.p7s", "-noout", "-print_certs"})
            .text,
        AllOf(ContainsRegex("subject=C ?= ?DE, O ?= ?Test Lab, CN ?= ?Test Ca"), HasSubstr("Test Signer")));
}

TEST(Road, KeyFileThatCannotSignKeepsTheServerFromStarting) {
    lab::Lab& lab = lab::get();
    const std::string password = lab::Lab::pkcs12Password;
    // One row for each way to fail: a wrong password, a file that isn't there and a certificate
    // that has expired. The reason is a piece of the message that must tell them apart.
    const struct {
        fs::path file;
        std::string password, reason;
    } rows[] = {{lab.pkcs12("rsa"), "wrong", "cannot be opened with this password"},
                {"/nowhere.p12", password, "/nowhere.p12"},
                {lab.pkcs12("expired"), password, "is invalid"}};
    for (const auto& row : rows) {
        Server server({keyFromFile, keyFile(row.file, row.password)});
        server.drop("page.pdf", lab::onePagePdf("Hello"));
        server.start();
        ASSERT_TRUE(server.says(row.reason)) << server.output();
        server.stop(SIGTERM);
        // The document must be left where it is, neither signed nor moved to the error folder, as
        // it isn't to blame for the key.
        EXPECT_THAT(server.files("in"), UnorderedElementsAre("page.pdf"));
    }
}
