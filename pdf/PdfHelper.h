#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "pdf/Numbers.h"

class CPdfObj;

// Operations on PDF text. The readers take a text that may begin with white space.
class CPdfHelper {
public:
    // --- PdfHelper.cpp: syntax readers

    enum class Kind { None, Boolean, Number, String, Name, Array, Dictionary, Stream, Null, Reference };

    struct Object {
        Kind kind = Kind::None;
        std::string_view text;  // without the leading white space
        size_t consumed = 0;    // with it; of a stream up to the end of its data
    };
    struct Number {
        bool isReal = false;
        double real = 0;
        int integer = 0;
        size_t consumed = 0;
    };
    struct Entry {
        std::string_view value;
        size_t keyPos = 0;
        size_t valueEnd = 0;
    };

    static size_t SkipWhitespaces(std::string_view text);
    static bool CheckOnlyWhiteSpaces(std::string_view text);
    static std::optional<Number> ReadNumber(std::string_view text);
    static std::optional<std::pair<Number, Number>> ReadPairOfNumbers(std::string_view text);
    // How many numbers stand in an array; nothing when something else does.
    static std::optional<int> GetNumArraySize(std::string_view text);
    // A literal string with its inner parentheses balanced, or a hexadecimal one.
    static std::optional<std::string_view> ReadString(std::string_view text);
    // Reads any object. Empty arrays and dictionaries are none, and true and false only when nothing follows.
    static std::optional<Object> ReadObject(std::string_view text);
    static std::optional<std::string_view> ReadArray(std::string_view text);
    static std::optional<std::string_view> ReadArrayElement(std::string_view text, int index);
    // The text up to the dictionary's end.
    static std::optional<std::string_view> ReadDict(std::string_view text);
    static std::optional<Entry> ReadDictEntry(std::string_view text, std::string_view key);

    static bool IsTrailerDict(std::string_view text);
    // The dictionary behind "trailer" of a text that begins with "xref".
    static std::optional<std::string_view> ReadTrailerDict(std::string_view text);
    // What stands between "obj" and "endobj".
    static std::optional<std::string_view> GetObjectContent(std::string_view text);

    // "12 0 R" at the front of the text.
    static std::optional<numbers::Reference> IsReference2(std::string_view text) {
        return numbers::reference(text);
    }
    // The same, or with one word such as "/Parent" in front. Nothing for an array.
    static std::optional<numbers::Reference> IsReference(std::string_view text);
    // The object is an array of a single reference.
    static std::optional<numbers::Reference> IsReference(const CPdfObj& obj);
    static bool IsArray(std::string_view text);
    static bool IsDict(std::string_view text);
    // One dictionary with balanced angle brackets and nothing around it.
    static bool IsDictionary(std::string_view text);
    static bool IsPageObject(const CPdfObj& obj);

    // --- PdfHelperBytes.cpp: bytes and small texts

    // Without surrounding white space.
    static std::string_view Trim(std::string_view text);
    // Removes surrounding white space and one pair of these brackets, each only when present.
    static std::string_view StripBrackets(std::string_view text, char open = '(', char close = ')');
    // From the first "[" through the next "]"; empty when one is missing.
    static std::string_view StripReferenceArray(std::string_view text);
    // Hexadecimal text to bytes. White space is passed over, a missing last digit counts as 0.
    static std::string StringToHex(std::string_view digits);
    // Size of a DER or BER element with its header, of indefinite length too; 0 when the bytes hold no whole
    // one.
    static size_t getSeqLength(std::string_view bytes);
    // Big-endian number of up to 4 bytes.
    static uint32_t getStreamValue(std::string_view bytes);
    // Undoes the predictor of a cross-reference stream; nothing for one that is not supported.
    static std::optional<std::string> TransformxRef(std::string data, int predictor, size_t columns);

    // --- PdfHelperDates.cpp: dates as "D:20240115120000+01'00'"; later parts may be missing

    static bool IsValidDateString(std::string_view date);
    // Seconds since 1970. Without a zone the clock is the local one; nothing for an invalid date.
    static std::optional<int64_t> AdobeDateString2Time(std::string_view date);
    // A date of another program as the standard has it. Some write fractions of a second, leave out "D:" or
    // the apostrophes, or put a colon there: "20200615120000.25+02:00". What else stands behind the seconds
    // is no zone, so the date is local time.
    static std::string StandardDate(std::string_view date);
    static std::string Time2AdobeDateString(int64_t secondsSince1970);  // in local time
    // "2024-01-15 12:00:00 +01'00'" for people to read, with this sign between the parts of the day.
    static std::string Time2LocaleDateString(int64_t secondsSince1970, char separator = '-');
    static std::string NowPDF();
    // Some writers give the zone's hour one digit, "+1'00'"; PDF 2.0 leaves the end out, "+01'00".
    static std::string Convert8824DoubleH(std::string_view date);
    // "2024-01-15T12:00:00+01:00", as XMP has it; empty for an invalid date.
    static std::string Convert8824to8601(std::string_view date);
    // Sets the modification date of an information dictionary or an XMP packet, if there is one.
    static void ReplaceModDate(CPdfObj& obj, std::string_view date);

    // --- PdfHelperStrings.cpp: literal strings, without their parentheses

    static std::string CreateLiteralEscapeSeq(std::string_view text);
    // Drops the backslashes only: "\n" becomes "n".
    static std::string RemoveLiteralEscapeSeq(std::string_view text);
    // The text begins with an escape of two characters, such as "\\n" or "\\(".
    static bool IsEscSequence(std::string_view text);

    // --- PdfHelperFonts.cpp

    // In thousandths of the font size. The fonts: Helv, Times or Courier with Bold, Oblique or BoldOblique
    // behind it, and ArialMT.
    static int StrWidthPDFFont(std::string_view font, std::string_view text);

    // --- PdfHelperLayout.cpp

    // Where an origin is measured from; percentages are those of the page, from its lower left corner.
    enum class Corner { Percentages, BottomLeft, TopLeft, BottomRight, TopRight };
    struct Box {
        int x, y, width, height;  // x and y to the right of the origin and above it
    };
    // The /Rect of a field, or nothing when it leaves the page.
    static std::optional<std::array<int, 4>> GetFieldPos(int rotation, const std::array<int, 4>& pageBox,
                                                         Corner corner, int originX, int originY,
                                                         const Box& box);
    // The same, but a field that nobody would see is measured from the corner of what the page shows.
    static std::optional<std::array<int, 4>> GetShownFieldPos(int rotation, const std::array<int, 4>& pageBox,
                                                              const std::array<int, 4>& cropBox,
                                                              Corner corner, int originX, int originY,
                                                              const Box& box);
    struct Placement {
        double scale = 0;
        int x = 0, y = 0;
    };
    // Puts a drawing of 100 units in the middle of a box, as large as it fits with this margin.
    static Placement GetCenteredIconStartPos(int width, int height, int margin = 0);
    // Keeps an appearance upright on a page with this rotation.
    static std::string_view TurnMatrix(int rotation);
    // Page operators: one line of Helvetica, named `font` in the resources, in the middle of a field's box.
    static std::string DrawFieldText(const std::array<int, 4>& box, std::string_view font,
                                     std::string_view text);
};
