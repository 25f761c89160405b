/*
 * Feeds messages from memory to the parser and checks its headers, the data for the header digest
 * and the octets that go into the body digest. A message is a range of a stream, so several tests
 * place it among other text or choose lengths near a buffer's end. The digests are compared with
 * ones computed directly over the expected octets, which pins down how line breaks are normalized.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "demail/DeMail.h"
#include "platform/Bytes.h"

namespace {

// Without offsets the whole text is the message. The stream is handed over to the DeMail object,
// which can read from it later.
DeMail parse(const std::string& text, int64_t begin = -1, int64_t end = -1) {
    return DeMail(std::make_unique<std::istringstream>(text), begin, end);
}

TEST(DeMail, Headers) {
    const DeMail message = parse(
        "Date: today\n\tat noon\r\n"
        "Subject:  two blanks\r\n"
        "date: tomorrow\r\n"
        "no colon\r\n"
        "\r\n"
        "late: yes\r\n");
    // Keys are in lower case, and of two headers with one name the first wins. A line without a
    // colon becomes its own key, line break included. The bare line feed before the folded line
    // turns into CRLF.
    const std::map<std::string, std::string> expected{
        {"date", "Date: today\r\n\tat noon\r\n"},
        {"subject", "Subject:  two blanks\r\n"},
        {"no colon\r\n", "no colon\r\n"},
    };
    EXPECT_EQ(message.getHeaderMap(), expected);
    EXPECT_EQ(message.getHeaderValue("date"), "today\r\n\tat noon");
    // Just one blank behind the colon is dropped, so the second one belongs to the value.
    EXPECT_EQ(message.getHeaderValue("subject"), " two blanks");
    EXPECT_EQ(message.getHeaderValue("late"), "");
    EXPECT_FALSE(message.getIsDeMail());
}

TEST(DeMail, HeadersEndAtTheLimit) {
    // With "a: " and the line break this header is 5 octets shorter than the limit. So b starts
    // before the limit and is read to its end, while c starts behind it and is left out.
    const std::string filler = "a: " + std::string(DeMail::MAX_SUPPORTED_HEADER_LENGTH - 10, 'x') + "\r\n";
    const DeMail message = parse(filler + "b: crosses the limit\r\nc: too late\r\n\r\n");
    EXPECT_EQ(message.getHeaderMap().size(), 2u);
    EXPECT_EQ(message.getHeaderValue("b"), "crosses the limit");
}

TEST(DeMail, HeadersLongerThanUsual) {
    // The first line, break included, is 16,380 to 16,385 octets long, so its CRLF and the folded
    // line move across the 16,384 mark octet by octet. The fold adds 4 octets to the header.
    for (size_t length = (1 << 14) - 4; length <= (1 << 14) + 1; ++length) {
        const DeMail message = parse("a: " + std::string(length - 5, 'x') + "\r\n b\r\n\r\nbody");
        EXPECT_EQ(message.getHeader("a").size(), length + 4);
        EXPECT_EQ(message.getHeaderMap().size(), 1u);
        CSHA sha256(1);
        message.populateBodyHash(sha256);
        EXPECT_EQ(sha256.finish(), digest(HashNumber::sha256, platform::bytesOf("body\r\n")));
    }
}

TEST(DeMail, DataOfTheHeaderDigest) {
    const std::string from = "From: me\r\n\tand you\r\n", to = "To: them\r\n";
    const std::string integrity =
        "X-De-Mail-Integrity: v=1; h=to: x-none:From:\r\n\tfrom; b=ab\r\n cd; q=none";
    const std::string covered = "X-De-Mail-Integrity: v=1; h=to: x-none:From:\r\n\tfrom; b=; q=none";
    // The order is that of h=, not of the message. The unknown x-none adds nothing, and From
    // counts once though it is named twice. The integrity header comes last, with the value of b=
    // cut out along with its fold, and without the blank and line break at its end.
    EXPECT_EQ(parse(from + to + integrity + " \r\n\r\n").getHeaderDataToHash(), to + from + covered);
    // Nothing of the integrity header when its seal comes last
    EXPECT_EQ(parse(to + "X-De-Mail-Integrity: h=to; b=abcd\r\n\r\n").getHeaderDataToHash(), to);

    // Some kilobytes that ask for gigabytes
    std::string names;
    // If each of the 100,000 names added the header of 40,006 octets, the result would have about
    // 4 GB.
    for (int i = 0; i < 100'000; ++i) names += "to:";
    const std::string large = "To: " + std::string(40'000, 'x') + "\r\n";
    EXPECT_LT(parse(large + "X-De-Mail-Integrity: h=" + names + "\r\n\r\n").getHeaderDataToHash().size(),
              10'000'000u);
}

TEST(DeMail, BytesOfTheBodyDigest) {
    const std::string large(100'000, 'x');
    // With "\r\nb" behind it, the CR is octet 65,536 of the body and the LF the first one after
    // it. The pair must still count as one line break.
    const std::string untilBlockEnd((1 << 16) - 1, 'x');
    struct {
        std::string body, fed;
    } const rows[] = {
        {"", "\r\n"},
        {"\r\n\n\r\r\n", "\r\n"},
        {"a", "a\r\n"},
        {"abc\r\n\r\n\r\n", "abc\r\n"},
        {"a\nb\rc \r\n", "a\r\nb\rc \r\n"},
        {"\n\na\n", "\r\n\r\na\r\n"},
        {large + std::string(10'000, '\n'), large + "\r\n"},
        {untilBlockEnd + "\r\nb", untilBlockEnd + "\r\nb\r\n"},
        {untilBlockEnd + "x\nb", untilBlockEnd + "x\r\nb\r\n"},
    };
    for (const auto& row : rows) {
        // One of several messages: its neighbours don't count.
        const std::string before = "before", head = "a: b\r\n\r\n";
        // 6 is the length of "before", and the end offset stops short of "after".
        const DeMail message =
            parse(before + head + row.body + "after", 6, std::ssize(before + head + row.body));
        CSHA sha256(1);
        // The second round shows that hashing doesn't use up the message and that finish() leaves
        // the digest ready for new data.
        for (int time = 0; time < 2; ++time) {
            message.populateBodyHash(sha256);
            EXPECT_EQ(sha256.finish(), digest(HashNumber::sha256, platform::bytesOf(row.fed)))
                << row.body.substr(0, 20);
        }
    }
}

TEST(DeMail, StrangeRangesHoldNoMessage) {
    const std::string text = "X-De-Mail-Integrity: v=1\r\n\r\nbody";
    EXPECT_TRUE(parse(text).getIsDeMail());
    // An end behind the text is cut to its 32 octets, but a begin behind it, or an end before the
    // begin, leaves nothing.
    EXPECT_TRUE(parse(text, 0, 1000).getIsDeMail());
    EXPECT_FALSE(parse(text, 1000, 2000).getIsDeMail());
    EXPECT_FALSE(parse(text, 20, 10).getIsDeMail());
    EXPECT_FALSE(parse("").getIsDeMail());
}

}
