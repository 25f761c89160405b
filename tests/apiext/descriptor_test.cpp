/*
 * Exercises the settings and lookups around signing: the descriptor with its form fields, the
 * error catalogue, the proxy settings and the card record. The descriptor and proxy tests set
 * values and read them back, while the error tests load XML from a lab file or from resources/, a
 * path relative to the working directory. The card is tested twice, once through a hand-filled
 * record and once through a lab card in a reader, where a PIN change and the opening of sessions
 * follow.
 */
#include <gtest/gtest.h>

#include "apiext/src/ErrorCodeResolver.h"
#include "apiext/src/FlatApi.h"
#include "apiext/src/ProxySettings.h"
#include "apiext/src/SignatureDescriptor.h"
#include "apiext/src/SmartcardModule.h"
#include "crypto-ssl/cards/PinDialog.h"
#include "platform/Files.h"
#include "tests/lab/CardReader.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

TEST(SignatureDescriptor, KindsAndHashNames) {
    CSignatureDescriptor descriptor;
    descriptor.setProperties(0x21);
    EXPECT_TRUE(descriptor.isEmbeddedSignature());
    EXPECT_FALSE(descriptor.isIgnore());  // the whole value counts
    descriptor.setProperties(0x20);
    EXPECT_TRUE(descriptor.isIgnore());

    EXPECT_EQ(descriptor.getSignatureHashAlgo(), 0);
    descriptor.setSignatureHashAlgo("sha-512");
    EXPECT_EQ(descriptor.getSignatureHashAlgo(), 3);
    // An unknown name is -1 to the check, but the setter turns it into 0 and doesn't keep the 3
    // that was set before.
    EXPECT_EQ(CSignatureDescriptor::checkSignatureHashAlgo("MD5"), -1);
    descriptor.setSignatureHashAlgo("MD5");
    EXPECT_EQ(descriptor.getSignatureHashAlgo(), 0);
}

TEST(SignatureDescriptor, CopiesKeepTheirOwnFields) {
    CSignatureFormFieldElement element;
    // The keyword is recognised in lower case too, while the content stays as it was written.
    element.setContent("sig:dateutc");
    EXPECT_EQ(element.getContentId(), CSignatureFormFieldElement::SIG_DATEUTC);
    CSignatureFormField fields;
    fields.addElement(&element);
    CSignatureDescriptor descriptor;
    descriptor.setFormfields(&fields);
    descriptor.setFormfieldPage(2, 5);
    // The copy is made before the original is cleared, so it must still hold its element
    // afterwards. Clearing takes the page number back to 0 but leaves the page ID at 2.
    const CSignatureDescriptor copy(descriptor);
    descriptor.clearFormfields();
    EXPECT_EQ(descriptor.getFormfields(), nullptr);
    EXPECT_EQ(descriptor.getPageID(), 2);
    EXPECT_EQ(descriptor.getPageNumber(), 0);

    // The cursor belongs to the caller, and its old value doesn't matter to getFirstElement. With
    // one element in the list it becomes -1 at once, which means that nothing follows, and
    // getNextElement answers that with nullptr.
    int cursor = 7;
    EXPECT_EQ(copy.getFormfields()->getFirstElement(cursor)->getContent(), "sig:dateutc");
    EXPECT_EQ(cursor, -1);
    EXPECT_EQ(copy.getFormfields()->getNextElement(cursor), nullptr);
}

TEST(ErrorCodes, ReadsACatalogueAndFallsBackToCode1) {
    const auto file = lab::get().file("errorcodes.xml");
    // The id " 42x" is read as 42, which makes the second entry a duplicate. The first one counts:
    // code 42 has the message Grün and severity 2.
    const std::string entries = R"(
        <!-- a note -->
        <error-description><id> 42x</id><severity>warning</severity><full>Grün</full></error-description>
        <error-description><id>42</id><severity>FATAL</severity><full>second</full></error-description>
        <error-description><id>1</id><severity>Critical</severity><full>general</full></error-description>)";
    const auto load = [&](const std::string& xml) {
        lab::writeFile(file, platform::bytesOf(xml));
        XMLErrorCodeResolver resolver;
        // The pair takes the resolver by reference and copies it only when both arguments are
        // evaluated, so the copy holds what Initialize has loaded.
        return std::pair(resolver.Initialize(file.string()), resolver);
    };
    const auto [loaded, resolver] = load("<errorcodes>" + entries + "</errorcodes>");
    EXPECT_TRUE(loaded);
    EXPECT_EQ(resolver.getMessage(42), wxString::FromUTF8("Grün"));
    EXPECT_EQ(resolver.getSeverity(42), 2);
    EXPECT_EQ(resolver.getMessage(9999), "general");
    EXPECT_EQ(resolver.getSeverity(9999), 1);
    EXPECT_EQ(load("<errorcodes/>").second.getMessage(42), "");
    // The root element's name is compared with its case, and XML that isn't closed is refused as a
    // whole.
    EXPECT_FALSE(load("<ErrorCodes/>").first);
    EXPECT_FALSE(load("<errorcodes>").first);
    EXPECT_FALSE(XMLErrorCodeResolver().Initialize("/nowhere.xml"));
}

TEST(ErrorCodes, BothLanguagesKnowTheSameCodes) {
    XMLErrorCodeResolver german, english;
    ASSERT_TRUE(german.Initialize("resources/ERRORCODES-DE.xml"));
    ASSERT_TRUE(english.Initialize("resources/ERRORCODES-EN.xml"));
    for (int code = -11000; code < 9000; ++code) {
        EXPECT_EQ(german.getSeverity(code), english.getSeverity(code)) << code;
        // An unknown code gets the message of code 1, so equality with that message marks a code
        // as unknown. A code that only one catalogue knows makes the two sides differ.
        EXPECT_EQ(german.getMessage(code) == german.getMessage(1),
                  english.getMessage(code) == english.getMessage(1))
            << code;
    }
}

TEST(ProxySettings, TypeKeywordsAndOptions) {
    EXPECT_EQ(CProxySettings::decodeProxyType("openssl"), 1);
    EXPECT_EQ(CProxySettings::decodeProxyType("proxy"), 0);
    EXPECT_EQ(CProxySettings::encodeProxyType(5), "BOTH");
    CProxySettings proxy;
    // Options are bits: 1 with the bits of 6 switched on is 7, which contains 3 but not 8.
    proxy.setProxyOptions(1);
    proxy.updateProxyOption(6, true);
    EXPECT_TRUE(proxy.hasProxyOption(3));
    EXPECT_FALSE(proxy.hasProxyOption(8));
    // The default proxy comes from the environment here and loses its trailing slash. The variable
    // is removed at the end because it would reach later tests in the same process.
    setenv("http_proxy", "http://cache.example:8080/", 1);
    EXPECT_TRUE(proxy.readDefaultWindowsProxySettings());
    EXPECT_EQ(proxy.getHttpUrl(), "http://cache.example:8080");
    unsetenv("http_proxy");
}

TEST(SmartcardModule, ReadsTheCardRecord) {
    FSmartCardInfos infos{};
    // The profile counts only while a card is present: at first the maximum is 1, and once present
    // is 1, the same profile gives 250.
    infos.profileType = 89;
    EXPECT_EQ(CSmartcardModule::GetSmartCardName(&infos), "");  // no card present
    EXPECT_EQ(CSmartcardModule::GetSmartCardMaxSignCount(&infos), 1);
    infos.present = 1;
    EXPECT_EQ(CSmartcardModule::GetSmartCardMaxSignCount(&infos), 250);
    EXPECT_TRUE(CSmartcardModule::IsSmartCardMultiSign(&infos));

    // Method 2 comes from two different records: PACE type 2 with a PIN pad but no PACE PIN, and
    // type 0 with neither.
    const struct {
        int paceType;
        bool takesPacePin, hasPinPad;
        int method;
    } cases[] = {{2, false, true, 2}, {2, true, false, 1}, {0, true, true, 0}, {0, false, false, 2}};
    for (const auto& c : cases) {
        infos.paceType = c.paceType;
        infos.takesPacePin = c.takesPacePin;
        infos.hasPinPad = c.hasPinPad;
        EXPECT_EQ(CSmartcardModule::GetAllowedPINInputMethod(&infos), c.method);
    }
    infos.pacePinLength = 6;
    EXPECT_FALSE(CSmartcardModule::IsSmartCardValiedPACEPin(&infos, "12345"));
    EXPECT_TRUE(CSmartcardModule::IsSmartCardValiedPACEPin(&infos, "123456"));
}

TEST(SmartcardModule, ReadsTheCardInAReader) {
    using Card = CSmartcardModule;
    lab::CardReader readers;
    const auto card = std::make_shared<lab::SignatureCard>();
    readers.insert(card);
    constexpr int reader = 0, empty = 1, sha256 = 1, profile = 82;
    EXPECT_TRUE(Card::IsSmartCardSupported(reader));
    EXPECT_TRUE(Card::IsSmartCardSignHashAlgoSupported(reader, sha256));
    EXPECT_EQ(Card::GetSmartCardProfileType(reader), profile);
    EXPECT_EQ(Card::getSmartCardName(reader), "D-TRUST Card 4.1 Std. RSA");
    EXPECT_EQ(Card::GetSmartCardSerialNum(reader), "0102030405060708");
    EXPECT_EQ(Card::GetSmartCardMaxSignCount(reader), 1);
    EXPECT_FALSE(Card::IsSmartCardMultiSign(reader));
    EXPECT_EQ(Card::EncodePACEType(Card::GetSmartCardPACEType(reader)), "---");
    EXPECT_EQ(Card::GetAllowedPINInputMethod(reader), Card::OnlyDialog);
    // An empty reader is no error to the callers: numbers come back as -1 and texts as empty.
    EXPECT_FALSE(Card::IsSmartCardSupported(empty));
    EXPECT_EQ(Card::GetSmartCardProfileType(empty), -1);
    EXPECT_EQ(Card::getSmartCardName(empty), "");
    EXPECT_EQ(Card::GetSmartCardSerialNum(empty), "");

    EXPECT_FALSE(Card::ChangePIN(reader, lab::SignatureCard::pin, "123456"));
    // The same call with the same PINs succeeds once the card has this answer to give.
    card->answers["0024"] = "9000";
    EXPECT_TRUE(Card::ChangePIN(reader, lab::SignatureCard::pin, "123456"));

    // Who signs with it is asked for the PIN by the program's own dialog.
    struct Dialog : cordelapi::core::CPINDialogEventHandler {
        int times = 0;
        bool handlePINDialog(CPINDialogCallbackParams* params) override {
            // Only the show action is counted, so a call for another action gets the PIN too but
            // leaves the number alone.
            if (params->action == CPINDialogCallbackParams::show) ++times;
            params->pin = lab::SignatureCard::pin;
            return true;
        }
    } dialog;
    const auto signs = [&] {
        int error = 0;
        const auto session = cordelapi::apiSSL().OpenSignSessionSSL(reader, 0, "", nullptr, nullptr, nullptr,
                                                                    nullptr, sha256, &error);
        if (session) cordelapi::apiSSL().CloseSignSessionSSL(session);
        return session != nullptr;
    };
    Card::SetPINDialogEventHandler(&dialog);
    EXPECT_TRUE(Card::DoUsePINDialogCallback());
    EXPECT_TRUE(signs());
    EXPECT_EQ(dialog.times, 1);
    // The dialog is a local object, so it is detached before it goes. Without a handler no session
    // opens, and the count stays at 1 because nobody was asked.
    Card::SetPINDialogEventHandler(nullptr);
    EXPECT_FALSE(Card::IsUsePINDialogCallback());
    EXPECT_EQ(Card::GetPINDialogCallbackFunc(), nullptr);
    EXPECT_FALSE(signs());
    EXPECT_EQ(dialog.times, 1);
}
