/*
 * Keeps the texts in three languages in one constant table and looks them up by number. A lookup
 * scans the table, then picks the column of the language that is set for the whole process. Texts
 * with placeholders come back unfilled, and the caller formats them with the arguments noted
 * beside the ids in the header. No set-up is needed before the first lookup, since a language is
 * preset. A number without an entry yields a substitute text that names it, so a lookup doesn't
 * fail.
 */
#include "apiext/src/Messages.h"

#include <atomic>

namespace I18N {

namespace {

// Shared by all threads of the process, hence atomic: one thread may switch the language while
// others fetch texts. The value is used directly as an index into Message::texts, so it has to
// stay within 0 to 2. Atomicity covers a single lookup only; a report that fetches several texts
// during a switch can mix two languages.
std::atomic<int> language = CMsg::GERMAN;

// One row of the table. It is a plain aggregate of a number and literals, so it owns nothing, and
// its texts last as long as the program.
struct Message {
    // Has to be unique in the table, because the search stops at the first match and a second row
    // with the same number would never be seen.
    int id;
    // The position is the language: texts[0] is German, texts[1] English, texts[2] Swedish. A new
    // language needs a larger array, a new enumerator and a further text in each row. A row with
    // fewer than three texts still compiles, but its remaining pointers are null, so rows without
    // a translation repeat the English text instead.
    const char* texts[3];  // UTF-8, in the order of CMsg::Language
};

// Rows may stand in any order, and numbers may have gaps, such as 19 and 23. Placeholders must
// agree in type and order across a row, because the caller passes the same arguments for each
// language: CHECKING_SIGNATURE takes two %d, CERTIFICATE_VALIDITY three %s. The date and time rows
// hold format patterns rather than sentences, with the day first in German and the year first in
// the others. Neighbouring literals join into one text, so a forgotten comma between two languages
// compiles, shifts the later text forward and leaves the last pointer null.
const Message messages[] = {
    {CMsg::CHECKING_SIGNATURE,
     {"Überprüfe die Unterschrift %d von %d des Dokumentes.", "Check the signature %d of %d on the document.",
      "Kontrollera underskrift %d av %d i dokumentet."}},
    {2,
     {"Die Gültigkeit der Unterschrift wird verifiziert.", "The validity of the signature is verified.",
      "Underskriftens giltighet verifieras."}},
    {3,
     {"Das Zertifikat des Unterzeichners wird verifiziert.", "The signer's certificate is verified.",
      "Undertecknarens certifikat verifieras."}},
    {CMsg::READING_FIELD,
     {"Extrahiere das Unterschriftenfeld.", "Extract the signature field.", "Extrahera underskriftsfältet."}},
    {CMsg::LEGALLY_BINDING,
     {"Rechtsverbindliche Willenserklärung", "Legally binding declaration of intent",
      "Legal giltig viljeyttring"}},
    {CMsg::ELECTRONIC_SIGNATURE, {"Elektronische Signatur", "Electronic signature", "Elektronisk signatur"}},
    {CMsg::KEY_ENCRYPTION, {"Schlüsselverschlüsselung", "Key encryption", "Nyckelkodifiering"}},
    {CMsg::DATA_ENCRYPTION, {"Datenverschlüsselung", "Data encryption", "Datakodifiering"}},
    {CMsg::KEY_AGREEMENT, {"Schlüsselvereinbarung", "Key agreement", "Nyckelöverenskommelse"}},
    {CMsg::SIGN_CERTIFICATE, {"Zertifikat signieren", "Sign the certificate", "Signaturcertifikat"}},
    {CMsg::SIGN_REVOCATION_LIST, {"Sperrliste signieren", "Sign blacklist", "Signera spärrlista"}},
    {CMsg::ONLY_ENCRYPTION, {"nur zur Verschlüsselung", "only for encryption", "endast för kodifiering"}},
    {CMsg::ONLY_DECRYPTION, {"nur zur Entschlüsselung", "only for decryption", "endast för avkodfiering"}},
    {CMsg::UNKNOWN_KEY_USAGE, {"<unbekannt>", "<unknown>", "<okänd>"}},
    {15, {"Ungültige Integrität", "invalid integrity", "ogiltig integritet"}},
    {16, {"Ungültiges Zertifikat", "Invalid certificate", "Ogiltigt certifikat"}},
    {17,
     {"Eines der Zertifikate in der Kette ist gesperrt", "One of the certificates in the chain is revoked",
      "Ett av certifikaten i kedjan är spärrat"}},
    {18, {"Nicht vertrauenswürdiges Zertifikat", "Untrusted certificate", "Ej betrott certifikat"}},
    {20,
     {"Name des Unterzeichners stimmt mit dem Zertifikat nicht überein",
      "The name of the signer does not match the certificate",
      "Undertecknarens namn stämmer inte med certifikatet"}},
    {21,
     {"Die Signaturzeit des Zertifikats liegt außerhalb des Gültigkeitszeitraums des Signaturzertifikats",
      "The signing time of the certificate is outside of the Validation time frame of the signing "
      "certificate",
      "The signing time of the certificate is outside of the Validation time frame of the signing "
      "certificate"}},
    {22, {"Fehler beim Einlesen der CRL", "Error reading the CRL", "Fel vid läsning av spärrlistan"}},
    {24,
     {"Kommunikationsfehler beim Zugriff auf den OCSP-Responder", "Communication error with the OCSP server",
      "Kommunikationsfel med OCSP-servern"}},
    {25,
     {"Ungültige Antwort des OCSP-Responders", "Invalid response from the OCSP server",
      "Ogiltigt svar från OCSP-servern"}},
    {26,
     {"Unbekannter Status des OCSP-Responders", "Unknown status of the OCSP server",
      "Okänd status från OCSP-servern"}},
    {27,
     {"Fehler in der Zertifikatssignatur", "Certificate signature error", "Fel i certifikatets signatur"}},
    {28,
     {"Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer des Unterzeichnerzertifikates",
      "The signature was made outside the period of validity of the signatory certificate",
      "Underskriften gjordes utanför undertecknarcertifikatets giltighetstid"}},
    {29,
     {"Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer mindestens eines Zertifikates",
      "The signature was made outside the period of validity of at least one certificate",
      "Underskriften gjordes utanför giltighetstiden för minst ett certifikat"}},
    {30,
     {"Ein Zertifikat der Zertifikatskette ist nicht vorhanden",
      "A certificate in the certificate chain does not exist", "Ett certifikat i certifikatkedjan saknas"}},
    {31,
     {"Die CRL passt nicht zu dem Unterzeichnerzertifikat",
      "The CRL does not match the signatory certificate",
      "Spärrlistan hör inte till undertecknarcertifikatet"}},
    {32,
     {"Das Unterzeichnerzertifikat wurde nach der Unterschrift gesperrt",
      "The signatory certificate was revoked after it was signed",
      "Undertecknarcertifikatet spärrades efter underskriften"}},
    {33,
     {"OCSP-Responder URL nicht vorhanden", "OCSP server URL does not exist", "OCSP-serverns URL saknas"}},
    {97,
     {"Das Signaturzertifikat ist selbstsigniert! Eine Ketten- und Sperrlisten-Prüfung kann nicht "
      "durchgeführt werden!",
      "The signature certificate is self-signed! A chain and revocation list check cannot be performed!",
      "The signature certificate is self-signed! A chain and revocation list check cannot be performed!"}},
    {CMsg::SIGNATURE_VALID, {"Unterschrift ist gültig", "Signature is valid", "Underskriften är giltig"}},
    {CMsg::CERTIFICATE_VALID, {"Zertifikat ist gültig", "Certificate is valid", "Certifikatet är giltigt"}},
    {CMsg::UNREADABLE_MESSAGE,
     {"PKCS7 Struktur fehlerhaft", "PKCS7 structure incorrect", "Felaktig PKCS7-struktur"}},
    {59,
     {"Nicht unterstützte De-Mail Version", "Unsupported De-Mail version", "De-Mail-versionen stöds inte"}},
    {60,
     {"Nicht unterstützter Hash Algorithmus", "Unsupported De-Mail hash algorithm",
      "De-Mail-hashalgoritmen stöds inte"}},
    {61, {"Ungültiger V Kennzeichner", "Invalid De-Mail V identifier", "Ogiltig V-identifierare i De-Mail"}},
    {62, {"Ungültiger C Kennzeichner", "Invalid De-Mail C identifier", "Ogiltig C-identifierare i De-Mail"}},
    {63, {"Ungültiger H Kennzeichner", "Invalid De-Mail H identifier", "Ogiltig H-identifierare i De-Mail"}},
    {64,
     {"Ungültiger Bodyhash, Der Inhalt der De-Mail wurde geändert",
      "Invalid body hash, the content of the De-Mail has been changed",
      "Ogiltigt hashvärde, innehållet i De-Mail har ändrats"}},
    {65,
     {"Ungültiger Headerhash, Die De-Mail Header wurden geändert",
      "Invalid header hash, the De-Mail headers were changed",
      "Ogiltigt hashvärde, De-Mail-rubrikerna har ändrats"}},
    {66,
     {"Ungültiger Integritäts Header", "Invalid De-Mail integrity header",
      "Ogiltig integritetsrubrik i De-Mail"}},
    {67,
     {"De-Mail enthält ungültige Zeilenumbrüche", "De-Mail contains invalid line breaks",
      "De-Mail innehåller ogiltiga radbrytningar"}},
    {68,
     {"De-Mail muss signiert sein, Keine Signatur vorhanden",
      "De-Mail must be signed, no signature available", "De-Mail måste vara signerad, ingen signatur finns"}},
    {69,
     {"De-Mail Datei kann nicht geöffnet werden", "De-Mail file cannot be opened",
      "De-Mail-filen kan inte öppnas"}},
    {70, {"Ungültige De-Mail Header", "Invalid De-Mail headers", "Ogiltiga De-Mail-rubriker"}},
    {71,
     {"Ungültige De-Mail Header Signatur", "Invalid De-Mail header signature",
      "Ogiltig signatur för De-Mail-rubrikerna"}},
    {72, {"Datei ist keine De-Mail", "File is not a De-Mail", "Filen är ingen De-Mail"}},
    {73, {"Ungültige Signatur", "Invalid De-Mail signature", "Ogiltig De-Mail-signatur"}},
    {74, {"Ungültiges Zertifikat", "Invalid De-Mail certificate", "Ogiltigt De-Mail-certifikat"}},
    {82,
     {"De-Mail Signatur wurde nicht geprüft", "De-Mail signature was not checked",
      "De-Mail-signaturen kontrollerades inte"}},
    {CMsg::DE_MAIL_VALID,
     {"De-Mail ist formell gültig", "De-Mail is formally valid", "De-Mail är formellt giltig"}},
    {CMsg::CHECKING_INTEGRITY,
     {"Integrity wird geprüft", "Integrity is checked", "Integriteten kontrolleras"}},
    {CMsg::CHECKING_CHAIN,
     {"Zerifikatskette wird geprüft", "Certificate chain is checked", "Certifikatkedjan kontrolleras"}},
    {CMsg::CHECKING_NAME, {"Name wird geprüft", "Name is checked", "Namnet kontrolleras"}},
    {CMsg::CHECKING_TIME, {"Zeit wird geprüft", "Time is checked", "Tiden kontrolleras"}},
    {CMsg::CHECKING_REVOCATION,
     {"Sperrliste wird geprüft", "Blacklist is checked", "Spärrlistan kontrolleras"}},
    {CMsg::DATE_FORMAT, {"%d.%m.%Y", "%Y.%m.%d", "%Y.%m.%d"}},
    {CMsg::TIME_FORMAT, {"%H:%M:%S", "%H:%M:%S", "%H:%M:%S"}},
    {CMsg::DATE_TIME_FORMAT, {"%d.%m.%Y %H:%M:%S", "%Y.%m.%d %H:%M:%S", "%Y.%m.%d %H:%M:%S"}},
    {CMsg::CERTIFICATE_VALIDITY,
     {"Das Zertifikat ist gültig von %s bis %s. Prüfzeitpunkt %s.",
      "The certificate is valid from %s to %s. Test time %s.",
      "The certificate is valid from %s to %s. Test time %s."}},
    {CMsg::LIST_INCOMPLETE,
     {"Die Anzahl der aus der Liste der vertrauenswürdigen Zertifikate geladenen Datensätze ist "
      "inkonsistent.",
      "The number of records loaded from the Trusted Certificates list is inconsistent.",
      "The number of records loaded from the Trusted Certificates list is inconsistent."}},
    {CMsg::LIST_CHANGED,
     {"Ungültiger Hashwert. Die Liste der vertrauenswürdigen Zertifikate wurde verändert.",
      "Invalid hash value. The list of Trusted Certificates would be changed.",
      "Invalid hash value. The list of Trusted Certificates would be changed."}},
    {CMsg::LIST_NOT_SIGNED,
     {"Ungültiger Signatur der Liste der vertrauenswürdigen Zertifikate. Grund: %s",
      "Invalid signature of trusted certificate list. Reason: %s",
      "Invalid signature of trusted certificate list. Reason: %s"}},
    {CMsg::LIST_NOT_CHECKED,
     {"Fehler beim Überprüfen der Liste der vertrauenswürdigen Zertifikate.",
      "Error checking list of trusted certificates.", "Error checking list of trusted certificates."}},
    {CMsg::LIST_FOREIGN_SIGNER,
     {"Die Liste der vertrauenswürdigen Zertifikate wurde nicht von einem Zertifikat der VRLND "
      "Stammzertifizierungsstelle signiert.",
      "The list of trusted certificates was not signed by a certificate from the VRLND Root Certification "
      "Authority.",
      "The list of trusted certificates was not signed by a certificate from the VRLND Root Certification "
      "Authority."}},
    {CMsg::LIST_SIGNED_BY,
     {"Die Liste der vertrauenswürdigen Zertifikate wurde mit dem Zertifikat '%s' des Ausstellers '%s' "
      "signiert.",
      "The list of trusted certificates was signed with certificate '%s' from issuer '%s'.",
      "The list of trusted certificates was signed with certificate '%s' from issuer '%s'."}},
};

}

// Takes effect from the next lookup on, in every thread. Strings that were fetched earlier keep
// their language, so the choice belongs before a report is begun. The enum converts to the int
// that serves as the column index; a number cast to Language from elsewhere must be checked by the
// caller.
void CMsg::setLanguage(Language chosen) {
    language = chosen;
}

// Walks the table from the top, which costs one comparison per row and needs no sorting. It takes
// no lock, as the table is constant and the language atomic. The result is for display only:
// numbers 16 and 74 share one German text, so a text can't be traced back to its number.
wxString CMsg::getMsgText(int id) {
    for (const Message& message : messages) {
        // Converts without formatting, so a %d or %s in the text survives for the caller. The
        // bytes have to be UTF-8, since FromUTF8 gives an empty string for an invalid sequence.
        // With ENGLISH set, id 38 reads texts[1] and returns "Signature is valid".
        if (message.id == id) return wxString::FromUTF8(message.texts[language]);
    }
    // Reached when no row matched. The text is English whatever the language, and keeps the number
    // so that it can be looked up: 19 gives "Unknown Error ID=19".
    return wxString::Format("Unknown Error ID=%d", id);
}

}
