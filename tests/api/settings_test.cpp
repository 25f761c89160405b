/*
 * Checks that library settings keep their values between calls and that the version and message
 * texts are as expected.
 */
#include <gtest/gtest.h>

#include "api/Messages.h"
#include "api/cordelapi.h"

namespace {

TEST(FlatApi, SettingsStay) {
    EXPECT_STREQ(getTsServerUrl(), "");
    EXPECT_EQ(GetCAdESLevel(), 2);

    setTsServerUrl("http://tsa.test/");
    EXPECT_STREQ(getTsServerUrl(), "http://tsa.test/");
    // This variant returns memory that the caller owns and gives back through CordelApiFreeMem.
    char* copy = getTsServerUrlA();
    EXPECT_STREQ(copy, "http://tsa.test/");
    CordelApiFreeMem(copy);
    setTsServerUrl(nullptr);
    EXPECT_STREQ(getTsServerUrl(), "");

    EXPECT_EQ(SetCAdESLevel(3), 3);
    EXPECT_EQ(GetCAdESLevel(), 3);
    // Back to the starting value, which other tests in the process may rely on.
    SetCAdESLevel(2);
}

TEST(FlatApi, VersionAndMessages) {
    char product[cordelapi_room::productText];
    EXPECT_STREQ(GetCordelAPIVersion(product), "2.4.3.13, PDF-Lib 2.4.4.53");
    EXPECT_STRNE(product, "");
    EXPECT_STREQ(getErrorCodeText(), "");
    EXPECT_STREQ(api::GetErrorText(36), "Grund");
    EXPECT_STREQ(api::GetErrorText(12, 1), "nur zur Verschluesselung");
    EXPECT_STREQ(api::GetErrorText(40), "");
}

}
