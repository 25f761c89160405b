#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfSign.h"

namespace {
// The rectangle that is drawn in the grey of such frames, on a page with text.
std::optional<std::array<int, 4>> greyFrame(std::string_view content) {
    constexpr std::string_view Grey = "0.751953 0.751953 0.751953 RG";
    const size_t fill = content.find(" rg");
    const size_t frame = content.find(Grey);
    if (fill == content.npos || content.find("ET", fill) == content.npos || frame == content.npos) return {};
    content.remove_prefix(frame + Grey.size());
    const size_t end = std::min(content.find_first_not_of("+-.0123456789 \t\r\n"), content.size());
    std::array<int, 4> box{};
    if (!content.substr(end).starts_with("re") || numbers::array(content.substr(0, end), box) != 4) return {};
    return box;
}
}

int CPdfSign::TryFindOOField(const CPdf& pdf, std::optional<Placeholder>& found) {
    found.reset();
    if (pdf.PdfIsEncrypted()) return PdfError::encrypted;
    const CPdfObj* tree = pdf.GetPageTree();
    if (!tree) return PdfError::badStructure;
    int number = 0;
    for (const CPdfObj* page : pdf.GetPages(tree)) {
        if (const auto box = greyFrame(pdf.ReadPageContent(*page).value_or(""))) found = {number, *box};
        ++number;
    }
    return 0;
}
