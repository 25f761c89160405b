/*
 * Turns the elements of a signature field into the lines drawn on a page, together with the
 * signing date for the PDF. buildVisibleSignature walks the elements; lineText picks the text of
 * each from the signer, the descriptor or the element itself, and formfield packs it with position
 * and font into a fixed-size record. SignerTexts gives local and remote certificates the same
 * shape, so the rest needn't know which one signs. The date follows the first UTC date element, so
 * that it agrees with what the page shows.
 */
#include "apiext/src/VisibleSignature.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "apiext/src/Messages.h"
#include "apiext/src/Text.h"
#include "apiext/src/Time.h"
#include "apiext/src/XMLTools.h"
#include "pdf/PdfHelper.h"
#include "platform/Time.h"

namespace cordelapi::core {

namespace {

wxString dateText(const CSignatureFormFieldElement& element, const wxDateTime& signingTime) {
    const wxDateTime time = XMLTools::AddTimeOffset(signingTime, element.getTimeOffset());
    const bool utc = element.getContentId() == CSignatureFormFieldElement::SIG_DATEUTC;
    // A format of the element's own decides the whole text: no offset or zone name is appended
    // then.
    if (!element.getFormatStr().empty()) {
        return XMLTools::formatDateTime(time, element.getFormatStr(),
                                        utc ? wxDateTime::UTC : wxDateTime::Local);
    }
    const wxString text = XMLTools::formatDateTime(time, I18N::CMsg::getMsgText(I18N::CMsg::DATE_TIME_FORMAT),
                                                   utc ? wxDateTime::UTC : wxDateTime::Local);
    if (utc) return text + XMLTools::FormatUTCString(element.getTimeOffset());
    if (element.getContentId() != CSignatureFormFieldElement::SIG_DATETZ) return text;
    // The zone name is taken at the unshifted signing time, so it follows daylight saving on that
    // day and ignores the element's offset.
    return text + " [" + platform::localTime(toSeconds(signingTime)).tm_zone + "]";
}

// A file that names another encoding than its own brings UTF-8. "Maß®" only looks like it, and no page could
// show any of what it would be.
wxString ownText(const wxString& content) {
    const wxString decoded = DecodeFromUTF8(content);
    // Two bytes of UTF-8 reach up to 0x7FF, and such pairs turn up by chance: "ß®" is DF AE, which
    // decodes to 0x7EE, outside Latin-1, so the content stays as it is. "Ã¼" is C3 BC and becomes
    // "ü", which Latin-1 has, so the decoded text is taken. Plain ASCII has no likely character
    // and is returned unchanged.
    const bool isLikely = std::any_of(decoded.begin(), decoded.end(), [](wxUniChar c) {
        return c.GetValue() >= 0x800 || (c.GetValue() >= 0x80 && text::latin1(c) != "?");
    });
    return isLikely ? decoded : content;
}

wxString lineText(const CSignatureFormFieldElement& element, const CSignatureDescriptor& descriptor,
                  const SignerTexts& signer, const wxDateTime& signingTime) {
    switch (element.getContentId()) {
        case CSignatureFormFieldElement::CERT_DN:
            return signer.name;
        case CSignatureFormFieldElement::CERT_SERIAL:
            return signer.serialNumber;
        case CSignatureFormFieldElement::CERT_ISSUER:
            return signer.issuer;
        case CSignatureFormFieldElement::CERT_ORG:
            return signer.organization;
        case CSignatureFormFieldElement::CERT_OU:
            return signer.organizationalUnit;
        case CSignatureFormFieldElement::CERT_EMAIL:
            return signer.email;
        case CSignatureFormFieldElement::CERT_FINGERPRINT:
            return signer.fingerprint;
        case CSignatureFormFieldElement::SIG_REASON:
            return descriptor.getReason();
        case CSignatureFormFieldElement::SIG_LOCATION:
            return descriptor.getLocation();
        case CSignatureFormFieldElement::SIG_DATE:
        case CSignatureFormFieldElement::SIG_DATETZ:
        case CSignatureFormFieldElement::SIG_DATEUTC:
            return dateText(element, signingTime);
        default:
            // Fixed text, and also the way out for a content ID without a case above.
            return ownText(element.getContent());
    }
}

FormfieldInfo_tag formfield(const CSignatureFormFieldElement& element, wxString text) {
    FormfieldInfo_tag field{};
    // Characters are cut first, then bytes, because forPdf may need more than one byte for a
    // character. Were the buffer 8 bytes, ten characters of two bytes each would shrink to seven
    // here and to three in the loop. One byte stays free for the terminating zero, which the
    // zeroed field already holds and copy doesn't write.
    text.Truncate(sizeof field.value - 1);
    while (text::forPdf(text).size() >= sizeof field.value) text.RemoveLast();
    text::forPdf(text).copy(field.value, sizeof field.value - 1);
    field.positionCode = 1;
    field.x = element.getXPosition();
    field.y = element.getYPosition();
    field.width = element.getWidth();
    field.height = element.getHeight();
    field.alignment = element.getTextPos();
    field.fontSize = element.getTextSize();
    field.fontFamily = element.getFontName();
    field.fontStyle = element.getFontStyle();
    return field;
}

}

SignerTexts::SignerTexts(const CCertRaw& certificate)
    : name(certificate.getDisplayname()),
      serialNumber(certificate.getSerialNum()),
      issuer(certificate.getIssuerCN()),
      organization(certificate.getSubject("organizationName")),
      organizationalUnit(certificate.getSubject("organizationalUnitName")),
      email(certificate.getSubject("emailAddress")),
      fingerprint(certificate.getHashSHA1()) {}

SignerTexts::SignerTexts(const CRemoteSignCertificate& certificate)
    : name(certificate.getSubjectDisplayname()),
      serialNumber(certificate.getCertSerialNum()),
      issuer(certificate.getIssuerCommonName()),
      organization(certificate.getSubjectOrganization()),
      organizationalUnit(certificate.getSubjectOrganizationalUnit()),
      email(certificate.getSubjectEMail()),
      fingerprint(certificate.getCertFingerPrint()) {}

std::string PDFdate(const wxDateTime& time) {
    return CPdfHelper::Time2AdobeDateString(toSeconds(time));
}

std::string PDFdateWithOffset(const wxDateTime& time, double hours) {
    // No zone is a day or more away from UTC, and readers refuse such a date.
    const int offset = std::fabs(hours) < 24 ? int(hours * 60) : 0, size = std::abs(offset);
    // The time is shifted and then split as UTC, which gives the clock time at the offset whatever
    // zone the machine is in.
    const auto there = std::time_t(toSeconds(time) + 60 * offset);
    std::tm fields{};
    gmtime_r(&there, &fields);
    char date[60];
    const size_t length = std::strftime(date, sizeof date, "D:%Y%m%d%H%M%S", &fields);
    // The sign comes from the whole offset, because the hours alone can lose it: -0.5 hours is -30
    // minutes and gives -00'30'. 5.5 hours gives 330 minutes and +05'30'.
    std::snprintf(date + length, sizeof date - length, "%c%02d'%02d'", offset < 0 ? '-' : '+', size / 60,
                  size % 60);
    return date;
}

int pageIndex(const CSignatureDescriptor& descriptor) {
    switch (descriptor.getPageID()) {
        case 1:
            return -1;
        case 2:
            // Page numbers count from 1, the index from 0: page 3 gives 2.
            return descriptor.getPageNumber() - 1;
        default:
            return 0;
    }
}

VisibleSignature buildVisibleSignature(const CSignatureFormField& fields,
                                       const CSignatureDescriptor& descriptor, const SignerTexts& signer,
                                       const wxDateTime& signingTime) {
    VisibleSignature signature;
    int cursor;
    // getFirstElement has to run before getNextElement, since cursor has no value until then.
    for (const auto* element = fields.getFirstElement(cursor); element;
         element = fields.getNextElement(cursor)) {
        signature.lines.push_back(formfield(*element, lineText(*element, descriptor, signer, signingTime)));
        // An empty date marks that no UTC element has been met yet, so later ones with other
        // offsets don't change it.
        if (signature.date.empty() && element->getContentId() == CSignatureFormFieldElement::SIG_DATEUTC) {
            signature.date = PDFdateWithOffset(signingTime, element->getTimeOffset());
        }
    }
    if (signature.date.empty()) signature.date = PDFdate(signingTime);
    return signature;
}

}
