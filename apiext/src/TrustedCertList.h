#pragma once

#include <wx/datetime.h>
#include <wx/object.h>
#include <wx/string.h>

#include <memory>
#include <vector>

#include "apiext/src/Setting.h"
#include "platform/Bytes.h"

class IMessageDigest;

namespace cordelapi::core {

class CCertRaw;

// A certificate on a trusted list, known by digests only.
class CTrustedCertListItem : public wxObject {
public:
    enum List { EUTL = 0, AATL = 1, VRLND = 2 };

    bool hasHashValue() const { return !getHashValue().empty(); }
    bool hasSubjectHasValue() const { return !getSubjectHashValue().empty(); }
    wxString getHashHexString() const;  // upper case
    wxString getSubjectHashHexString() const;
    // Never true for a digest that is missing on either side.
    bool isSameHashValue(platform::ByteView digest) const;
    bool isSameSubjectHashValue(platform::ByteView digest) const;

    CONFIG_SETTING(wxString, getSubject, setSubject);
    CONFIG_SETTING(platform::Bytes, getHashValue, setHash);                // of the certificate
    CONFIG_SETTING(platform::Bytes, getSubjectHashValue, setSubjectHash);  // of its display name
    CONFIG_SETTING(wxString, getCountry, setCountry);
    CONFIG_SETTING(wxString, getType, setType);
    CONFIG_SETTING(wxString, getStatus, setStatus);
    CONFIG_SETTING(bool, isForeSignatures, setForeSignatures, false);
    CONFIG_SETTING(bool, isForeSeals, setForeSeals, false);
    CONFIG_SETTING(bool, isRootCaQc, setRootCaQc, false);
    CONFIG_SETTING(int, getCertListType, setCertListType, EUTL);
};

// A signed list of trusted certificates. Reading one doesn't judge it: that is for CTrustedCertListValidator.
class CTrustedCertList : public wxObject {
public:
    // Starts from empty. False for a file without any certificate; the message says why.
    bool Initialize(const wxString& file);
    wxString getParseMsg() const { return m_parseMsg; }

    void addTrustedCert(CTrustedCertListItem item) { m_items.push_back(std::move(item)); }
    const CTrustedCertListItem* getTrustedCert(unsigned index) const {
        return index < m_items.size() ? &m_items[index] : nullptr;
    }
    unsigned getTrustedCertCount() const { return unsigned(m_items.size()); }
    const std::vector<CTrustedCertListItem>& getTrustedCertList() const { return m_items; }

    // The first entry that fits, or null.
    const CTrustedCertListItem* findTrustedCert(platform::ByteView digest) const;
    const CTrustedCertListItem* findTrustedCertSubject(platform::ByteView digest) const;
    const CTrustedCertListItem* findTrustedCertBase64(const wxString& digest) const;
    const CTrustedCertListItem* findTrustedCertRaw(const CCertRaw* certificate) const;

    // By its name in any case, with or without hyphens; null for an unknown one.
    static std::unique_ptr<::IMessageDigest> getMessageDigest(const wxString& name);

    // What the signed digest covers of each entry, in this order; nothing means its hash.
    enum Field { HASH = 0, SUBJECT_HASH = 1, TYPE = 2, STATUS = 3 };
    std::vector<Field> getSignedContentList() const;

    wxString getSigningTimeISOFormat() const;  // empty without a signing time

    // As the file says
    CONFIG_SETTING(wxString, getInfoTimestamp, setInfoTimestamp);
    CONFIG_SETTING(wxString, getInfoHashalgo, setInfoHashAlgo);  // of the entries' digests
    CONFIG_SETTING(wxString, getInfoCountries, setInfoCountries);
    CONFIG_SETTING(int, getInfoCertificates, setInfoCertificates, 0);  // how many entries it should have
    CONFIG_SETTING(wxString, getInfoFilter, setInfoFilter);
    CONFIG_SETTING(wxString, getSignatureContent, setSignatureContent);
    CONFIG_SETTING(wxString, getSignatureDigestAlgo, setSignatureDigestAlgo);
    CONFIG_SETTING(platform::Bytes, getSignatureDigestValue, setSignatureDigest);
    CONFIG_SETTING(platform::Bytes, getSignaturePKCS7Data, setSignaturePKCS7Data);  // over that digest
    // Set by the validator, the signer only for a list that passed
    CONFIG_SETTING(wxString, getSignerSubject, setSignerSubject);
    CONFIG_SETTING(wxString, getSignerIssuer, setSignerIssuer);
    CONFIG_SETTING(wxDateTime, getSigningTime, setSigningTime, time_t(0));
    CONFIG_SETTING(std::shared_ptr<const CCertRaw>, getSignerCert, setSignerCert);
    // Which checks were asked for, not which passed
    CONFIG_SETTING(bool, IsCheckedCertcount, SetCheckedCertcount, false);
    CONFIG_SETTING(bool, IsCheckedDigest, SetCheckedDigest, false);
    CONFIG_SETTING(bool, IsCheckedSignature, SetCheckedSignature, false);
    CONFIG_SETTING(bool, IsCheckedCertchain, SetCheckedCertchain, false);
    CONFIG_SETTING(bool, IsCheckedCertcrl, SetCheckedCertcrl, false);
    CONFIG_SETTING(bool, IsCheckedSigner, SetCheckedSigner, false);

private:
    std::vector<CTrustedCertListItem> m_items;
    wxString m_parseMsg;
};

}
