#include "tests/lab/SignedPdf.h"

#include <cstdio>

namespace lab {

std::string signedPdf(const std::string& subFilter, const std::string& entries, const Signing& sign,
                      const std::string& unsignedEntries) {
    constexpr size_t room = 16'000;
    const std::string objects[] = {
        "<</Type/Catalog/Pages 2 0 R/AcroForm<</SigFlags 3/Fields[4 0 R]>>>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Annots[4 0 R]>>",
        "<</Type/Annot/Subtype/Widget/FT/Sig/T(Signature)/Rect[0 0 0 0]/P 3 0 R/V 5 0 R>>",
        "<</Type/Sig/Filter/Adobe.PPKLite/SubFilter/" + subFilter + entries +
            "/ByteRange[0 1111111111 2222222222 3333333333]/Contents<" + std::string(room, '0') + ">" +
            unsignedEntries + ">>"};
    std::string pdf = "%PDF-1.5\n", table = "xref\n0 6\n0000000000 65535 f \n";
    for (int i = 0; i < 5; ++i) {
        char line[32];
        snprintf(line, sizeof line, "%010zu 00000 n \n", pdf.size());
        table += line;
        pdf += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const size_t start = pdf.size();
    pdf += table + "trailer\n<</Root 1 0 R/Size 6>>\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";

    const size_t begin = pdf.find("/Contents<") + 9, end = begin + room + 2 + unsignedEntries.size();
    char range[64];
    snprintf(range, sizeof range, "%-10zu %-10zu %-10zu", begin, end, pdf.size() - end);
    pdf.replace(pdf.find("1111111111"), 32, range);
    size_t at = begin + 1;
    for (const uint8_t octet : sign(pdf.substr(0, begin) + pdf.substr(end))) {
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", octet);
        pdf.replace(at, 2, digits);
        at += 2;
    }
    return pdf;
}

}
