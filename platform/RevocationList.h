#pragma once
// A revocation list as it stands in its DER: lists can have a million entries, and hardly one is looked at.

#include <functional>
#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Time.h"

namespace platform {

// What is known about authorities, by their names.
struct Authorities {
    std::function<std::vector<Bytes>(ByteView name)> certificates;
    // Hands over their revocation lists, and maybe others, until one is taken. The newest first: a newer one
    // behind that would be missed.
    std::function<void(ByteView name, const std::function<bool(ByteView)>& take)> visitLists;
};

struct CertFacts;

class RevocationList {
public:
    // Nothing for what is no list, or not a whole one. The bytes must outlive it.
    static std::optional<RevocationList> read(ByteView der);

    ByteView issuer() const { return issuer_; }  // a Name
    FileTime thisUpdate() const { return thisUpdate_; }
    std::optional<FileTime> nextUpdate() const { return nextUpdate_; }
    // What a server still hands out after its time clears nobody who signed later; who is on it stays
    // revoked.
    bool clearsAt(FileTime when) const { return !nextUpdate_ || when <= *nextUpdate_; }
    bool isSignedBy(ByteView authority) const;
    // Whether this authority's list can be this one: it is in force, and holds not only what has changed.
    bool isWholeListOf(ByteView authority) const { return hasBegun() && !isDelta() && isSignedBy(authority); }
    // Whether it is for some certificates of its authority only, or for some distribution points.
    bool isPartial() const { return !extension(issuingPoint).empty(); }

    // Whether the certificate's issuer writes this list, or somebody that the certificate names for it.
    bool isFor(ByteView cert) const;

    // What the list says about a certificate; nothing when it is for others. See revocationOf.
    struct Answer {
        bool isSigned = false;  // by somebody whose lists count; else the rest says nothing
        Bytes otherSigner;      // whose list it is, if the key that issued the certificate hasn't signed it
        std::optional<FileTime> revoked;
    };
    std::optional<Answer> answer(ByteView cert, const Authorities& authorities) const;

private:
    // The last octet of the identifiers that begin with 2.5.29.
    static constexpr uint8_t deltaMark = 27, issuingPoint = 28;

    RevocationList() = default;
    ByteView extension(uint8_t number) const;
    // Authorities may write lists ahead, which don't know yet who will be revoked.
    bool hasBegun() const;
    // Whether it holds only what has changed since another one. Some authorities don't mark that as critical.
    bool isDelta() const { return !extension(deltaMark).empty(); }
    bool covers(ByteView cert) const;
    std::optional<FileTime> findEntry(const CertFacts& cert) const;

    ByteView body_, algorithm_, signature_;  // whole elements
    ByteView issuer_, entries_, extensions_;
    FileTime thisUpdate_;
    std::optional<FileTime> nextUpdate_;
};

// Whether a certificate has been revoked, by all lists that are known. This is the rule:
// - The newest list decides that was signed by the key which issued the certificate.
// - An authority that has changed its key may have a list for each key, or one for all. So a newer list by
//   another certificate of its name can revoke as well, but clears only where there is none by the own key.
// - Of somebody else whom the certificate names for lists, the newest one can revoke and clear as well.
// - Such others must be trusted themselves, since anybody can take a name, and no root speaks for an
//   authority below another one. If their certificate has been revoked, a thief may have signed the list: it
//   clears nobody, and since when somebody is revoked isn't known.
struct Revocation {
    bool isKnown = false;   // whether a list tells
    bool isForged = false;  // whether a list was signed by somebody whose lists don't count
    std::optional<FileTime> since;
    Bytes otherSigner;  // of the list that decides, if the own key hasn't signed it
};
// That list is copied to `decisive` if wanted.
Revocation revocationOf(ByteView cert, const Authorities& authorities, Bytes* decisive = nullptr);

// Whose lists tell about a certificate: its issuer, and whom it names for that.
std::vector<Bytes> listIssuers(ByteView cert);

}
