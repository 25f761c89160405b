/*
 * Turns the XML of a policy file into catalogue entries. The base class reports elements one by
 * one; startElement notes the place in the document and where the coming text belongs, characters
 * stores it, and endElement steps back out. At the end of an algorithm its collected texts are
 * converted and added to the catalogue. The texts of the policy itself are handed over only after
 * the whole file was read.
 */
#include "apiext/src/AlgorithmSuitabilityParser.h"

#include <cstdlib>
#include <initializer_list>
#include <utility>

#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using Descriptor = CAlgorithmDescriptor;

const platform::Logger logger("CordelAPIExt.CAlgorithmSuitabilityParser");
const char kindOfFile[] = "lgorithmSuitability file";  // spelt like this in the log

// The number of a word, in any letter case; 0 for an unknown one.
int numberOf(const wxString& word, std::initializer_list<std::pair<const char*, int>> words) {
    for (const auto& [name, number] : words)
        if (word.IsSameAs(name, false)) return number;
    return 0;
}

// A missing length is an empty text, which atoi turns into 0, the value a query has for a length
// that isn't asked about.
int length(const wxString& text) {
    return std::atoi(text.utf8_str());
}

// An empty text or "NONE" means no end, stored as 31 December 9999. Text after the date isn't
// looked at, so "30.04.2030 12:00" gives 30 April 2030.
wxDateTime endOf(const wxString& text) {
    wxDateTime date;
    wxString::const_iterator rest;
    if (text.empty() || text.IsSameAs("NONE", false)) return Descriptor::getNoEndofvalidityDate();
    // The free form takes 1.4.2030 for a day in January.
    if (!date.ParseFormat(text, "%d.%m.%Y", &rest) && !date.ParseDate(text, &rest))
        return Descriptor::getNoEndofvalidityDate();
    // Midnight, so that ends differ by their day alone.
    return date.ResetTime();
}

}

// The catalogue must not be null, and it has to be set before reading starts because
// finishAlgorithm adds to it. The policy's texts aren't cleared here, so each file needs a new
// parser, as in Initialize.
bool CAlgorithmSuitabilityParser::read(const wxString& file, CAlgorithmSuitability* catalogue,
                                       wxString& message) {
    m_catalogue = catalogue;
    message = readElements(file, "SecuritySuitabilityPolicy", logger, kindOfFile);
    if (!message.empty()) return false;
    message = "AlgorithmSuitability parsing succeeded";
    catalogue->setPolicyname(m_name);
    catalogue->setPolicyversion(m_version);
    catalogue->setPolicyurl(m_url);
    catalogue->setPublischer(m_publisher);
    catalogue->setPolicyissuedate(m_issueDate);
    catalogue->setUsage(m_usage);
    return true;
}

// The same name means something else in another place.
wxString* CAlgorithmSuitabilityParser::textOf(const wxString& name) {
    // Built at each call because it holds addresses of this object's members. "Name" leads to
    // m_name, m_publisher or the algorithm's name, depending on m_place.
    const struct {
        Place place;
        const char* name;
        wxString* text;
    } texts[] = {
        {POLICY, "Name", &m_name},
        {POLICY, "Version", &m_version},
        {POLICY, "URL", &m_url},
        {PUBLISHER, "Name", &m_publisher},
        {IDENTIFIER, "Name", &m_algorithm.name},
        {IDENTIFIER, "ObjectIdentifier", &m_algorithm.oid},
        {IDENTIFIER, "Type", &m_algorithm.type},
        {PARAMETER, "Moduluslength", &m_algorithm.modulus},
        {PARAMETER, "Plength", &m_algorithm.p},
        {PARAMETER, "Qlength", &m_algorithm.q},
        {VALIDITY, "Type", &m_validity.type},
        {VALIDITY, "Model", &m_validity.model},
        {VALIDITY, "End", &m_validity.end},
    };
    for (const auto& entry : texts)
        if (entry.place == m_place && name == entry.name) return entry.text;
    return nullptr;
}

void CAlgorithmSuitabilityParser::startElement(const wxString& name) {
    // Text of an element that nobody asks for is dropped instead of landing in the previous field.
    m_target = nullptr;
    if (name == "PolicyInfo") {
        m_place = POLICY;
    } else if (name == "Publisher") {
        m_place = PUBLISHER;
    } else if (name == "PolicyIssueDate" || name == "Usage") {
        m_place = NOWHERE;
        m_target = name == "Usage" ? &m_usage : &m_issueDate;
    } else if (name == "Algorithm") {
        m_place = ALGORITHM;
        // Clears texts and validities, so nothing carries over from the algorithm before.
        m_algorithm = {};
    } else if (isInAlgorithm() && name == "AlgorithmIdentifier") {
        m_place = IDENTIFIER;
    } else if (isInAlgorithm() && name == "Parameter") {
        m_place = PARAMETER;
        // Lengths from an earlier Parameter of the same algorithm must not mix with the new ones;
        // the last Parameter counts, for all validities.
        m_algorithm.modulus = m_algorithm.p = m_algorithm.q = wxString();
    } else if (isInAlgorithm() && name == "Validity") {
        m_place = VALIDITY;
        m_validity = {};
    } else {
        m_target = textOf(name);
    }
}

void CAlgorithmSuitabilityParser::characters(const wxString& text) {
    // Assigned, not appended: the last text reported for an element is the one kept.
    if (m_target) *m_target = text;
}

void CAlgorithmSuitabilityParser::endElement(const wxString& name) {
    // Without this, white space between two elements would overwrite the text just stored.
    m_target = nullptr;
    // The place is checked too, so a stray end tag changes nothing. The end of AlgorithmIdentifier
    // isn't handled: the place stays IDENTIFIER, which still counts as inside the algorithm
    // because isInAlgorithm relies on the order of Place.
    if ((name == "PolicyInfo" && m_place == POLICY) || (name == "Publisher" && m_place == PUBLISHER)) {
        m_place = NOWHERE;
    } else if (name == "Parameter" && m_place == PARAMETER) {
        m_place = ALGORITHM;
    } else if (name == "Validity" && m_place == VALIDITY) {
        m_algorithm.validities.push_back(m_validity);
        m_place = ALGORITHM;
    } else if (name == "Algorithm" && isInAlgorithm()) {
        finishAlgorithm();
        m_place = NOWHERE;
    }
}

// The catalogue copies the entry, so one object serves for all validities, and only use, model and
// end change in between. Two Validity elements give two entries with the same OID and lengths; an
// algorithm without any gives none.
void CAlgorithmSuitabilityParser::finishAlgorithm() {
    CAlgorithmDescriptor entry;
    entry.setName(m_algorithm.name);
    entry.setOid(m_algorithm.oid);
    // DIGEST isn't listed because it is 0, the number for any other word.
    entry.setAlgorithmType(
        numberOf(m_algorithm.type, {{"CIPHER", Descriptor::CIPHER}, {"SIGNATURE", Descriptor::SIGNATURE}}));
    entry.setModuluslength(length(m_algorithm.modulus));
    entry.setPlength(length(m_algorithm.p));
    entry.setQlength(length(m_algorithm.q));
    for (const Validity& validity : m_algorithm.validities) {
        // A missing Type gives 0, ALL_USES, and a missing Model likewise ALL_MODELS.
        entry.setValidityType(numberOf(
            validity.type, {{"SIGNATURE", Descriptor::SIGNING}, {"VERIFICATION", Descriptor::VERIFICATION}}));
        entry.setValidityModel(numberOf(
            validity.model,
            {{"BNETZA", Descriptor::BNETZA}, {"SOG-IS", Descriptor::SOGIS}, {"SOGIS", Descriptor::SOGIS}}));
        entry.setEndofvalidity(endOf(validity.end));
        m_catalogue->addAlgorithmDesc(entry);
    }
}

}
