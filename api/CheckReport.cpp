#include "api/CheckReport.h"

#include <bit>
#include <span>

#include "der/TextEncoding.h"
#include "flat/Border.h"

namespace {

struct Reason {
    uint32_t finding;
    const char* text;
};

constexpr Reason integrity{0x1, "Ungültige Integrität."};
constexpr Reason certificate{0x2, "Ungültiges Zertifikat."};
constexpr Reason revoked{0x4, "Eines der Zertifikate in der Kette durch CRL gesperrt."};
constexpr Reason name{0x20, "Name des Unterzeichners stimmt mit dem Zertifikat nicht überein."};
constexpr Reason badList{0x80, "Fehler beim Einlesen der CRL."};
constexpr Reason noAnswer{0x200, "Kommunikationsfehler mir dem OCSP Server."};
constexpr Reason badAnswer{0x400, "Keine korrekte Antwort des OCSP Servers."};
constexpr Reason unknown{0x800, "OCSP-Server liefert 'UNKNOWN' als Status."};
constexpr Reason unknownToo{0x800, badAnswer.text};
constexpr Reason certificateSignature{0x2000, "Fehler in der Zertifikatssignatur."};
constexpr Reason signerTime{0x4000,
                            "Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer des "
                            "Unterzeichnerzertifikates."};
constexpr Reason signerTimeToo{0x4000,
                               "Die Unterschrift erfolgte außerhalb der Gültigkeitsdauer des "
                               "Unterzeichnerzertifikates."};
constexpr Reason chainTime{0x8000,
                           "Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer mindestens eines "
                           "Zertifikates."};
constexpr Reason chainTimeToo{0x8000,
                              "Die Unterschrift erfolgte außerhalb der Gültigkeitsdauer mindestens eines "
                              "Zertifikates."};
constexpr Reason timestamp{0x300000, "Der Zeitstempel ist ungültig."};
constexpr Reason incomplete{0x10000, "Ein Zertifikat der Zertifikatskette ist nicht vorhanden."};
constexpr Reason foreignList{0x20000, "Die CRL passt nicht zu dem Zertifikat."};

constexpr Reason revokedLater{0x40000, "Das Zertifikat wurde nach der Unterschrift zurückgezogen."};
constexpr Reason revokedLaterPdf{0x40000, "Das Zertifikat wurde nach der Unterschrift revoked."};
constexpr Reason noResponder{0x80000, "OCSP Prüfstellen-URL nicht gefunden."};

constexpr Reason pdf[] = {integrity, certificate,          revoked,    badList, noAnswer,
                          badAnswer, certificateSignature, unknown,    name,    signerTime,
                          chainTime, incomplete,           foreignList};
constexpr Reason pdfExt[] = {integrity,    certificate,          revoked,    badList, noAnswer,
                             badAnswer,    certificateSignature, unknownToo, name,    signerTime,
                             chainTimeToo, incomplete,           foreignList};
constexpr Reason detached[] = {integrity,  certificate,  revoked,    badList,
                               noAnswer,   badAnswer,    unknownToo, certificateSignature,
                               signerTime, chainTimeToo, incomplete, foreignList};
constexpr Reason detachedExt[] = {
    integrity, certificate, revoked,       badList,   noAnswer,   certificateSignature,
    badAnswer, unknownToo,  signerTimeToo, chainTime, incomplete, foreignList};
constexpr Reason timestamps[] = {
    integrity,  certificate,   revoked,   badList,   noAnswer,   certificateSignature, badAnswer,
    unknownToo, signerTimeToo, chainTime, timestamp, incomplete, foreignList};

constexpr std::span<const Reason> reasons[] = {pdf, pdfExt, detached, detachedExt, timestamps};

}

std::string api::checkReport(Report kind, int result, int signatureIndex) {
    const auto code = static_cast<uint32_t>(result);
    const bool isPdf = kind == Report::pdf || kind == Report::pdfExt;
    const bool valid = code == 0 || code == 0x80040000 || code == 0x80080000;
    std::string text = "Unterschrift ";
    if (isPdf) text += std::to_string(signatureIndex) + " ";
    text += valid ? "ist gültig.\r\n" : "ist ungültig.\r\n";

    if (code == 0 || isError(result)) return utf8ToWindows1252(text);
    const auto add = [&](const Reason& reason) {
        if (code & reason.finding) text += std::string("      ") + reason.text + "\r\n";
    };
    if (valid) {
        text += "   Warnung :\r\n";
        add(isPdf ? revokedLaterPdf : revokedLater);
        add(noResponder);
    } else {
        text += std::popcount(code & 0x0FFFFFFF) < 2 ? "   Grund :\r\n" : "   Gründe :\r\n";
        for (const Reason& reason : reasons[static_cast<size_t>(kind)]) add(reason);
    }
    return utf8ToWindows1252(text);
}

int api::report(Report kind, int result, char* buffer, int signatureIndex) {
    if (buffer) copyText(checkReport(kind, result, signatureIndex), buffer, cordelapi_room::report);
    return result;
}

CordelCrypto::CVerifyMsg::Options api::checkOptions(uint32_t checks, uint32_t revocation,
                                                    const char* revocationLocation, int validityModel) {
    return {.checks = checks | CordelCrypto::CVerifyMsg::integrity,  // a broken one is always told
            .sources = revocation,
            .location = textOf(revocationLocation),
            .signingTime = {},
            .chainModel = validityModel == chainModel};
}
