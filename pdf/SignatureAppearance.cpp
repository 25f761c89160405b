/*
 * Builds the bodies of the PDF objects that draw a signature field. They get consecutive numbers
 * from firstObjNum and refer to each other by them, so they have to be written under these numbers
 * in the order of the objects list. An invisible signature needs one empty form. A visible one
 * gets stacked layers, with the optional picture at the bottom and the lines of text above it,
 * turned to suit the page's rotation.
 */
#include "pdf/SignatureAppearance.h"

#include <algorithm>
#include <cstring>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfHelper.h"

namespace {
std::string form(int width, int height, std::string_view resources, std::string_view content) {
    return concat("<<\r\n/Type /XObject\r\n/Subtype /Form\r\n/FormType 1\r\n/BBox [ 0 0 ", width, " ", height,
                  " ]\r\n/Resources << ", resources, " >>\r\n/Length ", content.size(),
                  "\r\n>>\r\nstream\r\n", content, "\r\nendstream");
}

// A question mark, drawn in 1000 units: black, and shifted above it in yellow. Viewers that judge signatures
// put their own sign in its place.
std::string questionMark() {
    const std::string_view outline =
        "190 700 m 190 870 300 960 450 960 c 610 960 720 860 720 715 c 720 610 660 545 590 490 c\n"
        "530 440 510 410 510 330 c 510 290 l 390 290 l 390 340 l 390 450 430 510 500 565 c\n"
        "560 610 590 650 590 710 c 590 790 535 840 450 840 c 365 840 315 790 315 700 c h\n"
        "380 80 m 520 80 l 520 220 l 380 220 l h\n";
    // The scale brings 1000 units down to 100 and moves them right by 9, so the point 190 700
    // lands at 28 70. The outline is given twice because painting uses up the path. The second
    // shift is in the small units and comes to 2.6 left and up.
    return concat("% DSUnknown\nq 1 G 1 g 0.1 0 0 0.1 9 0 cm\n0 g ", outline,
                  "f\n1 0 0 1 -26 26 cm\n1 1 0.4 rg 0.44 G 1.2 w\n", outline, "b\nQ");
}

struct Font {
    const char* widths;  // its name in the table of widths
    const char* baseFont;
};
// By family and style; the resource names count from /T1_0.
constexpr Font Fonts[] = {
    {"Helv", "Helvetica"},
    {"HelvBold", "Helvetica-Bold"},
    {"HelvOblique", "Helvetica-Oblique"},
    {"HelvBoldOblique", "Helvetica-BoldOblique"},
    {"Times", "Times-Roman"},
    {"TimesBold", "Times-Bold"},
    {"TimesOblique", "Times-Italic"},
    {"TimesBoldOblique", "Times-BoldItalic"},
    {"Courier", "Courier"},
    {"CourierBold", "Courier-Bold"},
    {"CourierOblique", "Courier-Oblique"},
    {"CourierBoldOblique", "Courier-BoldOblique"},
    {"ArialMT", "Helvetica"},
};
// The index of the last row in Fonts, so it has to follow when rows are added.
constexpr int Arial = 12;

// Four styles per family: family 1 with style 2 gives 6, Times-Italic, which is /T7_0 in the
// resources. Unknown families and styles count as 0, and family 3 has no styles.
int fontIndex(const FormfieldInfo_tag& line) {
    if (line.fontFamily == 3) return Arial;
    const int family = line.fontFamily == 1 || line.fontFamily == 2 ? line.fontFamily : 0;
    const int style = line.fontStyle >= 1 && line.fontStyle <= 3 ? line.fontStyle : 0;
    return 4 * family + style;
}

// Runs through Fonts in order, so that number matches the index + 1 that drawLine writes.
std::string fontResources() {
    std::string text = "/ProcSet [ /PDF /Text ] /Font <<";
    int number = 1;
    for (const Font& font : Fonts) {
        text += concat("\r\n/T", number++, "_0 << /Type /Font /Subtype /Type1 /BaseFont /", font.baseFont,
                       " /Encoding /WinAnsiEncoding >>");
    }
    return text + " >>";
}

template <size_t Size>
std::string fieldText(const char (&text)[Size]) {
    // strnlen stops at the end of the array, since a full field may lack its closing zero.
    return CTokHelp::utf8ToLatin1({text, strnlen(text, Size)});
}

std::string drawLine(const FormfieldInfo_tag& line) {
    const int index = fontIndex(line);
    // Keeps the whole-number division 1000 / size below from dividing by 0 and from giving 0,
    // which 1001 would do and which is a divisor itself.
    const int size = std::clamp(line.fontSize, 1, 1000);
    const std::string label = fieldText(line.name);
    std::string text = label.empty() ? fieldText(line.value) : concat(label, ": ", fieldText(line.value));
    // Done before measuring, so that the width is that of the text shown. Parentheses would
    // delimit the PDF string, and Tj starts no new line at a line break.
    std::ranges::replace_if(
        text, [](char c) { return c == '(' || c == ')' || c == '\n' || c == '\r'; }, ' ');
    // Measures text as it is at each call, so the loop sees it shrink until it is narrower than
    // the line or empty. At size 12 the divisor is 83, and 5000 units come to about 60.
    const auto width = [&] { return CPdfHelper::StrWidthPDFFont(Fonts[index].widths, text) / (1000 / size); };
    while (!text.empty() && width() >= line.width) text.pop_back();

    const int indent = line.alignment == 1   ? line.width - width()
                       : line.alignment == 2 ? (line.width - width()) / 2
                                             : 0;
    // Centres the font size in the line and lifts the baseline to leave room for descenders.
    // Height 20, size 12 and y 100 give 4 + 100 + 2.67 = 106.67.
    const double baseline = (line.height - size) / 2 + line.y + size / 4.5;
    // White with a red edge. Its "Q q" drops these colours before the text and keeps the outer q
    // and Q in pairs.
    const std::string box = line.boxFlag != 1 ? ""
                                              : concat("1 0 0 RG 1 1 1 rg ", line.x, " ", line.y, " ",
                                                       line.width, " ", line.height, " re B Q q 0 g ");
    return concat("q ", box, "BT /T", index + 1, "_0 ", size, " Tf ", line.x + indent, " ",
                  numbers::real(baseline, 6), " Td (", CPdfHelper::CreateLiteralEscapeSeq(text),
                  ") Tj ET Q\n");
}
}

SignatureAppearance::SignatureAppearance(const CPdfSignature& signature,
                                         const std::optional<Picture>& background, int pageRotation,
                                         int firstObjNum)
    : normal(firstObjNum) {
    // Whole turns drop out: 450 degrees give 1, as 90 do.
    const int quarter = pageRotation % 360 / 90;
    if (signature.IsVisible()) {
        // The widget's form is the second object here, as the outer form it draws comes first.
        normal = firstObjNum + 1;
        AddVisible(signature, background, quarter, firstObjNum);
    } else {
        objects.push_back(concat("<<\r\n/Matrix [", CPdfHelper::TurnMatrix(90 * quarter),
                                 "]\r\n/Type /XObject\r\n/FormType 1\r\n/Length 0\r\n/Resources << >>\r\n"
                                 "/Subtype /Form\r\n/BBox [0 0 0 0]\r\n>>\r\nstream\r\n\r\nendstream"));
    }
}

// Viewers know the layers by these names: n0 the ground, n1 and n3 the sign of validity, n2 the text. An
// outer form holds them all, and the widget names a form that draws that one.
void SignatureAppearance::AddVisible(const CPdfSignature& signature, const std::optional<Picture>& background,
                                     int quarter, int firstObjNum) {
    const int width = signature.width;
    const int height = signature.height;
    const bool isTurned = quarter % 2 != 0;
    const int boxWidth = isTurned ? height : width;
    const int boxHeight = isTurned ? width : height;
    // Turning about the origin moves the content out of the box, and the shifts bring it back. A
    // field of 200 by 50 turned by 90 degrees has a box of 50 by 200 and moves right by 50.
    const int shiftX = quarter == 1 || quarter == 2 ? boxWidth : 0;
    const int shiftY = quarter >= 2 ? boxHeight : 0;

    // These numbers must match the order of the push_back calls below. From 10, with all parts: 10
    // outer form, 11 the widget's form, 12 ground, 13 sign, 14 text, 15 mask, 16 picture.
    const int ground = firstObjNum + 2;
    const int sign = ground + 1;
    const int text = signature.adobeLayers ? sign + 1 : sign;
    const int picture = background && !background->mask.empty() ? text + 2 : text + 1;

    std::string names;
    std::string content;
    // Adds the resource and the drawing order together, so later calls paint over earlier ones.
    // The turn stands nearer to Do and therefore works before the placement.
    const auto draw = [&](std::string_view name, int objNum, const std::string& placement) {
        names += concat("/", name, " ", objNum, " 0 R ");
        content +=
            concat("q ", placement, " cm ", CPdfHelper::TurnMatrix(90 * quarter), " cm /", name, " Do Q\r\n");
    };
    const std::string whole = concat("1 0 0 1 ", shiftX, " ", shiftY);
    if (background) {
        // An image fills a square of one unit, so it is stretched to the whole box whatever its
        // proportions.
        draw("VorlImg", picture, concat(boxWidth, " 0 0 ", boxHeight, " ", shiftX, " ", shiftY));
    }
    draw("n0", ground, whole);
    // The sign is a square of 100 units in the middle of the field.
    const int side = std::min(width, height);
    const auto [factor, x, y] = CPdfHelper::GetCenteredIconStartPos(boxWidth, boxHeight);
    const std::string scale = numbers::real(factor, 2);
    // Turned about its corner, the sign ends up one side length off, so this is added wherever the
    // box needed a shift.
    const std::string centre =
        concat(scale, " 0 0 ", scale, " ", x + (shiftX ? side : 0), " ", y + (shiftY ? side : 0));
    if (signature.adobeLayers) draw("n1", sign, centre);
    draw("n2", text, whole);
    // The blank ground serves a second time, so n3 needs no object of its own.
    if (signature.adobeLayers) draw("n3", ground, centre);

    objects.push_back(form(boxWidth, boxHeight, concat("/XObject << ", names, ">>"), content));
    objects.push_back(form(boxWidth, boxHeight, concat("/XObject << /FRM ", firstObjNum, " 0 R >>"),
                           "q 1 0 0 1 0 0 cm /FRM Do Q"));
    // Ground and text keep the unturned size, as draw turns them.
    objects.push_back(form(width, height, "", "% DSBlank."));
    if (signature.adobeLayers) objects.push_back(form(100, 100, "", questionMark()));

    std::string lines;
    for (const auto& line : signature.lines) lines += drawLine(line);
    // Added even without lines, since n2 names its number.
    objects.push_back(form(width, height, fontResources(), lines));

    if (!background) return;
    std::string mask;
    if (!background->mask.empty()) {
        // The mask goes right before the picture, which is why its number is picture - 1.
        objects.push_back(background->mask);
        mask = concat("/SMask ", picture - 1, " 0 R");
    }
    objects.push_back(JpegImage(background->header, background->jpeg, mask));
}
