#pragma once

#include <wx/datetime.h>
#include <wx/string.h>

namespace cordelapi::core {

// Policy file that says until when an algorithm is suitable. It can't be read yet: Initialize answers false.
class CAlgorithmSuitability {
public:
    virtual ~CAlgorithmSuitability() = default;

    bool Initialize(const wxString&) { return false; }
    void setModel(int model) { m_model = model; }
    int getModel() const { return m_model; }

private:
    int m_model = -1;
};

}

// What the policy says about one algorithm.
struct AlgoSuitabilityInfo {
    bool fromCatalogue = false;
    wxString name;
    bool noEnd = true;
    wxDateTime end;
    int model = 2;  // 1 BNetzA, 2 SOG-IS
};

// Answers questions about algorithms from the policy; without one it knows nothing.
class AlgoSuitabilityChecker {
public:
    explicit AlgoSuitabilityChecker(cordelapi::core::CAlgorithmSuitability* = nullptr, int type = 0)
        : m_type(type) {}
    virtual ~AlgoSuitabilityChecker() = default;

    void setType(int type) { m_type = type; }  // 0 signing, 1 checking
    int getType() const { return m_type; }
    void setModel(int model) { m_model = model; }  // 0 BNetzA, 1 SOG-IS
    int getModel() const { return m_model; }

    AlgoSuitabilityInfo getDigestAlgoSuitabilityInfo(int) const { return {}; }
    wxDateTime getDigestAlgoSuitability(int) const { return {}; }
    wxString getDigestAlgoNameEx(int) const { return {}; }

private:
    int m_type;
    int m_model = 1;
};
