// The one place where wxString and bytes meet. Nothing here asks the current locale, so a service that was
// started with LANG=C keeps its umlauts.
#pragma once

#include <wx/string.h>

#include <string>
#include <string_view>

namespace cordelapi::text {

// Bytes of a file name, as the file system has them: those that fromPath was given, also when they aren't
// UTF-8. Everybody else gets a letter for each of these.
std::string path(const wxString& text);
wxString readable(const wxString& text);
std::string utf8(const wxString& text);
// What the flat functions take: ISO-8859-1, other characters as in der/TextEncoding.h.
std::string latin1(const wxString& text);
// The same for those that write PDFs. They take for UTF-8 what could be it, as "Spaß…" could.
std::string forPdf(const wxString& text);

wxString fromUtf8(std::string_view bytes);  // empty when the bytes aren't UTF-8
wxString fromLatin1(std::string_view bytes);
// Bytes of unknown origin: UTF-8 when valid, else Windows-1252.
wxString fromBytes(std::string_view bytes);
// A path, in which each name may come from another system.
wxString fromPath(std::string_view path);

// Texts as C functions return them: up to the NUL, empty for null.
inline wxString fromLatin1(const char* text) {
    return text ? fromLatin1(std::string_view(text)) : wxString();
}
inline wxString fromBytes(const char* text) {
    return text ? fromBytes(std::string_view(text)) : wxString();
}

}
