#pragma once

#include <functional>

#include "apiext/src/VerificationResult.h"

namespace cordelapi::core {

// The element "signature" of a report, which all kinds of results have in common.
struct CVerificationResultSign {
    const CVerificationResultBase& result;  // whose report it is
    int id = 1;
    int code = 0;
    int status = CHECK_VALID;
    wxString description;
    const CCertRaw* certificate = nullptr;
    const CSignatureInfoItem* signature = nullptr;
    bool isSigned = true;       // else a certificate by itself, which has no level of a signature
    bool isInDocument = false;  // the signature may cover less than the document
    bool isRepeated = false;    // this report has told of it before

    // `own` adds what is known besides: times, names, places.
    void describe(CReportElements& report, const std::function<void()>& own) const;

    static wxString decodeResult(int status);  // "SUCCESS", "WARNING", "FAILURE"
    static wxString resultCode(int code) { return wxString::Format("0x%X", unsigned(code)); }
    static wxString dateTime(const wxDateTime& time, const CReportSettings* settings);  // empty without one
    static wxString suitability(const wxDateTime& time, const CReportSettings* settings);

private:
    void describeStatus(CReportElements& report) const;
};

}
