// A running server that signs with a smart card, which people put into its reader and take out again.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <chrono>
#include <thread>

#include "tests/lab/CardReader.h"
#include "tests/lab/Lab.h"
#include "tests/lab/PaceCard.h"
#include "tests/lab/Server.h"
#include "tests/lab/TaskQueue.h"

using namespace std::chrono_literals;
using lab::Server, lab::SignatureCard;
using testing::HasSubstr, testing::IsEmpty, testing::Not;

namespace {

// Each test has a card of its own and one or two servers, and plays the person at the reader. The
// tests judge by the server's output, by where the documents lie and by what the card counted or
// was sent.
class CardRoad : public testing::Test {
protected:
    // One reader serves all the tests, so a card may still be in it when the next test begins. A
    // test that depends on an empty reader has to call remove() first.
    static void SetUpTestSuite() { reader = std::make_unique<lab::CardReader>(); }
    static void TearDownTestSuite() { reader.reset(); }

    using Changes = std::vector<std::pair<std::string, std::string>>;
    // `more` is put behind the reader's settings, inside the same section.
    static Changes cardWithPin(const std::string& pin, const std::string& more = "") {
        return {{"WINDOWS_CERTSTORE", "VORLUND_CSP"},
                {"</configuration>", "<smartcardsupport><reader><advancedpin type=\"none\">" + pin +
                                         "</advancedpin><restart>1</restart></reader>" + more +
                                         "</smartcardsupport></configuration>"}};
    }
    // The access number is filed under the serial number of the card, so the server has to learn
    // that number before it can open the card.
    static Changes paceCard() {
        return cardWithPin(PaceCard::pin,
                           "<pacepincache><pacepincacheitem><cardserialnum>0102030405060708</cardserialnum>"
                           "<pacepin type=\"none\">" +
                               std::string(PaceCard::can) + "</pacepin></pacepincacheitem></pacepincache>");
    }
    // New for each test, with all three tries for its PIN.
    const std::shared_ptr<SignatureCard> card = std::make_shared<SignatureCard>();
    static inline std::unique_ptr<lab::CardReader> reader;
};

TEST_F(CardRoad, DocumentsWaitForTheCard) {
    Server server(cardWithPin(SignatureCard::pin));
    lab::writeFile(server.path("readers.xml"),  // the number has changed since
                   platform::bytesOf("<readers><reader><name>Virtual PCD 07 00</name></reader></readers>"));
    for (const char* name : {"1.pdf", "2.pdf"}) server.drop(name, lab::onePagePdf(name));
    server.start();
    reader->insert(card);  // a little late
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.output(), Not(HasSubstr("ERROR")));

    reader->remove();
    // The server only has reason to use the card again when a document comes, so the removal shows
    // with this one.
    server.drop("3.pdf", lab::onePagePdf("3"));
    ASSERT_TRUE(server.says("It is tried to re-establish the communication")) << server.output();
    reader->insert(card);
    ASSERT_TRUE(server.finishes()) << server.output();

    reader->remove();
    server.drop("4.pdf", lab::onePagePdf("4"));
    // This time nobody brings the card back. The server gives up signing, but the document has to
    // stay in the input folder and not be filed as an error.
    ASSERT_TRUE(server.says("not signing")) << server.output();
    EXPECT_THAT(server.output(), HasSubstr("Cause may be a card removal"));
    EXPECT_EQ(server.files("in"), std::set<std::string>{"4.pdf"});
    server.stop(SIGTERM);
    // After a new start the document that was left is signed without being dropped again.
    reader->insert(card);
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);

    EXPECT_THAT(server.files("error"), IsEmpty());
    for (const char* name : {"1.pdf", "2.pdf", "3.pdf", "4.pdf"})
        EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out") / name)) << name << server.output();
    EXPECT_THAT(server.output(), Not(HasSubstr(SignatureCard::pin)));
}

TEST_F(CardRoad, DigestFilesWaitForTheCard) {
    reader->insert(card);
    auto changes = cardWithPin(SignatureCard::pin);
    changes.push_back({"</mapping>", "<digest>DIGEST_PKCS1</digest></mapping>"});
    Server server(changes);
    server.start();
    ASSERT_TRUE(server.says("successfully opened")) << server.output();
    reader->remove();
    // 32 bytes, the length of a SHA-256 digest.
    server.drop("1.digest", std::string(32, 'x'));
    ASSERT_TRUE(server.says("It is tried to re-establish the communication", 20)) << server.output();
    reader->insert(card);
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_THAT(server.files("error"), IsEmpty());
    EXPECT_EQ(server.files("out").size(), 2u);
}

// The row names the hash, and the card can't sign with that one.
TEST_F(CardRoad, ADigestThatTheCardRefusesHoldsUpNoOther) {
    struct OldCard : SignatureCard {
        std::optional<lab::Bytes> handle(const Command& command) override {
            // 0x2A is the instruction that signs, and 64 bytes are the length of a SHA-512 digest.
            // The card answers "wrong data" to those and signs the 32 bytes of SHA-256 as usual.
            if (command.ins == 0x2A && command.data.size() == 64) return status(0x6A80);
            return SignatureCard::handle(command);
        }
    };
    reader->insert(std::make_shared<OldCard>());
    const lab::Postgres postgres;
    auto changes = cardWithPin(SignatureCard::pin);
    changes.push_back({"FILESTORE", "SOAP"});
    changes.push_back({"<filestoreengine>", lab::TaskQueue::settings(postgres) + "<filestoreengine>"});
    Server server(changes);
    const lab::TaskQueue tasks(postgres, server.path("in"));
    // The task that the card refuses is added first. The other one must get through all the same.
    tasks.add(2, "2.digest", std::string(64, 'x'), {{"digestalgorithm", "SHA-512"}});
    tasks.add(1, "1.digest", std::string(32, 'x'), {{"digestalgorithm", "SHA-256"}});
    server.start();
    EXPECT_TRUE(tasks.finishes(1)) << server.output();
    EXPECT_EQ(tasks.count(7), 1) << server.output();
}

TEST_F(CardRoad, ACardMayBePulledOutWhileItLooksAtThePin) {
    struct SlowCard : SignatureCard {
        std::optional<lab::Bytes> handle(const Command& command) override {
            // 0x20 is the instruction that checks a PIN. The second check takes a second, which
            // gives the test time to pull the card out in the middle of it.
            if (command.ins == 0x20 && ++pins == 2) std::this_thread::sleep_for(1s);
            return SignatureCard::handle(command);
        }
        // Atomic, as the test reads it while the card is answering.
        std::atomic<int> pins = 0;
    };
    const auto card = std::make_shared<SlowCard>();
    reader->insert(card);
    Server server(cardWithPin(SignatureCard::pin));
    for (const char* name : {"1.pdf", "2.pdf"}) server.drop(name, lab::onePagePdf(name));
    server.start();
    // Waits up to 30 s for the second check to begin.
    for (int i = 0; i < 600 && card->pins < 2; ++i) std::this_thread::sleep_for(50ms);
    reader->remove();
    reader->insert(card);
    ASSERT_TRUE(server.finishes()) << server.output();
    // A check that was cut off says nothing about the PIN and must not be reported as a wrong one.
    EXPECT_THAT(server.output(), Not(HasSubstr("The PIN was wrong")));
    EXPECT_EQ(server.files("out").size(), 2u);
}

TEST_F(CardRoad, ACardThatComesLateIsWaitedFor) {
    reader->remove();
    Server server(cardWithPin(SignatureCard::pin));
    server.drop("1.pdf", lab::onePagePdf("1"));
    server.start();
    ASSERT_TRUE(server.says("signing starts when what is missing is there")) << server.output();
    reader->insert(card);
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    EXPECT_EQ(server.files("out"), std::set<std::string>{"1.pdf"});
    // Waiting for the card has cost none of its tries.
    EXPECT_EQ(card->triesLeft(), 3);
}

TEST_F(CardRoad, AFrozenCardServiceDoesNotKeepTheServerFromEnding) {
    reader->insert(card);
    Server server(cardWithPin(SignatureCard::pin));
    server.start();
    ASSERT_TRUE(server.says("successfully opened")) << server.output();
    reader->freeze(true);
    server.drop("1.pdf", lab::onePagePdf("1"));
    // The first round stops a server that has the document in work, the second one that is just
    // starting with the frozen card service.
    for (const char* last : {"1.pdf", "Smartcard module"}) {  // while it signs, and while it starts
        EXPECT_TRUE(server.says(last)) << server.output();
        const auto began = std::chrono::steady_clock::now();
        EXPECT_EQ(server.stop(SIGTERM), 0);
        EXPECT_LT(std::chrono::steady_clock::now() - began, 30s);
        // Emptied before the next start, or says() would find the words of the server that was
        // stopped.
        lab::writeFile(server.path("output.txt"), {});
        server.start();
    }
    // The server started at the end of the second round is still running and now signs the
    // document.
    reader->freeze(false);
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.files("out"), std::set<std::string>{"1.pdf"});
}

TEST_F(CardRoad, AWrongPinIsTriedOnce) {
    reader->insert(card);
    Server server(cardWithPin("000000"));
    server.drop("1.pdf", lab::onePagePdf("1"));
    server.start();
    ASSERT_TRUE(server.says("not signing")) << server.output();
    EXPECT_THAT(server.output(), HasSubstr("The PIN was wrong"));
    // One of three tries is gone. Going on with the same PIN would soon block the card.
    EXPECT_EQ(card->triesLeft(), 2);
    EXPECT_EQ(server.files("in"), std::set<std::string>{"1.pdf"});
}

TEST_F(CardRoad, AWrongPinIsTriedOnceAlsoWhenTheCardIsPulledOutMeanwhile) {
    struct SlowCard : SignatureCard {
        std::optional<lab::Bytes> handle(const Command& command) override {
            // The card judges the PIN first and only then delays its answer, so the try is already
            // spent when the test pulls it out. exchange() makes this happen once.
            const auto answer = SignatureCard::handle(command);
            if (triesLeft() < 3 && !isSeen.exchange(true)) std::this_thread::sleep_for(1s);
            return answer;
        }
        std::atomic<bool> isSeen = false;
    };
    const auto card = std::make_shared<SlowCard>();
    reader->insert(card);
    Server server(cardWithPin("000000"));
    server.drop("1.pdf", lab::onePagePdf("1"));
    server.start();
    for (int i = 0; i < 600 && !card->isSeen; ++i) std::this_thread::sleep_for(50ms);
    reader->remove();
    reader->insert(card);
    EXPECT_TRUE(server.says("not signing")) << server.output();
    // The server never heard the answer, yet it must not spend a second try on the same PIN.
    EXPECT_EQ(card->triesLeft(), 2);
}

// Its PIN is changed while the server runs, and its contacts are worn: it judges a PIN and can't say so.
TEST_F(CardRoad, APinWithoutAnAnswerIsGivenOnceMore) {
    struct WornCard : SignatureCard {
        std::optional<lab::Bytes> handle(const Command& command) override {
            Command asked = command;
            // Flips one bit of the PIN that arrives. The server's PIN is thereby wrong for the
            // card, as if somebody had changed it.
            if (command.ins == 0x20 && isChanged) asked.data.back() ^= 1;
            const auto answer = SignatureCard::handle(asked);
            // A single byte is no valid answer, since a card's status takes two. The counter is
            // tested before it is lowered, so it stays at zero when all silent answers are used
            // up.
            return command.ins == 0x20 && silent > 0 && silent-- > 0 ? lab::Bytes(1) : answer;
        }
        std::atomic<bool> isChanged = false;
        std::atomic<int> silent = 0;
    };
    const auto card = std::make_shared<WornCard>();
    reader->insert(card);
    Server server(cardWithPin(SignatureCard::pin));
    server.start();
    for (const char* name : {"1.pdf", "2.pdf", "3.pdf", "4.pdf"}) {  // honest, again and again
        server.drop(name, lab::onePagePdf(name));
        ASSERT_TRUE(server.finishes()) << server.output();
        // The next PIN check stays without an answer, though the PIN is right. Asking once more
        // has to be enough.
        card->silent = 1;
    }
    EXPECT_EQ(server.files("out").size(), 4u);

    card->isChanged = true;
    // More than will be asked for, so from here on no PIN check gets an answer.
    card->silent = 1000;
    for (const char* name : {"5.pdf", "6.pdf"}) server.drop(name, lab::onePagePdf(name));
    EXPECT_TRUE(server.says("not signing")) << server.output();
    // Three tries less the first attempt and one repetition leave one. A further repetition would
    // block the card.
    EXPECT_EQ(card->triesLeft(), 1) << server.output();
    EXPECT_THAT(server.output(), HasSubstr("is that still the right one?"));
    EXPECT_EQ(server.files("in").size(), 2u);
}

TEST_F(CardRoad, TwoServersTakeTurns) {
    reader->insert(card);
    // Each server has folders of its own, and they share only the reader with its card.
    Server one(cardWithPin(SignatureCard::pin)), other(cardWithPin(SignatureCard::pin));
    for (Server* server : {&one, &other}) {
        for (int i = 0; i < 5; ++i) server->drop(std::to_string(i) + ".pdf", lab::onePagePdf("x"));
        server->start();
    }
    for (Server* server : {&one, &other}) {
        ASSERT_TRUE(server->finishes()) << server->output();
        EXPECT_EQ(server->files("out").size(), 5u);
    }
    // Taking turns must not lead to failed PIN checks.
    EXPECT_EQ(card->triesLeft(), 3);
}

TEST_F(CardRoad, AnotherCardNeverGetsThePin) {
    reader->insert(card);
    Server server(cardWithPin(SignatureCard::pin));
    server.drop("1.pdf", lab::onePagePdf("1"));
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();

    const auto other = std::make_shared<SignatureCard>();
    // Gives the second card another certificate, by which the server can tell it from the first.
    // Its PIN is the same, so a successful login would not reveal the mistake.
    other->files["3F0001030201"] = lab::get().der("p256");
    reader->insert(other);
    server.drop("2.pdf", lab::onePagePdf("2"));
    ASSERT_TRUE(server.says("not signing")) << server.output();
    // Commands are recorded as hexadecimal text. "0020" is class 00 with instruction 20, the check
    // of a PIN.
    for (const std::string& command : other->commands()) EXPECT_FALSE(command.starts_with("0020"));
    EXPECT_EQ(server.files("in"), std::set<std::string>{"2.pdf"});
}

TEST_F(CardRoad, AServerThatWaitsNeverGivesThePinToAnotherCard) {
    reader->insert(card);
    Server server(cardWithPin(SignatureCard::pin));
    // Without its output folder the server has to wait before it signs, and during this wait the
    // cards are exchanged.
    std::filesystem::remove(server.path("out"));
    server.start();
    ASSERT_TRUE(server.says("signing starts when what is missing is there")) << server.output();
    const auto other = std::make_shared<SignatureCard>();
    other->files["3F0001030201"] = lab::get().der("p256");
    reader->insert(other);
    // Now the folder is back and only the first card is missing.
    std::filesystem::create_directory(server.path("out"));
    ASSERT_TRUE(server.says("is not there")) << server.output();
    for (const std::string& command : other->commands()) EXPECT_FALSE(command.starts_with("0020"));
}

// Another program may keep it from answering for a moment.
TEST_F(CardRoad, ACardThatCouldNotBeReadIsReadAgain) {
    struct BusyCard : PaceCard {
        std::optional<Bytes> handle(const Command& command) override {
            const bool isReading = command.ins == 0xA4 && command.data == lab::fromHex("5032");
            // Six readings in a row fail, starting with number `silentFrom`: with 3 these are
            // readings 3 to 8, and the ninth works. Other commands are neither counted nor
            // disturbed.
            if (isReading && ++readings >= silentFrom && readings < silentFrom + 6) return status(0x6F00);
            return PaceCard::handle(command);
        }
        int readings = 0, silentFrom = 0;
    };
    for (const int from : {1, 3}) {  // while certificates are looked for, and while the session opens
        SCOPED_TRACE(from);
        const auto card = std::make_shared<BusyCard>();
        card->silentFrom = from;
        reader->insert(card);
        Server server(paceCard());
        server.drop("1.pdf", lab::onePagePdf("1"));
        server.start();
        EXPECT_TRUE(server.finishes(30)) << server.output();
        // Class 00 would mean a PIN sent outside the protected channel that the access number
        // opens.
        for (const std::string& command : card->commands()) EXPECT_FALSE(command.starts_with("0020"));
    }
}

TEST_F(CardRoad, CardsWithAnAccessNumberAreKnownByTheirSerialNumber) {
    const auto card = std::make_shared<PaceCard>();
    reader->insert(card);
    Server server(paceCard());
    for (const char* name : {"1.pdf", "2.pdf"}) server.drop(name, lab::onePagePdf(name));
    server.start();
    ASSERT_TRUE(server.finishes()) << server.output();
    EXPECT_EQ(server.stop(SIGTERM), 0);
    for (const char* name : {"1.pdf", "2.pdf"})
        EXPECT_TRUE(lab::pdfSignaturesValid(server.path("out") / name)) << server.output();
    // The access number must not appear in the output, just as the PIN must not.
    EXPECT_THAT(server.output(), Not(HasSubstr(PaceCard::can)));
}

}
