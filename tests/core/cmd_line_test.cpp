/*
 * Checks how CCmdLine splits a command line into keys and values, and that an empty ID gives way
 * to the application id passed in.
 */
#include "core/src/core/CmdLine.h"

#include <gtest/gtest.h>

using Quillmark::Cmdline::CCmdLine;

TEST(CmdLine, ReadsItsPieces) {
    // Of two READERS the first counts, cut at its first equals sign: "r=1".
    const CCmdLine line(
        R"(x /configfile="C:\a b\config2.xml" /LOGGING=TRUE /ID= /READERS=r=1 /READERS=2 /none)", "app");
    EXPECT_EQ(line.getConfigFilename(), R"(C:\a b\config2.xml)");
    EXPECT_EQ(line.getReaderList(), "r=1");
    EXPECT_EQ(line.GetAppId(), "app");
    EXPECT_EQ(line.GetProfile(), "");
    EXPECT_TRUE(line.IsExtendedLogging());

    const CCmdLine slashes("/A=1//B=2/ID=5/C=\"", "app");
    EXPECT_EQ(slashes.getValue("a"), "1");
    EXPECT_EQ(slashes.getValue("/B"), "2");
    EXPECT_EQ(slashes.getValue("B"), "2");
    EXPECT_EQ(slashes.getValue("C"), "");
    EXPECT_EQ(slashes.GetAppId(), "5");
}
