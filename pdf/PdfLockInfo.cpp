#include "pdf/PdfLockInfo.h"

#include "pdf/Concat.h"

namespace {
constexpr std::string_view Actions[] = {"/All", "/Include", "/Exclude"};
constexpr std::string_view TransformMethods[] = {"/DocMDP", "/UR", "/FieldMDP", "/Identity"};
constexpr std::string_view DigestMethods[] = {"/MD5", "/SHA1"};
}

std::string CPdfLockInfo::FieldLock() const {
    return concat("<<\r\n/Type /SigFieldLock\r\n/Action ", Actions[action - 1], "\r\n/P ", permission,
                  "\r\n>>");
}

std::string CPdfLockInfo::TransformParams() const {
    return concat("<<\r\n/Type /TransformParams\r\n/Action ", Actions[action - 1], "\r\n/V /1.2\r\n>>");
}

std::string CPdfLockInfo::Reference(int transformParamsObjNum, int dataObjNum) const {
    return concat("/Reference [<< /Type /SigRef /TransformMethod ", TransformMethods[transformMethod - 1],
                  " /TransformParams ", transformParamsObjNum, " 0 R /DigestMethod ",
                  DigestMethods[digestMethod - 1], " /Data ", dataObjNum, " 0 R >>]\r\n");
}
