#pragma once

#include <wx/string.h>

#include "platform/Bytes.h"

namespace cordelapi::core {

// A file that may hold a document inside its signature, such as "report.pdf.p7m".
class CPkcs7data {
public:
    explicit CPkcs7data(const wxString& file);

    bool isEnveloped() const { return !m_content.empty(); }
    wxString getOriginalFilename() const;  // of the document, by the name of the file: "report.pdf"
    const platform::Bytes& getData() const { return m_content; }
    bool writeData(const wxString& path) const;  // false without a document, too

private:
    wxString m_file;
    platform::Bytes m_content;
};

}
