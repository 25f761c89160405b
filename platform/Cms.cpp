/*
 * Takes CMS messages apart element by element, and seals and opens envelopes with OpenSSL. readCms
 * unwraps the outer layers and passes the rest to takeSignedData or takeEnvelope, which fill one
 * CmsMessage; nothing is verified on the way. The certificates in a message are views into the
 * bytes that were read, so those must outlive it. Holders then matches the identifiers of signers
 * and recipients with certificates, both for signerCertificates and for unseal, which uses it to
 * pick the keys worth trying.
 */
#include "platform/Cms.h"

#include <openssl/cms.h>
#include <openssl/objects.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <climits>
#include <deque>
#include <map>

#include "platform/Ber.h"
#include "platform/PrivateKey.h"

namespace platform {

namespace {

using namespace ber;

// Each number is spread over groups of seven bits, and a set high bit says that more follow. The
// first number holds two: 2A is 42 = 1 * 40 + 2, and 86 48 is 6 * 128 + 72 = 840, so 2A 86 48
// gives "1.2.840".
std::string oidText(ByteView content) {
    std::string text;
    uint64_t number = 0;
    for (uint8_t octet : content) {
        // Another seven bits must still fit into 64. An empty text tells the caller that the
        // identifier can't be read.
        if (number >> 56) return {};
        number = number << 7 | (octet & 0x7F);
        if (octet & 0x80) continue;
        if (text.empty()) {
            // Capped at 2, under which the second number may exceed 39: 120 gives 2.40, not 3.0.
            uint64_t first = std::min<uint64_t>(number / 40, 2);
            text = std::to_string(first);
            number -= first * 40;
        }
        text += "." + std::to_string(number);
        number = 0;
    }
    return text;
}

std::string nextOid(Walk& walk) {
    auto oid = walk.next(oidTag);
    return oid ? oidText(oid->content) : std::string();
}

std::string algorithmOid(Walk& walk) {
    auto algorithm = walk.next(sequence);
    if (!algorithm) return {};
    Walk inside(algorithm->content);
    return nextOid(inside);
}

// What the parameters of RSASSA-PSS say about the mask; empty when there are none.
std::string maskDigest(ByteView algorithm) {
    Walk inside(algorithm);
    inside.next(oidTag);
    const auto parameters = inside.next(sequence);
    if (!parameters) return {};
    Walk fields(parameters->content);
    fields.next(context0);
    const auto mask = fields.next(context1);
    if (!mask) return hashOid(HashAlg::sha1);  // unless something is said
    const auto generator = Walk(mask->content).next(sequence);
    if (!generator) return {};
    // The mask generator is an algorithm whose parameter is an algorithm again, the digest. Its
    // own identifier is stepped over.
    Walk of(generator->content);
    of.next(oidTag);
    return algorithmOid(of);
}

void join(const Element& string, Bytes& out, int depth = 0) {
    if (!(string.tag & 0x20)) {
        out.insert(out.end(), string.content.begin(), string.content.end());
        return;
    }
    Walk pieces(string.content);
    while (auto piece = pieces.next()) {
        // Limits the recursion: pieces nested more than ten levels deep are left out.
        if (depth < 10) join(*piece, out, depth + 1);
    }
}

// An octet string, which may come in pieces.
void takeContent(CmsMessage& message, const Element& string) {
    if (string.tag & 0x20) {
        auto joined = std::make_shared<Bytes>();
        join(string, *joined);
        message.content = *joined;
        // The message keeps the joined buffer, because its content refers to that and not to the
        // data that was read.
        message.joined = std::move(joined);
    } else {
        message.content = string.content;
    }
}

bool takeParty(Walk& walk, CmsIssuerSerial& id) {
    // The three forms are tried in turn, which relies on a miss leaving the walk where it is.
    // Fields of the other forms stay empty, and Holders::find tells by that which form it has.
    if (auto key = walk.next(plainContext0)) {
        id.keyIdentifier = key->content;
        return true;
    }
    if (auto key = walk.next(context0)) {  // who agrees on a key: a date may follow his identifier
        auto identifier = Walk(key->content).next(octetString);
        if (identifier) id.keyIdentifier = identifier->content;
        return identifier.has_value();
    }
    auto pair = walk.next(sequence);
    if (!pair) return false;
    Walk inside(pair->content);
    auto issuer = inside.next(sequence), serial = inside.next(integer);
    if (!issuer || !serial) return false;
    // The name is kept with its tag, since it is decoded again later; of the number only the
    // content is compared.
    id.issuer = issuer->whole;
    id.serial = serial->content;
    return true;
}

std::vector<CmsAttribute> attributes(const std::optional<Element>& holder) {
    std::vector<CmsAttribute> result;
    // Without a holder the walk is over an empty view, so absent attributes give an empty list and
    // no failure.
    Walk walk(holder ? holder->content : ByteView());
    while (auto attribute = walk.next(sequence)) {
        Walk inside(attribute->content);
        CmsAttribute& item = result.emplace_back();
        item.oid = nextOid(inside);
        if (auto values = inside.next(set)) {
            Walk each(values->content);
            while (auto value = each.next()) item.values.push_back(value->whole);
        }
    }
    return result;
}

bool takeSigner(const Element& element, CmsSigner& signer) {
    Walk walk(element.content);
    if (!walk.next(integer) || !takeParty(walk, signer.id)) return false;
    signer.digestOid = algorithmOid(walk);
    auto signedOnes = walk.next(context0);
    // The signature covers the encoding of these attributes, so their octets are kept as they
    // came. CMS signs them under the tag of a set, not under this one.
    if (signedOnes) signer.signedAttributesElement = signedOnes->whole;
    signer.signedAttributes = attributes(signedOnes);
    // A copy that stays in front of the algorithm, so that its parameters can be read after the
    // identifier. That second read can't miss: a signatureOid that isn't empty has just come out
    // of the same sequence.
    Walk algorithm = walk;
    signer.signatureOid = algorithmOid(walk);
    if (signer.signatureOid == rsaPssOid)
        signer.maskDigestOid = maskDigest(algorithm.next(sequence)->content);
    auto signature = walk.next(octetString);
    if (!signature || signer.digestOid.empty() || signer.signatureOid.empty()) return false;
    signer.signature = signature->content;
    signer.unsignedAttributes = attributes(walk.next(context1));
    return true;
}

bool takeSignedData(Walk walk, CmsMessage& message) {
    if (!walk.next(set)) return false;
    auto inner = walk.next(sequence);
    if (!inner) return false;
    Walk content(inner->content);
    message.contentType = nextOid(content);
    // Absent in a detached signature, which is no failure: the type is known and the content stays
    // empty.
    if (auto holder = content.next(context0)) {
        Walk inside(holder->content);
        auto value = inside.next();
        if (!value) return false;
        if (value->tag == octetString || value->tag == octetStringInPieces) {
            takeContent(message, *value);
        } else {
            message.content = value->content;  // older messages hold other types bare
        }
    }
    if (auto certificates = walk.next(context0)) {
        Walk each(certificates->content);
        while (auto item = each.next()) {
            if (item->tag == sequence) message.certificates.push_back(item->whole);
            if (item->tag == context1 || item->tag == context2) {
                // Here the tag stands in place of the sequence's own, so it is put back to let the
                // certificate be read by itself. That takes a copy, since the data being read must
                // stay unchanged.
                message.attributeCertificates.emplace_back(item->whole.begin(), item->whole.end())[0] =
                    sequence;
            }
        }
    }
    if (auto crls = walk.next(context1)) {
        Walk each(crls->content);
        while (auto item = each.next()) {
            if (item->tag == sequence) message.crls.push_back(item->whole);
        }
    }
    // The set must be there but may be empty, as in messages that only carry certificates. A
    // single signer who can't be read fails the whole message.
    auto signers = walk.next(set);
    if (!signers) return false;
    Walk each(signers->content);
    while (auto item = each.next()) {
        if (!takeSigner(*item, message.signers.emplace_back())) return false;
    }
    return true;
}

void takeRecipient(const Element& element, CmsMessage& message) {
    Walk walk(element.content);
    walk.next(integer);
    // Other kinds of recipients, such as those with a password, name no certificate and are left
    // out. One that can't be read is left out as well and doesn't fail the message.
    if (element.tag == sequence) {
        CmsIssuerSerial id;
        if (takeParty(walk, id)) message.recipients.push_back(id);
    } else if (element.tag == context1) {  // agreed keys: one list of parties for one sender's key
        // Passes over the sender's key and whatever optional field follows it, by the bit that
        // marks context tags. The sequence after them is the algorithm.
        while (walk.tag() & 0x80 && walk.next()) {
        }
        walk.next(sequence);
        auto keys = walk.next(sequence);
        Walk each(keys ? keys->content : ByteView());
        while (auto key = each.next(sequence)) {
            Walk inside(key->content);
            CmsIssuerSerial id;
            if (takeParty(inside, id)) message.recipients.push_back(id);
        }
    }
}

bool takeEnvelope(Walk walk, CmsMessage& message) {
    walk.next(context0);
    auto recipients = walk.next(set), inner = walk.next(sequence);
    if (!recipients || !inner) return false;
    Walk each(recipients->content);
    while (auto recipient = each.next()) takeRecipient(*recipient, message);
    Walk content(inner->content);
    message.contentType = nextOid(content);
    content.next(sequence);
    // The content is still encrypted here. It may be in one piece or in several, or be missing
    // altogether.
    if (content.tag() == plainContext0 || content.tag() == context0) {
        auto value = content.next();
        if (!value) return false;
        takeContent(message, *value);
    }
    return true;
}

// Attributes without values are passed over, and of several with values the first one counts. The
// value comes with its tag and length.
ByteView firstValue(const std::vector<CmsAttribute>& attributes, std::string_view oid) {
    for (const CmsAttribute& attribute : attributes)
        if (attribute.oid == oid && !attribute.values.empty()) return attribute.values[0];
    return {};
}

// Certificates by what messages call their holders. Each is decoded once, since there may be many thousands
// of them and of those who are looked for.
class Holders {
public:
    explicit Holders(const std::vector<ByteView>& certificates) {
        for (ByteView der : certificates) {
            std::shared_ptr<X509> cert = ssl::cert(der);
            if (!cert) continue;
            const ASN1_INTEGER* serial = X509_get0_serialNumber(cert.get());
            numbers_.push_back(ssl::encode<i2d_ASN1_INTEGER>(serial));
            // A certificate is entered under its issuer and number, and under its key identifier
            // if it has one. The number is encoded and unwrapped again to match what takeParty
            // keeps: 128 is 00 80 in both. emplace leaves an existing entry alone, so the first of
            // several stays.
            known_.emplace(Key(X509_get_issuer_name(cert.get()), Walk(numbers_.back()).next()->content), der);
            if (const ASN1_OCTET_STRING* id = X509_get0_subject_key_id(cert.get()))
                known_.emplace(Key(nullptr, ByteView(id->data, static_cast<size_t>(id->length))), der);
            certs_.push_back(std::move(cert));
        }
    }

    // The first that fits; empty if there is none.
    ByteView find(const CmsIssuerSerial& id) const {
        const ssl::Name issuer = ssl::name(id.issuer);
        // Without this, an issuer that can't be decoded would be looked up as if only a key
        // identifier had been given.
        if (!issuer && !id.issuer.empty()) return {};
        const auto found = known_.find(Key(issuer.get(), issuer ? id.serial : id.keyIdentifier));
        return found == known_.end() ? ByteView() : found->second;
    }

private:
    // Issuer and serial number, or the key identifier alone
    using Key = std::pair<const X509_NAME*, ByteView>;
    struct Less {
        bool operator()(const Key& one, const Key& other) const {
            // Keys with an identifier have no name, so this order counts on X509_NAME_cmp
            // accepting null. It compares names in canonical form, where upper and lower case
            // count as equal.
            const int order = X509_NAME_cmp(one.first, other.first);
            return order < 0 ||
                   (order == 0 && std::ranges::lexicographical_compare(one.second, other.second));
        }
    };
    std::vector<std::shared_ptr<X509>> certs_;  // where the keys lead
    // The keys are views into these, and a deque leaves its elements in place as it grows.
    std::deque<Bytes> numbers_;
    std::map<Key, ByteView, Less> known_;
};

}

ByteView CmsSigner::signedValue(std::string_view oid) const {
    return firstValue(signedAttributes, oid);
}

ByteView CmsSigner::unsignedValue(std::string_view oid) const {
    return firstValue(unsignedAttributes, oid);
}

// Reads the type, then the body with its version, which must fit into one octet. Other types than
// signed and enveloped data give nothing, and so does a body that fails halfway, whatever was
// filled in by then.
std::optional<CmsMessage> readCms(ByteView data) {
    CmsMessage message;
    auto outer = Walk(data).next(sequence);
    if (!outer) return {};
    Walk walk(outer->content);
    message.type = nextOid(walk);
    auto holder = walk.next(context0);
    auto body = holder ? Walk(holder->content).next(sequence) : std::nullopt;
    if (!body) return {};
    Walk inside(body->content);
    auto version = inside.next(integer);
    if (!version || version->content.size() != 1) return {};
    message.version = version->content[0];
    bool whole = message.type == "1.2.840.113549.1.7.2"   ? takeSignedData(inside, message)
                 : message.type == "1.2.840.113549.1.7.3" ? takeEnvelope(inside, message)
                                                          : false;
    return whole ? std::optional(std::move(message)) : std::nullopt;
}

ByteView signerCertificate(const CmsMessage& message, size_t signer) {
    // Decodes all certificates for a single lookup; for several signers signerCertificates does
    // that once.
    return signer < message.signers.size() ? Holders(message.certificates).find(message.signers[signer].id)
                                           : ByteView();
}

std::vector<ByteView> signerCertificates(const CmsMessage& message) {
    // The result has one entry for each signer, in their order, empty where the message lacks the
    // certificate.
    const Holders holders(message.certificates);
    std::vector<ByteView> result;
    for (const CmsSigner& signer : message.signers) result.push_back(holders.find(signer.id));
    return result;
}

using Cms = ssl::Owned<CMS_ContentInfo, CMS_ContentInfo_free>;

std::optional<Bytes> seal(const std::vector<Bytes>& recipients, ByteView content) {
    if (content.size() > INT_MAX) return {};  // more than OpenSSL reads from memory
    ssl::Io in(BIO_new_mem_buf(content.data(), static_cast<int>(content.size())));
    // CMS_PARTIAL leaves the message open so that recipients can be added; CMS_final then encrypts
    // the content. CMS_BINARY, needed in both calls, keeps line ends as they are.
    Cms cms(CMS_encrypt(nullptr, in.get(), EVP_des_ede3_cbc(), CMS_BINARY | CMS_PARTIAL));
    if (recipients.empty() || !cms) return {};
    for (const Bytes& der : recipients) {
        std::shared_ptr<X509> cert = ssl::cert(der);
        if (!cert || !CMS_add1_recipient_cert(cms.get(), cert.get(), 0)) return {};
    }
    if (!CMS_final(cms.get(), in.get(), nullptr, CMS_BINARY)) return {};
    return ssl::encode<i2d_CMS_ContentInfo>(cms.get());
}

std::optional<Bytes> unseal(ByteView envelope) {
    std::optional<CmsMessage> message = readCms(envelope);
    // d2i moves the pointer that it gets, hence a variable of its own.
    const unsigned char* at = envelope.data();
    Cms cms(d2i_CMS_ContentInfo(nullptr, &at, static_cast<long>(envelope.size())));
    auto store = CertStore::open("MY");
    if (!message || !cms || !store) return {};
    for (size_t i = 0; i < store->size(); i++) {
        std::optional<Bytes> der = store->cert(i);
        std::shared_ptr<X509> cert = der ? ssl::cert(*der) : nullptr;
        // Only a recipient's key is touched, since it may ask for its PIN.
        const Holders holder(der ? std::vector<ByteView>{*der} : std::vector<ByteView>());
        // Also true when the message names no recipient that could be read, so no key is tried
        // then.
        if (std::ranges::all_of(message->recipients,
                                [&](const CmsIssuerSerial& id) { return holder.find(id).empty(); }))
            continue;
        std::shared_ptr<EVP_PKEY> key = rawKey(store->key(i));
        // New for each attempt, so that output of one that failed doesn't get into the next.
        ssl::Io out(BIO_new(BIO_s_mem()));
        if (!key || !CMS_decrypt(cms.get(), key.get(), cert.get(), nullptr, out.get(), 0)) continue;
        char* data = nullptr;
        long size = BIO_get_mem_data(out.get(), &data);
        // Copied, because the data belongs to the BIO, which is freed on return.
        return Bytes(data, data + size);
    }
    return {};
}

}
