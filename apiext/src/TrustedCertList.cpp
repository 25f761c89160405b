/*
 * Holds the entries of a trusted list and finds certificates among them by digest. Initialize
 * empties the object and lets the parser fill it; the searches then go through the entries in
 * order and return the first that fits. A search by certificate hashes it with the algorithm the
 * list names, so that setting must be there first.
 */
#include "apiext/src/TrustedCertList.h"

#include <wx/tokenzr.h>

#include <algorithm>

#include "apiext/src/AlgoSuitabilityChecker.h"
#include "apiext/src/Base64Coder.h"
#include "apiext/src/CertRaw.h"
#include "apiext/src/Text.h"
#include "apiext/src/TrustedCertListParser.h"
#include "der/Asn1.h"
#include "der/MessageDigest.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CTrustedCertList");

// An entry without a digest must not fit an empty one, which plain comparison would allow.
bool isSame(const platform::Bytes& held, platform::ByteView digest) {
    return !held.empty() && std::ranges::equal(held, digest);
}

// The result points into the vector, so it holds only until the list is changed or read again.
template <class Fits>
const CTrustedCertListItem* findIn(const std::vector<CTrustedCertListItem>& items, Fits fits) {
    const auto found = std::ranges::find_if(items, fits);
    return found == items.end() ? nullptr : &*found;
}

}

wxString CTrustedCertListItem::getHashHexString() const {
    return text::fromLatin1(CASN1::toHex(m_getHashValue));
}

wxString CTrustedCertListItem::getSubjectHashHexString() const {
    return text::fromLatin1(CASN1::toHex(m_getSubjectHashValue));
}

bool CTrustedCertListItem::isSameHashValue(platform::ByteView digest) const {
    return isSame(m_getHashValue, digest);
}

bool CTrustedCertListItem::isSameSubjectHashValue(platform::ByteView digest) const {
    return isSame(m_getSubjectHashValue, digest);
}

bool CTrustedCertList::Initialize(const wxString& file) {
    *this = CTrustedCertList();
    wxString message;
    const bool isRead = CTrustedCertListParser().read(file, this, message);
    m_parseMsg = message;
    if (isRead && m_items.empty())
        logger.error("CTrustedCertList::Initialize: trusted certificate list is empty!");
    return isRead && !m_items.empty();
}

const CTrustedCertListItem* CTrustedCertList::findTrustedCert(platform::ByteView digest) const {
    return findIn(m_items, [&](const auto& item) { return item.isSameHashValue(digest); });
}

const CTrustedCertListItem* CTrustedCertList::findTrustedCertSubject(platform::ByteView digest) const {
    return findIn(m_items, [&](const auto& item) { return item.isSameSubjectHashValue(digest); });
}

const CTrustedCertListItem* CTrustedCertList::findTrustedCertBase64(const wxString& digest) const {
    // Should decoding yield no bytes, nothing is found, as isSame refuses empty digests.
    return findTrustedCert(Base64Coder::decodeBase64byte(digest));
}

// Tries the hash of the whole certificate first, then that of its display name. The second way is
// open only if the signed content names the subject hash and the name isn't empty. A null
// certificate or an unknown algorithm gives null.
const CTrustedCertListItem* CTrustedCertList::findTrustedCertRaw(const CCertRaw* certificate) const {
    const auto digest = getMessageDigest(getInfoHashalgo());
    if (!certificate || !digest) return nullptr;
    digest->AddData(certificate->der());
    if (const auto* item = findTrustedCert(digest->finish())) return item;
    // Anybody could have written names that the signed digest leaves out.
    const auto covered = getSignedContentList();
    const std::string name = text::utf8(certificate->getDisplayname());
    if (name.empty() || std::ranges::find(covered, SUBJECT_HASH) == covered.end()) return nullptr;
    digest->AddData(platform::bytesOf(name));
    return findTrustedCertSubject(digest->finish());
}

std::unique_ptr<::IMessageDigest> CTrustedCertList::getMessageDigest(const wxString& name) {
    // Hyphens are dropped before the lookup, so "SHA-256" and "SHA256" give the same digest.
    wxString plain = name;
    plain.Replace("-", "");
    return makeDigest(AlgoSuitabilityChecker::getDigestAlgoID(plain));
}

// Splits the content at colons and compares only the end of each part, in lower case, so whatever
// stands before "trustedlist" is ignored.
// "TrustedList/Certificate/Hash:TrustedList/Certificate/Type" gives HASH, TYPE. Unknown parts are
// left out and repeated ones stay.
std::vector<CTrustedCertList::Field> CTrustedCertList::getSignedContentList() const {
    const struct {
        const char* ending;
        Field field;
    } names[] = {{"trustedlist/certificate/hash", HASH},
                 {"trustedlist/certificate/subjecthash", SUBJECT_HASH},
                 {"trustedlist/certificate/type", TYPE},
                 {"trustedlist/certificate/status", STATUS}};
    std::vector<Field> fields;
    wxStringTokenizer parts(getSignatureContent(), ":");
    while (parts.HasMoreTokens()) {
        const wxString part = parts.GetNextToken().Lower();
        // A part fits one name at most: the slash before "hash" keeps "subjecthash" from counting
        // as HASH too.
        for (const auto& name : names)
            if (part.EndsWith(name.ending)) fields.push_back(name.field);
    }
    return fields;
}

wxString CTrustedCertList::getSigningTimeISOFormat() const {
    return getSigningTime().IsValid() ? getSigningTime().FormatISOCombined(' ') : wxString();
}

}
