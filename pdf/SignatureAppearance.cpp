#include "pdf/SignatureAppearance.h"

#include "pdf/Concat.h"
#include "pdf/PdfSign.h"

namespace {
constexpr std::string_view Matrices[] = {"1 0 0 1 0 0", "0 1 -1 0 0 0", "-1 0 0 -1 0 0", "0 -1 1 0 0 0"};
}

SignatureAppearance::SignatureAppearance(const CPdfSignature& signature, int pageRotation, int firstObjNum)
    : normal(firstObjNum) {
    const int quarter = pageRotation % 360 / 90;
    if (!signature.IsVisible()) {
        objects.push_back(concat("<<\r\n/Matrix [", Matrices[quarter],
                                 "]\r\n/Type /XObject\r\n/FormType 1\r\n/Length 0\r\n/Resources << >>\r\n"
                                 "/Subtype /Form\r\n/BBox [0 0 0 0]\r\n>>\r\nstream\r\n\r\nendstream"));
    }
}
