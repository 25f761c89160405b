/*
 * Checks how the core starts, pauses, stops, finds its certificate and takes over a new
 * configuration. The tests on Core call StartApp and then command the core themselves, whereas
 * those on CoreAlone write a configuration with autostart, so that StartApp already tries to start
 * an engine. Results are read from the return value, the status and the recorded events. Since
 * Take empties the recorder, many tests call it just before the step whose events they compare.
 */
#include "core/src/core/QuillmarkCore.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "apiext/src/CertRaw.h"
#include "apiext/src/VerificationError.h"
#include "core/src/config/Configuration.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "tests/core/CoreFixture.h"

using cordelapi::core::CCertRaw;
using Quillmark::Configuration::CConfiguration;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

TEST_F(Core, OnlyARunningCorePausesAndOnlyAPausedOneResumes) {
    StartApp();
    // Drops the events of the start, so that the empty list below speaks only for the refused
    // commands.
    m_events.Take();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::AppStarted);
    EXPECT_EQ(m_core->Pause(), QuillmarkCore::Failure);
    EXPECT_EQ(m_core->Resume(), QuillmarkCore::Failure);
    SignResultDescriptor result;
    // Signing for a remote user needs a running engine as well. Like Pause and Resume, it is
    // refused without an event.
    EXPECT_EQ(m_core->RemoteUserSignDocument("user", "/a.pdf", &result), QuillmarkCore::Failure);
    EXPECT_THAT(m_events.Take(), IsEmpty());

    // Stop succeeds although no engine ever ran. The getters must then cope without one and give a
    // placeholder name, 0 and an invalid date.
    EXPECT_EQ(m_core->Stop(), QuillmarkCore::Success);
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    EXPECT_EQ(m_core->GetEngineName(), "<UNKNOWN>");
    EXPECT_EQ(m_core->GetTotalProcessed(), 0);
    EXPECT_FALSE(m_core->GetSessionStart().IsValid());
}

// StartApp is left out on purpose, so there is neither a configuration nor a certificate. Start
// must go on after the first thing missing and report both, the certificate first.
TEST_F(Core, StartNamesEverythingThatIsMissing) {
    // An instance for time stamps might do without a certificate, and the first message would then
    // be lacking.
    m_core->SetTimestampInstance(false);
    EXPECT_EQ(m_core->Start(), QuillmarkCore::Failure);
    EXPECT_THAT(m_events.Take(),
                ElementsAre(CMsg::Text(msg::CertificateUnusable), CMsg::Text(msg::NoConfiguration)));
}

TEST_F(Core, SearchesTheCertificateThatItStartsWith) {
    StartApp();
    m_events.Take();
    const auto certificates = m_core->GetCertificates();
    // The lab's indices, such as lab::rsa, point into this list, so its length and order must
    // match the store. A certificate added there changes the number.
    ASSERT_EQ(certificates.size(), 7u);

    // The first valid certificate is the one at lab::rsa. The three strategies based on validity
    // differ: a single one must be the only valid one, and a qualified one isn't found in this
    // store.
    const auto first = m_core->SearchAutoStartCert(CConfiguration::VALID_FIRST_CERT);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->getSerialNum(), certificates[lab::rsa]->getSerialNum());
    EXPECT_THAT(m_events.Take(), ElementsAre(CMsg::Text(msg::SearchFirst)));

    EXPECT_FALSE(m_core->SearchAutoStartCert(CConfiguration::VALID_SINGLE_CERT));  // there are several
    EXPECT_THAT(m_events.Take(),
                ElementsAre(CMsg::Text(msg::SearchSingle), CMsg::Text(msg::NoValidAutostartCertificate)));
    EXPECT_FALSE(m_core->SearchAutoStartCert(CConfiguration::VALID_FIRST_QESCERT));

    // Empties the recorder after changing the setting, so that a following Take shows the events
    // of this search alone.
    const auto bySerial = [&](const wxString& serial) {
        Settings(*m_core).SetAutostartCertificate(serial);
        m_events.Take();
        return m_core->SearchAutoStartCert(CConfiguration::CERT_SERIALNUMBER);
    };
    const wxString serial = certificates[lab::p256]->getSerialNum();
    // The serial number is compared without regard to case.
    EXPECT_TRUE(bySerial(serial.Lower()));
    EXPECT_TRUE(bySerial(serial.Upper()));
    const wxString expired = certificates[lab::expired]->getSerialNum();
    // An expired certificate is found but refused, and its message differs from the one for a
    // number that isn't there, like 4711 below.
    EXPECT_FALSE(bySerial(expired));
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::AutostartCertificateInvalid, expired)));
    EXPECT_FALSE(bySerial("4711"));
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::AutostartCertificateMissing, "4711")));
}

// Two authorities may have given out the same number.
TEST_F(Core, FindsItsCertificateAgainAmongThoseOfOneSerialNumber) {
    // The new certificate goes into the store's folder, its key only into the test's own, so the
    // store never sees the key.
    const std::filesystem::path other = lab::get().store() / "MY/other.pem", key = m_home / "key";
    StartApp();
    const wxString serial = m_core->GetCertificates()[lab::rsa]->getSerialNum();
    // The serial number is written in hexadecimal, hence the 0x for openssl.
    ASSERT_EQ(lab::run({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-noenc", "-keyout", key, "-out",
                        other, "-subj", "/CN=Other", "-set_serial", "0x" + serial.ToStdString()})
                  .code,
              0);
    const auto certificates = m_core->GetCertificates();
    // The file goes, but the list read before still holds its certificate. Only that copy is left
    // to search with.
    std::filesystem::remove(other);
    ASSERT_EQ(certificates.back()->getSerialNum(), serial);
    // The certificate at lab::rsa has the same number and is still in the store. A search by
    // number alone would wrongly succeed here.
    EXPECT_FALSE(m_core->FindAgain(*certificates.back()));
    lab::writeFile(other, certificates.back()->der());
    EXPECT_TRUE(m_core->FindAgain(*certificates.back()));
    std::filesystem::remove(other);
    EXPECT_TRUE(m_core->FindAgain(*certificates[lab::rsa]));
}

// Another key file may stand behind the same setting; the certificate store stays what it is.
TEST_F(Core, NewConfigurationOpensTheKeySourceAgainWhereItMayHaveChanged) {
    StartApp();
    // Copies the configuration in force, so that the mode is the only thing that can differ, and
    // returns just the events of the update.
    const auto update = [&](int mode) {
        auto config = std::make_shared<CConfiguration>(*m_core->GetConfig());
        config->SetCSPMode(mode);
        m_events.Take();
        EXPECT_TRUE(m_core->UpdateConfig(config, false));
        return m_events.Take();
    };
    // The same certificate store again: nothing is opened anew, and nothing is logged.
    EXPECT_THAT(update(CConfiguration::WINDOWS_CERTSTORE), IsEmpty());
    EXPECT_THAT(update(CConfiguration::PKCS12), Contains(CMsg::Text(msg::KeySourceChanged)));

    ASSERT_TRUE(std::filesystem::remove(m_home / "config2.xml"));
    Settings(*m_core).SetEmailThreshold(2);
    EXPECT_TRUE(m_core->SaveConfig());
    m_core->LoadConfig(true);
    EXPECT_EQ(Settings(*m_core).GetEmailThreshold(), 2);
}

// Signs alone with the first valid certificate, from folders of its own.
class CoreAlone : public Core {
protected:
    // The sections land inside <core>, behind the default <cspmode>; a second <cspmode> among them
    // overrides the first. A caller may also close <core>, add elements beside it and open it
    // again, as the PKCS#12 tests do. May be called repeatedly: it overwrites the file and starts
    // anew.
    void StartAlone(const std::string& sections = "") {
        for (const char* folder : {"in", "out", "error"}) platform::makeFolders(m_home / folder);
        const std::string home = m_home.string();
        const std::string text =
            "<configuration><filestoreengine><folders><in>" + home + "/in</in><out>" + home +
            "/out</out><error>" + home +
            "/error</error></folders></filestoreengine><core><cspmode>WINDOWS_CERTSTORE</cspmode>"
            "<session><autostart><active>true</active><searchstrategy>VALID_FIRST_CERT</searchstrategy>"
            "</autostart></session>" +
            sections + "</core></configuration>";
        ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(text)));
        m_core->StartApp(true);
    }
};

// Start has three outcomes here: it resumes a paused engine, replaces a running one whose
// configuration was reloaded, and leaves the core stopped when the input folder is missing.
TEST_F(CoreAlone, StartsAndStartsAgain) {
    StartAlone();
    ASSERT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
    EXPECT_FALSE(m_core->IsTimestampInstance());
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Format(msg::HashUsed, "SHA-256", "31.12.2029 (SOG-IS)")));

    EXPECT_EQ(m_core->Pause(), QuillmarkCore::Success);
    EXPECT_EQ(m_core->Start(), QuillmarkCore::Success);  // resumes
    m_core->LoadConfig(true);                            // under the running engine
    EXPECT_EQ(m_core->Start(), QuillmarkCore::Success);  // replaces it
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running);

    // The old engine has gone, the new one can't start: nobody signs, and the status must not say otherwise.
    std::filesystem::remove(m_home / "in");
    EXPECT_EQ(m_core->Start(), QuillmarkCore::Failure);
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
}

// Both sources lack a usable key, while the certificate store holds a valid one. The core must not
// fall back on that one, neither by its own search nor when it has been selected beforehand.
TEST_F(CoreAlone, SignsWithNoOtherKeyThanTheConfiguredOne) {
    StartApp();
    // Fetched while the certificate store is still the source; later the core reads another.
    const std::shared_ptr<const CCertRaw> selected = std::move(m_core->GetCertificates().at(lab::rsa));
    for (const char* source : {"PKCS#12", "VORLUND_CSP"}) {
        // Clears the selection of the previous pass, or the check for no certificate would fail in
        // the second.
        m_core->SelectCertificate(nullptr);
        StartAlone("<cspmode>" + std::string(source) + "</cspmode>");
        EXPECT_NE(m_core->GetStatus(), QuillmarkCore::Running) << source;
        EXPECT_FALSE(m_core->GetCertificate()) << source;
        m_core->SelectCertificate(selected);
        EXPECT_EQ(m_core->Start(true), QuillmarkCore::Failure) << source;
    }
}

// As when the machine's clock is set only after the server has started.
TEST_F(CoreAlone, WaitsForItsCertificateToBecomeValid) {
    const std::string file = m_home / "late.p12", key = m_home / "key", certificate = m_home / "certificate";
    // Makes a key file whose certificate is valid for 9 days from the given time. "+2d" begins the
    // day after tomorrow, "-2d" has 7 days left, and "-20d" ran out 11 days ago.
    const auto makeAt = [&](const char* time) {
        lab::run({"faketime", "-f", time, "openssl", "req", "-x509", "-newkey", "rsa:2048", "-noenc",
                  "-keyout", key, "-out", certificate, "-subj", "/CN=Late", "-days", "9"});
        ASSERT_EQ(lab::run({"openssl", "pkcs12", "-export", "-inkey", key, "-in", certificate, "-out", file,
                            "-passout", "pass:secret"})
                      .code,
                  0);
    };
    makeAt("+2d");
    // Closes <core> early because the PKCS#12 settings stand beside it, then opens it again for
    // the end that StartAlone appends.
    StartAlone("<cspmode>PKCS#12</cspmode></core><pkcs12settings><filename>" + file +
               "</filename><password type=\"none\">secret</password></pkcs12settings><core>");
    EXPECT_NE(m_core->GetStatus(), QuillmarkCore::Running);
    EXPECT_TRUE(m_core->IsWaiting());
    makeAt("-2d");
    // The file has the same name but new contents, so the attempt must read it again and not use
    // the certificate it saw before.
    m_core->TryAgain();
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running);
    makeAt("-20d");  // expired: that doesn't pass by itself
    StartAlone("<cspmode>PKCS#12</cspmode></core><pkcs12settings><filename>" + file +
               "</filename><password type=\"none\">secret</password></pkcs12settings><core>");
    EXPECT_FALSE(m_core->IsWaiting());
}

TEST_F(CoreAlone, OnlyTimeStampsNeedNoCertificate) {
    const auto start = [this](const std::string& modes) {
        // Clears what an earlier call selected, so that the result tells whether this start looked
        // for a certificate.
        m_core->SelectCertificate(nullptr);
        m_core->SetTimestampInstance(true);
        StartAlone("<signature><mapping>" + modes + "</mapping><pdfsignature><tsa>http://localhost/</tsa>" +
                   "</pdfsignature></signature>");
        EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Running) << modes;
        return m_core->GetCertificate() != nullptr;
    };
    // PDF_SIG here and SMIME_DETACHED in the next line need a key, so a certificate is selected
    // even in an instance for time stamps. In the third case files are only stamped or moved, and
    // the start succeeds without one.
    EXPECT_TRUE(start("<pdf>PDF_SIG</pdf><binary>SMIME_TIMESTAMP</binary>"));
    EXPECT_TRUE(start("<pdf>SMIME_TIMESTAMP</pdf><xml>SMIME_DETACHED</xml>"));
    EXPECT_FALSE(start("<pdf>SMIME_TIMESTAMP</pdf><binary>SMIME_TIMESTAMP</binary><xml>MOVE</xml>"));
}

TEST_F(CoreAlone, StopDuringAStartIsNotLost) {
    StartAlone();
    // Stops the core from inside a log call, while Start is still under way.
    struct : Recorder {
        QuillmarkCore* core = nullptr;
        void LogEvent(event::Severity, event::Module, const wxString&, const wxString& message) override {
            // The message has a placeholder, so only the text before its first '%' can be
            // compared.
            if (message.StartsWith(CMsg::Text(msg::EngineInitialized).BeforeFirst('%'))) core->Stop();
        }
    } stopper;
    stopper.core = m_core.get();
    m_core->RegisterEventLogger(&stopper);
    // The engine came up, but the stop arrived before Start was done: Start has to report failure
    // and leave the core stopped.
    EXPECT_EQ(m_core->Start(true), QuillmarkCore::Failure);
    EXPECT_EQ(m_core->GetStatus(), QuillmarkCore::Stopped);
    // Otherwise the next start would be stopped too, and the core would keep a pointer to a local
    // object.
    m_core->UnregisterEventLogger(&stopper);
    EXPECT_EQ(m_core->Start(true), QuillmarkCore::Success);
}

TEST_F(Core, BrokenFileLeavesTheConfigurationInForce) {
    // FATAL is the 4 that is checked below, after the broken file has been read.
    StartApp("<logging><threshold><email>FATAL</email></threshold></logging>");
    const std::string broken = "<configuration><core>";
    ASSERT_TRUE(platform::writeFile(m_home / "config2.xml", platform::bytesOf(broken)));
    m_core->LoadConfig(true);
    EXPECT_EQ(m_core->GetConfig()->GetEmailThreshold(), 4);
    // The broken file stays byte for byte as it was; loading must not replace it with the settings
    // in force.
    EXPECT_EQ(platform::textOf(*platform::readFile(m_home / "config2.xml")), broken);
    EXPECT_THAT(m_events.Take(), Contains(CMsg::Text(msg::NoConfiguration)));
}

TEST_F(Core, KnowsTheDeliveredPassword) {
    CConfiguration config(&*m_context);  // a new one, with the delivered console
    CRemoteConnDescriptor& console = *config.GetRemoteConnDescriptor();
    EXPECT_TRUE(console.HasDeliveredPassword());
    // A changed password is enough; the user's name may stay "administrator".
    console.SetUsers({{"administrator", "another"}});
    EXPECT_FALSE(console.HasDeliveredPassword());
}

// With nobody to ask, a review counts as refused and the PIN comes back empty.
TEST_F(Core, WithoutOperatorNothingIsConfirmed) {
    StartApp();
    EXPECT_FALSE(m_core->ReviewDocument({}));
    EXPECT_EQ(m_core->StartPINInput(), "");
}

TEST_F(Core, ServiceSpeaksTheLanguageOfItsConfiguration) {
    // Set before StartApp, which chooses the language.
    m_core->setCallerIsService(true);
    StartApp("<language>POLISH</language>");
    // Messages fall back to English, number 0, while the context keeps "PL" for the rest. The
    // missing Polish error texts must not be reported, and English ones are used.
    EXPECT_EQ(CMsg::m_iLanguage, 0);
    EXPECT_EQ(m_context->GetLanguage(), "PL");
    m_core->LoadConfig(true);  // as operators do
    EXPECT_EQ(CMsg::m_iLanguage, 0);
    EXPECT_THAT(m_events.Take(),
                Not(Contains(CMsg::Format(msg::NoErrorTexts, "resources/ERRORCODES-PL.xml"))));
    EXPECT_EQ(cordelapi::core::CVerificationError::GetErrorString(0), "Signature is valid");
    // German has messages of its own, so here both the number and the context change, even on a
    // second start.
    StartApp("<language>GERMAN</language>");
    EXPECT_EQ(CMsg::m_iLanguage, 1);
    EXPECT_EQ(m_context->GetLanguage(), "DE");
}
