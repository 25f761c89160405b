/*
 * Names digests, keys and signature algorithms and gives the date until which each is suitable.
 * The methods that return dates or infos build a query from the use and model in force and let
 * find() search the policy. An entry found there wins; otherwise the dates and tables below
 * answer. The cipher and digest names come from the built-in tables alone, while getSignAlgoName
 * also asks the policy first. The only state is the borrowed policy pointer and the two numbers
 * for use and model, so every answer reflects their current values.
 */
#include "apiext/src/AlgoSuitabilityChecker.h"

#include <algorithm>
#include <string_view>

#include "platform/Algorithms.h"

namespace {

using cordelapi::core::CAlgorithmDescriptor;

// A plain aggregate, so that the tables below can hold dates as constants; it becomes a wxDateTime
// only where one is needed.
struct Day {
    int day;
    wxDateTime::Month month;
    int year;
    operator wxDateTime() const { return wxDateTime(wxDateTime::wxDateTime_t(day), month, year); }
};
constexpr Day yearEnd(int year) {
    return {31, wxDateTime::Dec, year};
}
// Stands for "no longer suitable": it is the answer for digests without a case in digestEnd, RSA
// lengths missing from the table and elliptic keys below 224 bits.
constexpr Day longAgo = {1, wxDateTime::Jul, 2008};

// Gives a valid date for any number, HashNumber::unknown included.
wxDateTime digestEnd(int number) {
    switch (number) {
        case HashNumber::ripemd160:
            return yearEnd(2010);
        case HashNumber::sha256:
        case HashNumber::sha384:
        case HashNumber::sha512:
            return yearEnd(2029);
        default:
            return longAgo;
    }
}

// The member pointer picks which text of the digest is returned. An unknown number yields
// "unknown" for the OID too, and that word is then what the policy is searched for.
wxString digestText(int number, const char* platform::DigestAlgorithm::*text) {
    const auto known = platform::hashAlgByNumber(number);
    return known ? platform::digestFacts(*known).*text : "unknown";
}

// Lengths are matched exactly, not as ranges: 2048 lasts until the end of 2029, but 2047 isn't
// found and gets longAgo. getCipherAlgoName uses the same rows, so adding one changes names as
// well as dates.
const struct {
    int keyLength;
    Day end;
} rsaKeys[] = {
    {1024, {1, wxDateTime::Apr, 2008}},
    {1280, yearEnd(2008)},
    {1536, yearEnd(2009)},
    {1728, yearEnd(2010)},
    {1976, yearEnd(2022)},
    {2048, yearEnd(2029)},
    {3072, yearEnd(2029)},
    {4096, yearEnd(2029)},
};

const char rsa[] = "1.2.840.113549.1.1.1";
const char ecdsa[] = "1.2.840.10045.4";
// Ends in a dot because getSignAlgoName appends the last number to it.
const char ecdsaWithSha2[] = "1.2.840.10045.4.3.";
const char ellipticKey[] = "1.2.840.10045.2.1";
const char ellipticPlain[] = "0.4.0.127.0.7.1.1.4.1";

// Compares prefixes, so 1.2.840.10045.4.3.2 counts as well as the bare 1.2.840.10045.4. Exact
// variants have to be tested before this.
bool isEcdsa(std::string_view oid) {
    return oid.starts_with(ecdsa) || oid.starts_with(ellipticKey);
}

// The caller's date applies from 250 bits on: 192 gives longAgo, 233 the end of 2015 and 256
// strongEnd.
wxDateTime ellipticEnd(int keyLength, const wxDateTime& strongEnd) {
    return keyLength < 224 ? longAgo : keyLength < 250 ? yearEnd(2015) : strongEnd;
}

// The answers to the two questions about keys differ in these dates.
struct KeyEnds {
    // pss holds for RSASSA-PSS of any length, elliptic for curves of 250 bits or more, other for
    // an OID that isn't recognised.
    wxDateTime pss, elliptic, other;
};

// PSS is tested first because such a key may come with the plain RSA OID and the pss flag; it then
// skips the table of RSA lengths.
wxDateTime keyEnd(int keyLength, std::string_view oid, bool pss, const KeyEnds& ends) {
    if (pss || oid == platform::rsaPssOid) return ends.pss;
    if (oid == rsa) {
        const auto found =
            std::ranges::find_if(rsaKeys, [&](const auto& key) { return key.keyLength == keyLength; });
        return found == std::end(rsaKeys) ? longAgo : found->end;
    }
    if (isEcdsa(oid) || oid.starts_with(ellipticPlain)) return ellipticEnd(keyLength, ends.elliptic);
    return ends.other;
}

// Replaces the built-in values by those of the policy. Without an entry the info stays as the
// caller filled it; use, model and key length stay as asked in either case.
void take(AlgoSuitabilityInfo& info, const CAlgorithmDescriptor* entry) {
    if (!entry) return;
    info.name = entry->getName();
    info.oid = entry->getOid();
    info.end = entry->getEndofvalidity();
    info.noEnd = entry->isNoEndofvalidity();
    info.fromCatalogue = true;
}

}

void AlgoSuitabilityChecker::setType(int type) {
    if (type == SIGNING || type == VERIFICATION) m_type = type;
}

void AlgoSuitabilityChecker::setModel(int model) {
    if (model == BNETZA || model == SOGIS) m_model = model;
}

// A model chosen in the policy overrides setModel; the policy's default of -1 leaves the decision
// to m_model.
int AlgoSuitabilityChecker::getSuitabilityModel() const {
    const int chosen = m_policy ? m_policy->getModel() : -1;
    return chosen == BNETZA || chosen == SOGIS ? chosen : m_model;
}

wxString AlgoSuitabilityChecker::getSuitabilityModelName() const {
    return getSuitabilityModel() == SOGIS ? "SOG-IS" : "BNetzA";
}

// The numbers must be translated, not passed on: VERIFICATION is 1 here but 2 in the descriptor,
// where 1 means SIGNING. The lengths p and q stay 0, so only entries without them can match.
CAlgorithmDescriptor::Query AlgoSuitabilityChecker::query(int algorithmType, int keyLength) const {
    using Descriptor = CAlgorithmDescriptor;
    return {.type = algorithmType,
            .use = m_type == VERIFICATION ? Descriptor::VERIFICATION : Descriptor::SIGNING,
            .model = getSuitabilityModel() == SOGIS ? Descriptor::SOGIS : Descriptor::BNETZA,
            .modulus = keyLength};
}

// The result points into the policy's own list, so it mustn't be kept beyond the policy's next
// Initialize.
const CAlgorithmDescriptor* AlgoSuitabilityChecker::find(const wxString& oid, int algorithmType,
                                                         int keyLength) const {
    return m_policy ? m_policy->findAlgorithmDescByOID(oid, query(algorithmType, keyLength)) : nullptr;
}

wxString AlgoSuitabilityChecker::getDigestAlgoName(int digest) {
    return digestText(digest, &platform::DigestAlgorithm::plainName);
}

wxString AlgoSuitabilityChecker::getDigestAlgoNameEx(int digest) {
    return digestText(digest, &platform::DigestAlgorithm::name);
}

wxString AlgoSuitabilityChecker::getDigestAlgoOID(int digest) {
    return digestText(digest, &platform::DigestAlgorithm::oid);
}

// Letter case is ignored, so "sha256" works like "SHA256". A name that isn't found ends up with
// the date of an unknown digest in the overloads that take a name.
int AlgoSuitabilityChecker::getDigestAlgoID(const wxString& name) {
    for (const auto& digest : platform::digestAlgorithms)
        if (name.IsSameAs(digest.plainName, false)) return digest.number;
    return HashNumber::unknown;
}

wxDateTime AlgoSuitabilityChecker::getDigestAlgoSuitability(int digest) const {
    return getDigestAlgoSuitabilityInfo(digest).end;
}

wxDateTime AlgoSuitabilityChecker::getDigestAlgoSuitability(const wxString& name) const {
    return getDigestAlgoSuitability(getDigestAlgoID(name));
}

AlgoSuitabilityInfo AlgoSuitabilityChecker::getDigestAlgoSuitabilityInfo(int digest) const {
    const auto asked = query(CAlgorithmDescriptor::DIGEST, 0);
    // Filled with the built-in answer first, so that take() has something to leave in place when
    // the policy is silent. Key length and algorithm type keep their defaults, 0 and DIGEST.
    AlgoSuitabilityInfo info{.name = getDigestAlgoNameEx(digest),
                             .oid = getDigestAlgoOID(digest),
                             .end = digestEnd(digest),
                             .noEnd = false,
                             .type = asked.use,
                             .model = asked.model};
    take(info, find(info.oid, asked.type, asked.modulus));
    return info;
}

AlgoSuitabilityInfo AlgoSuitabilityChecker::getDigestAlgoSuitabilityInfo(const wxString& name) const {
    return getDigestAlgoSuitabilityInfo(getDigestAlgoID(name));
}

// Tests in the same order as keyEnd, so name and date belong to the same kind of key. With the RSA
// OID, 2048 gives "RSA2048", or "RSASSA-PSS2048" if pss is set, and 2000 gives "unknown".
wxString AlgoSuitabilityChecker::getCipherAlgoName(int keyLength, const std::string& oid, bool pss) {
    if (pss || oid == platform::rsaPssOid) return wxString::Format("RSASSA-PSS%d", keyLength);
    if (oid == rsa) {
        const bool known =
            std::ranges::any_of(rsaKeys, [&](const auto& key) { return key.keyLength == keyLength; });
        return known ? wxString::Format("RSA%d", keyLength) : wxString("unknown");
    }
    if (isEcdsa(oid)) return "ECDSA";
    if (oid.starts_with(ellipticPlain)) return wxString::Format("ECC%d", keyLength);
    return "unknown";
}

wxDateTime AlgoSuitabilityChecker::getCipherAlgoSuitability(int keyLength, const std::string& oid,
                                                            bool pss) const {
    // With pss set, the policy is asked for the PSS OID whatever OID the key has.
    const auto* entry = find(pss ? platform::rsaPssOid : oid, CAlgorithmDescriptor::CIPHER, keyLength);
    // The empty wxDateTime makes the answer for an unrecognised OID invalid. A 256-bit elliptic
    // key gets the end of 9999 here, but the end of 2099 in getCipherAlgoSuitabilityInfo.
    return entry ? entry->getEndofvalidity()
                 : keyEnd(keyLength, oid, pss, {yearEnd(2029), yearEnd(9999), wxDateTime()});
}

AlgoSuitabilityInfo AlgoSuitabilityChecker::getCipherAlgoSuitabilityInfo(int keyLength,
                                                                         const std::string& oid,
                                                                         bool pss) const {
    const auto asked = query(CAlgorithmDescriptor::CIPHER, keyLength);
    // The OID stays empty unless the policy supplies one, and an unrecognised algorithm gets a
    // valid date, the end of 9999, so fromCatalogue and the name tell more than the date does.
    AlgoSuitabilityInfo info{
        .name = getCipherAlgoName(keyLength, oid, pss),
        .oid = {},
        .keyLength = keyLength,
        .algorithmType = asked.type,
        .end = keyEnd(keyLength, oid, pss, {yearEnd(2022), yearEnd(2099), yearEnd(9999)}),
        .noEnd = false,
        .type = asked.use,
        .model = asked.model};
    take(info, find(pss ? platform::rsaPssOid : oid, asked.type, keyLength));
    return info;
}

wxString AlgoSuitabilityChecker::getSignAlgoName(int keyLength, const std::string& oid) const {
    if (const auto* entry = find(oid, CAlgorithmDescriptor::SIGNATURE, keyLength)) return entry->getName();
    const struct {
        const char* end;
        const char* digest;
    } variants[] = {{"1", "SHA224"}, {"2", "SHA256"}, {"3", "SHA384"}, {"4", "SHA512"}};
    // The full OIDs go first, since isEcdsa below would accept them all and lose the digest:
    // 1.2.840.10045.4.3.2 becomes "ECDSA with SHA256".
    for (const auto& variant : variants)
        if (oid == std::string(ecdsaWithSha2) + variant.end) return wxString("ECDSA with ") + variant.digest;
    if (oid == "1.2.840.10045.4.1") return "ECDSA with SHA1";
    if (oid == platform::rsaPssOid || isEcdsa(oid) || oid == ellipticPlain)
        return getCipherAlgoName(keyLength, oid, false);
    // An OID without a name is returned itself, not "unknown".
    return oid;
}

// Without a policy entry, the key length matters only for elliptic algorithms: 233 bits end in
// 2015, 256 bits in 2029. For any other OID but PSS the date is invalid.
wxDateTime AlgoSuitabilityChecker::getSignAlgoSuitability(int keyLength, const std::string& oid) const {
    if (const auto* entry = find(oid, CAlgorithmDescriptor::SIGNATURE, keyLength))
        return entry->getEndofvalidity();
    if (oid == platform::rsaPssOid) return yearEnd(2029);
    if (isEcdsa(oid) || oid == ellipticPlain) return ellipticEnd(keyLength, yearEnd(2029));
    return {};
}
