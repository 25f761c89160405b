/*
 * Turns DER-encoded certificate attributes into short texts for display. Apart from the two
 * readers of plain text, the methods work alike: enter() opens the SET and SEQUENCE around the
 * value where they are present, and the fields are then read in order. An element of an unexpected
 * kind is left out or ends the reading, so the result is a shorter or empty text and not an error.
 * The methods share no state, and the caller picks the one that fits the attribute.
 */
#include "crypto/Restriction.h"

#include "crypto/DecoderText.h"

namespace CordelCrypto {

namespace {

using Cursor = CASN1::Cursor;

// Stays where it is if the tag differs, which makes the layer optional: calls for SET and then
// SEQUENCE end at x both for SET { SEQUENCE { x } } and for SEQUENCE { x }.
void enter(Cursor& c, int tag) {
    if (c.tag() == tag) c.into();
}

bool isString(const Cursor& c) {
    return c.tag() == CASN1::Utf8String || c.tag() == CASN1::PrintableString;
}

// "name={a, b} " of all elements of this type at the head of a list, and on to what follows the list.
std::string group(Cursor& list, int tag, const char* name) {
    // The cursor has not moved here, so the field that stands in place of a missing list is still
    // there for the caller.
    if (list.tag() != CASN1::Sequence) return {};
    TextList items;
    auto item = within(list);
    for (item.into(); item.tag() == tag; item.next())
        items.add(tag == CASN1::ObjectIdentifier ? CASN1::oidToText(item) : CASN1::getContentText(item));
    // Moves on even if nothing was collected, because the next call reads the list behind this
    // one.
    list.next();
    return items.empty() ? "" : name + ("={" + items.text()) + "} ";
}

}

// Writes amount times ten to the power of the exponent by moving digits in the text, so nothing is
// rounded. Amount 5, exponent 3 and two decimals go through "5", "5000" and "500000" to "5000.00".
std::string moneyText(const Cursor& amount, const Cursor& exponent, int decimals) {
    auto digits = std::to_string(static_cast<uint32_t>(CASN1::getIntValue(amount)));
    int power = 0;
    if (exponent) {
        auto octets = exponent.content();
        // A single signed octet is accepted, 0xFE being -2. This keeps the power within -128 to
        // 127 and so bounds the zeros added below.
        if (octets.size() != 1) return {};
        power = static_cast<int8_t>(octets[0]);
    }
    if (power > 0 && digits != "0") digits.append(static_cast<size_t>(power), '0');
    size_t fraction = power < 0 ? static_cast<size_t>(-power) : 0;
    // One digit must be left before the point: 5 with exponent -3 gets 3 + 1 - 1 = 3 zeros, and
    // "0005" becomes "0.005". That is more than two decimals, and they are kept.
    if (digits.size() <= fraction) digits.insert(0, fraction + 1 - digits.size(), '0');
    for (; fraction < static_cast<size_t>(decimals); ++fraction) digits += '0';
    if (fraction) digits.insert(digits.size() - fraction, 1, '.');
    return digits;
}

std::string CRestriction::getRestriction(Cursor value) {
    // Inside a SET a UTF8String is the one kind that is read; a T61String counts only where it
    // stands by itself.
    if (value.tag() == CASN1::Set) return getRestrictionAdditional(value);
    bool isText = value.tag() == CASN1::Utf8String || value.tag() == CASN1::T61String;
    return isText ? CASN1::getContentText(value) : "";
}

std::string CRestriction::getRestrictionAdditional(Cursor value) {
    if (value.tag() != CASN1::Set) return {};
    value.into();
    return value.tag() == CASN1::Utf8String ? CASN1::getContentText(value) : "";
}

// Of several admissions and professions the first is shown. What follows the authority's name may be
// separated from it or not.
std::string CRestriction::getRestrictionAdmission(Cursor value, bool separated) {
    auto c = within(value);
    std::string text;
    enter(c, CASN1::Set);
    enter(c, CASN1::Sequence);
    if (c.tagClass() == 0x80) {
        // The authority is a GeneralName, of which the directory name [4] is shown. Other kinds
        // are passed over without text, as the cursor has to reach the admissions either way.
        if (c.isContext(4)) {
            auto name = within(c);
            name.into();
            text += "admissionAuthority={" + CASN1::getNameText(name) + "}";
        }
        c.next();
    }
    enter(c, CASN1::Sequence);
    enter(c, CASN1::Sequence);

    // With `separated`, a comma is due as soon as the authority's name has been written; without
    // it the next part directly follows the closing brace.
    bool first = !separated || text.empty();
    if (c.isContext(0)) {
        c.next();
        first = false;
    }
    if (c.isContext(1)) {
        auto authority = within(c);
        authority.into();
        enter(authority, CASN1::Sequence);
        TextList parts;
        if (authority.tag() == CASN1::ObjectIdentifier) {
            parts.add(CASN1::oidToText(authority));
            authority.next();
        }
        // Both strings are optional and come in this order, so each tag is tried once and the
        // cursor moves on only if it fits.
        for (int tag : {CASN1::Ia5String, CASN1::Utf8String}) {
            if (authority.tag() != tag) continue;
            parts.add(CASN1::getContentText(authority));
            authority.next();
        }
        text += (first ? "namingAuthority={" : ", namingAuthority={") + parts.text() + "}";
        first = false;
        c.next();
    }
    text += first ? "professionInfos=" : ", professionInfos=";
    enter(c, CASN1::Sequence);
    // The label is already written, so without a profession the text ends in "professionInfos=".
    if (c.tag() != CASN1::Sequence) return text;

    auto info = within(c);
    info.into();
    if (info.isContext(0)) info.next();
    text += group(info, CASN1::Utf8String, "professionItems");
    if (auto oids = group(info, CASN1::ObjectIdentifier, "professionOIDs"); !oids.empty())
        text += ", " + oids;
    if (info.tag() == CASN1::PrintableString) text += ", registrationNumber=" + CASN1::getContentText(info);
    return text;
}

std::string CRestriction::getRestrictionIdentity(Cursor value) {
    auto c = within(value);
    enter(c, CASN1::Set);
    enter(c, CASN1::Sequence);
    TextList attributes;
    for (; c.tag() == CASN1::Sequence; c.next()) {
        auto attribute = within(c);
        attribute.into();
        std::string text = "unknownOID";
        if (attribute.tag() == CASN1::ObjectIdentifier)
            text = CASN1::getOIDDescrOrOID(CASN1::oidToText(attribute));
        text += '=';
        // Passes the first element whether it was an OID or not, so the value is looked for in the
        // same place.
        attribute.next();
        enter(attribute, CASN1::Set);
        if (isString(attribute)) {
            text += CASN1::getContentText(attribute);
        } else if (attribute.tag() == CASN1::GeneralizedTime) {
            text += CASN1::getDateText(attribute);
        } else if (attribute.tag() == CASN1::Sequence) {
            // Strings of a SEQUENCE are joined as "a,b", up to the first element that is no
            // UTF8String. A value of a kind not handled here leaves "name=" with nothing behind
            // it.
            const char* comma = "";
            for (attribute.into(); attribute.tag() == CASN1::Utf8String; attribute.next()) {
                text += comma + CASN1::getContentText(attribute);
                comma = ",";
            }
        }
        attributes.add(text);
    }
    return attributes.text();
}

std::string CRestriction::getRestrictionMajority(Cursor value) {
    auto c = within(value);
    enter(c, CASN1::Set);
    if (c.isContext(0)) {
        // Tagged with or without the INTEGER's own header.
        auto years = within(c);
        // 0x20 marks a constructed element. A0 03 02 01 12 has it and is entered to reach the
        // INTEGER; 80 01 12 lacks it and holds the number itself. Both give 18.
        if (c.identifier() & 0x20) years.into();
        return "notYoungerThan=" + std::to_string(CASN1::getIntValue(years));
    }
    if (c.isContext(2)) {
        auto date = within(c);
        if (c.identifier() & 0x20) date.into();
        return " dateOfBirth=" + CASN1::getDateText(date);
    }
    return {};  // of full age in a country: nothing to show
}

std::string CRestriction::getRestrictionMonetary(Cursor value) {
    auto c = within(value);
    enter(c, CASN1::Set);
    enter(c, CASN1::Sequence);
    if (c.tag() != CASN1::PrintableString) return {};
    auto text = CASN1::getContentText(c) + ' ';
    c.next();
    // A copy, since next() takes c on to the exponent and both must be integers before a number is
    // written. "EUR", 5 and 3 give "EUR 5000.00".
    auto amount = c;
    c.next();
    if (amount.tag() == CASN1::Integer && c.tag() == CASN1::Integer) text += moneyText(amount, c, 2);
    return text;
}

std::string CRestriction::getRestrictionProkura(Cursor value) {
    auto c = within(value);
    enter(c, CASN1::Set);
    enter(c, CASN1::Sequence);
    TextList parts;
    for (; c.tagClass() == 0x80; c.next()) {
        auto part = within(c);
        part.into();
        if (c.isContext(1) && isString(part)) parts.add("country=" + CASN1::getContentText(part));
        if (c.isContext(2) && isString(part)) parts.add("typeOfSubstitution=" + CASN1::getContentText(part));
        // The name lies one level deeper than the other two fields, hence the second into(). Other
        // choices within [3] are left out.
        if (c.isContext(3) && part.isContext(4)) {
            part.into();
            parts.add("signingFor={" + CASN1::getNameText(part) + "}");
        }
    }
    return parts.text();
}

}
