#include "core/src/config/FileSignSettings.h"

#include "core/src/config/XmlSettings.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/SourceFile.h"

namespace Quillmark::Configuration {

namespace {
const Keywords& lockWords() {
    static const Keywords words{{{CFileSignSettings::LOCK_DEFAULT, "DEFAULT"},
                                 {CFileSignSettings::LOCK_NO, "NOLOCK"},
                                 {CFileSignSettings::LOCK_YES, "LOCK"}},
                                CFileSignSettings::LOCK_DEFAULT,
                                ""};
    return words;
}
const Keywords& transparencyWords() {
    static const Keywords words{{{CFileSignSettings::PNG_DEFAULT, "DEFAULT"},
                                 {CFileSignSettings::PNG_NO, "NO"},
                                 {CFileSignSettings::PNG_YES, "YES"}},
                                CFileSignSettings::PNG_DEFAULT,
                                ""};
    return words;
}

Element fileSchema() {
    using namespace schema;
    using File = CFileSignSettings;
    using Signer = CSwisscomSignSettings;
    return group(
        "signaturesettings", "",
        {group("coresettings", "", {value("signhashalgo", &File::getSignHashAlgo, &File::setSignHashAlgo)}),
         group("documentsettings", "",
               {value("reason", &File::getReason, &File::setReason),
                value("location", &File::getLocation, &File::setLocation),
                keyword("lockaftersigning", &File::getLockAfterSign, &File::setLockAfterSign, lockWords()),
                keyword("ignorepngtransparency", &File::getIgnorePNGTransparency,
                        &File::setIgnorePNGTransparency, transparencyWords()),
                value("contactinfo", &File::getContactInfo, &File::setContactInfo)}),
         section("swisscomsettings", &File::getSwisscomSettings, &File::setSwisscomSettings, "",
                 {value("surename", &Signer::getSurename, &Signer::setSurename),
                  value("givenname", &Signer::getGivenname, &Signer::setGivenname),
                  value("commonname", &Signer::getCommonname, &Signer::setCommonname),
                  value("country", &Signer::getCountry, &Signer::setCountry),
                  value("evidenceId", &Signer::getEvidenceId, &Signer::setEvidenceId),
                  value("distinguishedname", &Signer::getDistinguishedname, &Signer::setDistinguishedname),
                  value("claimedidentity", &Signer::getClaimedidentity, &Signer::setClaimedidentity),
                  group("phone", "",
                        {value("msisdn", &Signer::getPhoneMsisdn, &Signer::setPhoneMsisdn),
                         value("message", &Signer::getPhoneMessage, &Signer::setPhoneMessage),
                         value("language", &Signer::getPhoneLanguage, &Signer::setPhoneLanguage),
                         value("serialnumber", &Signer::getPhoneSerialnumber,
                               &Signer::setPhoneSerialnumber)})})});
}

}

wxString CFileSignSettings::encodeLockAfterSign(int value) {
    return lockWords().encode(value);
}
int CFileSignSettings::decodeLockAfterSign(const wxString& keyword) {
    return lockWords().decode(keyword);
}
wxString CFileSignSettings::encodeIgnorePNGTransparency(int value) {
    return transparencyWords().encode(value);
}
int CFileSignSettings::decodeIgnorePNGTransparency(const wxString& keyword) {
    return transparencyWords().decode(keyword);
}

bool ReadFileSignSettings(const wxString& file, CFileSignSettings& settings) {
    static const Element root = fileSchema();
    // It lies where others may write.
    const platform::Path path = SettingPath(file);
    const platform::SourceFile opened(path.parent_path(), path);
    return opened && ReadXmlSettings(opened.content().native(), root, SettingsObject(&settings));
}

}
