/*
 * Finds a German message text by its number in one constant table. Each row holds a main text and,
 * where a second wording exists, that one too; the caller's table number picks between them.
 * Nothing is formatted, copied or allocated: callers get pointers to string literals, which stay
 * valid for the whole run and must not be freed.
 */
#include "api/Messages.h"

namespace api {

namespace {

// A row is usable with text alone. A null plain makes GetErrorText fall back to text, so a second
// wording is needed only where it differs.
struct Message {
    int code;
    const char* text;
    const char* plain;  // null: the same
};
// The rows need no order, as the search compares each code in turn: 38 stands before 34, and 39
// before 36. A code entered twice would always give its first row.
constexpr Message messages[] = {
    {1, "Uberprüfe die Unterschrift %d von %d des Dokumentes.",
     "Uberpruefe die Unterschrift %d von %d des Dokumentes."},
    {2, "Die Gültigkeit der Unterschrift wird verifiziert.",
     "Die Gueltigkeit der Unterschrift wird verifiziert."},
    {3, "Das Zertifikat des Unterzeichners wird verifiziert.", nullptr},
    {4, "Extrahiere das Unterschriftenfeld.", nullptr},
    {5, "Rechtsverbindliche Willenserklärung", "Rechtsverbindliche Willenserkluerung"},
    {6, "Elektronische Signatur", nullptr},
    {7, "Schlüsselverschlüsselung", "Schluesselverschluesselung"},
    {8, "Datenverschlüsselung", "Datenverschluesselung"},
    {9, "Schlüsselvereinbarung", "Schluesselvereinbarung"},
    {10, "Zertifikat signieren", nullptr},
    {11, "Sperrliste signieren", nullptr},
    {12, "nur zur Verschlüsselung", "nur zur Verschluesselung"},
    {13, "nur zur Entschlüsselung", "nur zur Entschluesselung"},
    {14, "<unbekannt>", nullptr},
    {15, "Ungültige Integrität", nullptr},
    {16, "Ungültiges Zertifikat", nullptr},
    {17, "Eines der Zertifikate in der Kette ist gesperrt", nullptr},
    {18, "Nicht vertrauenswürdiges Zertifikat", nullptr},
    {19, "Allgemeines Server-Problem", "Server Problem"},
    {20, "Name des Unterzeichners stimmt mit dem Zertifikat nicht &uuml;berein",
     "Name des Unterzeichners stimmt mit dem Zertifikat nicht überein"},
    {21, "Die Signaturzeit des Zertifikats liegt außerhalb des Gültigkeitszeitraums des Signaturzertifikats",
     "The signing time of the certificate is outside of the Validation time frame of the signing "
     "certificate"},
    {22, "Fehler beim Einlesen der CRL", nullptr},
    {23, "Fehler in der G&uuml;ltigkeitsdauer der CRL", "Fehler in der Gültigkeitsdauer der CRL"},
    {24, "Kommunikationsfehler beim Zugriff auf den OCSP-Responder",
     "Kommunikationsfehler mir dem OCSP Server"},
    {25, "Ungültige Antwort des OCSP-Responders", "Ungültige Antwort des OCSP Servers"},
    {26, "Unbekannter Status des OCSP-Responders", "Unbekannter Status des OCSP Servers"},
    {27, "Fehler in der Zertifikatssignatur", nullptr},
    {28, "Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer des Unterzeichnerzertifikates", nullptr},
    {29, "Die Unterschrift erfolgte ausserhalb der Gültigkeitsdauer mindestens eines Zertifikates", nullptr},
    {30, "Ein Zertifikat der Zertifikatskette ist nicht vorhanden", nullptr},
    {31, "Die CRL passt nicht zu dem Unterzeichnerzertifikat", nullptr},
    {32, "Das Unterzeichnerzertifikat wurde nach der Unterschrift gesperrt", nullptr},
    {33, "OCSP-Responder URL nicht vorhanden", "OCSP Server URL nicht vorhanden"},
    {38, "Unterschrift ist gültig", nullptr},
    {34, "Warnung", nullptr},
    {35, "Unterschrift ist ungültig", nullptr},
    {39, "PKCS7 Struktur fehlerhaft", nullptr},
    {36, "Grund", nullptr},
    {37, "Gründe", nullptr},
    {83, "Zertifikat ist gültig", nullptr},
};

}

// Code 19 with table 1 gives "Server Problem", with table 0 "Allgemeines Server-Problem". Code 6
// has no plain text and gives the same in every table. A table other than 1 or 2 counts as 0. The
// %d in the text of code 1 is left for the caller to fill.
const char* GetErrorText(int code, int table) {
    for (const auto& row : messages)
        if (row.code == code) return (table == 1 || table == 2) && row.plain ? row.plain : row.text;
    // An unknown code gives an empty string and not null, so the result can be used as a string
    // without a test.
    return "";
}

}
