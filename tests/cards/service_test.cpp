// The system's own card service with a virtual reader.
#include <gtest/gtest.h>

#include "crypto-ssl/cards/ConfigSC.h"
#include "crypto-ssl/cards/Reader.h"
#include "tests/lab/CardReader.h"
#include "tests/lab/Lab.h"

using namespace CordelCryptoSSL;

namespace {

// ASSERT is used where a later line depends on the result: an empty profile or certificate would
// otherwise be dereferenced. The other checks let the test run on.
TEST(CardService, ReadsACardAndNoticesWhenItIsGone) {
    config().logFile = lab::get().file("md.log");
    lab::CardReader reader;
    const auto card = std::make_shared<lab::SignatureCard>();
    // Readers are counted whether or not they hold a card, so both are there before anything is
    // inserted.
    EXPECT_EQ(CReader().GetNumReaders(), 2);
    EXPECT_FALSE(CReader().IsCardPresent(0));
    EXPECT_FALSE(CReader().GetSCProfile(0));

    reader.insert(card);
    const CReader readers;
    EXPECT_EQ(readers.GetATRString(0), "3B:D2:18:00:81:31:FE:58:C9:04:11");
    EXPECT_FALSE(readers.IsCardPresent(1));
    EXPECT_FALSE(readers.GetPINPADSupport(0));
    const auto found = readers.GetSCProfile(0);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->cardSubType, 82);
    EXPECT_EQ(found->cardNum, "0102030405060708");
    EXPECT_EQ(found->card().GetReaderSystemName(), "Virtual PCD 00 00");
    ASSERT_EQ(found->entries.size(), 1u);
    const auto certificate = found->readCert(0);
    ASSERT_TRUE(certificate);
    EXPECT_EQ(certificate->data, lab::get().der("rsa"));
    EXPECT_TRUE(found->card().link()->isAlive());

    reader.remove();
    // The profile was fetched before the removal and must notice it. readCert(0) succeeded above,
    // yet now it has to come back empty rather than hand out the earlier certificate.
    EXPECT_FALSE(found->card().link()->isAlive());
    EXPECT_FALSE(found->readCert(0));
    EXPECT_FALSE(CReader().IsCardPresent(0));
    reader.insert(card);
    EXPECT_TRUE(CReader().GetSCProfile(0));

    // Knows both protocols, and the service prefers T=1.
    reader.insert(std::make_shared<lab::VirtualCard>(
        "3B FF 11 00 FF 80 B1 FE 45 1F 03 00 68 D2 76 00 00 28 FF 05 1E 31 80 00 90 00 A6"));
    const auto micardo = CReader().GetSCProfile(0);
    ASSERT_TRUE(micardo);
    // T=0 must win here although the card offers T=1 too, so leaving the choice to the service
    // would fail.
    EXPECT_TRUE(micardo->card().link()->isT0());
}

}
