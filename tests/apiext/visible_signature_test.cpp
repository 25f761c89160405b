#include "apiext/src/VisibleSignature.h"

#include <gtest/gtest.h>

#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

const wxDateTime winter(15, wxDateTime::Jan, 2024, 12, 0, 0);
const wxDateTime summer(15, wxDateTime::Jul, 2024, 12, 0, 0);

}

TEST(PdfDate, NamesTheZoneOfTheMoment) {
    EXPECT_EQ(PDFdate(winter), "D:20240115120000+01'00'");
    EXPECT_EQ(PDFdate(summer), "D:20240715120000+02'00'");
    EXPECT_EQ(PDFdateWithOffset(winter, 1), "D:20240115120000+01'00'");
    EXPECT_EQ(PDFdateWithOffset(summer, 5.5), "D:20240715153000+05'30'");
    EXPECT_EQ(PDFdateWithOffset(winter, -3.5), "D:20240115073000-03'30'");
    EXPECT_EQ(PDFdateWithOffset(winter, 30), "D:20240115110000+00'00'");
}

TEST(VisibleSignature, FillsInThePlaceholders) {
    const struct {
        const char* content;
        const char* format;
        double offset;
        const char* text;  // ISO-8859-1
    } lines[] = {
        {"cert:dn", "", 0,
         "Test Pr\xFC"
         "ferin P-256"},
        {"CERT:ISSUER", "", 0, "Test Ca"},
        {"CERT:ORG", "", 0, "Test Lab"},
        {"SIG:REASON", "", 0,
         "Gr\xFC"
         "nde"},
        {"SIG:DATE", "%1d.%1m.%Y %H:%M", 0, "15.1.2024 12:00"},
        {"SIG:DATETZ", "", 0, "15.01.2024 12:00:00 [CET]"},
        {"SIG:DATETZ", "%Y", 0, "2024"},
        {"SIG:DATEUTC", "", 5.5, "15.01.2024 16:30:00 [UTC+5\xBD]"},
        {"SIG:DATEUTC", "", 0, "15.01.2024 11:00:00 [UTC]"},
        {"SIG:DATE", "%H", 0, "12"},
        {"SIG:TIME", "", 0, "SIG:TIME"},
        {"Maß®", "", 0, "Maß®"},  // in UTF-8, since it could be that
        {"Å½ile?", "", 0, "\x8Eile?"},
        {"fÃ¼r 5 Î©", "", 0, "f\xFCr 5 ?"},
    };
    CSignatureFormField fields;
    for (const auto& line : lines) {
        CSignatureFormFieldElement element;
        element.setContent(wxString::FromUTF8(line.content));
        element.setFormatStr(line.format);
        element.setTimeOffset(line.offset);
        fields.addElement(&element);
    }
    CSignatureDescriptor descriptor;
    descriptor.setReason(wxString::FromUTF8("Gründe"));
    const CCertRaw certificate(lab::get().der("p256"), CCertRaw::CERT, CCertRaw::Source());

    const VisibleSignature signature = buildVisibleSignature(fields, descriptor, certificate, winter);
    ASSERT_EQ(signature.lines.size(), std::size(lines));
    for (size_t i = 0; i < std::size(lines); ++i) EXPECT_STREQ(signature.lines[i].value, lines[i].text);
    EXPECT_EQ(signature.date, "D:20240115163000+05'30'");
}

TEST(VisibleSignature, CutsLinesThatAreTooLong) {
    CSignatureFormFieldElement element;
    element.setContent(wxString('x', 300));
    CSignatureFormField fields;
    fields.addElement(&element);
    const auto signature = buildVisibleSignature(fields, {}, CCertRaw(nullptr), winter);
    EXPECT_EQ(std::string(signature.lines.at(0).value).size(), 255u);
}
