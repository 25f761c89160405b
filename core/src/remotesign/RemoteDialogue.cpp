#include "core/src/remotesign/RemoteDialogue.h"

#include <unistd.h>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "core/src/config/Numbers.h"
#include "core/src/vocabulary/Texts.h"

using cordelapi::core::Base64Coder;

RemoteDialogue::RemoteDialogue(const platform::Path& prepared, const platform::SourceFile& document)
    : m_file(prepared.parent_path() / (".dialogue" + prepared.filename().native())) {
    if (const auto facts = document.facts())
        m_document = wxString::Format("%llu %llu %lld", static_cast<unsigned long long>(facts->inode),
                                      static_cast<unsigned long long>(facts->size),
                                      static_cast<long long>(facts->modifiedNanoseconds));
}

CRemoteSignTaskDescriptor RemoteDialogue::NextStep() const {
    CRemoteSignTaskDescriptor next;
    const auto data = platform::readFile(m_file);
    if (!data) return next;
    CToken lines(cordelapi::text::fromBytes(platform::textOf(*data)), "\n");
    if (lines.GetNextToken() != m_document) return next;
    next.step = CRemoteSignTaskDescriptor::WAITING_SIGN;
    next.processMode = Quillmark::Configuration::LeadingNumber(lines.GetNextToken());
    for (wxString* text : {&next.processId, &next.userSessionSalt, &next.userSessionContent})
        *text = Base64Coder::decodeBase64Str(lines.GetNextToken());
    return next;
}

bool RemoteDialogue::Keep(const SignResultDescriptor& result) const {
    wxString lines = m_document + wxString::Format("\n%d\n", result.processMode);
    for (const wxString& text : {result.processId, result.userSessionSalt, result.userSessionContent})
        lines += Base64Coder::encodeBase64Str(text) + "\n";
    return !m_document.empty() &&
           platform::writeFile(m_file, platform::bytesOf(cordelapi::text::utf8(lines)), 0600);
}

void RemoteDialogue::Forget() const {
    ::unlink(m_file.c_str());
}
