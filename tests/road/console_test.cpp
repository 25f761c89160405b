// A server without auto-start, steered by its operators over the network.

#include <gmock/gmock.h>
#include <signal.h>

#include <thread>

#include "platform/Files.h"
#include "platform/Net.h"
#include "tests/lab/Lab.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

namespace {

constexpr const char* password =
    "Gr\xFC"
    "nspan";  // as the console's clients write it

class Operator {
public:
    explicit Operator(int port) {
        const auto end = std::chrono::steady_clock::now() + 30s;
        while (m_stream.connect("127.0.0.1", port, 1s) != platform::NetError::none &&
               std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(20ms);
        greeting = Read("\r\n\r\n\r\n");
    }

    void Send(const std::string& bytes) { m_stream.writeAll(bytes, 10s); }
    // Up to the empty line that ends each reply; what came so far when the server hangs up.
    std::string Read(const std::string& end = "\r\n\r\n") {
        while (m_received.find(end) == std::string::npos) {
            const size_t before = m_received.size();
            if (m_stream.readSome(m_received, 60s) != platform::NetError::none || m_received.size() == before)
                return std::exchange(m_received, {});
        }
        const size_t size = m_received.find(end) + end.size();
        const std::string reply = m_received.substr(0, size);
        m_received.erase(0, size);
        return reply;
    }
    std::string Ask(const std::string& line) {
        Send(line + "\r\n");
        return Read();
    }
    void Logon() {
        Ask("LOGON Ada");
        ASSERT_THAT(Ask(std::string("PASSWD ") + password), StartsWith("100"));
    }

    std::string greeting;

private:
    platform::TcpStream m_stream;
    std::string m_received;
};

struct ConsoleServer : lab::Server {
    explicit ConsoleServer(const std::string& pdfMode = "PDF_SIG", int port = lab::freePort())
        : Server(
              {{"FILESTORE", "NETWORK"},
               {"<pdf>PDF_SIG", "<pdf>" + pdfMode},
               {"<image>SMIME_DETACHED", "<image>CONVERT_IMAGE"},
               {"<active>true</active>", "<active>false</active>"},
               {"<core>", "<core><remoteconnector><activated>true</activated><port>" + std::to_string(port) +
                              "</port><users><user-account><name>Ada</name><password>Grünspan</password>"
                              "</user-account></users></remoteconnector>"},
               {"</configuration>",
                "<networkengine><basedir>@HOME@/./in</basedir><backupdir>@HOME@/backup"
                "</backupdir><backupdoc>true</backupdoc></networkengine></configuration>"}}),
          port(port) {
        lab::writeFile(path("logging.properties"),
                       platform::bytesOf("log4j.rootLogger=DEBUG, console\n"
                                         "log4j.appender.console=org.apache.log4j.ConsoleAppender\n"
                                         "log4j.appender.console.layout=org.apache.log4j.PatternLayout\n"
                                         "log4j.appender.console.layout.ConversionPattern=%p %c: %m%n\n"));
    }
    const int port;
};

std::string fingerprintOf(const std::string& certificate) {
    const std::string said = lab::run({"openssl", "x509", "-noout", "-fingerprint", "-sha1", "-in",
                                       lab::get().file(certificate + ".pem")})
                                 .text;
    std::string digits;
    for (const char c : said.substr(said.find('=')))
        if (std::isxdigit(static_cast<unsigned char>(c))) digits += c;
    return digits;
}

}

TEST(Console, OperatorSelectsStartsAndSigns) {
    ConsoleServer server;
    server.drop("Maß.pdf", lab::onePagePdf("a"));
    server.drop("sub/b.txt", "a letter");
    server.start();
    Operator ada(server.port);
    EXPECT_THAT(ada.greeting,
                MatchesRegex("Welcome on Host 127.0.0.1.\r\nYou are connected to QMService [^\r]+.\r\n"
                             "System ready.\r\n\r\n\r\n"));
    EXPECT_EQ(ada.Ask("LOGON Ada"), "100 \t SUCCESS\r\nWELCOME USER Ada, PLEASE SEND YOUR PASSWORD.\r\n\r\n");
    EXPECT_EQ(ada.Ask(std::string("PASSWD ") + password),
              "100 \t SUCCESS\r\nUSER Ada SUCCESSFULLY AUTHENTICATED.\r\n\r\n");
    const std::string key = fingerprintOf("pin");
    EXPECT_THAT(ada.Ask("GETCERTS"), AllOf(StartsWith("100 \t SUCCESS\r\n7 CERTIFICATES AVAILABLE\r\n"),
                                           HasSubstr("|" + key + "|Test Pin|"),
                                           HasSubstr("|Test Pr\xFC"
                                                     "ferin P-256|")));
    EXPECT_EQ(ada.Ask("SELECTCERT " + key), "100 \t SUCCESS\r\nSELECTED " + key + "\r\n\r\n");
    EXPECT_EQ(ada.Ask(std::string("START ") + lab::pinText),
              "100 \t SUCCESS\r\nSESSION STARTED, PIN ACCEPTED\r\n\r\n");

    EXPECT_EQ(ada.Ask("SIGN Ma\xDF.pdf"), "100 \t SUCCESS\r\nDOCUMENT Ma\xDF.pdf SUCCESFULLY SIGNED\r\n\r\n");
    EXPECT_THAT(ada.Ask("SIGN sub\\b.txt"), StartsWith("100"));
    for (const std::string name :
         {"../../etc/hostname", "../config.xml", "/etc/hostname", "sub", "none.pdf", ""})
        EXPECT_EQ(ada.Ask("SIGN " + name), "200 \t ERROR\r\nSIGNING DOCUMENT " + name +
                                               " IS FAILED\r\nERRORCODE -1\r\nFILE DOES NOT EXIST\r\n\r\n");
    EXPECT_THAT(ada.Ask("STATUS"),
                AllOf(HasSubstr("STATUS-MSG \t RUNNING\r\nTOTAL \t 2\r\nSUCCESS \t 2\r\nFAILED \t 0\r\n"),
                      HasSubstr("ACTIVE-SINCE \t 20")));
    EXPECT_THAT(ada.Ask("EVENTLOG 1"), AllOf(HasSubstr("/in/Ma\xDF.pdf|Signature production was successful"),
                                             HasSubstr("EVENT-LOG-END\r\n\r\n")));
    EXPECT_EQ(ada.Ask("STOP"), "100 \t SUCCESS\r\n\r\n");
    EXPECT_THAT(ada.Ask("SIGN Ma\xDF.pdf"), StartsWith("302"));
    EXPECT_EQ(ada.Ask("QUIT"), "100 \t SUCCESS\r\nSEE YOU LATER\r\n\r\n");
    EXPECT_EQ(ada.Read(), "");  // the server has hung up

    // It goes on without signing, and ends with connections open.
    Operator other(server.port);
    EXPECT_THAT(other.Ask("STATUS"), StartsWith("202"));
    EXPECT_EQ(server.stop(SIGTERM), 0);

    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("in/Maß.pdf")));
    EXPECT_TRUE(lab::cmsVerifies(server.path("in/sub/b.txt.p7s"), server.path("in/sub/b.txt")));
    EXPECT_EQ(platform::textOf(lab::readFile(server.path("backup/Maß.pdf"))), lab::onePagePdf("a"));
    EXPECT_THAT(server.output(), AllOf(HasSubstr("command: PASSWD"), Not(HasSubstr("nspan")),
                                       Not(HasSubstr(std::string("START ") + lab::pinText))));
}

TEST(Console, CutsWhatArrivesIntoLines) {
    ConsoleServer server;
    server.start();
    Operator ada(server.port);
    ada.Send("WHOAMI\r\nHELP\r\nLOGON A");
    EXPECT_EQ(ada.Read(), "101 \t WARNING\r\nNOT LOGGED ON\r\n\r\n");
    EXPECT_THAT(ada.Read("\r\n\r\n\r\n"), StartsWith("100 \t SUCCESS\r\nLOGON <user> - "));
    ada.Send("da\r");
    std::this_thread::sleep_for(300ms);
    ada.Send("\n");
    EXPECT_THAT(ada.Read(), HasSubstr("WELCOME USER Ada,"));

    // Terminals write UTF-8, other clients ISO-8859-1.
    EXPECT_THAT(ada.Ask("PASSWD Grünspan"), StartsWith("100"));
    EXPECT_THAT(ada.Ask("GETCERTS"), HasSubstr("|Test Prüferin P-256|"));

    Operator flood(server.port);
    flood.Send(std::string(5000, 'x'));
    EXPECT_EQ(flood.Read(), "");
    EXPECT_THAT(ada.Ask("WHOAMI"), StartsWith("100"));
}

TEST(Console, StrangersKeepNoOperatorOut) {
    ConsoleServer server;
    server.start();
    Operator ada(server.port);
    ada.Logon();
    std::vector<Operator> strangers;
    for (int i = 0; i < 70; ++i) strangers.emplace_back(server.port);
    EXPECT_EQ(strangers.front().Read(), "");  // has made room
    EXPECT_THAT(ada.Ask("WHOAMI"), StartsWith("100"));
    Operator(server.port).Logon();

    const auto start = std::chrono::steady_clock::now();
    {
        std::vector<std::jthread> guesses;
        for (size_t i = 60; i < 63; ++i)
            guesses.emplace_back([&, i] {
                strangers[i].Ask("LOGON Ada");
                EXPECT_THAT(strangers[i].Ask("PASSWD guess"), StartsWith("202"));
            });
    }
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2900ms);
}

TEST(Console, OperatorsSignAtTheSameTime) {
    ConsoleServer server;
    constexpr int operators = 3, documents = 8;
    server.drop("common.pdf", lab::onePagePdf("common"));
    for (int i = 0; i < operators * documents; ++i)
        server.drop(std::to_string(i) + ".pdf", lab::onePagePdf("a"));
    server.start();
    Operator first(server.port);
    first.Logon();
    first.Ask("SELECTCERT " + fingerprintOf("rsa"));
    ASSERT_THAT(first.Ask("START"), StartsWith("100"));
    {
        std::vector<std::jthread> all;
        for (int i = 0; i < operators; ++i)
            all.emplace_back([&, i] {
                Operator one(server.port);
                one.Logon();
                EXPECT_THAT(one.Ask("SIGN common.pdf"), StartsWith("100"));
                for (int n = 0; n < documents; ++n)
                    EXPECT_THAT(one.Ask("SIGN " + std::to_string(i * documents + n) + ".pdf"),
                                StartsWith("100"));
            });
    }
    EXPECT_TRUE(lab::pdfSignaturesValid(server.path("in/common.pdf"), operators));
    for (int i = 0; i < operators * documents; ++i)
        EXPECT_TRUE(lab::pdfWholeAndSigned(server.path("in/" + std::to_string(i) + ".pdf")));
}

TEST(Console, SuccessMeansThatAllIsInItsPlace) {
    ConsoleServer server("SMIME_DETACHED");
    const fs::path in = server.path("in");
    lab::writeFile(server.path("a.pgm"), platform::bytesOf("P5 20 20 255\n" + std::string(400, 'x')));
    ASSERT_EQ(lab::run({"ppm2tiff", server.path("a.pgm"), in / "a.tif"}).code, 0);
    // A server was killed while it replaced this one.
    server.drop("b.txt", "a letter");
    fs::rename(in / "b.txt", platform::hiddenName(in / "b.txt", platform::fileFacts(in / "b.txt")->inode));
    const std::string longest(255, 'c');  // its signature can have no name
    server.drop(longest, "a letter");
    server.start();
    Operator ada(server.port);
    ada.Logon();
    ada.Ask("SELECTCERT " + fingerprintOf("rsa"));
    ASSERT_THAT(ada.Ask("START"), StartsWith("100"));
    EXPECT_THAT(ada.Ask("SIGN a.tif"), StartsWith("100"));
    EXPECT_TRUE(lab::cmsVerifies(in / "a.tif.pdf.p7s", in / "a.tif.pdf"));
    EXPECT_THAT(ada.Ask("SIGN b.txt"), StartsWith("100"));
    EXPECT_TRUE(lab::cmsVerifies(in / "b.txt.p7s", in / "b.txt"));
    EXPECT_THAT(ada.Ask("SIGN " + longest),
                HasSubstr("ERRORCODE -1\r\nThe temporary intermediate copy could not"));
}
