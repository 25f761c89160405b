#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

#include <string>

#include "apiext/src/AlgorithmSuitability.h"

// What is known about the suitability of one algorithm.
struct AlgoSuitabilityInfo {
    using Descriptor = cordelapi::core::CAlgorithmDescriptor;

    wxString name;
    wxString oid;
    int keyLength = 0;  // bits; 0 for digests
    int algorithmType = Descriptor::DIGEST;
    wxDateTime end = Descriptor::getNoEndofvalidityDate();
    bool noEnd = true;
    int type = Descriptor::SIGNING;
    int model = Descriptor::SOGIS;
    bool fromCatalogue = false;  // else the dates built into the checker
};

// Names algorithms and says until when they are suitable: by the policy, or by dates of its own for what the
// policy doesn't know. Digests have the numbers of HashNumber, keys the OID of their algorithm.
class AlgoSuitabilityChecker {
public:
    enum Type { SIGNING = 0, VERIFICATION = 1 };
    enum Model { BNETZA = 0, SOGIS = 1 };

    // The policy is borrowed and may be null.
    explicit AlgoSuitabilityChecker(const cordelapi::core::CAlgorithmSuitability* policy = nullptr,
                                    int type = SIGNING)
        : m_policy(policy), m_type(type) {}
    virtual ~AlgoSuitabilityChecker() = default;

    void setAlgorithmSuitability(const cordelapi::core::CAlgorithmSuitability* policy) { m_policy = policy; }
    const cordelapi::core::CAlgorithmSuitability* getAlgorithmSuitability() const { return m_policy; }
    void setType(int type);  // other numbers than those above change nothing, here and below
    int getType() const { return m_type; }
    int getSuitabilityType() const { return m_type; }
    void setModel(int model);
    int getModel() const { return m_model; }
    int getSuitabilityModel() const;  // the policy's, if it has chosen one
    wxString getSuitabilityModelName() const;

    static wxString getDigestAlgoName(int digest);    // "SHA256"
    static wxString getDigestAlgoNameEx(int digest);  // "SHA-256"
    static wxString getDigestAlgoOID(int digest);
    static int getDigestAlgoID(const wxString& name);  // 0 unless getDigestAlgoName gives this name
    wxDateTime getDigestAlgoSuitability(int digest) const;
    wxDateTime getDigestAlgoSuitability(const wxString& name) const;
    AlgoSuitabilityInfo getDigestAlgoSuitabilityInfo(int digest) const;
    AlgoSuitabilityInfo getDigestAlgoSuitabilityInfo(const wxString& name) const;

    // The date is invalid for an unknown algorithm: test it before comparing.
    static wxString getCipherAlgoName(int keyLength, const std::string& oid, bool pss);
    wxDateTime getCipherAlgoSuitability(int keyLength, const std::string& oid, bool pss) const;
    AlgoSuitabilityInfo getCipherAlgoSuitabilityInfo(int keyLength, const std::string& oid, bool pss) const;

    wxString getSignAlgoName(int keyLength, const std::string& oid) const;
    wxDateTime getSignAlgoSuitability(int keyLength, const std::string& oid) const;

private:
    const cordelapi::core::CAlgorithmDescriptor* find(const wxString& oid, int algorithmType,
                                                      int keyLength) const;
    cordelapi::core::CAlgorithmDescriptor::Query query(int algorithmType, int keyLength) const;

    const cordelapi::core::CAlgorithmSuitability* m_policy;
    int m_type;
    int m_model = SOGIS;
};
