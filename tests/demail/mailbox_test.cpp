/*
 * Checks how a mailbox file is split into messages, and how one message is then saved or loaded.
 * The listing gives a map from "begin:end" to the separator line, and these offsets are what
 * saving takes to cut out a message. The tests write their mailboxes to lab files and reuse the
 * names, so each call has to see the content written last.
 */
#include <gtest/gtest.h>

#include "demail/CordelDemail.h"
#include "demail/DeMailVerifier.h"
#include "tests/lab/Lab.h"

namespace {

std::string write(const std::string& name, const std::string& text) {
    const auto file = lab::get().file(name);
    lab::writeFile(file, platform::bytesOf(text));
    return file.string();
}

TEST(Mailbox, MessagesLieBetweenSeparators) {
    // In the last row "From a\n", the 65,527 octets left by substr(7) and a line feed fill 65,535
    // octets. The F of "From d" is then the last octet of the first 64 KiB, and "rom d" follows in
    // the next.
    const std::string almostBlock((1 << 16) - 2, 'x');  // the next separator lies across two blocks
    struct {
        std::string mailbox;
        std::vector<std::string> messages;
    } const rows[] = {
        {"", {}},
        {"Subject: no mailbox\r\n\r\nFrom: x", {}},
        {"From a\r\nb: c\r\n\r\nbody\r\nFrom d\r\ne: f\r\n", {"b: c\r\n\r\nbody\r\n", "e: f\r\n"}},
        {"From a\n\n\nb: c\n", {"b: c\n"}},
        // Headers that begin like a separator
        {"From a\r\nFrom: b\r\nc: d\r\nFrom e\r\nFax: f\r\n", {"From: b\r\nc: d\r\n", "Fax: f\r\n"}},
        {"old\r\nFrom a\r\nb: c\r\n", {"b: c\r\n"}},
        {"From a\r\nFrom b\r\nc: d\r\nFrom e\r\n", {"c: d\r\n"}},
        {"From " + almostBlock + "\nb\nFrom d\ne", {"b\n", "e"}},
        {"From a\n" + almostBlock.substr(7) + "\nFrom d\ne", {almostBlock.substr(7) + "\n", "e"}},
    };
    for (const auto& row : rows) {
        std::map<std::string, std::string> expected;
        size_t at = 0;
        for (const std::string& message : row.messages) {
            // The expected keys are computed from the row: in the third one "From a\r\n" takes 8
            // octets and the first message 14, which gives "8:22" with the value "From a". The
            // search goes on from the previous message, and rfind picks the nearest separator
            // before the message, so of two in a row the second counts.
            at = row.mailbox.find("\n" + message, at) + 1;
            const size_t separator = row.mailbox.rfind("From ", at);
            expected[std::to_string(at) + ":" + std::to_string(at + message.size())] =
                row.mailbox.substr(separator, row.mailbox.find_first_of("\r\n", separator) - separator);
        }
        EXPECT_EQ(CCordelDemail::getMailBoxItems(write("rows", row.mailbox)), expected)
            << row.mailbox.substr(0, 50);
    }
    // A file that can't be read looks like one without messages.
    EXPECT_TRUE(CCordelDemail::getMailBoxItems("/nowhere").empty());
}

TEST(Mailbox, SavedMessagesAreWhole) {
    const std::string mailbox = write("save", "From a\nb: c\n\nd\r\ne\nFrom f\n");
    const std::string output = lab::get().file("saved").string();
    const auto saves = [](const std::string& from, const std::string& to, int64_t begin, int64_t end) {
        return CCordelDemail::saveDeMailFromMailBox(from, to, begin, end) == 0;
    };
    const auto saved = [](const std::string& file) {
        const auto bytes = lab::readFile(file);
        return std::string(bytes.begin(), bytes.end());
    };
    // The separator fills octets 0 to 6, and the message ends at 18, where "From f" begins. Bare
    // line feeds come out as CRLF, while the CRLF behind d isn't doubled.
    ASSERT_TRUE(saves(mailbox, output, 7, 18));
    EXPECT_EQ(saved(output), "b: c\r\n\r\nd\r\ne\r\n");
    // Offsets of another mailbox
    EXPECT_FALSE(saves(mailbox, output, 7, 1000));
    EXPECT_FALSE(saves(mailbox, output, -1, -1));
    EXPECT_FALSE(saves(mailbox, "/nowhere/saved", 7, 18));
    // The refused calls must leave the output of the earlier success as it was.
    EXPECT_EQ(saved(output), "b: c\r\n\r\nd\r\ne\r\n");
    // Source and target are one file here, so the message must be read before the file is
    // replaced. Afterwards the mailbox holds just this message.
    ASSERT_TRUE(saves(mailbox, mailbox, 7, 18));
    EXPECT_EQ(saved(mailbox), saved(output));
}

TEST(Mailbox, LoadingTellsWhatIsWrong) {
    const std::string text = "X-De-Mail-Integrity: v=1\r\n\r\nbody";
    EXPECT_EQ(CCordelDemail::LoadDeMail(write("message", text)).result, 0);
    // The same file with other content
    for (const char* end : {"\n", "\r", "\ra", "\r\n\r"}) {
        const CCordelDemail::Loaded loaded = CCordelDemail::LoadDeMail(write("message", text + end));
        // A lone LF or CR, also a CR at the very end of the file, is reported, yet the message is
        // still handed out.
        EXPECT_EQ(loaded.result, DeMailVerifier::badLineBreaks);
        EXPECT_TRUE(loaded.message);
    }
    EXPECT_EQ(CCordelDemail::LoadDeMail(write("message", "Subject: plain\r\n")).result,
              DeMailVerifier::noDeMail);
    EXPECT_EQ(CCordelDemail::LoadDeMail(lab::get().file("missing")).result, DeMailVerifier::fileFailed);
    EXPECT_EQ(CCordelDemail::LoadDeMail(lab::get().file("")).result, DeMailVerifier::fileFailed);
    const std::string huge = write("huge", text);
    // The file still begins with the text accepted above, so its size of 4 GiB is what makes
    // loading fail.
    std::filesystem::resize_file(huge, uint64_t{1} << 32);
    EXPECT_EQ(CCordelDemail::LoadDeMail(huge).result, DeMailVerifier::fileFailed);
}

}
