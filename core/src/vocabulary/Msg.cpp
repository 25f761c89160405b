/*
 * Looks up texts by number in two constant tables: messages in German and English, built from
 * Messages.inc, and words that are the same in both. The language is read at each lookup, so a
 * change counts from the next text on. An unknown message gives a fixed error text, an unknown
 * word an empty one.
 */
#include "core/src/vocabulary/Msg.h"

#include <algorithm>
#include <iterator>

#include "apiext/src/Text.h"

namespace {

struct Message {
    unsigned key;
    const char* german;
    const char* english;
};
constexpr Message messages[] = {
#define MESSAGE(key, name, german, english) {key, german, english},
#include "core/src/vocabulary/Messages.inc"
#undef MESSAGE
};
// Text() searches by halves and could miss an entry that is out of order, so the build stops
// instead.
static_assert(std::ranges::is_sorted(messages, {}, &Message::key));

struct Word {
    unsigned key;
    const char* text;
};
constexpr Word words[] = {
    {13000, "p7m"},          {13001, "p7s"},
    {13002, "pdf"},          {13003, "tsr"},
    {13004, "xml"},          {13005, "p7s|pkcs7|p7m|cms|"},
    {13006, "eml|demail|"},  {13007, "tif|tiff|"},
    {13008, "bak"},          {13009, "|"},
    {13010, "mbox"},         {13011, "cer|crt|"},
    {13015, "RED"},          {13016, "BLACK"},
    {13017, "GREEN"},        {13020, "CERT:DN"},
    {13021, "CERT:SERIAL"},  {13022, "CERT:ISSUER"},
    {13023, "CERT:ORG"},     {13024, "CERT:OU"},
    {13025, "CERT:EMAIL"},   {13026, "CERT:FINGERPRINT"},
    {13027, "SIG:DATE"},     {13028, "SIG:REASON"},
    {13029, "SIG:LOCATION"}, {13030, "SIG:DATETZ"},
    {13031, "SIG:DATEUTC"},
};

}

std::atomic<int> CMsg::m_iLanguage = 1;

wxString CMsg::Text(unsigned key) {
    // lower_bound stops at the first key that isn't smaller, so a number in a gap lands on the
    // next message: the key has to be compared too, after the test for the end.
    const auto found = std::ranges::lower_bound(messages, key, {}, &Message::key);
    const char* text = found == std::end(messages) || found->key != key ? nullptr
                       : m_iLanguage == 0                               ? found->english
                                                                        : found->german;
    return text ? cordelapi::text::fromUtf8(text) : wxString("----Error in Stringtable----");
}

wxString CMsg::GetText(unsigned key, unsigned table) {
    const auto found = std::ranges::find(words, key, &Word::key);
    return table != cWordTable || found == std::end(words) ? wxString() : wxString(found->text);
}

// From "$Rev: 988 $" the prefix goes, " 988 " is left before the '$', and the trimming and the cut
// at the blank give "988".
wxString CMsg::GetSvnRev(const wxString& keyword) {
    wxString rest;
    if (!keyword.StartsWith("$Revision:", &rest) && !keyword.StartsWith("$Rev:", &rest)) return {};
    return rest.BeforeFirst('$').Trim(false).BeforeFirst(' ');
}
