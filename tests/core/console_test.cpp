// What the remote console answers, command by command; the whole way over the network is in tests/road.
#include <gmock/gmock.h>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/console/CmdProcessor.h"
#include "core/src/remotesign/RemoteSignRecords.h"
#include "core/src/vocabulary/Msg.h"
#include "tests/core/CoreFixture.h"
#include "tests/lab/Background.h"
#include "tests/lab/Server.h"

namespace fs = std::filesystem;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;
using Modes = CSignatureModeDescriptor;

namespace {

// The reply that START, AUTOSTART, STARTTS, GETCERTS and SELECTCERT share while a session is
// running.
const std::string running =
    "302 \t LIFECYCLE-ERROR\r\nQUILLMARK IS CURRENTLY RUNNING, UNABLE TO SELECT CERTIFICATE\r\n";

// Gives each test a started core and one command processor, which is asked directly, without a
// socket. The processor keeps the state of one connection, so the order of the calls to Ask
// matters. Most commands need Logon first, and a START that should succeed needs StoreConfig and a
// selected certificate before it.
class Console : public Core {
protected:
    // The user is added after StartApp, as the configuration passed there names none. The
    // processor comes last, so that it is built on a core that has started.
    Console() {
        CMsg::m_iLanguage = 0;
        fs::create_directory(m_home / "in");
        fs::create_directory(m_home / "backup");
        StartApp(
            "<operationmode>NETWORK</operationmode><language>ENGLISH</"
            "language><remoteconnector><activated>true"
            "</activated><port>" +
            std::to_string(lab::freePort()) + "</port></remoteconnector>");
        auto& config = Settings(*m_core);
        config.GetRemoteConnDescriptor()->SetUsers({{"Ada", "Secret"}});
        m_processor.emplace(*m_core);
    }
    // The processor was built on the core of the base fixture, so it goes first; the base is torn
    // down only after this body.
    ~Console() override { m_processor.reset(); }

    std::string Ask(const std::string& line) {
        return cordelapi::text::utf8(m_processor->executeCommand(line));
    }
    // LOGON only names the user, and PASSWD completes the logon. A failed ASSERT leaves just this
    // function, so the calling test goes on and gets refusals such as 202.
    void Logon() {
        Ask("LOGON Ada");
        ASSERT_THAT(Ask("PASSWD Secret"), StartsWith("100"));
    }
    // Lines that begin with a serial number and a fingerprint.
    std::string FingerprintOf(const std::string& name) {
        const std::string list = Ask("GETCERTS");
        // Goes back from the name to the start of its line, then past the first '|'. In
        // "\r\n4711|AB12...|Test Signer RSA|" line points to the 4 and start to the A. The name
        // must be in the list, as a miss isn't reported here.
        const size_t line = list.rfind('\n', list.find(name)) + 1, start = list.find('|', line) + 1;
        return list.substr(start, 40);
    }
    // What START reads anew.
    void StoreConfig(const std::string& more = "", const std::string& signature = "") {
        // The text passed as signature lands behind the mapping inside <signature>, and more lands
        // at the end of <networkengine>. The user stands here again because START reads this file
        // in place of the settings made in the constructor.
        const std::string in = m_home / "in", backup = m_home / "backup";
        const std::string text =
            "<configuration><core><operationmode>NETWORK</operationmode><language>ENGLISH</language>"
            "<cspmode>WINDOWS_CERTSTORE</cspmode><remoteconnector><users><user-account><name>Ada</name>"
            "<password>Secret</password></user-account></users></remoteconnector><signature><mapping>"
            "<pdf>PDF_SIG</pdf><binary>SMIME_DETACHED</binary></mapping>" +
            signature + "</signature></core><networkengine><basedir>" + in + "</basedir><backupdir>" +
            backup + "</backupdir>" + more + "</networkengine></configuration>";
        lab::writeFile(m_home / "config2.xml", platform::bytesOf(text));
    }

    // Optional, so that it can be made after the core has started and dropped before the core
    // goes.
    std::optional<CmdProcessor> m_processor;
};

}

// The rows form one conversation, and each reply depends on the rows before it. Unknown commands
// are refused before the logon is checked, so they get 300 and not 202. Blanks behind a command do
// no harm, but a leading blank or a tab makes it unknown, and a second blank after LOGON counts as
// an empty name. Commands ignore case, passwords don't. A missing password leaves the LOGON in
// force, while a wrong one cancels it, so that even the right password then gets 302.
TEST_F(Console, AnswersByTheStateOfItsConnection) {
    const struct {
        const char *line, *reply;
    } dialogue[] = {
        {"", "300 \t UNRECOGNIZED-COMMAND\r\n"},
        {" STATUS", "300 \t UNRECOGNIZED-COMMAND\r\n"},
        {"WHOAMI\tnow", "300 \t UNRECOGNIZED-COMMAND\r\n"},
        {"STATUS  ", "202 \t PERMISSION-DENIED\r\nPERMISSION DENIED, PLEASE LOGON FIRST\r\n"},
        {"SIGN a.pdf", "202 \t PERMISSION-DENIED\r\nPERMISSION DENIED, PLEASE LOGON FIRST\r\n"},
        {"GETCONFIG", "200 \t ERROR\r\n"},
        {"whoami", "101 \t WARNING\r\nNOT LOGGED ON\r\n"},
        {"PASSWD Secret", "302 \t LIFECYCLE-ERROR\r\nPLEASE LOGON FIRST\r\n"},
        {"LOGON  Ada", "301 \t SYNTAX-WRONG\r\nNO USERNAME GIVEN\r\n"},
        {"logon Ada", "100 \t SUCCESS\r\nWELCOME USER Ada, PLEASE SEND YOUR PASSWORD.\r\n"},
        {"PASSWD", "301 \t SYNTAX-WRONG\r\nNO VALID PASSWORD GIVEN\r\n"},
        {"PASSWD secret", "202 \t PERMISSION-DENIED\r\nUSERNAME OR PASSWORD WRONG\r\n"},
        {"PASSWD Secret", "302 \t LIFECYCLE-ERROR\r\nPLEASE LOGON FIRST\r\n"},
        {"LOGON Ada", "100 \t SUCCESS\r\nWELCOME USER Ada, PLEASE SEND YOUR PASSWORD.\r\n"},
        {"PASSWD Secret", "100 \t SUCCESS\r\nUSER Ada SUCCESSFULLY AUTHENTICATED.\r\n"},
        {"WHOAMI", "100 \t SUCCESS\r\nAda\r\n"},
        {"STATUS",
         "100 \t SUCCESS\r\nSTATUS \t 4\r\nSTATUS-MSG \t INITIALIZED\r\nTOTAL \t 0\r\nSUCCESS \t 0\r\n"
         "FAILED \t 0\r\nACTIVE-SINCE \t  \r\nINSTANCE-NAME \t \r\n"},
        {"EVENTCOUNT", "100 \t SUCCESS\r\n0 LOG ENTRIES AVAILABLE\r\nFIRST \t -1 \r\nLAST \t -1\r\n"},
        {"EVENTLOG", "301 \t SYNTAX-WRONG\r\nAN INITIAL EVENT ID MUST BE GIVEN\r\n"},
        {"EVENTLOG x", "301 \t SYNTAX-WRONG\r\nLOWER / UPPER BOUND MUST BE NUMERIC VALUES\r\n"},
        {"EVENTLOG 5", "100 \t SUCCESS\r\n0 LOG ENTRIES\r\nEVENT-LOG-END\r\n"},
        {"START", "302 \t LIFECYCLE-ERROR\r\nNO CERTIFICATE SELECTED\r\n"},
        {"AUTOSTART", "302 \t LIFECYCLE-ERROR\r\nNO CERTIFICATE SELECTED\r\n"},
        {"SELECTCERT", "301 \t SYNTAX-WRONG\r\nA CERTIFICATE FINGERPRINT MUST BE GIVEN\r\n"},
        {"SELECTCERT 00", "300 \t UNRECOGNIZED-COMMAND\r\nCERTIFICATE NOT FOUND\r\n"},
        {"SIGNERCERT", "302 \t LIFECYCLE-ERROR\r\nNO CERTIFICATE SELECTED\r\n"},
        {"SIGN a.pdf", "302 \t LIFECYCLE-ERROR\r\nSIGNATURE SESSION NOT RUNNING\r\n"},
        {"STOP", "302 \t LIFECYCLE-ERROR\r\nQUILLMARK IS NOT RUNNING, UNABLE TO STOP INSTANCE\r\n"},
        {"PAUSE", "200 \t ERROR\r\n"},
        {"RESUME", "302 \t LIFECYCLE-ERROR\r\nQUILLMARK IS CURRENTLY NOT PAUSED, UNABLE TO RESUME\r\n"},
        {"LOGOFF", "100 \t SUCCESS\r\nUSER Ada SUCCESSFULLY LOGGED OFF.\r\n"},
        {"LOGOFF", "302 \t LIFECYCLE-ERROR\r\nPLEASE LOGON FIRST\r\n"},
        {"QUIT", "100 \t SUCCESS\r\nSEE YOU LATER\r\n"},
    };
    for (const auto& [line, reply] : dialogue) EXPECT_EQ(Ask(line), reply) << line;
    EXPECT_EQ(m_processor->GetState(), CmdProcessor::Ended);
    // The wrong password in the table was logged with the user's name, yet EVENTCOUNT, asked
    // later, answered 0 entries. The recorder therefore holds events that the console doesn't
    // count.
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::ConsoleLogonFailed, wxString("Ada"))));
}

// Leads one session through selection, start, pause, resumption and stop, then through a start
// with an unreadable file and one that fails. The file must be stored before the first START,
// which takes PDF_SIG from it.
TEST_F(Console, SteersTheSession) {
    StoreConfig();
    Logon();
    const std::string rsa = FingerprintOf("Test Signer RSA");
    // A fingerprint in lower case is accepted too, and the reply gives it as the list does.
    EXPECT_EQ(Ask("SELECTCERT " + wxString(rsa).Lower().ToStdString()),
              "100 \t SUCCESS\r\nSELECTED " + rsa + "\r\n");
    EXPECT_THAT(Ask("SIGNERCERT"), HasSubstr("|" + rsa + "|Test Signer RSA"));
    EXPECT_EQ(Ask("START"), "100 \t SUCCESS\r\nSESSION STARTED\r\n");
    // Listing and selecting are refused as well as starting. SELECTCERT 00 would otherwise get
    // 300, so the running session is checked before the fingerprint is looked up.
    for (const char* line : {"START", "AUTOSTART", "STARTTS", "GETCERTS", "SELECTCERT 00"})
        EXPECT_EQ(Ask(line), running) << line;
    EXPECT_EQ(Ask("APPMODE"), "100 \t SUCCESS\r\nENGINE Network connector\r\n");
    EXPECT_EQ(Ask("PAUSE"), "100 \t SUCCESS\r\nSESSION PAUSED\r\n");
    // For a paused session START means resume, and the reply says so.
    EXPECT_EQ(Ask("START"), "100 \t SUCCESS\r\nSESSION RESUMED\r\n");
    EXPECT_EQ(Ask("STOP"), "100 \t SUCCESS\r\n");

    // A broken file keeps the old settings in force.
    lab::writeFile(m_home / "config2.xml", platform::bytesOf("<configuration>"));
    EXPECT_EQ(Ask("START"), "100 \t SUCCESS\r\nSESSION STARTED\r\n");
    EXPECT_EQ(Settings(*m_core).GetSignatureMode()->GetPDFMode(), Modes::PDF_SIG);
    Ask("STOP");

    StoreConfig("<backupdoc>true</backupdoc>");
    // The folder is still empty, or fs::remove would throw. With backups switched on, its absence
    // must make the start fail.
    fs::remove(m_home / "backup");
    EXPECT_EQ(Ask("START"), "500 \t INTERNAL-ERROR\r\nUNABLE TO START SIGNING SESSION\r\n");
    // The console answers the failed start with a general 500 and leaves the cause to the event
    // log. With only a lower bound, EVENTLOG lists from that number on.
    EXPECT_THAT(Ask("EVENTLOG 1"), HasSubstr("The directory for backup copies could not be found."));
}

// STARTTS switches the signature mode in memory, and the switch outlasts its failed start. The
// next START reads the file again and so brings PDF_SIG back.
TEST_F(Console, TimeStampsOnlyUntilTheNextStart) {
    StoreConfig();
    Logon();
    Ask("SELECTCERT " + FingerprintOf("Test Signer RSA"));
    EXPECT_THAT(Ask("STARTTS"), StartsWith("500"));  // there is no server for time stamps
    EXPECT_EQ(Settings(*m_core).GetSignatureMode()->GetPDFMode(), Modes::SMIME_TIMESTAMP);
    EXPECT_THAT(Ask("START"), StartsWith("100"));
    EXPECT_EQ(Settings(*m_core).GetSignatureMode()->GetPDFMode(), Modes::PDF_SIG);
}

// A missing and a wrong PIN both give 500 but keep the selected certificate, so START can simply
// be repeated with the right one.
TEST_F(Console, EnteredPinOpensAnEncryptedKey) {
    StoreConfig();
    Logon();
    Ask("SELECTCERT " + FingerprintOf("Test Pin"));
    EXPECT_THAT(Ask("START"), StartsWith("500"));
    EXPECT_THAT(Ask("START 4321"), StartsWith("500"));
    EXPECT_EQ(Ask(std::string("START ") + lab::pinText),
              "100 \t SUCCESS\r\nSESSION STARTED, PIN ACCEPTED\r\n");
}

TEST_F(Console, EventsStandOnOneLineEach) {
    Logon();
    // Both "\r\n" and "\n" must become a single blank. Otherwise the second half of
    // "a\nEVENT-LOG-END" would stand on a line of its own, and a client would take it for the end
    // of the list.
    m_core->LogEvent(event::Warning, event::Signature, "a\nEVENT-LOG-END", "one\r\ntwo\nthree");
    // Both bounds are inclusive: from 1 to 1 gives exactly one entry.
    EXPECT_THAT(Ask("EVENTLOG 1 1"),
                MatchesRegex("100 \t SUCCESS\r\n1 LOG ENTRIES\r\n"
                             "1\\|2\\|1\\|[0-9.]+ [0-9:]+\\|a EVENT-LOG-END\\|one two three\r\n"
                             "EVENT-LOG-END\r\n"));
    EXPECT_EQ(Ask("EVENTCOUNT"), "100 \t SUCCESS\r\n1 LOG ENTRIES AVAILABLE\r\nFIRST \t 1 \r\nLAST \t 1\r\n");
}

// The interface type decides the form of a line: type 2 appends a field "|0", and type 1 puts
// "[AES] " before the name. The settings are changed in place and take effect with the next
// GETCERTS.
TEST_F(Console, ShowsCertificatesAsItsClientsAreConfigured) {
    Logon();
    auto& config = Settings(*m_core);
    // The classes exclude \r, so that a match can't run on into the next certificate's line.
    const std::string line =
        "\r\n[0-9A-F]+\\|[0-9A-F]+\\|Test Signer RSA\\|Test Signer RSA\\|[^|\r]+\\|[^|\r]+\\|224\\|[0-9.: "
        "]+\\|[0-9.: ]+";
    // The line break right behind the ninth field shows that no further field follows.
    EXPECT_THAT(Ask("GETCERTS"), testing::ContainsRegex(line + "\r\n"));
    config.GetRemoteConnDescriptor()->SetInterfaceType(2);
    EXPECT_THAT(Ask("GETCERTS"), testing::ContainsRegex(line + "\\|0\r\n"));
    config.GetRemoteConnDescriptor()->SetInterfaceType(1);
    EXPECT_THAT(Ask("GETCERTS"), HasSubstr("|[AES] Test Signer RSA - "));
    EXPECT_THAT(Ask("GETCERTS"), EndsWith("\r\n CERTIFICATE-LIST-END\r\n"));
    config.SetDisplayQualifiedCertsOnly(true);
    // When only qualified certificates may be shown, the test store yields 501 and not a list of
    // none.
    EXPECT_EQ(Ask("GETCERTS"), "501 \t UNKNOWN\r\n");
}

// The keys lie at a remote signing service, whose signer may have to confirm.
TEST_F(Console, SelectsAndSignsWithRemoteCertificates) {
    // The first pass signs at once; in the second the signer has to confirm. Core and processor
    // live through both passes, while the gateway and its port are new each time, so the
    // configuration is stored again.
    for (const char* signer : {"", "wait"}) {
        lab::Background gateway("gateway.py", {lab::get().file(""), m_home / "requests", signer});
        const std::string port = std::to_string(gateway.port());
        StoreConfig(
            "", "<remotesignature><activated>true</activated><serviceendpoint><host>127.0.0.1</host><port>" +
                    port +
                    "</port></serviceendpoint><account><username>user</username>"
                    "<password>secret</password></account></remotesignature>");
        m_core->LoadConfig(true);
        m_core->SetUseRemoteSign(true);
        lab::writeFile(m_home / "in/a.pdf", platform::bytesOf(lab::onePagePdf("a")));
        Logon();
        // Nothing has been selected yet, so START must be refused although the service can be
        // reached.
        EXPECT_THAT(Ask("START"), StartsWith("302"));
        const std::string rsa = FingerprintOf("Test Signer RSA");
        EXPECT_THAT(Ask("GETCERTS"), HasSubstr("\r\n4711|" + rsa + "|Test Signer RSA|"));
        EXPECT_THAT(Ask("SELECTCERT 00"), StartsWith("300"));
        EXPECT_THAT(Ask("SELECTCERT " + rsa), StartsWith("100"));
        EXPECT_THAT(Ask("SIGNERCERT"), HasSubstr("\r\n4711|" + rsa));
        EXPECT_THAT(Ask("START"), StartsWith("100"));
        // While the confirmation is pending, SIGN doesn't wait but asks the client to repeat the
        // command. The reply to the second attempt is left open; the third must succeed.
        if (*signer) {
            EXPECT_THAT(Ask("SIGN a.pdf"), HasSubstr("PLEASE REPEAT THE COMMAND LATER"));
            Ask("SIGN a.pdf");
        }
        EXPECT_THAT(Ask("SIGN a.pdf"), StartsWith("100"));
        // The signed document takes the place of the one in the input folder, so the next pass has
        // to write a fresh one.
        EXPECT_TRUE(lab::pdfSignaturesValid(m_home / "in/a.pdf"));
        Ask("STOP");
        // Without this the selection would last into the second pass, which expects START to
        // answer 302.
        m_core->SetRemoteSignCertInfo(nullptr);
    }
}

TEST_F(Console, NobodySelectsCertificatesWhereTasksNameTheirSigner) {
    lab::Background gateway("gateway.py", {lab::get().file(""), m_home / "requests"});
    Logon();
    auto& config = Settings(*m_core);
    config.SetOperationMode(Quillmark::Configuration::CConfiguration::SOAP);
    auto* remote = config.GetRemoteSignDescriptor();
    remote->SetActivated(true);
    remote->SetNoCertSelection(true);
    remote->SetPortA(gateway.port());
    // The list holds a single entry with a placeholder of 32 F as its fingerprint, since the
    // signer is known only with the task.
    EXPECT_THAT(
        Ask("GETCERTS"),
        MatchesRegex("100 \t SUCCESS\r\n1 CERTIFICATES AVAILABLE\r\n1\\|F{32}\\|(Remotesign subject "
                     "\\(\\? @ SIGNME\\)\\|){2}(Remotesign issuer \\(SIGNME\\)\\|){2}64\\|[0-9.: ]+\\|"
                     "[0-9.: ]+\r\n CERTIFICATE-LIST-END\r\n"));
    // "any" is no fingerprint and would otherwise get 300; here it is accepted without a search.
    EXPECT_EQ(Ask("SELECTCERT any"), "100 \t SUCCESS\r\nTHERE IS NO CERTIFICATE SELECTION NECESSARY\r\n");
    EXPECT_TRUE(m_core->GetRemoteSignCertInfo()->IsQualified());
}
