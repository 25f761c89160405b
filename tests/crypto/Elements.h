#pragma once
// Takes DER apart and joins the pieces to what nobody would write.

#include <vector>

#include "der/Asn1.h"
#include "platform/Bytes.h"

inline std::vector<platform::ByteView> inside(platform::ByteView element) {
    std::vector<platform::ByteView> children;
    CASN1::Cursor c(CASN1::Cursor(element).content());
    for (; c; c.next()) children.push_back(c.element());
    return children;
}
inline platform::Bytes joined(const std::vector<platform::ByteView>& pieces) {
    platform::Bytes all;
    for (const auto piece : pieces) all.insert(all.end(), piece.begin(), piece.end());
    return all;
}
// A message to be put together anew, with other certificates and signers. The first one must outlive it.
struct SignedData {
    explicit SignedData(const platform::Bytes& message)
        : type(inside(message)[0]), fields(inside(inside(inside(message)[1])[0])) {
        certificates = inside(fields[3]);
        signers = inside(fields[4]);
    }
    platform::Bytes message() const {
        const auto certificateSet = CASN1::encodeElement(0xA0, {joined(certificates)});
        const auto signerSet = CASN1::encodeElement(CASN1::Set, {joined(signers)});
        const auto data = CASN1::encodeElement(CASN1::Sequence,
                                               {fields[0], fields[1], fields[2], certificateSet, signerSet});
        return CASN1::encodeElement(CASN1::Sequence, {type, CASN1::encodeElement(0xA0, {data})});
    }
    platform::ByteView type;
    std::vector<platform::ByteView> fields, certificates, signers;
};
