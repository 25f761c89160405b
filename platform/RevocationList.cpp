/*
 * Finds out from revocation lists whether and since when a certificate is revoked. revocationOf
 * starts a search, which visits the lists under each name the certificate allows for their issuer,
 * reads each one and asks it for an answer. A list answers only if a suitable authority has signed
 * it and it either has an entry for the certificate or covers it. From the answers the search
 * picks one, and if a key other than the issuer's signed that list, its holder is looked up in the
 * same way. Lists are walked element by element, so long ones needn't be decoded as a whole.
 */
#include "platform/RevocationList.h"

#include <openssl/x509v3.h>

#include <algorithm>
#include <array>
#include <tuple>

#include "platform/Ber.h"
#include "platform/Chain.h"
#include "platform/Ssl.h"

namespace platform {

namespace {

using namespace ber;

constexpr uint8_t bitString = 0x03, utcTime = 0x17, generalizedTime = 0x18, directoryName = 0xA4;

std::optional<FileTime> takeTime(Walk& walk) {
    // Leaves the walk where it is if no time follows, so an optional time can be asked for without
    // losing the field behind it.
    if (walk.tag() != utcTime && walk.tag() != generalizedTime) return {};
    const auto element = walk.next();
    const auto time =
        element ? ssl::decode<ASN1_TIME, ASN1_TIME_free, d2i_ASN1_TIME>(element->whole) : nullptr;
    return time ? std::optional(ssl::fileTime(time.get())) : std::nullopt;
}

// The extensions of lists and of their entries all have identifiers of three octets: 2.5.29.number.
struct Extension {
    uint8_t number = 0;  // 0: an identifier of another kind
    bool critical = false;
    ByteView value;
};
std::optional<Extension> takeExtension(Walk& walk) {
    const auto whole = walk.next(sequence);
    if (!whole) return {};
    Walk parts(whole->content);
    const auto oid = parts.next(oidTag);
    const auto critical = parts.next(0x01);
    const auto value = parts.next(octetString);
    Extension extension;
    // 0x55 stands for 2.5, as 2 * 40 + 5 = 85, and 0x1D for 29. The octets 55 1D 15 thus give the
    // number 21.
    if (oid && oid->content.size() == 3 && oid->content[0] == 0x55 && oid->content[1] == 0x1D)
        extension.number = oid->content[2];
    // The flag is left out when it is false, so its absence means not critical.
    extension.critical = critical && !critical->content.empty() && critical->content[0];
    if (value) extension.value = value->content;
    return extension;
}
// Empty if there is no such extension, which callers can't tell from one with an empty value.
ByteView findExtension(ByteView list, uint8_t number) {
    Walk walk(list);
    while (const auto extension = takeExtension(walk))
        if (extension->number == number) return extension->value;
    return {};
}

using Points = ssl::Owned<CRL_DIST_POINTS, CRL_DIST_POINTS_free>;
Points distributionPoints(X509* cert) {
    return Points(
        static_cast<CRL_DIST_POINTS*>(X509_get_ext_d2i(cert, NID_crl_distribution_points, nullptr, nullptr)));
}

bool haveCommonName(const DIST_POINT_NAME* one, const DIST_POINT_NAME* other) {
    // The other form is a name relative to the issuer's. It isn't resolved here, so it has nothing
    // in common with any name.
    constexpr int fullName = 0;
    if (!one || !other || one->type != fullName || other->type != fullName) return false;
    for (int i = 0; i < sk_GENERAL_NAME_num(one->name.fullname); i++)
        for (int k = 0; k < sk_GENERAL_NAME_num(other->name.fullname); k++)
            if (GENERAL_NAME_cmp(sk_GENERAL_NAME_value(one->name.fullname, i),
                                 sk_GENERAL_NAME_value(other->name.fullname, k)) == 0)
                return true;
    return false;
}

}

// The names under which lists for this certificate may be issued: its issuer's, then those its
// distribution points give. A name can occur twice.
std::vector<Bytes> listIssuers(ByteView der) {
    const std::shared_ptr<X509> cert = ssl::cert(der);
    if (!cert) return {};
    std::vector<Bytes> names = {ssl::encode<i2d_X509_NAME>(X509_get_issuer_name(cert.get()))};
    const Points points = distributionPoints(cert.get());
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); i++) {
        // Null if the point names nobody; its count is then -1 and the inner loop doesn't run.
        const GENERAL_NAMES* named = sk_DIST_POINT_value(points.get(), i)->CRLissuer;
        for (int k = 0; k < sk_GENERAL_NAME_num(named); k++)
            if (const GENERAL_NAME* name = sk_GENERAL_NAME_value(named, k); name->type == GEN_DIRNAME)
                names.push_back(ssl::encode<i2d_X509_NAME>(name->d.directoryName));
    }
    return names;
}

// Takes the fields in the order of the standard, as the walk only goes forward. The version, the
// next update, the entries and the extensions may be missing. The signature isn't checked here but
// in isSignedBy.
std::optional<RevocationList> RevocationList::read(ByteView der) {
    const auto outer = Walk(der).next(sequence);
    if (!outer) return {};
    Walk parts(outer->content);
    const auto body = parts.next(sequence), algorithm = parts.next(sequence), value = parts.next(bitString);
    if (!body || !algorithm || !value) return {};
    Walk fields(body->content);
    fields.next(integer);  // version
    const auto sameAlgorithm = fields.next(sequence), issuer = fields.next(sequence);
    const auto thisUpdate = takeTime(fields);
    // The algorithm stands both inside and outside the signed part. Requiring the same octets
    // keeps the unsigned copy from naming another one.
    if (!issuer || !thisUpdate || !std::ranges::equal(sameAlgorithm->whole, algorithm->whole)) return {};

    RevocationList list;
    list.body_ = body->whole;
    list.algorithm_ = algorithm->whole;
    list.signature_ = value->whole;
    list.issuer_ = issuer->whole;
    list.thisUpdate_ = *thisUpdate;
    list.nextUpdate_ = takeTime(fields);
    // A list that revokes nothing leaves this field out.
    if (const auto entries = fields.next(sequence)) list.entries_ = entries->content;
    if (const auto holder = fields.next(context0))
        if (const auto extensions = Walk(holder->content).next(sequence))
            list.extensions_ = extensions->content;
    return list;
}

ByteView RevocationList::extension(uint8_t number) const {
    return findExtension(extensions_, number);
}

bool RevocationList::hasBegun() const {
    constexpr int64_t clockTolerance = 300;  // seconds
    // Allows for clocks that differ: a list dated 4 minutes ahead is accepted, one dated 6 minutes
    // ahead isn't yet.
    return toSeconds(thisUpdate_) <= toSeconds(fileTimeNow()) + clockTolerance;
}

bool RevocationList::isSignedBy(ByteView authority) const {
    const std::shared_ptr<X509> cert = ssl::cert(authority);
    const auto algorithm = ssl::decode<X509_ALGOR, X509_ALGOR_free, d2i_X509_ALGOR>(algorithm_);
    const auto signature =
        ssl::decode<ASN1_BIT_STRING, ASN1_BIT_STRING_free, d2i_ASN1_BIT_STRING>(signature_);
    // Who has no list of usages may do everything.
    if (!cert || !algorithm || !signature || !(X509_get_key_usage(cert.get()) & KU_CRL_SIGN)) return false;
    // As an element that is already encoded, so the entries needn't be decoded for this.
    ASN1_STRING* encoded = ASN1_STRING_type_new(V_ASN1_SEQUENCE);
    const ssl::Owned<ASN1_TYPE, ASN1_TYPE_free> body(ASN1_TYPE_new());
    // The body owns `encoded` from here on, so it is freed with it even if filling it fails.
    ASN1_TYPE_set(body.get(), V_ASN1_SEQUENCE, encoded);
    return ASN1_STRING_set(encoded, body_.data(), static_cast<int>(body_.size())) == 1 &&
           ASN1_item_verify(ASN1_ITEM_rptr(ASN1_ANY), algorithm.get(), signature.get(), body.get(),
                            X509_get0_pubkey(cert.get())) == 1;
}

bool RevocationList::isFor(ByteView cert) const {
    return std::ranges::any_of(listIssuers(cert),
                               [&](const Bytes& name) { return isSameName(name, issuer_); });
}

// Whether a certificate that is not listed is thereby a good one.
bool RevocationList::covers(ByteView der) const {
    constexpr uint8_t authorityKey = 35;
    // A delta list holds only changes to another list, so a missing entry proves nothing.
    if (isDelta()) return false;
    Walk walk(extensions_);
    // A critical extension that isn't understood may change what the list means, so its silence
    // can't be relied on.
    while (const auto each = takeExtension(walk))
        if (each->critical && each->number != issuingPoint && each->number != authorityKey) return false;

    const std::shared_ptr<X509> cert = ssl::cert(der);
    const bool ofIssuer = isSameName(issuer_, ssl::encode<i2d_X509_NAME>(X509_get_issuer_name(cert.get())));
    const ByteView value = extension(issuingPoint);
    // Without a stated scope the list speaks for all certificates of its own issuer, and for no
    // others.
    if (value.empty()) return ofIssuer;
    const auto scope =
        ssl::decode<ISSUING_DIST_POINT, ISSUING_DIST_POINT_free, d2i_ISSUING_DIST_POINT>(value);
    // Any answer but 0 counts, which includes old self-signed roots of version 1.
    const bool isAuthority = X509_check_ca(cert.get());
    // Excluded are lists of attribute certificates only, of some reasons only, of another issuer
    // without being marked as indirect, and those for the other kind: user lists for an authority,
    // authority lists for a user.
    if (!scope || scope->onlyattr > 0 || scope->onlysomereasons || (!ofIssuer && scope->indirectCRL <= 0) ||
        (isAuthority ? scope->onlyuser : scope->onlyCA) > 0)
        return false;
    if (!scope->distpoint) return true;
    // A list for one distribution point covers only certificates that name the same point, for
    // which one common name is enough.
    const Points points = distributionPoints(cert.get());
    for (int i = 0; i < sk_DIST_POINT_num(points.get()); i++)
        if (haveCommonName(scope->distpoint, sk_DIST_POINT_value(points.get(), i)->distpoint)) return true;
    return false;
}

std::optional<FileTime> RevocationList::findEntry(const CertFacts& cert) const {
    constexpr uint8_t certificateIssuer = 29, reason = 21, removed = 8;
    const bool isPart = isPartial();
    bool ofIssuer = isSameName(issuer_, cert.issuer);
    Walk entries(entries_);
    while (const auto entry = entries.next(sequence)) {
        Walk fields(entry->content);
        const auto serial = fields.next(integer);
        if (!serial) break;
        const bool sameNumber = std::ranges::equal(serial->content, cert.serial);
        // In an ordinary list other numbers can be skipped at once. In a partial one their
        // extensions must still be read, because an issuer named there also holds for the entries
        // that follow.
        if (!sameNumber && !isPart) continue;
        const auto time = takeTime(fields);
        const auto extensions = fields.next(sequence);
        const ByteView more = extensions ? extensions->content : ByteView();
        // Lists for several authorities name each one where its entries begin.
        if (const ByteView names = isPart ? findExtension(more, certificateIssuer) : ByteView();
            !names.empty())
            if (const auto list = Walk(names).next(sequence))
                if (const auto name = Walk(list->content).next(directoryName))
                    ofIssuer = isSameName(name->content, cert.issuer);
        if (!sameNumber || !ofIssuer || !time) continue;
        const ByteView why = findExtension(more, reason);
        // The reason is an encoded element of tag, length and value. 0A 01 08 says that the
        // certificate was taken off the list again, so the search goes on; 0A 01 01 or no reason
        // at all counts as revoked.
        if (why.size() != 3 || why[2] != removed) return time;
    }
    return {};
}

// Nothing if the list has no say about this certificate, an unsigned answer if no acceptable
// authority has signed it, else a signed one with the time of revocation, if any.
std::optional<RevocationList::Answer> RevocationList::answer(ByteView der,
                                                             const Authorities& authorities) const {
    const auto facts = certFacts(der);
    if (!facts || !hasBegun() || !isFor(der)) return {};
    const bool ofIssuer = isSameName(issuer_, facts->issuer);
    // Whoever signed the certificate itself may also speak about it, without any further question
    // of trust.
    const auto isOwnKey = [&](const Bytes& each) { return platform::isSignedBy(der, each); };
    const auto isRoot = [](const Bytes& each) { return certFacts(each)->selfSigned; };
    const auto speaksForIssuer = [&](const Bytes& each) {
        // No root speaks for an authority of its name below another one.
        if (ofIssuer && isRoot(each))
            if (const auto issuer = chooseIssuer(der, thisUpdate_, authorities);
                issuer && !isRoot(issuer->cert))
                return false;
        return isTrusted(each, thisUpdate_, authorities);
    };
    const std::vector<Bytes> signers = authorities.certificates(issuer_);
    const auto signer = std::ranges::find_if(signers, [&](const Bytes& each) {
        // The list's signature comes first, so trust is only examined for a key that has really
        // signed it.
        return isSignedBy(each) && (isOwnKey(each) || speaksForIssuer(each));
    });
    if (signer == signers.end()) return Answer();
    const auto revoked = findEntry(*facts);
    // An entry counts even if the list covers only part of the certificates. A missing entry
    // counts only if the list would have had to contain it.
    if (!revoked && !covers(der)) return {};
    // Stays empty for the issuer's own key, so revocationOf doesn't look into that signer.
    return Answer{true, isOwnKey(*signer) ? Bytes() : *signer, revoked};
}

namespace {

// Without a look at whether others who sign lists have been revoked themselves.
Revocation search(ByteView cert, const Authorities& authorities, Bytes* decisive) {
    struct Word {
        bool ofIssuer;
        FileTime made;
        RevocationList::Answer answer;
        Bytes list;
    };
    std::vector<Word> words;
    const auto facts = certFacts(cert);
    std::array<std::optional<FileTime>, 2> newest;  // of whom the certificate names for lists, of its issuer
    Revocation found;
    // True if older lists of the same kind add nothing to this one, false if it settled nothing or
    // must stand beside others.
    const auto look = [&](ByteView der) {
        const auto list = RevocationList::read(der);
        if (!list || !facts) return false;
        const bool ofIssuer = isSameName(list->issuer(), facts->issuer);
        const FileTime made = list->thisUpdate();
        // Skips the costly signature checks. After the issuer's list of day 8, that of day 1 isn't
        // examined; if day 1 came first, it is erased below when day 8 arrives.
        if (newest[ofIssuer] && made <= *newest[ofIssuer]) return true;
        auto answer = list->answer(cert, authorities);
        found.isForged |= answer && !answer->isSigned;
        if (!answer || !answer->isSigned) return false;
        // A list in the issuer's name but signed with another key doesn't displace the others,
        // because that signer may turn out to be revoked.
        const bool replacesOlder = !ofIssuer || answer->otherSigner.empty();
        if (replacesOlder) {
            newest[ofIssuer] = made;
            std::erase_if(words,
                          [&](const Word& each) { return each.ofIssuer == ofIssuer && each.made <= made; });
        }
        words.push_back(
            {ofIssuer, made, std::move(*answer), decisive ? Bytes(der.begin(), der.end()) : Bytes()});
        return replacesOlder;
    };
    for (const Bytes& name : listIssuers(cert)) authorities.visitLists(name, look);
    if (words.empty()) return found;

    // Who is revoked, since the earliest time; else what the own key has signed.
    const auto decides = std::ranges::min_element(words, {}, [](const Word& each) {
        const auto& revoked = each.answer.revoked;
        // False sorts before true. A revocation on day 5 wins over one on day 7, whoever signed
        // them, and the signer decides only between equal times or when nothing is revoked.
        return std::tuple(!revoked, revoked, !each.answer.otherSigner.empty());
    });
    if (decisive) *decisive = std::move(decides->list);
    found.isKnown = true;
    found.since = decides->answer.revoked;
    found.otherSigner = std::move(decides->answer.otherSigner);
    return found;
}

}

Revocation revocationOf(ByteView cert, const Authorities& authorities, Bytes* decisive) {
    Revocation found = search(cert, authorities, decisive);
    // Only one step deep: the second search doesn't ask who signed the lists about this signer.
    if (found.otherSigner.empty() || !search(found.otherSigner, authorities, nullptr).since) return found;
    if (found.since) {
        // The signer's word on the time no longer counts, but the certificate stays revoked, now
        // for all times.
        found.since = toFileTime(0);  // before any signature
    } else {
        // That a certificate is good can't rest on a revoked signer, so the state is unknown
        // again.
        found = {};
        found.isForged = true;
    }
    return found;
}

}
