/*
 * Takes the document out of a signed file once, at construction, and keeps it in memory for later
 * queries and for writing.
 */
#include "apiext/src/Pkcs7Data.h"

#include <wx/filename.h>

#include "apiext/src/Text.h"
#include "crypto/PKCS7.h"
#include "platform/Files.h"

namespace cordelapi::core {

// An unreadable file and a message without content both end as empty bytes, so neither throws here
// and isEnveloped() is false for both. A carried document of zero length looks the same.
CPkcs7data::CPkcs7data(const wxString& file)
    : m_file(file),
      m_content(
          CordelCrypto::CPKCS7::GetData(platform::readFile(text::path(file)).value_or(platform::Bytes()))
              .value_or(platform::Bytes())) {}

wxString CPkcs7data::getOriginalFilename() const {
    return wxFileName(m_file).GetName();
}

// Checks first, so that no empty file is created when there is no document.
bool CPkcs7data::writeData(const wxString& path) const {
    return isEnveloped() && platform::writeFile(text::path(path), m_content);
}

}
