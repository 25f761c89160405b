// How a certificate is qualified by European and German law, and what the trust in it rests on.
#include <wx/tokenzr.h>

#include <algorithm>

#include "apiext/src/CertRaw.h"
#include "platform/Certificates.h"

namespace cordelapi::core {

namespace {

const char organizationIdentifier[] = "2.5.4.97";
// This extension's text carries the 0.4.0.1862 statements named below; its mere presence already
// makes isQualified true.
const char qcStatementsExtension[] = "1.3.6.1.5.5.7.1.3";
const char qcLimit[] = "0.4.0.1862.1.2";
const char qcDevice[] = "0.4.0.1862.1.4";
const char qcTypeSignature[] = "0.4.0.1862.1.6.1";
const char qcTypeSeal[] = "0.4.0.1862.1.6.2";

// These authorities issued qualified certificates before the statements existed.
const char qualifiedIssuer[] =
    "countryName=DE, organizationName=Deutsche Telekom AG, organizationalUnitName=Produktzentrum TeleSec, "
    "%scommonName=TeleSec PKS SigG CA %s:PN";
// The fields fill the two %s of qualifiedIssuer in this order. {"", "17 1"} gives a name ending in
// "CA 17 1:PN" without a nameDistinguisher part.
const struct {
    const char* distinguisher;
    const char* number;
} qualifiedIssuers[] = {
    {"nameDistinguisher=1, ", "1"},
    {"nameDistinguisher=1, ", "1 1"},
    {"nameDistinguisher=1, ", "2"},
    {"nameDistinguisher=1, ", "2 1"},
    {"nameDistinguisher=1, ", "3 1"},
    {"nameDistinguisher=1, ", "13"},
    {"nameDistinguisher=1, ", "14"},
    {"nameDistinguisher=1, ", "15"},
    {"nameDistinguisher=1, ", "16"},
    {"", "17 1"},
    {"", "18 1"},
    {"", "19 1"},
};

// Looked up by value, so the order of the entries doesn't matter.
const struct {
    int level;
    const char* name;
} levels[] = {
    {CCertRaw::NONE, "NONE"},           {CCertRaw::AES, "AES"},     {CCertRaw::AESIG_QC, "AESig-QC"},
    {CCertRaw::AESEAL_QC, "AESeal-QC"}, {CCertRaw::QES, "QES"},     {CCertRaw::QESIG, "QESig"},
    {CCertRaw::QESEAL, "QESeal"},       {CCertRaw::AESIG, "AESig"}, {CCertRaw::AESEAL, "AESeal"},
};

const char* const anchors[] = {"NONE", "LOCAL", "EUTL", "AATL", "VRLND"};  // by CCertRaw::TrustAnchor

wxString trimmed(wxString text) {
    return text.Trim().Trim(false);
}

// Adding the list type to CCertRaw::EUTL works only while the list types count up from 0 in the
// same order as the anchors. A missing entry becomes -1, falls below the range and counts as
// LOCAL.
int anchorOf(const CTrustedCertListItem* entry) {
    const int list = entry ? entry->getCertListType() : -1;
    return list >= CTrustedCertListItem::EUTL && list <= CTrustedCertListItem::VRLND ? CCertRaw::EUTL + list
                                                                                     : CCertRaw::LOCAL;
}

}

// The statements extension settles it; without it the whole issuer name must equal one from the
// table above.
bool CCertRaw::isQualified() const {
    if (std::ranges::any_of(
            m_extensions, [](const auto& extension) { return extension.getOID() == qcStatementsExtension; }))
        return true;
    // A single value may hold what reads like several attributes.
    if (platform::nameParts(issuerName()).size() != size_t(m_issuer.Freq('='))) return false;
    // Compared in full but without regard to case, so a name with one more attribute doesn't
    // match.
    return std::ranges::any_of(qualifiedIssuers, [&](const auto& issuer) {
        return m_issuer.IsSameAs(wxString::Format(qualifiedIssuer, issuer.distinguisher, issuer.number),
                                 false);
    });
}

// Without the extension the text is empty, so the searches below find no token and report the
// statement as missing.
wxString CCertRaw::qcStatements() const {
    const auto found = std::ranges::find_if(
        m_extensions, [](const auto& extension) { return extension.getOID() == qcStatementsExtension; });
    return found == m_extensions.end() ? wxString() : found->getValue();
}

// Splitting at commas and hyphens turns "0.4.0.1862.1.4 - name" into the identifier and its
// description, and either one is enough. Tokens are compared whole, so "0.4.0.1862.1.6" is not
// taken for "0.4.0.1862.1.6.1".
bool CCertRaw::hasQcStatement(const char* oid) const {
    const wxString name = CCertAttribute(oid, "").getDescription();
    wxStringTokenizer tokens(qcStatements(), ",-");
    while (tokens.HasMoreTokens()) {
        const wxString token = trimmed(tokens.GetNextToken());
        // An empty description must not be compared, since it would equal a blank token between
        // two separators.
        if (token == oid || (!name.empty() && token.IsSameAs(name, false))) return true;
    }
    return false;
}

bool CCertRaw::isEU_QCT_eSign() const {
    return hasQcStatement(qcTypeSignature);
}

bool CCertRaw::isEU_QCT_eSeal() const {
    return hasQcStatement(qcTypeSeal);
}

bool CCertRaw::isEU_QCT_SSCD() const {
    return hasQcStatement(qcDevice);
}

// Rests on the subject alone, not on the seal statement, so it can also tell seals among
// certificates that aren't qualified.
bool CCertRaw::isSeal() const {
    return !getSubject(organizationIdentifier).empty();
}

// The statement reads "0.4.0.1862.1.2 - … [50000 EUR]".
wxString CCertRaw::getEU_QCT_LimitValue() const {
    // Splits at commas only: a split at the hyphen would part the amount from the identifier that
    // marks it.
    wxStringTokenizer tokens(qcStatements(), ",");
    while (tokens.HasMoreTokens()) {
        const wxString token = trimmed(tokens.GetNextToken());
        if (!token.StartsWith(qcLimit)) continue;
        const size_t begin = token.find('['), end = token.find(']');
        // At least two characters must stand between the brackets: "[50000 EUR]" yields "50000
        // EUR", while "[5]" returns the whole token.
        const bool isAmount = begin != wxString::npos && end != wxString::npos && end > begin + 2;
        return isAmount ? token.substr(begin + 1, end - begin - 1) : token;
    }
    return {};
}

// The seal type is tested first and wins if both types are stated. A signature certificate is
// QESIG with the device statement and AESIG_QC without it. One that is qualified by its issuer's
// name alone has no statements and ends as QES.
int CCertRaw::getEUQualificationLevel() const {
    if (!isQualified()) return isSeal() ? AESEAL : AES;
    if (isEU_QCT_eSeal()) return isEU_QCT_SSCD() ? QESEAL : AESEAL_QC;
    if (isEU_QCT_eSign()) return isEU_QCT_SSCD() ? QESIG : AESIG_QC;
    return QES;
}

wxString CCertRaw::getEUQualificationLevelDesc(int level) {
    const auto found = std::ranges::find_if(levels, [&](const auto& entry) { return entry.level == level; });
    return found == std::end(levels) ? "?" : found->name;
}

// Needs QES, QESIG and QESEAL to stay neighbours in the enum, with no other level between them.
bool CCertRaw::hasEUQESQualificationLevel() const {
    const int level = getEUQualificationLevel();
    return level >= QES && level <= QESEAL;
}

int CCertRaw::getCertTrustAnchor(bool self) const {
    return self ? anchorOf(getTrustedCertListItem()) : getCertChainTrustAnchor();
}

// The first member of the chain found on a trusted list decides. A chain without such a member is
// LOCAL, which differs from having no chain.
int CCertRaw::getCertChainTrustAnchor() const {
    if (m_chain.empty()) return NO_CHAIN;
    const auto trusted = std::ranges::find_if(m_chain, &CCertRaw::isOnTrustedCertList);
    return trusted == m_chain.end() ? int(LOCAL) : anchorOf(trusted->getTrustedCertListItem());
}

wxString CCertRaw::getCertChainTrustAnchorDesc(int anchor) {
    return anchor >= 0 && size_t(anchor) < std::size(anchors) ? anchors[anchor] : "?";
}

}
