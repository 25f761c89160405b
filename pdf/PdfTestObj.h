#pragma once

#include <string>
#include <vector>

// A self test that a customer's support can run where the library is installed.
class CPdfTestObj {
public:
    // Always 0; the log says how it went.
    static int TestIt();

    // The texts with which a reader goes wrong.
    using Failures = std::vector<std::string>;
    static Failures Test_ReadDictionaryEntry2();

    // --- PdfTestObjReaders.cpp
    static Failures Test_ReadNumber();
    static Failures Test_ReadPairOfNumbers();
    static Failures Test_GetNumArraySize();
    static Failures Test_ReadObject();
    static Failures Test_ReadString();
    static Failures Test_ReadArray();
    static Failures Test_ReadArrayElement();
    static Failures Test_ReadDict();
    static Failures Test_ReadDictEntry();
    static Failures Test_IsTrailerDict();
    static Failures Test_ReadTrailerDict();
    static Failures Test_GetObjectContent();
    static Failures Test_CheckOnlyWhiteSpaces();
    static Failures Test_CreateLiteralEscapeSeq();
    static Failures Test_RemoveLiteralEscapeSeq();
    static Failures Test_NZTrimLeftRight_BH();
    static Failures TestRefArray();

    // For documents that support has put below c:\temp: the results of the calls.
    static int Test_GetSignatureFields();
    static int Test_PDFCollectionCreate();
};
