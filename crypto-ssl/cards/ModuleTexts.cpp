/*
 * Looks up the texts that users see by number and gives them in the language of the settings. They
 * stand in one constant table with three languages side by side, sorted by number, which the
 * binary search depends on. Some hold a %s, which the second GetModuleText fills with a name.
 * Names of PINs are entries of the same table, so the result of one lookup can be the name for
 * another.
 */
#include "crypto-ssl/cards/ModuleTexts.h"

#include <algorithm>

#include "crypto-ssl/cards/ConfigSC.h"

namespace CordelCryptoSSL {

namespace {

// One row of the table. The strings in the braces below follow the order of these members, so a
// further language needs a further string in each row. The %s has to stand in each language of a
// row, or the name is missing there.
struct Text {
    int id;
    const char *english, *german, *swedish;
};

// clang-format off
constexpr Text texts[] = {
    {10, "OK", "OK", "OK"},
    {11, "Cancel", "Abbrechen", "Avbryt"},
    {100, "Please enter %s PIN with the reader keypad.",
     "Bitte die %s PIN mit der Tastatur des Kartenlesers eingeben.",
     "Ange %s-PIN med kortläsarens tangentbord."},
    {101, "Please enter the old %s PIN with the reader keypad.",
     "Bitte die alte %s PIN mit der Tastatur des Kartenlesers eingeben.",
     "Ange gammal %s-PIN med kortläsarens tangentbord."},
    {102, "Please enter the old %s PIN with the reader keypad. Und dann zwei mal die neue PIN.",
     "Bitte die alte %s PIN mit der Tastatur des Kartenlesers eingeben. Und dann zwei mal die neue PIN.",
     "Ange gammal %s-PIN kortläsarens tangentbord, och sedan den nya PIN-koden två gånger."},
    {103, "Please enter the new %s PIN with the reader keypad.",
     "Bitte die neue %s PIN mit der Tastatur des Kartenlesers eingeben.",
     "Ange ny %s-PIN kortläsarens tangentbord."},
    {104, "Please repeat the PIN.", "Bitte die Eingabe wiederholen.", "Upprepa inmatningen."},
    {105, "Please repeat the new %s PIN.", "Bitte die neue %s PIN wiederholen.", "Ange ny %s-PIN igen."},
    {106, "Please enter the old %s PIN with the computer keyboard.",
     "Bitte die alte %s PIN mit der Tastatur des Rechners eingeben.",
     "Ange gammal %s-PIN med datorns tangentbord."},
    {107, "Please enter the new %s PIN.", "Bitte die neue %s PIN eingeben.", "Ange ny %s-PIN."},
    {108, "Please repeat the new %s PIN.", "Bitte die neue %s PIN wiederholen.", "Ange ny %s-PIN igen."},
    {109, "Please enter the PUK for %s PIN.",
     "Bitte die PUK für die %s PIN eingeben.",
     "Ange PUK-koden för %s PIN."},
    {110, "Please enter %s PIN with the computer keyboard.",
     "Bitte die %s PIN mit der Tastatur des Rechners eingeben.",
     "Ange %s-PIN med datorns tangentbord."},
    {111, "Please enter the CAN (Card Access Number) using the computer keyboard.",
     "Bitte die CAN (Card Access Number) mit der Tastatur des Rechners eingeben.",
     "Please enter the CAN (Card Access Number) using the computer keyboard."},
    {200, "Signature", "Signatur", "Signatur"},
    {201, "CSA", "CSA", "CSA"},
    {202, "Global", "Globale", "Global"},
    {203, "Auth", "Auth", "Autentisering"},
    {204, "Cipher", "Verschlüsselungs", "Kryptering"},
    {205, "Card", "Karten", "Kort"},
    {206, "Signature", "Signatur", "Signatur"},
    {209, "Card", "Karten", "Kort"},
    {210, "Signature", "Signatur", "Signatur"},
    {213, "CSA", "CSA", "CSA"},
    {214, "Signature", "Signatur", "Signatur"},
    {217, "Card", "Card", "Kort"},
    {218, "Signature", "Signatur", "Signatur"},
    {221, "Card", "Card", "Kort"},
    {222, "Signature", "Signatur", "Signatur"},
    {225, "Identification", "Identifikation", "Legitimering"},
    {226, "Signature", "Signatur", "Underskrift"},
    {227, "I-Code", "I-Code", "I-kodsnyckel"},
    {228, "Free", "Frei", "Frei"},
    {229, "Signature", "Signatur", "Signatur"},
    {230, "Card", "Card", "Card"},
    {300, "Error", "Fehler", "Fel"},
    {301, "Initial PIN is active, please change the PIN.",
     "Die Null-PIN ist aktiv, bitte ändern Sie die PIN.",
     "Null-PIN aktiv, ändra PIN-kod."},
    {302, "PIN is wrong.", "PIN nicht korrekt.", "PIN ej korrekt."},
    {303, "PIN is blocked.", "PIN blockiert.", "PIN blockierat."},
    {304, "PIN is not blocked.", "PIN ist nicht blockiert.", "PIN ej blockierat."},
    {305, "The PIN entry via the keypad of the reader was canceled.",
     "Die PIN Eingabe über Tastatur des Kartenlesers wurde abgebrochen.",
     "The PIN entry via the keypad of the reader was canceled."},
    {306, "The PIN entry via the keyboard of the computer was canceled.",
     "Die PIN Eingabe über Tastatur des Rechners wurde abgebrochen.",
     "The PIN entry via the keyboard of the computer was canceled."},
    {600, "Info", "Info", "Info"},
    {700, "new PIN is wrong.", "neue PIN nicht korrekt.", "ny PIN ej korrekt."},
    {701, "old PIN is wrong.", "alte PIN nicht korrekt.", "gammal PIN ej korrekt."},
    {702, "PIN change was successful.", "Änderung der PIN erfolgreich.", "PIN ändrades."},
    {703, "PIN was successfully unblocked.", "PIN wurde erfolgreich entsperrt.", "PIN-koden är upplåst."},
    {704, "PIN was not blocked.", "PIN war nicht gesperrt.", "PIN-Koden kunde inte låsas upp."},
    {705, "Error while unblocking PIN.", "Fehler beim Entsperren der PIN.", "Fel vid upplåsning av PIN-kod."},
    {8000, "Preparing RSA key.", "RSA Schlüssel wird vorbereitet.", "RSA-nycklar förbereds."},
    {8001, "Writing certificate.", "Zertifikat wird geschrieben.", "Certifikatet skrivs."},
    {8002, "Reading smartcard.", "SmartCard wird eingelesen.", "Läser information från ditt smartcard."},
    {8003, "Signing data.", "Signatur wird erstellt.", "Signatur skrivs."},
    {8004, "Decrypting data.", "Daten werden entschlüsselt.", "Datan krypteras."},
    {11000, "unknown", "Unbekannt", "okänd"},
};
// clang-format on
static_assert(std::ranges::is_sorted(texts, {}, &Text::id));

}

// The result points to a string literal: it is never null, stays valid for the life of the program
// and must not be freed.
const char* GetModuleText(int id) {
    // Finds the first row whose id is not below the one wanted. That works only on a sorted table,
    // so the static_assert above stops the build when a row is in the wrong place.
    const Text* text = std::ranges::lower_bound(texts, id, {}, &Text::id);
    // An id in a gap lands on the next row: 207 finds 209, and the second test rejects it. Beyond
    // 11000 the search ends behind the table, so the end must be tested before text->id is read.
    if (text == std::end(texts) || text->id != id) return "----Error in Stringtable----";
    switch (config().language) {
        case ConfigSC::English:
            return text->english;
        case ConfigSC::Swedish:
            return text->swedish;
        // German serves for every setting but English and Swedish.
        default:
            return text->german;
    }
}

// Works on a copy of the text: in English, 107 with the name "Signature" gives "Please enter the
// new Signature PIN."
std::string GetModuleText(int id, std::string_view name) {
    std::string text = GetModuleText(id);
    // Only the first %s is replaced, by plain insertion and not by printf, so percent signs in the
    // name are kept as they are. A text without one, such as 104, comes back unchanged, and so
    // does the error text for an unknown id.
    if (const size_t place = text.find("%s"); place != text.npos) text.replace(place, 2, name);
    return text;
}

}
