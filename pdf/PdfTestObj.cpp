#include "pdf/PdfTestObj.h"

#include "pdf/PdfObj.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdfTestObj");

struct SearchCase {
    std::string text;
    const char* key;
    const char* value;  // null: not found
    size_t keyPos;
    size_t valueEnd;
    bool names = true;
};

// What every reader of PDF values relies on. Names that stand as values match as keys, and the first
// ")" that is not escaped ends a string.
const SearchCase searchCases[] = {
    {"<</huhu 1109>>", "TestKey", nullptr, 0, 0},
    {"<</TestKey2 1109>>", "TestKey", nullptr, 0, 0},
    {"<</TestKey 1109>>", "TestKey", "1109", 2, 15},
    {"<</TestKey 1109 >>", "TestKey", "1109", 2, 15},
    {"<< /TestKey 1109>>", "TestKey", "1109", 3, 16},
    {"<< /TestKey 1109 >>", "TestKey", "1109", 3, 16},
    {"<< /TestKey 10 0 R>>", "TestKey", "10 0 R", 3, 18},
    {"<< /TestKey 10 0 R >>", "TestKey", "10 0 R", 3, 18},
    {"<</TestKey 10 0 R /TestKey2 20 0 R>>", "TestKey", "10 0 R", 2, 17},
    {"<< /TestKey /TestValue /N 12>>", "TestKey", "/TestValue", 3, 22},
    {"<< /TestKey /TestValue>>", "TestKey", "/TestValue", 3, 22},
    {"<< /TestKey<0123456>>>", "TestKey", "<0123456>", 3, 20},
    {"<< /TestKey <0123456>>>", "TestKey", "<0123456>", 3, 21},
    {"<< /TestKey(huhu)>>", "TestKey", "(huhu)", 3, 17},
    {"<< /TestKey (huhu)>>", "TestKey", "(huhu)", 3, 18},
    {"<< /TestKey (hu[]hu)>>", "TestKey", "(hu[]hu)", 3, 20},
    {"<< /TestKey (hu\\hu)>>", "TestKey", "(hu\\hu)", 3, 19},
    {"<< /TestKey (hu/hu)>>", "TestKey", "(hu/hu)", 3, 19},
    {"<< /TestKey (hu(hu)>>", "TestKey", "(hu(hu)", 3, 19},
    {"<</TestKey [<01234567890ABCDEF><01234567890ABCDEF>]/Info 2 0 R>>", "TestKey",
     "[<01234567890ABCDEF><01234567890ABCDEF>]", 2, 51},
    {"<< /TestKey [<01234567890ABCDEF><01234567890ABCDEF>]>>", "TestKey",
     "[<01234567890ABCDEF><01234567890ABCDEF>]", 3, 52},
    {"<< /TestKey [<01234567890ABCDEF><01234567890ABCDEF>] >>", "TestKey",
     "[<01234567890ABCDEF><01234567890ABCDEF>]", 3, 52},
    {"<< /TestKey [10 0 R 20 0 R]>>", "TestKey", "[10 0 R 20 0 R]", 3, 27},
    {"<</TestKey <</neuesDicthier 1>>/TestKey2 2>>", "TestKey", "<</neuesDicthier 1>>", 2, 31},
    {"<</TestKey <</neuesDicthier 1>>>>", "TestKey", "<</neuesDicthier 1>>", 2, 31},
    {"<</TestKey <</neuesDicthier 1>> /TestKey2 2>>", "TestKey", "<</neuesDicthier 1>>", 2, 31},
    {"<< /TestKey>>", "TestKey", "", 3, 11},
    {"<< /TestKey >>", "TestKey", "", 3, 12},
    {"<< /TestKey NULL>>", "TestKey", "NULL", 3, 16},
    {"<< /TestKey NULL >>", "TestKey", "NULL", 3, 16},
    {"<< /TestKey [<</Array [0 0 0]>><</Array2 [0 0 0]>>] /TestKey2 2 >>", "TestKey",
     "[<</Array [0 0 0]>><</Array2 [0 0 0]>>]", 3, 51},
    {"<< /Huhu << /Egalwas>> /TestKey 10 0 R>>", "TestKey", "10 0 R", 23, 38},
    {"<< /Huhu <<Egalwas>> /TestKey 10 0 R>>", "TestKey", "10 0 R", 21, 36},
    {"<< /TestKey /Erg >>", "TestKey", "/Erg", 3, 16},
    {"<< /TestKey/Erg/Erg2 >>", "TestKey", "/Erg", 3, 15},
    {"<</Type/Page<</ProcSet[/PDF /Text]>>/TestKey 5 0 R>>", "TestKey", "5 0 R", 36, 50},
    {"<</Type/Page<</ProcSet[/PDF /Text]>> /TestKey <<Hupsi >>/Contents 5 0 R>>", "/TestKey", "<<Hupsi >>",
     37, 56},
    {"<</TestKey<</DA(/Helv 0 Tf 0 g )/SigFlags 3/DR<</Font<</Helv 5 0 R/ZaDb 6 0 "
     "R>>/Encoding/WinAnsiEncoding>>/Fields[3 0 R]>>>>",
     "/TestKey",
     "<</DA(/Helv 0 Tf 0 g )/SigFlags 3/DR<</Font<</Helv 5 0 R/ZaDb 6 0 "
     "R>>/Encoding/WinAnsiEncoding>>/Fields[3 0 R]>>",
     2, 122},
    {"<</Key1 /DA(/Helv 0 Tf 0 g )/SigFlags 3/DR<</TestKey /falsch>>/TestKey/Korrekt>>", "/TestKey",
     "/Korrekt", 62, 78},
    {"<</Ty/XOb/Res<</Pro [/PDF /Text]/Font<</Helv 2 0 R>>>>/BBox[0 0 282.5 110.56]/TestKey huhu>>",
     "/TestKey", "huhu", 77, 90},
    {"<</Filter /Adobe /TestKey (huhu\\r\\n\\) und huhu) /WilliWusel>>", "/TestKey",
     "(huhu\\r\\n\\) und huhu)", 17, 47},
    {"<</Filter /Adobe /TestKey () und huhu) /WilliWusel>>", "/TestKey", "()", 17, 28},
    {"<</ID [<DEBCA6D45E8163346BE84C6F95804655> (123(123)] /Size 2648>>", "/Size", "2648", 53, 63},
    {"<</Size (Theo Test (1))>>", "/Size", "(Theo Test (1)", 2, 22},
    {"<</Size (Theo Test \\(1\\))>>", "/Size", "(Theo Test \\(1\\))", 2, 25},
    {"<< /TestKey 1234\r>>", "/TestKey", "1234\r", 3, 17},
    {"<< /TestKey 1234\n>>", "/TestKey", "1234\n", 3, 17},
    {"<< /TestKey ()\n>>", "/TestKey", "()", 3, 14},
    {"<</ID[(Y\272cY\223-\233[F\023#%q\246|1)(Y\272cY\223-\233[F\023#%q\246|1)]/TestKey 41>>", "/TestKey",
     "41", 43, 54},
    {"<< /TestKey\n1234>>", "/TestKey", "1234", 3, 16},
    {"<< /ID [(hu>hu)(hu>hu)]/TestKey\n1234>>", "/TestKey", "1234", 23, 36},
    {"<< /ID /Test1 5 /Test 4>>", "/Test", "4", 16, 23},
    {"<</ID[(l\306\375\231\\)2C\026gjF}\340Sl%)(l\306\375\231\\)2C\026gjF}\340Sl%)]/TestKey\n1234>>",
     "/TestKey", "1234", 45, 58},
    {"<</ID[(a/\n(`b<c)(a/\n(`b<c)]/TestKey\n1234>>", "/TestKey", "1234", 27, 40},
    {"/TestKey 10 0 R", "/TestKey", "10 0 R", 0, 15},
    {"[/TestKey 10 0 R]", "/TestKey", "10 0 R", 1, 16},
    {"<< /TestKey /Erg >>", "TestKey", "", 3, 12, false},
    {"<< /TestKey/Erg/Erg2 >>", "TestKey", "", 3, 11, false},
    {"<< /ID[(11/11)(11/11)]/TestKey Huhu >>", "TestKey", "Huhu", 22, 35, false},
    {"<< /ID[(11/\t)(11/\t)]/TestKey Huhu >>", "TestKey", "Huhu", 20, 33, false},
    {"<< /ID[(abc\\)de])(abc\\)de])]/TestKey Huhu >>", "ID", "[(abc\\)de])(abc\\)de])]", 3, 28, false},
    {"<< /ID Eins /ID Zwei >>", "ID", "Zwei", 12, 20, false},
    {"<</AP<</D 79 0 R/N 84 0 R>>/BS<</S/B/W 1>>/DA(/ArialMT 8.00 Tf 0 g)/F 4/FT/Btn/Ff "
     "65536/H/P/MK<</BC[0.0 0.0 0.0]/BG[0.831375 0.815689 0.784317]/CA(Deutsche Version)>>/P 339 0 R/Parent "
     "278 0 R/Rect[293.545 805.535 387.281 819.048]/StructParent 9/Subtype/Widget>>",
     "P", "339 0 R", 166, 176, false},
    {"<< /TestKey/Erg(test)/Erg2 >>", "TestKey", "/Erg(test)", 3, 21},
    {"<</TestKey/Contents<30821ABC>>>", "TestKey", "/Contents<30821ABC>", 2, 28},
};
}

int CPdfTestObj::TestIt() {
    const auto failed = Test_ReadDictionaryEntry2();
    logger.info("Teste Routinen ... ReadDictionaryEntry2....", failed.empty() ? "Okay" : "FAILED");
    for (const auto& text : failed) logger.info("FAILED: ", text);
    return 0;
}

CPdfTestObj::Failures CPdfTestObj::Test_ReadDictionaryEntry2() {
    Failures failed;
    for (const auto& c : searchCases) {
        auto found = CPdfObj::ReadDictionaryEntry2(c.text, c.key, {.names = c.names});
        if (found) {
            const size_t next = found->keyPos + std::string_view(c.key).size();
            const auto later =
                CPdfObj::ReadDictionaryEntry2(c.text, c.key, {.names = c.names, .minPos = next});
            if (later) found = later;
        }
        const bool isRight = found && c.value ? found->value == c.value && found->keyPos == c.keyPos &&
                                                    found->valueEnd == c.valueEnd
                                              : !found && !c.value;
        if (!isRight) failed.push_back(c.text);
    }
    return failed;
}
