/*
 * Runs two of CPdfTestObj's own checks, expecting empty text and 0.
 */
#include <gmock/gmock.h>

#include "pdf/PdfTestObj.h"

TEST(PdfObjSearch, FindsEntriesInText) {
    EXPECT_THAT(CPdfTestObj::Test_ReadDictionaryEntry2(), testing::IsEmpty());
    EXPECT_EQ(CPdfTestObj::TestIt(), 0);
}
