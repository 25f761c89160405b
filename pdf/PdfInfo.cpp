#include "pdf/PdfInfo.h"

#include <algorithm>
#include <deque>

#include "der/TokHelp.h"
#include "pdf/PdfHelper.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.CPdfInfo");

constexpr size_t MaxRecords = 10;

// What one signature says of itself, and the file as it was then.
struct SignatureRecord {
    std::string path;
    int64_t modified = 0;
    uint64_t size = 0;
    int index = 0;
    std::array<std::string, CPdf::CONTACTINFO> values;  // field code 1 is the first
    int signatureCount = 0;
};

std::deque<SignatureRecord> records;  // the oldest first

std::string readValue(CPdf& pdf, int index, CPdf::SignatureField field) {
    if (field == CPdf::CERT) {
        const auto certificates = pdf.GetSignatureCertificates(index);
        return certificates.empty() ? "" : CTokHelp::binToHex(platform::bytesOf(certificates[0]));
    }
    std::string value;
    pdf.GetSignatureField(index, field, value);
    return field == CPdf::NAME ? CPdfHelper::RemoveLiteralEscapeSeq(value) : value;
}

// 0 with the record, which stays valid until the next call, or a code of CPdf::Open.
int findRecord(const std::string& path, int index, const SignatureRecord*& record) {
    const auto facts = platform::fileFacts(path).value_or(platform::FileFacts{});
    const auto known = std::ranges::find_if(records, [&](const SignatureRecord& r) {
        return r.index == index && r.modified == facts.modifiedNanoseconds && r.size == facts.size &&
               r.path == path;
    });
    if (known != records.end()) {
        record = &*known;
        return 0;
    }
    CPdf pdf;
    if (const int error = pdf.Open(path)) return error;
    SignatureRecord read{.path = path,
                         .modified = facts.modifiedNanoseconds,
                         .size = facts.size,
                         .index = index,
                         .values = {},
                         .signatureCount = pdf.PdfGetNumSignatures()};
    for (int code = CPdf::REASON; code <= CPdf::CONTACTINFO; ++code) {
        read.values[code - 1] = readValue(pdf, index, static_cast<CPdf::SignatureField>(code));
    }
    logger.debug("signature ", index, " of ", read.signatureCount, " read from ", path);
    if (records.size() == MaxRecords) records.pop_front();
    record = &records.emplace_back(std::move(read));
    return 0;
}
}

int CPdfInfo::CheckEncryption(const std::string& path) {
    return CPdf().Open(path);
}

int CPdfInfo::GetNumSignature(const std::string& path) {
    const SignatureRecord* record = nullptr;
    const int error = findRecord(path, 0, record);
    return error ? error : record->signatureCount;
}

int CPdfInfo::GetSignatureField(const std::string& path, int index, CPdf::SignatureField field,
                                std::string& value) {
    const SignatureRecord* record = nullptr;
    const int error = findRecord(path, index, record);
    if (!error) value = record->values[field - 1];
    return error;
}

void CPdfInfo::clearSigFieldList() {
    records.clear();
}
