#pragma once

#include <vector>

#include "apiext/src/AlgorithmSuitability.h"
#include "apiext/src/XMLElementReader.h"

namespace cordelapi::core {

// Reads a policy file. Each "Validity" of an algorithm becomes one entry of the catalogue.
class CAlgorithmSuitabilityParser : public CXMLElementReader {
public:
    bool read(const wxString& file, CAlgorithmSuitability* catalogue, wxString& message);

private:
    enum Place { NOWHERE, POLICY, PUBLISHER, ALGORITHM, IDENTIFIER, PARAMETER, VALIDITY };
    struct Validity {
        wxString type, model, end;
    };
    struct Algorithm {
        wxString name, oid, type, modulus, p, q;
        std::vector<Validity> validities;
    };

    void startElement(const wxString& name) override;
    void characters(const wxString& text) override;
    void endElement(const wxString& name) override;
    wxString* textOf(const wxString& name);
    bool isInAlgorithm() const { return m_place >= ALGORITHM; }
    void finishAlgorithm();

    CAlgorithmSuitability* m_catalogue = nullptr;
    Place m_place = NOWHERE;
    wxString* m_target = nullptr;  // where the text of the current element goes
    Algorithm m_algorithm;
    Validity m_validity;
    wxString m_name, m_version, m_url, m_publisher, m_issueDate, m_usage;  // of the policy
};

}
