#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <vector>

#include "apiext/src/Setting.h"

namespace cordelapi::core {

// Until when an algorithm is suitable for one use under one model. A use or model of 0 stands for all.
class CAlgorithmDescriptor : public wxObject {
public:
    enum Type { DIGEST = 0, CIPHER = 1, SIGNATURE = 2 };
    enum Use { ALL_USES = 0, SIGNING = 1, VERIFICATION = 2 };
    enum Model { ALL_MODELS = 0, BNETZA = 1, SOGIS = 2 };

    // What is asked about an algorithm.
    struct Query {
        int type = DIGEST;
        int use = SIGNING;
        int model = BNETZA;
        int modulus = 0, p = 0, q = 0;  // bits
    };

    CONFIG_SETTING(wxString, getName, setName);
    CONFIG_SETTING(wxString, getOid, setOid);
    CONFIG_SETTING(wxDateTime, getEndofvalidity, setEndofvalidity, 1, wxDateTime::Jan, 2000);
    CONFIG_SETTING(int, getModuluslength, setModuluslength, 0);
    CONFIG_SETTING(int, getPlength, setPlength, 0);
    CONFIG_SETTING(int, getQlength, setQlength, 0);
    CONFIG_SETTING(int, getAlgorithmType, setAlgorithmType, DIGEST);
    CONFIG_SETTING(int, getValidityType, setValidityType, SIGNING);
    CONFIG_SETTING(int, getValidityModel, setValidityModel, BNETZA);

public:
    static wxDateTime getNoEndofvalidityDate() { return wxDateTime(31, wxDateTime::Dec, 9999); }
    void setNoEndofvalidity() { setEndofvalidity(getNoEndofvalidityDate()); }
    bool isNoEndofvalidity() const { return getEndofvalidity().IsSameDate(getNoEndofvalidityDate()); }

    // Letter case doesn't matter; an empty text is never the same.
    bool isSameByName(const wxString& name, const Query& query) const;
    bool isSameByOID(const wxString& oid, const Query& query) const;

private:
    bool isSameByParams(const Query& query) const;
};

// The policy that says until when algorithms are suitable, read from a file.
class CAlgorithmSuitability {
public:
    CAlgorithmSuitability() = default;
    CAlgorithmSuitability(const CAlgorithmSuitability&) = delete;
    CAlgorithmSuitability& operator=(const CAlgorithmSuitability&) = delete;
    virtual ~CAlgorithmSuitability() = default;

    // Starts from empty. False for a file without any usable algorithm; the message says why.
    bool Initialize(const wxString& file);
    wxString getParseMsg() const { return m_parseMsg; }

    void addAlgorithmDesc(const CAlgorithmDescriptor& algorithm) { m_algorithms.push_back(algorithm); }
    unsigned getAlgorithmDescCount() const { return unsigned(m_algorithms.size()); }
    const CAlgorithmDescriptor* getAlgorithmDesc(unsigned index) const {
        return index < m_algorithms.size() ? &m_algorithms[index] : nullptr;
    }
    const std::vector<CAlgorithmDescriptor>& getAlgorithmDescList() const { return m_algorithms; }

    // The first that fits, or null. It is valid until the next Initialize.
    const CAlgorithmDescriptor* findAlgorithmDescByName(const wxString& name,
                                                        const CAlgorithmDescriptor::Query& query) const;
    const CAlgorithmDescriptor* findAlgorithmDescByOID(const wxString& oid,
                                                       const CAlgorithmDescriptor::Query& query) const;

    wxString getModelName() const;

    CONFIG_SETTING(int, getModel, setModel, -1);  // 0 BNetzA, 1 SOG-IS, -1 what the asking checker says
    CONFIG_SETTING(wxString, getPolicyname, setPolicyname);
    CONFIG_SETTING(wxString, getPolicyversion, setPolicyversion);
    CONFIG_SETTING(wxString, getPolicyurl, setPolicyurl);
    CONFIG_SETTING(wxString, getPublischer, setPublischer);
    CONFIG_SETTING(wxString, getPolicyissuedate, setPolicyissuedate);
    CONFIG_SETTING(wxString, getUsage, setUsage);

private:
    std::vector<CAlgorithmDescriptor> m_algorithms;
    wxString m_parseMsg;
};

}
