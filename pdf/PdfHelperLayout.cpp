#include <algorithm>

#include "pdf/Concat.h"
#include "pdf/PdfHelper.h"

// Callers measure on the page as it is shown; fields are placed on the page before its rotation.

std::optional<std::array<int, 4>> CPdfHelper::GetFieldPos(int rotation, const std::array<int, 4>& pageBox,
                                                          Corner corner, int originX, int originY,
                                                          const Box& box) {
    const int pageWidth = pageBox[2] - pageBox[0];
    const int pageHeight = pageBox[3] - pageBox[1];
    const int quarter = rotation % 360 / 90;
    const int shownWidth = quarter % 2 == 0 ? pageWidth : pageHeight;
    const int shownHeight = quarter % 2 == 0 ? pageHeight : pageWidth;
    if (shownWidth < box.width || shownHeight < box.height) return std::nullopt;

    if (corner == Corner::Percentages) {
        originX = static_cast<int>(static_cast<float>(originX) / 100 * static_cast<float>(shownWidth));
        originY = static_cast<int>(static_cast<float>(originY) / 100 * static_cast<float>(shownHeight));
    }
    if (corner == Corner::BottomRight || corner == Corner::TopRight) originX = shownWidth - originX;
    if (corner == Corner::TopLeft || corner == Corner::TopRight) originY = shownHeight - originY;

    const int x = originX + box.x;
    const int y = originY + box.y;
    const std::array<int, 4> places[] = {
        {x, y, x + box.width, y + box.height},
        {pageWidth - y - box.height, x, pageWidth - y, x + box.width},
        {pageWidth - x, pageHeight - y, pageWidth - x - box.width, pageHeight - y - box.height},
        {y, pageHeight - x - box.width, y + box.height, pageHeight - x},
    };
    const auto& rect = places[quarter];
    for (const size_t i : {0, 1, 2, 3}) {
        if (rect[i] < 0 || rect[i] > (i % 2 == 0 ? pageWidth : pageHeight)) return std::nullopt;
    }
    return rect;
}

std::optional<std::array<int, 4>> CPdfHelper::GetShownFieldPos(int rotation,
                                                               const std::array<int, 4>& pageBox,
                                                               const std::array<int, 4>& cropBox,
                                                               Corner corner, int originX, int originY,
                                                               const Box& box) {
    auto rect = GetFieldPos(rotation, pageBox, corner, originX, originY, box);
    const auto isShown = [&](size_t low, size_t high) {
        const auto [begin, end] = std::minmax((*rect)[low], (*rect)[high]);
        return begin < cropBox[high] && end > cropBox[low];
    };
    if (!rect || (isShown(0, 2) && isShown(1, 3))) return rect;
    rect = GetFieldPos(rotation, cropBox, corner, originX, originY, box);
    if (rect)
        for (const size_t i : {0, 1, 2, 3}) (*rect)[i] += cropBox[i % 2];
    return rect;
}

std::string_view CPdfHelper::TurnMatrix(int rotation) {
    constexpr std::string_view Matrices[] = {"1 0 0 1 0 0", "0 1 -1 0 0 0", "-1 0 0 -1 0 0", "0 -1 1 0 0 0"};
    return Matrices[rotation % 360 / 90];
}

std::string CPdfHelper::DrawFieldText(const std::array<int, 4>& box, std::string_view font,
                                      std::string_view text) {
    constexpr int FontSize = 8;
    const auto [left, bottom, right, top] = box;
    const int width = right - left;
    const int height = top - bottom;
    const int indent = (width - StrWidthPDFFont("Helv", text) / (1000 / FontSize)) / 2;
    return concat("/Tx BMC q ", left, " ", bottom, " ", width, " ", height, " re W n BT\r\n/", font, " ",
                  FontSize, " Tf\r\n", left + indent, " ",
                  numbers::real(bottom + (height - FontSize) / 2.0, 1), " Td\r\n(",
                  CreateLiteralEscapeSeq(text), ") Tj\r\nET\r\nQ EMC");
}

CPdfHelper::Placement CPdfHelper::GetCenteredIconStartPos(int width, int height, int margin) {
    if (width <= 0 || height <= 0) return {};
    const int side = std::min(width, height) - 2 * margin;
    return {side / 100.0, (width - side) / 2, (height - side) / 2};
}
