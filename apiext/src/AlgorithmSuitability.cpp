/*
 * Keeps the entries of a policy and finds the one that answers a query. Initialize empties the
 * object and has the parser fill it through addAlgorithmDesc; the searches then walk the list in
 * order, comparing name or OID first and the parameters after that.
 */
#include "apiext/src/AlgorithmSuitability.h"

#include <algorithm>

#include "apiext/src/AlgorithmSuitabilityParser.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("CordelAPIExt.CAlgorithmSuitability");

}

// Only the entry can stand for all uses or models; a 0 in the query matches just an entry that has
// 0 too. Lengths must be equal: a query for 2048 bits doesn't fit an entry for 3072, nor one
// without a length.
bool CAlgorithmDescriptor::isSameByParams(const Query& query) const {
    return query.type == getAlgorithmType() &&
           (getValidityType() == ALL_USES || query.use == getValidityType()) &&
           (getValidityModel() == ALL_MODELS || query.model == getValidityModel()) &&
           query.modulus == getModuluslength() && query.p == getPlength() && query.q == getQlength();
}

bool CAlgorithmDescriptor::isSameByName(const wxString& name, const Query& query) const {
    return !name.empty() && name.IsSameAs(getName(), false) && isSameByParams(query);
}

bool CAlgorithmDescriptor::isSameByOID(const wxString& oid, const Query& query) const {
    return !oid.empty() && oid.IsSameAs(getOid(), false) && isSameByParams(query);
}

// Pointers obtained from earlier searches dangle after this. The model is reset too and isn't read
// from the file, so setModel has to come afterwards.
bool CAlgorithmSuitability::Initialize(const wxString& file) {
    m_algorithms.clear();
    setModel(-1);
    setPolicyname({});
    setPolicyversion({});
    setPolicyurl({});
    setPublischer({});
    setPolicyissuedate({});
    setUsage({});
    if (!CAlgorithmSuitabilityParser().read(file, this, m_parseMsg)) return false;
    if (m_algorithms.empty()) logger.error("CAlgorithmSuitability::Initialize: algorithm list is empty!");
    return !m_algorithms.empty();
}

const CAlgorithmDescriptor* CAlgorithmSuitability::findAlgorithmDescByName(
    const wxString& name, const CAlgorithmDescriptor::Query& query) const {
    const auto found = std::ranges::find_if(
        m_algorithms, [&](const auto& entry) { return entry.isSameByName(name, query); });
    return found == m_algorithms.end() ? nullptr : &*found;
}

// The order of the list decides: an entry for all uses hides a more specific one that comes later.
const CAlgorithmDescriptor* CAlgorithmSuitability::findAlgorithmDescByOID(
    const wxString& oid, const CAlgorithmDescriptor::Query& query) const {
    const auto found =
        std::ranges::find_if(m_algorithms, [&](const auto& entry) { return entry.isSameByOID(oid, query); });
    return found == m_algorithms.end() ? nullptr : &*found;
}

wxString CAlgorithmSuitability::getModelName() const {
    return getModel() == 0 ? "BNetzA" : getModel() == 1 ? "SOG-IS" : "Default";
}

}
