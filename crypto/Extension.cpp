/*
 * Finds an extension in a certificate and turns its value into a text. find returns a cursor on
 * the identifier; the get methods expect it moved on to the element behind, where open skips the
 * critical flag and enters the OCTET STRING. From there they mostly descend with child, which
 * gives a cursor on no element when the type isn't the expected one and keeps it there in further
 * steps. So a missing or foreign structure ends as an empty or shorter text.
 */
#include "crypto/Extension.h"

#include "crypto/DecoderText.h"
#include "crypto/Restriction.h"

namespace CordelCrypto {

namespace {

using Cursor = CASN1::Cursor;

// What the OCTET STRING of the extension holds. A critical extension has a BOOLEAN in front of it.
Cursor open(Cursor value) {
    if (value.tag() == CASN1::Boolean) value.next();
    return value.tag() == CASN1::OctetString ? Cursor(value.content()) : Cursor();
}

std::string urlText(Cursor value) {
    auto url = open(value);
    return url.tag() == CASN1::Ia5String ? "URI={" + CASN1::getContentText(url) + "}" : "";
}

std::string oidWithName(const Cursor& oid, bool withName) {
    auto text = CASN1::oidToText(oid);
    auto name = withName ? CASN1::getOIDDescr(text) : "";
    return name.empty() ? text : text + " - " + name;
}

}

CASN1::Cursor CExtension::find(std::span<const uint8_t> certificate, std::string_view oid) {
    // The extensions lie in an explicit [3], tag 0xA3, around the SEQUENCE that lists them, hence
    // two steps down to the first one. The cursor returned is bound to its one extension, so next
    // can't run into the following one.
    const auto holder = child(CASN1::getCertField(certificate, CASN1::ExtensionsField), 0xA3);
    for (auto c = child(holder, CASN1::Sequence); c.tag() == CASN1::Sequence; c.next())
        if (const auto identifier = child(c, CASN1::Sequence); CASN1::oidToText(identifier) == oid)
            return identifier;
    return {};
}

std::string CExtension::getAuthorityInfoAccess(Cursor value) {
    TextList items;
    for (auto c = child(open(value), CASN1::Sequence); c.tag() == CASN1::Sequence; c.next()) {
        auto method = child(c, CASN1::Sequence);
        // next moves a cursor, so the location walks on a copy while method stays on its
        // identifier. The result has the form "URI={1.3.6.1.5.5.7.48.1=address}", which
        // CCrl::GetOcspPoints searches for.
        auto location = method;
        location.next();
        items.add("URI={" + CASN1::oidToText(method) + "=" + CASN1::getContentText(location) + "}");
    }
    return items.text();
}

std::string CExtension::getAuthorityKeyIdent(Cursor value) {
    auto id = child(open(value), CASN1::Sequence);
    // The key identifier is optional and has the tag [0]. If it is absent, another element or none
    // stands first, and the text is empty.
    return id.isContext(0) ? CASN1::contentToHex(id) : "";
}

std::string CExtension::getSubjectKeyIdent(Cursor value) {
    return CASN1::contentToHex(open(value));
}

std::string CExtension::getKeyUsage(Cursor value) {
    return CASN1::bitStringToHex(open(value));
}

std::string CExtension::getIdIsismmtAtIccsn(Cursor value) {
    auto number = open(value);
    return number.tag() == CASN1::OctetString ? CASN1::contentToHex(number) : "";
}

std::string CExtension::getIssuerAltName(Cursor value) {
    return CASN1::getNameText(open(value));
}

std::string CExtension::getRestriction(Cursor value) {
    return CRestriction::getRestriction(open(value));
}

std::string CExtension::getCertBaseURL(Cursor value) {
    return urlText(value);
}

std::string CExtension::getCAPolicyURL(Cursor value) {
    return urlText(value);
}

// The first qualifier of the first policy: its identifier and its text.
std::string CExtension::getCertPolicies(Cursor value) {
    // Goes from the list to the first policy and on to its identifier; the qualifiers, if any,
    // come next. A policy without them ends in the empty text below.
    auto policy = child(child(open(value), CASN1::Sequence), CASN1::Sequence);
    policy.next();
    auto qualifier = child(child(policy, CASN1::Sequence), CASN1::Sequence);
    if (qualifier.tag() != CASN1::ObjectIdentifier) return {};
    auto text = CASN1::oidToText(qualifier);
    if (qualifier.next() && qualifier.tag() == CASN1::Ia5String)
        text += " - " + CASN1::getContentText(qualifier);
    return text;
}

std::string CExtension::getFirstPolicy(Cursor value) {
    return CASN1::oidToText(child(child(open(value), CASN1::Sequence), CASN1::Sequence));
}

std::string CExtension::getExtendedKeyUsage(Cursor value) {
    TextList purposes;
    for (auto c = child(open(value), CASN1::Sequence); c.tag() == CASN1::ObjectIdentifier; c.next()) {
        auto oid = CASN1::oidToText(c);
        auto name = CASN1::getOIDDescr(oid);
        purposes.add("OID={" + oid + "=" + (name.empty() ? "?" : name) + "}");
    }
    return purposes.text();
}

// All points are walked as one flat list of names, reasons and issuers.
std::string CExtension::getCRLDistrbutionPoints(Cursor value) {
    TextList items;
    auto c = open(value);
    while (c) {
        // [2] is the issuer of the list if a directory name, tag 0xA4, comes first inside; it is
        // then entered, so that its [4] is met below. Any other [2] goes under URI like [6]. The
        // check for empty content must precede the look at the first octet.
        bool holdsDirectoryName = c.isContext(2) && !c.content().empty() && c.content()[0] == 0xA4;
        if (c.tag() == CASN1::Sequence || c.isContext(0) || holdsDirectoryName) {
            c.into();
            continue;
        }
        if (c.isContext(2) || c.isContext(6)) items.add("URI={" + CASN1::getContentText(c) + "}");
        if (c.isContext(1)) items.add("reasons={" + CASN1::getContentText(c) + "}");
        if (c.isContext(4)) items.add("cRLIssuer={" + CASN1::getNameText(child(c, c.tag())) + "}");
        if (!c.next()) break;
    }
    return items.text();
}

// Other names with their type; mail addresses, and what follows them, under one label.
std::string CExtension::getSubjectAltName(Cursor value) {
    TextList names;
    bool hasMail = false;
    for (auto c = child(open(value), CASN1::Sequence); c; c.next()) {
        if (c.tag() == 0xA0) {
            auto type = child(c, 0xA0);
            auto content = type;
            content.next();
            // The value of another name has an explicit tag around it, so the text lies one level
            // deeper than content.
            names.add(CASN1::oidToText(type) + "=" + CASN1::getContentText(child(content, content.tag())));
        } else if (hasMail || c.tag() == 0x81) {
            names.add((hasMail ? "" : "rfc822Name=") + CASN1::getContentText(c));
            hasMail = true;
        }
    }
    return names.text();
}

std::string CExtension::getIdIsismmtAtAsmission(Cursor value) {
    TextList items;
    auto c = child(open(value), CASN1::Sequence);
    // The optional authority in front has a constructed context tag: 0xA4 & 0xA0 is 0xA0, whereas
    // a SEQUENCE, 0x30, gives 0x20 and is left for the descent below.
    if ((c.identifier() & 0xA0) == 0xA0) {
        auto name = child(c, c.tag());
        for (auto part = child(name, CASN1::Sequence); part.tag() == CASN1::Set; part.next()) {
            auto type = child(child(part, CASN1::Set), CASN1::Sequence);
            if (type.tag() != CASN1::ObjectIdentifier) continue;
            auto text = CASN1::getOIDDescrOrOID(CASN1::oidToText(type));
            type.next();
            if (type.tag() == CASN1::Utf8String || type.tag() == CASN1::PrintableString)
                text += "=" + CASN1::getContentText(type);
            items.add("[" + text + "]");
        }
        c.next();
    }
    // Admissions, their profession infos, the first of these, its items.
    for (int level = 0; level < 5; ++level) c = child(c, CASN1::Sequence);
    if (c.tag() == CASN1::Utf8String || c.tag() == CASN1::PrintableString)
        items.add(CASN1::getContentText(c));
    return items.text();
}

// The types and identifiers that a statement names stand in the same list as the statements.
std::string CExtension::getQCStatements(Cursor value, bool withNames) {
    TextList statements;
    for (auto c = child(open(value), CASN1::Sequence); c.tag() == CASN1::Sequence; c.next()) {
        auto id = child(c, CASN1::Sequence);
        if (id.tag() != CASN1::ObjectIdentifier) continue;
        statements.add(oidWithName(id, withNames));

        auto info = id;
        info.next();
        auto detail = child(info, CASN1::Sequence);
        // This statement limits the value of transactions by currency, amount and exponent: EUR,
        // 250 and 3 stand for 250 * 10^3 = 250000 EUR. A currency given as a number isn't shown,
        // and the statement then has its identifier alone.
        if (CASN1::oidToText(id) == "0.4.0.1862.1.2") {
            auto currency = detail;
            auto amount = currency;
            amount.next();
            auto exponent = amount;
            exponent.next();
            if (currency.tag() == CASN1::PrintableString && amount.tag() == CASN1::Integer &&
                exponent.tag() == CASN1::Integer)
                statements.extendLast(" [" + moneyText(amount, exponent, 0) + " " +
                                      CASN1::getContentText(currency) + "]");
            continue;
        }
        // Both loops go on with the same cursor: first the identifiers, then the sequences behind
        // them. Without details it stands on no element and neither runs.
        for (; detail.tag() == CASN1::ObjectIdentifier; detail.next())
            statements.add(oidWithName(detail, withNames));

        TextList group;
        for (; detail.tag() == CASN1::Sequence; detail.next()) {
            auto item = child(detail, CASN1::Sequence);
            for (; item.tag() == CASN1::ObjectIdentifier; item.next())
                group.add(oidWithName(item, withNames));
            // What may remain is an address with an optional language, as in "URI={address, en}";
            // a sequence of identifiers alone ends here.
            if (item.tag() != CASN1::Ia5String) continue;
            auto location = "URI={" + CASN1::getContentText(item);
            if (item.next() && item.tag() == CASN1::PrintableString)
                location += ", " + CASN1::getContentText(item);
            group.add(location + "}");
        }
        // The group belongs to the statement or identifier added last, so it is attached there
        // without a comma.
        if (!group.empty()) statements.extendLast(" [" + group.text() + "]");
    }
    return statements.text();
}

}
