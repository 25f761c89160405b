#include "apiext/src/Messages.h"

#include <atomic>

namespace I18N {

namespace {

std::atomic<int> language = CMsg::GERMAN;

struct Message {
    int id;
    const char* texts[3];  // UTF-8, in the order of CMsg::Language
};

const Message messages[] = {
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
    {CMsg::DATE_FORMAT, {"%d.%m.%Y", "%Y.%m.%d", "%Y.%m.%d"}},
    {CMsg::TIME_FORMAT, {"%H:%M:%S", "%H:%M:%S", "%H:%M:%S"}},
    {CMsg::DATE_TIME_FORMAT, {"%d.%m.%Y %H:%M:%S", "%Y.%m.%d %H:%M:%S", "%Y.%m.%d %H:%M:%S"}},
    {CMsg::CERTIFICATE_VALIDITY,
     {"Das Zertifikat ist gültig von %s bis %s. Prüfzeitpunkt %s.",
      "The certificate is valid from %s to %s. Test time %s.",
      "The certificate is valid from %s to %s. Test time %s."}},
};

}

void CMsg::setLanguage(Language chosen) {
    language = chosen;
}

wxString CMsg::getMsgText(int id) {
    for (const Message& message : messages) {
        if (message.id == id) return wxString::FromUTF8(message.texts[language]);
    }
    return wxString::Format("Unknown Error ID=%d", id);
}

}
