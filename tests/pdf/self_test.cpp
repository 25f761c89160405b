/*
 * Calls the checks that CPdfTestObj carries and fails when one reports something unexpected: the
 * listed ones return text that must be empty, the last three a number.
 */
#include <gmock/gmock.h>

#include "pdf/PdfTestObj.h"

TEST(PdfSelfTest, EveryReaderPasses) {
    using Test = CPdfTestObj;
    // A braced list takes one type, so a check that returns something else needs a line of its own
    // below.
    for (const auto test :
         {Test::Test_ReadDictionaryEntry2, Test::Test_ReadNumber, Test::Test_ReadPairOfNumbers,
          Test::Test_GetNumArraySize, Test::Test_ReadObject, Test::Test_ReadString, Test::Test_ReadArray,
          Test::Test_ReadArrayElement, Test::Test_ReadDict, Test::Test_ReadDictEntry,
          Test::Test_IsTrailerDict, Test::Test_ReadTrailerDict, Test::Test_GetObjectContent,
          Test::Test_CheckOnlyWhiteSpaces, Test::Test_CreateLiteralEscapeSeq,
          Test::Test_RemoveLiteralEscapeSeq, Test::Test_NZTrimLeftRight_BH, Test::TestRefArray}) {
        EXPECT_THAT(test(), testing::IsEmpty());
    }
    EXPECT_EQ(Test::TestIt(), 0);
    EXPECT_EQ(Test::Test_GetSignatureFields(), 0);
    EXPECT_EQ(Test::Test_PDFCollectionCreate(), -1001) << "its documents are not here";
}
