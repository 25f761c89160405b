#pragma once
// A revocation list as it stands in its DER: lists can have a million entries, and hardly one is looked at.

#include <functional>
#include <optional>
#include <vector>

#include "platform/Bytes.h"
#include "platform/Time.h"

namespace platform {

// Where to look for the certificates of an authority.
using Authorities = std::function<std::vector<Bytes>(ByteView name)>;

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
    bool isWholeListOf(ByteView authority) const {
        return hasBegun() && extension(deltaMark).empty() && isSignedBy(authority);
    }
    // Whether it is for some certificates of its authority only, or for some distribution points.
    bool isPartial() const { return !extension(issuingPoint).empty(); }

    // Whether the certificate's issuer writes this list, or somebody that the certificate names for it.
    bool isFor(ByteView cert) const;

    // A list counts when the key that issued the certificate has signed it, or another authority of the name
    // that the list bears, as after a change of keys. That one must be trusted itself, since anybody can take
    // a name, and no root speaks for an authority below another one.
    enum Answer {
        notFor,     // made for other certificates
        notSigned,  // by none whose lists count
        notListed,
        notListedByOtherKey,  // of the issuer, which may have a list for each of its keys
        listed
    };
    Answer answer(ByteView cert, FileTime& revoked, const Authorities& authorities) const;

private:
    // The last octet of the identifiers that begin with 2.5.29.
    static constexpr uint8_t deltaMark = 27, issuingPoint = 28;

    RevocationList() = default;
    ByteView extension(uint8_t number) const;
    // Authorities may write lists ahead, which don't know yet who will be revoked.
    bool hasBegun() const;
    bool covers(ByteView cert) const;

    ByteView body_, algorithm_, signature_;  // whole elements
    ByteView issuer_, entries_, extensions_;
    FileTime thisUpdate_;
    std::optional<FileTime> nextUpdate_;
};

// Looks one certificate up in several lists. The newest one that is for it decides.
class RevocationSearch {
public:
    // The list that decides is copied to `decisive` if wanted.
    RevocationSearch(ByteView cert, Authorities authorities, Bytes* decisive = nullptr)
        : cert_(cert), authorities_(std::move(authorities)), decisive_(decisive) {}

    bool look(ByteView list);  // true when older ones needn't be looked at
    bool isAnswered() const { return isAnswered_; }
    std::optional<FileTime> revoked() const { return revoked_; }
    bool isForged() const { return isForged_; }  // whether a list was signed by somebody else

private:
    const ByteView cert_;
    const Authorities authorities_;
    Bytes* const decisive_;
    std::optional<FileTime> newest_, revoked_;
    bool isAnswered_ = false, isForged_ = false;
};

// Whose lists tell about a certificate: its issuer, and whom it names for that.
std::vector<Bytes> listIssuers(ByteView cert);

}
