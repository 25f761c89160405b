/*
 * Turns Latin-1 texts about a certificate into a CCertificate and writes it out again as XML. The
 * constructors send the names through readName, which cuts them into pairs for addPair, and the
 * dates through readDate, which returns an invalid date for what it can't read. The SSL
 * constructor builds on the plain one and adds the place of the certificate. Expiry is worked out
 * once, during construction, and isn't updated later. Key usage comes separately through
 * setKeyusage and doesn't appear in the XML.
 */
#include "apiext/src/Certificate.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Messages.h"
#include "apiext/src/Text.h"
#include "apiext/src/XMLTools.h"

namespace cordelapi::core {

namespace {

const wxString separators = " ,";

// Only the first "=" divides, so a value may contain more of them. One pair of enclosing quotes is
// dropped; the length test keeps a lone quote from counting as both.
void addPair(CCertEntry& name, const wxString& pair) {
    const wxString key = pair.BeforeFirst('=');
    wxString value = pair.AfterFirst('=').Trim(false);
    if (value.length() > 1 && value.StartsWith("\"") && value.EndsWith("\""))
        value = value.Mid(1, value.length() - 2);
    name.addValue(key, value);
}

// Values may hold blanks and commas, but no "=": the word before the next one is the next key.
CCertEntry readName(const char* bytes) {
    CCertEntry name;
    wxString text = text::fromLatin1(bytes);
    while (!text.empty()) {
        // In "CN=A B, O=X" the signs are at 2 and 9 and the last separator before the second key
        // is at 7. The pair is thus "CN=A B," until its comma is removed, and "O=X" remains for
        // the next round.
        const size_t sign = text.find('=');
        const size_t next = sign == wxString::npos ? sign : text.find('=', sign + 1);
        // A blank right before the "=" belongs to the key.
        const size_t gap =
            next == wxString::npos ? next : text.find_last_of(separators, std::max<size_t>(next, 2) - 2);
        // With no separator between the two signs, as in "CN=a=b", the second belongs to the value
        // and the whole rest is one pair.
        const bool isLast = gap == wxString::npos || gap < sign;
        wxString pair = isLast ? text : text.Left(gap);
        text = isLast ? wxString() : text.Mid(gap + 1);
        while (!pair.empty() && separators.Contains(pair.Last())) pair.RemoveLast();
        addPair(name, pair.Trim(false));
    }
    return name;
}

wxDateTime readDate(const char* text) {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    // Three numbers are enough, but a blank is required: "2015.12.31 " is midnight, "2015.12.31"
    // is invalid.
    if (!text || !std::strchr(text, ' ') ||
        std::sscanf(text, "%d.%d.%d %d:%d:%d", &year, &month, &day, &hour, &minute, &second) < 3)
        return {};
    // The month is tested first because the conversion to wxDateTime::Month relies on it. The
    // length of the month depends on the year, so 2015.02.29 is refused.
    const bool isDay = month >= 1 && month <= 12 && day >= 1 &&
                       day <= wxDateTime::GetNumberOfDays(wxDateTime::Month(month - 1), year);
    const bool isTime = hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    if (!isDay || !isTime) return {};
    return wxDateTime(wxDateTime::wxDateTime_t(day), wxDateTime::Month(month - 1), year,
                      wxDateTime::wxDateTime_t(hour), wxDateTime::wxDateTime_t(minute),
                      wxDateTime::wxDateTime_t(second));
}

wxString element(const char* name, const wxString& value) {
    return value.empty() ? wxString::Format("<%s/>\n", name)
                         : wxString::Format("<%s>", name) + XMLTools::replaceSpecialChars(value) +
                               wxString::Format("</%s>\n", name);
}

}

CCertificate::CCertificate(int id, const Texts& texts, bool check)
    : m_id(id),
      m_displayname(text::fromLatin1(texts.displayname)),
      m_owner(readName(texts.subject)),
      m_issuer(readName(texts.issuer)),
      m_validFrom(readDate(texts.validFrom)),
      m_validTo(readDate(texts.validTo)),
      m_fingerprint(text::fromLatin1(texts.fingerprint)),
      m_serialNumber(text::fromLatin1(texts.serialNumber)) {
    // Without a readable end date the certificate doesn't count as expired, nor does it without
    // the check.
    if (check) m_expired = m_validTo.IsValid() && wxDateTime::Now() > m_validTo;
}

// Certificates from here have the id 0. The check also permits signing, so isValid can only be
// true when it was asked for.
CCertificate::CCertificate(const SslPlace& place, const Texts& texts, bool check)
    : CCertificate(0, texts, check) {
    m_signingPermitted = check;
    setSSLActive(true);
    setSSLx509Cert(place.x509);
    setSSLReaderID(place.readerID);
    setSSLSlotID(place.slotID);
    setSSLCertID(text::fromLatin1(place.certID));
}

void CCertificate::setKeyusage(int bits) {
    m_keyusage = bits;
    m_keyusageNames.clear();
    // The order here is the order of the names: 0xC0 gives the name for 0x80, then the one for
    // 0x40. Bits not listed stay in m_keyusage but get no name.
    for (const int bit : {0x80, 0x40, 0x20, 0x10, 8, 4, 2, 1, 0x100})
        if (bits & bit) m_keyusageNames.push_back(CCertRaw::getKeyUsageName(bit));
    // Keeps the list from being empty after a call: without a known bit it holds the name for 0.
    if (m_keyusageNames.empty()) m_keyusageNames.push_back(CCertRaw::getKeyUsageName(0));
}

wxString CCertificate::toXML() const {
    const auto date = [](const wxDateTime& time) {
        return XMLTools::formatDateTime(time, "%d.%m.%Y, %H:%M:%S");
    };
    return "\t\t\t<certificate>\n\t\t\t\t" + element("displayname", m_displayname) + m_owner.toXML("Owner") +
           m_issuer.toXML("Issuer") + "\t\t\t\t" + element("serialnumber", m_serialNumber) + "\t\t\t\t" +
           element("fingerprint", m_fingerprint) + "\t\t\t\t<validityperiod>\n\t\t\t\t\t" +
           element("beginning", date(m_validFrom)) + "\t\t\t\t\t" + element("end", date(m_validTo)) +
           "\t\t\t\t</validityperiod>\n\t\t\t</certificate>\n";
}

}
